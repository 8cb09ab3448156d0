/**
 * The package that contains an Office file. Before any reader gets it, it is checked to be valid and small enough for a
 * page. The sizes that an archive states itself can't be trusted.
 */

export const OFFICE_RESOURCE_LIMITS = {
  /** The unpacked size of a single entry, in bytes. */
  entryBytes: 64 * 1024 * 1024,
  totalBytes: 192 * 1024 * 1024,
  entries: 4_096,
};

/** Why a file can't be shown. The code decides which message the reader shows. */
class OfficeFileError extends Error {
  constructor(
    readonly code: 'encrypted' | 'legacy-binary-format' | 'not-ooxml' | 'too-large-unpacked' | 'damaged',
    message: string = code,
  ) {
    super(message);
  }
}

interface Entry {
  readonly start: number;
  readonly end: number;
  readonly isPacked: boolean;
  /** The unpacked size that the archive states. Some readers reserve that much memory. */
  readonly claimed: number;
  /** The checksum of the unpacked content. */
  readonly checksum: number;
}

export interface OfficeArchive {
  bytes(path: string): Promise<Uint8Array<ArrayBuffer> | undefined>;
  /** Returns a text from the package, or nothing if there is no such part. */
  text(path: string): Promise<string | undefined>;
}

const END_OF_DIRECTORY = 0x06054b50;
const DIRECTORY_ENTRY = 0x02014b50;
const COMPOUND_FILE = 0xe011cfd0;

export async function openArchive(bytes: Uint8Array<ArrayBuffer>): Promise<OfficeArchive> {
  const entries = readDirectory(bytes);
  if (!entries.has('[content_types].xml')) throw new OfficeFileError('not-ooxml');
  await proveContent(bytes, entries);
  return provedArchive(bytes, entries);
}

/** Reads a package that has already been checked, possibly in another thread. */
export function provedArchive(bytes: Uint8Array<ArrayBuffer>, entries = readDirectory(bytes)): OfficeArchive {
  async function bytesOf(path: string): Promise<Uint8Array<ArrayBuffer> | undefined> {
    const entry = entries.get(path.toLowerCase());
    if (!entry) return undefined;
    const chunks: Uint8Array<ArrayBuffer>[] = [];
    for await (const chunk of unpack(bytes, entry)) chunks.push(chunk);
    return new Uint8Array(await new Blob(chunks).arrayBuffer());
  }
  return {
    bytes: bytesOf,
    async text(path) {
      const content = await bytesOf(path);
      return content && new TextDecoder().decode(content);
    },
  };
}

async function proveContent(bytes: Uint8Array<ArrayBuffer>, entries: ReadonlyMap<string, Entry>): Promise<void> {
  if (entries.size > OFFICE_RESOURCE_LIMITS.entries) throw tooLarge();
  const claimed = [...entries.values()].reduce((sum, entry) => sum + entry.claimed, 0);
  if (claimed > OFFICE_RESOURCE_LIMITS.totalBytes) throw tooLarge();
  let total = 0;
  for (const entry of entries.values()) {
    let size = 0;
    let checksum = -1;
    try {
      for await (const chunk of unpack(bytes, entry)) {
        size += chunk.length;
        total += chunk.length;
        checksum = checksumOf(chunk, checksum);
        if (size > OFFICE_RESOURCE_LIMITS.entryBytes || total > OFFICE_RESOURCE_LIMITS.totalBytes) throw tooLarge();
      }
    } catch (cause) {
      throw cause instanceof OfficeFileError ? cause : damaged();
    }
    // Damaged entries often unpack without an error, but to the wrong content. Not all programs write a checksum.
    if (entry.checksum !== 0 && (checksum ^ -1) >>> 0 !== entry.checksum) throw damaged();
  }
}

export function damaged(): Error {
  return new OfficeFileError('damaged', 'The file is damaged.');
}

const CHECKSUMS = Int32Array.from({ length: 256 }, (_, byte) => {
  let value = byte;
  for (let bit = 0; bit < 8; bit += 1) value = value & 1 ? (value >>> 1) ^ 0xedb88320 : value >>> 1;
  return value;
});

/** Continues a CRC-32 from the bytes before. */
function checksumOf(bytes: Uint8Array, before: number): number {
  let checksum = before;
  for (let index = 0; index < bytes.length; index += 1) {
    checksum = (checksum >>> 8) ^ (CHECKSUMS[(checksum ^ (bytes[index] ?? 0)) & 0xff] ?? 0);
  }
  return checksum;
}

function tooLarge(): OfficeFileError {
  return new OfficeFileError('too-large-unpacked', 'The file unpacks to more than can be shown.');
}

function readDirectory(bytes: Uint8Array<ArrayBuffer>): Map<string, Entry> {
  const view = new DataView(bytes.buffer, bytes.byteOffset, bytes.length);
  if (bytes.length > 4 && view.getUint32(0, true) === COMPOUND_FILE) {
    // An encrypted package is stored in a file of the older kind.
    const isEncrypted = new TextDecoder('utf-16le').decode(bytes).includes('EncryptedPackage');
    throw new OfficeFileError(isEncrypted ? 'encrypted' : 'legacy-binary-format');
  }
  const entries = new Map<string, Entry>();
  try {
    let end = bytes.length - 22;
    while (view.getUint32(end, true) !== END_OF_DIRECTORY) end -= 1;
    const names = new TextDecoder();
    for (let at = view.getUint32(end + 16, true); view.getUint32(at, true) === DIRECTORY_ENTRY; ) {
      if (view.getUint16(at + 8, true) & 1) throw new OfficeFileError('encrypted');
      const local = view.getUint32(at + 42, true);
      const start = local + 30 + view.getUint16(local + 26, true) + view.getUint16(local + 28, true);
      const nameEnd = at + 46 + view.getUint16(at + 28, true);
      // Parts refer to each other without regard to upper and lower case.
      const name = names.decode(bytes.subarray(at + 46, nameEnd)).toLowerCase();
      // Some readers unpack every entry, so an entry hidden by another of the same name must also be checked.
      const hidden = entries.get(name);
      if (hidden) entries.set(`${name}\0${at}`, hidden);
      entries.set(name, {
        start,
        end: start + view.getUint32(at + 20, true),
        isPacked: view.getUint16(at + 10, true) !== 0,
        claimed: view.getUint32(at + 24, true),
        checksum: view.getUint32(at + 16, true),
      });
      at = nameEnd + view.getUint16(at + 30, true) + view.getUint16(at + 32, true);
    }
  } catch (cause) {
    if (cause instanceof OfficeFileError) throw cause;
    throw new OfficeFileError('not-ooxml');
  }
  return entries;
}

async function* unpack(
  bytes: Uint8Array<ArrayBuffer>,
  { start, end, isPacked }: Entry,
): AsyncGenerator<Uint8Array<ArrayBuffer>> {
  const packed = bytes.subarray(start, end);
  if (!isPacked) {
    yield packed;
    return;
  }
  const reader = new Blob([packed]).stream().pipeThrough(new DecompressionStream('deflate-raw')).getReader();
  try {
    for (;;) {
      const { done, value } = await reader.read();
      if (done) return;
      yield value;
    }
  } finally {
    await reader.cancel().catch(() => undefined);
  }
}

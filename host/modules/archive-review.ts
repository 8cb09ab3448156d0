import { type Entry, validateFileName } from 'yauzl';
import { Failure } from '../../node/failure.ts';
import { isLeftOut } from './module-folders.ts';

/**
 * Checks every entry of an archive before anything is unpacked. What the archive declares about itself must be safe and
 * within the limits. It must also be true, which the reader enforces by stopping at the declared length.
 */

export const MAX_ARCHIVE_ENTRIES = 20_000;
export const MAX_ARCHIVE_ENTRY_BYTES = 1024 ** 3;
export const MAX_ARCHIVE_COMPRESSION_RATIO = 200;
export const MAX_ARCHIVE_UNCOMPRESSED_BYTES = 2 * 1024 ** 3;

const FILE_TYPE = 0o170000;
const SYMBOLIC_LINK = 0o120000;

export class ArchiveReview {
  uncompressedBytes = 0;
  /** The keys have the form "<id>@<version>". */
  readonly packageBytes = new Map<string, number>();
  readonly manifests: { id: string; version: string; entry: Entry }[] = [];
  private readonly names = new Set<string>();

  constructor(entryCount: number) {
    if (entryCount > MAX_ARCHIVE_ENTRIES) {
      throw new Failure(`Module archive contains too many entries (maximum ${MAX_ARCHIVE_ENTRIES})`);
    }
  }

  /** Entries that systems and tools leave in archives. They are checked like the others and then skipped. */
  static isIgnored(name: string): boolean {
    return name
      .replace(/\/$/, '')
      .split('/')
      .some((part) => isLeftOut(part) || part.startsWith('._'));
  }

  add(entry: Entry): void {
    const { fileName: name, uncompressedSize } = entry;
    this.assertSafe(entry);
    this.names.add(name);
    if (ArchiveReview.isIgnored(name)) return;
    this.uncompressedBytes += uncompressedSize;
    if (this.uncompressedBytes > MAX_ARCHIVE_UNCOMPRESSED_BYTES) {
      const megabytes = MAX_ARCHIVE_UNCOMPRESSED_BYTES / 1024 ** 2;
      throw new Failure(`Module archive expands beyond ${megabytes} MB`);
    }
    const [, id, version, rest] = /^([^/]+)\/([^/]+)\/(.*)$/s.exec(name) ?? [];
    if (id === undefined || version === undefined) return;
    const key = `${id}@${version}`;
    this.packageBytes.set(key, (this.packageBytes.get(key) ?? 0) + uncompressedSize);
    if (rest === 'manifest.json') this.manifests.push({ id, version, entry });
  }

  private assertSafe(entry: Entry): void {
    const { fileName: name, externalFileAttributes, uncompressedSize, compressedSize } = entry;
    if (entry.isEncrypted()) throw new Failure('Encrypted ZIP entries are not supported');
    if (validateFileName(name) !== null) throw new Failure(`Unsafe ZIP entry: ${name}`);
    if (((externalFileAttributes >>> 16) & FILE_TYPE) === SYMBOLIC_LINK) {
      throw new Failure(`ZIP entries cannot be symbolic links: ${name}`);
    }
    if (uncompressedSize > MAX_ARCHIVE_ENTRY_BYTES) throw new Failure(`ZIP entry is too large: ${name}`);
    if (compressedSize > 0 && uncompressedSize / compressedSize > MAX_ARCHIVE_COMPRESSION_RATIO) {
      throw new Failure(`ZIP entry compression ratio is too high: ${name}`);
    }
    if (this.names.has(name)) throw new Failure(`Duplicate ZIP entry: ${name}`);
  }
}

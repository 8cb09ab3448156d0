import { createHash, randomBytes } from 'node:crypto';
import { open } from 'node:fs/promises';
import { join } from 'node:path';
import { ATTACHMENT_TOO_LARGE, MAX_ATTACHMENT_BYTES } from '../../contracts/attachments.ts';
import { Failure } from '../../node/failure.ts';

/**
 * Receives the files of a form upload. However large they are, only one chunk is in memory at a time, and nothing
 * beyond a limit is written to the disk.
 */

export const MAX_UPLOAD_BYTES = 100 * 1024 * 1024;
export const MAX_UPLOAD_FILES = 20;
const UPLOAD_TOO_LARGE = "Upload exceeds the 100 MB total limit\nPlease provide the file's path.";
const MAX_BOUNDARY_LENGTH = 200;
const MAX_HEADER_BYTES = 64 * 1024;

const LINE_BREAK = Buffer.from('\r\n');
const BLANK_LINE = Buffer.from('\r\n\r\n');
const LAST_DELIMITER_END = '--';

/** The parts of an HTTP request that an upload needs. */
export interface UploadRequest extends AsyncIterable<Buffer> {
  readonly headers: { readonly 'content-type'?: string | undefined };
}

export interface ReceivedFile {
  /** As the client sent it, which may include folders. */
  name: string;
  mimeType: string;
  /** The temporary path, until the file is taken over. */
  path: string;
  size: number;
  sha256: string;
}

/**
 * Writes each file in the body to `folder`. If the body is refused, it is still read to its end, because otherwise the
 * client would see a broken connection instead of the answer.
 */
export async function parseMultipart(request: UploadRequest, folder: string): Promise<ReceivedFile[]> {
  const chunks = request[Symbol.asyncIterator]();
  try {
    return await readFiles(new BodyReader(chunks), boundaryOf(request), folder);
  } finally {
    while (!(await chunks.next()).done);
  }
}

function boundaryOf({ headers }: UploadRequest): string {
  const [, quoted, plain] = /boundary=(?:"([^"]*)"|([^;]*))/i.exec(headers['content-type'] ?? '') ?? [];
  const boundary = quoted ?? plain?.trim();
  if (!boundary) throw new Failure('Expected multipart/form-data upload', { status: 415 });
  if (boundary.length > MAX_BOUNDARY_LENGTH) throw new Failure('Multipart boundary is too large');
  return `--${boundary}`;
}

async function readFiles(body: BodyReader, boundary: string, folder: string): Promise<ReceivedFile[]> {
  const files: ReceivedFile[] = [];
  const partEnd = Buffer.concat([LINE_BREAK, Buffer.from(boundary)]);
  await body.readTo(Buffer.from(boundary), ignore);
  while (true) {
    const end = (await body.take(2)).toString('latin1');
    if (end === LAST_DELIMITER_END) return files;
    if (end !== '\r\n') throw new Failure('Malformed multipart boundary');
    const { fileName, mimeType } = await readHeaders(body);
    if (fileName === undefined) {
      await body.readTo(partEnd, ignore);
      continue;
    }
    if (files.length === MAX_UPLOAD_FILES) {
      throw new Failure(`Upload exceeds the ${MAX_UPLOAD_FILES} file limit`, { status: 413 });
    }
    files.push({ name: fileName, mimeType, ...(await receiveFile(body, partEnd, folder)) });
  }
}

async function readHeaders(body: BodyReader): Promise<{ fileName: string | undefined; mimeType: string }> {
  const chunks: Buffer[] = [];
  let length = 0;
  await body.readTo(BLANK_LINE, (bytes) => {
    length += bytes.length;
    if (length > MAX_HEADER_BYTES) throw new Failure('Multipart headers are too large');
    chunks.push(bytes);
  });
  const lines = Buffer.concat(chunks).toString('utf8').split('\r\n');
  const disposition = lines.find((line) => /^content-disposition:/i.test(line)) ?? '';
  const [, fileName] = /[;\s]filename="([^"]*)"/i.exec(disposition) ?? [];
  const type = lines
    .find((line) => /^content-type:/i.test(line))
    ?.replace(/^[^:]*:/, '')
    .trim();
  // The type is later sent as a header, and told to the agent in a line of its own.
  return { fileName, mimeType: type && /^[\x20-\x7e]+$/.test(type) ? type : 'application/octet-stream' };
}

async function receiveFile(
  body: BodyReader,
  end: Buffer,
  folder: string,
): Promise<Omit<ReceivedFile, 'name' | 'mimeType'>> {
  const path = join(folder, `upload-${randomBytes(8).toString('hex')}.tmp`);
  const file = await open(path, 'wx', 0o600);
  try {
    const hash = createHash('sha256');
    let size = 0;
    await body.readTo(end, async (bytes) => {
      size += bytes.length;
      if (size > MAX_ATTACHMENT_BYTES) throw tooLarge(ATTACHMENT_TOO_LARGE);
      hash.update(bytes);
      await file.writeFile(bytes);
    });
    // The index will say that the file exists, and that must be true even after a power failure.
    await file.sync();
    return { path, size, sha256: hash.digest('hex') };
  } finally {
    await file.close();
  }
}

function ignore(): void {}

function tooLarge(message: string): Failure {
  return new Failure(message, { status: 413 });
}

/** Reads a body piece by piece up to a mark, which may be split between two chunks. */
class BodyReader {
  private readonly chunks: AsyncIterator<Buffer>;
  private pending: Buffer = Buffer.alloc(0);
  private received = 0;

  constructor(chunks: AsyncIterator<Buffer>) {
    this.chunks = chunks;
  }

  /** Passes everything before `mark` to `write` and skips the mark. */
  async readTo(mark: Buffer, write: (bytes: Buffer) => void | Promise<void>): Promise<void> {
    while (true) {
      const position = this.pending.indexOf(mark);
      // The mark may begin in the last bytes.
      const end = position < 0 ? Math.max(0, this.pending.length - mark.length + 1) : position;
      if (end > 0) await write(this.pending.subarray(0, end));
      if (position >= 0) {
        this.pending = this.pending.subarray(position + mark.length);
        return;
      }
      this.pending = this.pending.subarray(end);
      await this.receive();
    }
  }

  async take(length: number): Promise<Buffer> {
    while (this.pending.length < length) await this.receive();
    const bytes = this.pending.subarray(0, length);
    this.pending = this.pending.subarray(length);
    return bytes;
  }

  private async receive(): Promise<void> {
    const { done, value } = await this.chunks.next();
    if (done) throw new Failure('Incomplete multipart upload');
    this.received += value.length;
    if (this.received > MAX_UPLOAD_BYTES) throw tooLarge(UPLOAD_TOO_LARGE);
    this.pending = this.pending.length > 0 ? Buffer.concat([this.pending, value]) : value;
  }
}

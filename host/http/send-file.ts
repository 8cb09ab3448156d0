import { type BigIntStats, constants, fstatSync } from 'node:fs';
import { type FileHandle, open } from 'node:fs/promises';
import type { IncomingMessage, ServerResponse } from 'node:http';
import { pipeline } from 'node:stream/promises';
import { Failure } from '../../node/failure.ts';

const BLOCK_BYTES = 64 * 1024;
/** Without this flag, opening a named pipe would wait until somebody writes to it. Windows has no such files. */
const READ_AT_ONCE = constants.O_RDONLY | (constants.O_NONBLOCK ?? 0);
const RANGE = /^bytes=(\d*)-(\d*)$/;

/**
 * Answers with a file, or with the range of it that the request names. Exactly the announced number of bytes is sent:
 * if a log grows meanwhile, it must not run into the next answer on the connection, and if a file shrinks, the
 * connection is closed. If the path isn't a regular file, this throws before anything is sent.
 */
export async function sendFile(
  req: Pick<IncomingMessage, 'method' | 'headers'>,
  res: ServerResponse,
  path: string,
  headers: Record<string, string>,
): Promise<void> {
  const file = await open(path, READ_AT_ONCE);
  try {
    const info = fstatSync(file.fd, { bigint: true });
    if (!info.isFile()) throw new Failure('Not a file', { status: 404 });
    const size = Number(info.size);
    const common = { 'Accept-Ranges': 'bytes', ETag: versionOf(info), ...headers };
    // Whoever has the beginning of an earlier version gets the whole file, and not an end that doesn't belong to it.
    const isContinued = (req.headers['if-range'] ?? common.ETag) === common.ETag;
    const requested = isContinued ? req.headers.range : undefined;
    const range = requested ? byteRange(requested, size) : { start: 0, end: size - 1 };
    if (!range) {
      res.writeHead(416, { ...common, 'Content-Range': `bytes */${size}` });
      res.end();
      return;
    }
    const length = range.end - range.start + 1;
    res.writeHead(requested ? 206 : 200, {
      ...common,
      ...(requested && { 'Content-Range': `bytes ${range.start}-${range.end}/${size}` }),
      'Content-Length': length,
    });
    if (req.method === 'HEAD' || length === 0) res.end();
    else await sendBytes(res, file, range.start, length);
  } finally {
    await file.close();
  }
}

/** Identifies a file's content without reading it. It also changes when an older file takes its place. */
function versionOf({ size, mtimeNs, ctimeNs }: BigIntStats): string {
  return `"${[size, mtimeNs, ctimeNs].map((value) => value.toString(36)).join('-')}"`;
}

/** Returns the first and the last byte that the header requests, or nothing if the file has no such range. */
export function byteRange(header: string, size: number): { start: number; end: number } | undefined {
  const [, first, last] = RANGE.exec(header) ?? [];
  if (first === undefined || last === undefined || (first === '' && last === '')) return undefined;
  const start = first === '' ? Math.max(0, size - Number(last)) : Number(first);
  const end = first === '' || last === '' ? size - 1 : Math.min(Number(last), size - 1);
  return start < size && start <= end ? { start, end } : undefined;
}

async function sendBytes(res: ServerResponse, file: FileHandle, start: number, length: number): Promise<void> {
  try {
    if (length <= BLOCK_BYTES) {
      // Most answers fit into one block, and a stream would cost more than everything else here.
      const { buffer, bytesRead } = await file.read(Buffer.allocUnsafe(length), 0, length, start);
      if (bytesRead < length) res.destroy();
      else res.end(buffer);
      return;
    }
    const stream = file.createReadStream({ start, end: start + length - 1, autoClose: false });
    await pipeline(stream, res, { end: false });
    if (stream.bytesRead < length) res.destroy();
    else res.end();
  } catch {
    // The client went away, or reading failed after the head had been sent.
    res.destroy();
  }
}

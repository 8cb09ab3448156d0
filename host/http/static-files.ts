import { fstatSync } from 'node:fs';
import { open } from 'node:fs/promises';
import type { ServerResponse } from 'node:http';
import { extname, join, posix } from 'node:path';
import { pipeline } from 'node:stream/promises';
import { isWithin } from '../util/path.ts';

const BLOCK_BYTES = 64 * 1024;

export const MIME_TYPES = new Map([
  ['.html', 'text/html'],
  ['.css', 'text/css'],
  ['.js', 'application/javascript'],
  ['.mjs', 'application/javascript'],
  ['.json', 'application/json'],
  ['.png', 'image/png'],
  ['.jpg', 'image/jpeg'],
  ['.jpeg', 'image/jpeg'],
  ['.gif', 'image/gif'],
  ['.webp', 'image/webp'],
  ['.svg', 'image/svg+xml'],
  ['.ico', 'image/x-icon'],
  ['.woff', 'font/woff'],
  ['.woff2', 'font/woff2'],
  ['.wasm', 'application/wasm'],
]);

/**
 * Streams one file of the workbench. A path without an extension is one of the workbench's own pages and gets its
 * index; nothing outside `directory` is ever read.
 */
export async function serveWebClientFile(res: ServerResponse, directory: string, target: string): Promise<void> {
  const requested = decode(target.split('?', 1)[0] ?? '');
  if (requested === undefined) return writeText(res, 400, 'Bad Request');
  if (requested.split('/').includes('..')) return writeText(res, 403, 'Forbidden');
  const path = decode(posix.extname(requested) ? requested : '/index.html');
  if (path === undefined) return writeText(res, 400, 'Bad Request');
  const file = join(directory, path);
  if (!isWithin(directory, file)) return writeText(res, 403, 'Forbidden');

  const handle = await open(file).catch(() => undefined);
  if (!handle) return writeText(res, 404, 'Not Found');
  try {
    const status = fstatSync(handle.fd);
    if (!status.isFile()) return writeText(res, 404, 'Not Found');
    res.setHeader('Content-Type', MIME_TYPES.get(extname(file).toLowerCase()) ?? 'application/octet-stream');
    if (status.size > BLOCK_BYTES) {
      await pipeline(handle.createReadStream({ autoClose: false }), res);
    } else {
      // Most files fit into one block, and a stream costs more than all the rest of their answer.
      const { buffer, bytesRead } = await handle.read(Buffer.allocUnsafe(status.size), 0, status.size, 0);
      res.end(buffer.subarray(0, bytesRead));
    }
  } catch {
    // The client went away, or the disk failed after the head was sent: either way only the cut connection is left.
    res.destroy();
  } finally {
    await handle.close();
  }
}

export function writeText(res: ServerResponse, status: number, text: string): void {
  res.writeHead(status);
  res.end(text);
}

function decode(text: string): string | undefined {
  try {
    return decodeURIComponent(text);
  } catch {
    return undefined;
  }
}

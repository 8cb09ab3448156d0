import { randomUUID } from 'node:crypto';
import { readFile } from 'node:fs/promises';
import type { IncomingMessage, ServerResponse } from 'node:http';
import { extname, join, posix } from 'node:path';
import { isWithin } from '../../node/path.ts';
import { sendFile } from './send-file.ts';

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

/** The names of these files contain a hash of their content. */
const HASHED_FILE = /^\/assets\/[^/]+-[\w-]{8}\.\w+$/;

/** Marks an address that is opened for the first time, for which no browser can have a cached page. */
const FRESH_ADDRESS = /\?opened=/;

/** The page at such an address loads its files from a folder with a new name, so they can't be cached either. */
const FRESH_FOLDER = /^\/opened-[\w-]+(?=\/assets\/)/;

/**
 * Returns an address of the workbench that a browser must request from the host, whatever it has cached from other
 * programs on this port.
 */
export function freshAddress(base: string): string {
  return `${base}/?opened=${randomUUID()}`;
}

/**
 * Sends one file of the workbench. A path without an extension is one of the workbench's own pages and gets the index
 * file. Nothing outside `directory` is ever read.
 */
export async function serveWebClientFile(req: IncomingMessage, res: ServerResponse, directory: string): Promise<void> {
  const requested = decode((req.url ?? '/').split('?', 1)[0] ?? '');
  if (requested === undefined) return writeText(res, 400, 'Bad Request');
  if (requested.split('/').includes('..')) return writeText(res, 403, 'Forbidden');
  const path = decode(posix.extname(requested) ? requested.replace(FRESH_FOLDER, '') : '/index.html');
  if (path === undefined) return writeText(res, 400, 'Bad Request');
  const file = join(directory, path);
  if (!isWithin(directory, file)) return writeText(res, 403, 'Forbidden');

  const headers = {
    'Content-Type': MIME_TYPES.get(extname(file).toLowerCase()) ?? 'application/octet-stream',
    'Cache-Control': HASHED_FILE.test(path) ? 'max-age=31536000, immutable' : 'no-cache',
    // If a foreign page could show the workbench in a frame, clicks meant for that page would control an agent.
    'Content-Security-Policy': "frame-ancestors 'self'",
    // A foreign page that opened the workbench would otherwise keep access to its window and could replace its content.
    'Cross-Origin-Opener-Policy': 'same-origin-allow-popups',
  };
  const isFresh = path === '/index.html' && FRESH_ADDRESS.test(req.url ?? '');
  const sending = isFresh ? sendFreshPage(res, file, headers) : sendFile(req, res, file, headers);
  // This only fails before anything has been sent, which means that the file doesn't exist.
  await sending.catch(() => writeText(res, 404, 'Not Found'));
}

async function sendFreshPage(res: ServerResponse, file: string, headers: Record<string, string>): Promise<void> {
  const page = await readFile(file, 'utf8');
  res.writeHead(200, headers);
  res.end(page.replaceAll('"/assets/', `"/opened-${randomUUID()}/assets/`));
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

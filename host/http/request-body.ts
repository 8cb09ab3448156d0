import type { IncomingMessage } from 'node:http';
import { Failure } from '../../node/failure.ts';
import { requestUrl } from './request-url.ts';

const MEBIBYTE = 1024 * 1024;
/** The largest report, as the number of UTF-8 bytes of its HTML. */
export const REPORT_PDF_MAX_HTML_BYTES = 50 * MEBIBYTE;
const DEFAULT_BODY_BYTES = MEBIBYTE;
const SCREENSHOT_BODY_BYTES = 16 * MEBIBYTE;
const SCREENSHOT_PATH = /\/geo-screenshots(\/[^/]+\/respond)?$/;
const REPORT_PATH = /^\/api\/reports\/pdf(\/download)?$/;

/**
 * Reads and parses the JSON body. The limit depends on the request's path, and an empty body becomes an empty object.
 */
export function readBody(req: IncomingMessage): Promise<unknown> {
  const path = requestUrl(req)?.pathname ?? '';
  if (REPORT_PATH.test(path)) return readJsonBody(req, REPORT_PDF_MAX_HTML_BYTES + MEBIBYTE);
  return readJsonBody(req, SCREENSHOT_PATH.test(path) ? SCREENSHOT_BODY_BYTES : DEFAULT_BODY_BYTES);
}

export function readJsonBody(req: IncomingMessage, limit: number): Promise<unknown> {
  return new Promise((resolve, reject) => {
    let chunks: Buffer[] = [];
    let size = 0;
    req.on('data', (chunk: Buffer) => {
      size += chunk.length;
      if (size <= limit) {
        chunks.push(chunk);
      } else {
        // The rest is still received, but dropped. Otherwise a client that is still sending couldn't read the answer.
        chunks = [];
        reject(new Failure('Request body too large', { status: 413 }));
      }
    });
    req.on('end', () => {
      if (size > limit) return;
      try {
        resolve(size === 0 ? {} : JSON.parse(Buffer.concat(chunks, size).toString('utf8')));
      } catch (error) {
        reject(error);
      }
    });
    req.on('error', (error) => reject(req.complete ? error : new Error('Request aborted', { cause: error })));
    req.on('close', () => reject(new Error('Request aborted')));
  });
}

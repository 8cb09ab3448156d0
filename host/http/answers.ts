import type { ServerResponse } from 'node:http';
import { asRecord } from '../../contracts/common.ts';
import { logHostError, logHostEvent } from '../../node/diagnostic-log.ts';
import { failureCode, messageOf } from '../../node/failure.ts';

/** How the host answers over HTTP: with JSON bodies, and with the status and code that a failure carries. */

const DEFAULT_FAILURE_STATUS = 400;
const NO_ROOM = new Set(['ENOSPC', 'EDQUOT']);
const REFUSED = new Set(['EROFS', 'EACCES', 'EPERM']);
const REFUSAL_PERIOD_MS = 10 * 60_000;
const REFUSALS_IN_FULL = 10;
const LONGEST_ROUTE = 200;

let refusals = 0;

export function writeJson(
  res: ServerResponse,
  status: number,
  body: unknown,
  headers: Record<string, string> = {},
): void {
  if (status >= 400) logFailure(res, status, body);
  sendJson(res, status, body, headers);
}

/**
 * Refuses a request of a stranger or a foreign page, and ends its connection, for which the answer would stay the same.
 * After the first few, these are only counted, because whoever sends enough of them could otherwise replace the whole
 * log.
 */
export function refuse(res: ServerResponse, status: number, body: { error: string; code?: string }): void {
  if (refusals === 0) setTimeout(sumUpRefusals, REFUSAL_PERIOD_MS).unref();
  refusals += 1;
  if (refusals <= REFUSALS_IN_FULL) logFailure(res, status, body);
  sendJson(res, status, body, { Connection: 'close' });
}

function sumUpRefusals(): void {
  if (refusals > REFUSALS_IN_FULL) logHostEvent('warn', 'requests_refused', { requests: refusals });
  refusals = 0;
}

function logFailure(res: ServerResponse, status: number, body: unknown): void {
  const { error, code, path } = asRecord(body) ?? {};
  logHostEvent(status >= 500 ? 'error' : 'warn', 'http_failed', {
    status,
    method: res.req.method,
    route: res.req.url?.split('?', 1)[0]?.slice(0, LONGEST_ROUTE),
    code,
    path,
    message: typeof error === 'string' ? error : undefined,
  });
}

function sendJson(res: ServerResponse, status: number, body: unknown, headers: Record<string, string> = {}): void {
  const text = JSON.stringify(body);
  res.writeHead(status, {
    'Content-Type': 'application/json',
    'X-Content-Type-Options': 'nosniff',
    // With a known length, the answer is sent in one piece instead of four.
    'Content-Length': Buffer.byteLength(text),
    ...headers,
  });
  res.end(text);
}

/** Logs a failure and returns its message. */
export function errorMessage(error: unknown): string {
  logHostError('operation_failed', error);
  return explanation(error);
}

/** Returns the message of a failure, in words for people if the disk has refused something. */
export function explanation(error: unknown): string {
  return diskRefusal(error) ?? messageOf(error);
}

/** The system only names the reason. People also need to know what to do. */
function diskRefusal(error: unknown): string | undefined {
  const code = failureCode(error) ?? '';
  const { path, dest, syscall } = asRecord(error) ?? {};
  if (syscall === undefined) return undefined;
  const isFull = NO_ROOM.has(code);
  // A copy lacks room where it goes to.
  const file = isFull && typeof dest === 'string' ? dest : path;
  // The system knows no name for a file that was already open.
  if (typeof file !== 'string') return isFull ? 'The disk is full. Free some room on it and try again.' : undefined;
  // Files are written under another name first.
  const place = file.replace(/(?:\.bak)?\.[0-9a-f-]{36}\.tmp$/, '');
  if (isFull) return `There is no room left for ${place}. Free some on that disk and try again.`;
  if (REFUSED.has(code)) return `${place} can’t be changed (${code}). Check its permissions and its drive.`;
  return undefined;
}

export function errorStatus(error: unknown): number {
  const status = typeof error === 'object' && error !== null && 'status' in error ? error.status : undefined;
  return typeof status === 'number' ? status : DEFAULT_FAILURE_STATUS;
}

/**
 * Answers a request whose handler has failed unexpectedly. If the head has already been sent, only closing the
 * connection shows that something went wrong.
 */
export function writeFailure(res: ServerResponse, error: unknown, status = errorStatus(error)): void {
  const message = errorMessage(error);
  if (res.headersSent) res.destroy();
  else writeJson(res, status, { error: message, code: failureCode(error) });
}

/** Returns headers that keep a browser from running code in files of a workspace or a citation. */
export function resourceSecurityHeaders(mimeType: string): Record<string, string> {
  const isActive = mimeType === 'image/svg+xml' || mimeType.startsWith('text/html');
  return {
    'X-Content-Type-Options': 'nosniff',
    ...(isActive && { 'Content-Security-Policy': "sandbox; default-src 'none'; style-src 'unsafe-inline'" }),
  };
}

import type { ServerResponse } from 'node:http';
import { asRecord } from '../../contracts/common.ts';
import { logHostError, logHostEvent } from '../../node/diagnostic-log.ts';
import { failureCode, messageOf } from '../../node/failure.ts';

/** How the host answers over HTTP: JSON bodies, and failures with the status and code that they carry. */

const DEFAULT_FAILURE_STATUS = 400;

export function writeJson(
  res: ServerResponse,
  status: number,
  body: unknown,
  headers: Record<string, string> = {},
): void {
  if (status >= 400) {
    const { error, code, path } = asRecord(body) ?? {};
    logHostEvent(status >= 500 ? 'error' : 'warn', 'http_failed', {
      status,
      method: res.req.method,
      route: res.req.url?.split('?', 1)[0],
      code,
      path,
      message: typeof error === 'string' ? error : undefined,
    });
  }
  const text = JSON.stringify(body);
  res.writeHead(status, {
    'Content-Type': 'application/json',
    'X-Content-Type-Options': 'nosniff',
    // A known length spares the answer three of its four parts on the wire.
    'Content-Length': Buffer.byteLength(text),
    ...headers,
  });
  res.end(text);
}

/** The message of any failure value, which is logged on the way. */
export function errorMessage(error: unknown): string {
  logHostError('operation_failed', error);
  return messageOf(error);
}

export function errorStatus(error: unknown): number {
  const status = typeof error === 'object' && error !== null && 'status' in error ? error.status : undefined;
  return typeof status === 'number' ? status : DEFAULT_FAILURE_STATUS;
}

/** The last resort for a request whose handler failed. Once the head is out, only a cut connection tells the truth. */
export function writeFailure(res: ServerResponse, error: unknown, status = errorStatus(error)): void {
  const message = errorMessage(error);
  if (res.headersSent) res.destroy();
  else writeJson(res, status, { error: message, code: failureCode(error) });
}

/** Keeps a browser from running what a workspace or a citation holds. */
export function resourceSecurityHeaders(mimeType: string): Record<string, string> {
  const isActive = mimeType === 'image/svg+xml' || mimeType.startsWith('text/html');
  return {
    'X-Content-Type-Options': 'nosniff',
    ...(isActive && { 'Content-Security-Policy': "sandbox; default-src 'none'; style-src 'unsafe-inline'" }),
  };
}

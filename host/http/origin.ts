import type { IncomingMessage } from 'node:http';

const LOCAL_NAMES = ['127.0.0.1', 'localhost', '[::1]'];

/** Whether a request comes from the host's own page, or from a program that names no origin. */
export function isAllowedApiOrigin(req: IncomingMessage): boolean {
  const { origin, host } = req.headers;
  if (origin === undefined) return true;
  try {
    return new URL(origin).host === host;
  } catch {
    return false;
  }
}

/**
 * Whether the request was addressed to this machine by a name that nobody else can point at it. Without a login this is
 * all that keeps out a web page whose own name was made to lead to 127.0.0.1: its origin equals its `Host` header.
 */
export function hasLocalHostName(req: IncomingMessage): boolean {
  const name = req.headers.host?.replace(/:\d*$/, '').toLowerCase();
  return name !== undefined && LOCAL_NAMES.includes(name);
}

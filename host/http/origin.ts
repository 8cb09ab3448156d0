import type { IncomingMessage } from 'node:http';

/** Decides by the headers that a browser adds who may have caused a request. */

const LOCAL_ADDRESSES = ['127.0.0.1', '[::1]'];
const LOCALHOST = /^(?:[^:]+\.)?localhost\.?(:\d*)?$/i;
const OTHER_SITES = ['cross-site', 'same-site'];

/** Whether a request comes from the host's own page, or from a program that sends no origin. */
export function isAllowedApiOrigin(req: IncomingMessage): boolean {
  const { origin, host } = req.headers;
  if (isCalledLocalhost(req)) return false;
  if (origin === undefined) return true;
  try {
    return new URL(origin).host === host;
  } catch {
    return false;
  }
}

/**
 * Whether the request uses an address that always means this machine. A host name wouldn't do, because its owner can
 * point it at 127.0.0.1. The origin of that owner's page then equals its `Host` header, and without a login nothing
 * else keeps the page out.
 */
export function hasLocalAddress(req: IncomingMessage): boolean {
  return LOCAL_ADDRESSES.includes(req.headers.host?.replace(/:\d*$/, '') ?? '');
}

/**
 * Browsers try [::1] before 127.0.0.1 for "localhost". Another account that listens there could show a page with the
 * same origin as the host's, and would get the password that a user enters under that name.
 */
export function isCalledLocalhost(req: IncomingMessage): boolean {
  return LOCALHOST.test(req.headers.host ?? '');
}

/**
 * Returns an address of the same page that only this host can answer. The port is taken from the request, because a
 * tunnel may use a different one.
 */
export function unmistakableAddress(req: IncomingMessage, { pathname, search }: URL): string {
  const [, port = ''] = LOCALHOST.exec(req.headers.host ?? '') ?? [];
  const address = req.socket.localAddress === '::1' ? '[::1]' : '127.0.0.1';
  return `//${address}${port}${pathname}${search}`;
}

/**
 * Whether a page of another site made the browser send the request. For pictures, frames and new windows the browser
 * sends no origin, but the time that an answer takes says something about its content. Browsers send this header only
 * over HTTPS and to the machine's own addresses.
 */
export function isAskedByOtherSite(req: IncomingMessage): boolean {
  return OTHER_SITES.includes(String(req.headers['sec-fetch-site']));
}

import type { IncomingMessage } from 'node:http';

/** Who may have led a browser to make this request, by what the browser itself says of it. */

const LOCAL_ADDRESSES = ['127.0.0.1', '[::1]'];
const LOCALHOST = /^(?:[^:]+\.)?localhost\.?(:\d*)?$/i;
const OTHER_SITES = ['cross-site', 'same-site'];

/** Whether a request comes from the host's own page, or from a program that names no origin. */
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
 * Whether the request was addressed to this machine in a way that nobody else can point at it. Without a login this is all
 * that keeps out a web page whose own name was made to lead to 127.0.0.1: its origin equals its `Host` header.
 */
export function hasLocalAddress(req: IncomingMessage): boolean {
  return LOCAL_ADDRESSES.includes(req.headers.host?.replace(/:\d*$/, '') ?? '');
}

/**
 * Browsers look for "localhost" at [::1] before 127.0.0.1. Whichever account listens there gives them a page of the same
 * origin as the host's, and gets the password that is typed under that name.
 */
export function isCalledLocalhost(req: IncomingMessage): boolean {
  return LOCALHOST.test(req.headers.host ?? '');
}

/** The same page where only this host can answer. A tunnel may have given it another port than the one it listens on. */
export function unmistakableAddress(req: IncomingMessage, { pathname, search }: URL): string {
  const [, port = ''] = LOCALHOST.exec(req.headers.host ?? '') ?? [];
  const address = req.socket.localAddress === '::1' ? '[::1]' : '127.0.0.1';
  return `//${address}${port}${pathname}${search}`;
}

/**
 * Whether another site's page made the browser ask. For pictures, frames and new windows it names no origin, and the time
 * that an answer takes tells about its contents. It says this only to addresses over HTTPS and on the own machine.
 */
export function isAskedByOtherSite(req: IncomingMessage): boolean {
  return OTHER_SITES.includes(String(req.headers['sec-fetch-site']));
}

import type { IncomingMessage } from 'node:http';

/**
 * Parses the address of a request. Everybody must use this function, so that every check and every route sees the same
 * path: otherwise an escaped dot segment could pass a check as one path and reach the route of another. Returns nothing
 * for an invalid address.
 */
export function requestUrl(req: IncomingMessage): URL | undefined {
  const target = req.url || '/';
  try {
    // Without this, two slashes at the beginning would introduce a host name.
    return new URL(target.startsWith('/') ? `http://localhost${target}` : target, 'http://localhost');
  } catch {
    return undefined;
  }
}

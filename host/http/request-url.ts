import type { IncomingMessage } from 'node:http';

/**
 * The address of a request, parsed in this one place: every gate and every route must see the same path, or an escaped
 * dot segment passes a gate as one path and reaches the route of another. Nothing for a target that is no address.
 */
export function requestUrl(req: IncomingMessage): URL | undefined {
  const target = req.url || '/';
  try {
    // A target of two slashes would otherwise name a host.
    return new URL(target.startsWith('/') ? `http://localhost${target}` : target, 'http://localhost');
  } catch {
    return undefined;
  }
}

/**
 * Returns the cookies of a request by name. Parts that aren't pairs or can't be decoded are skipped. If a name occurs
 * more than once, the last one counts.
 */
export function parseCookies(header: string | undefined): Map<string, string> {
  const cookies = new Map<string, string>();
  for (const part of header?.split(';') ?? []) {
    const separator = part.indexOf('=');
    const name = part.slice(0, Math.max(separator, 0)).trim();
    if (!name) continue;
    try {
      cookies.set(name, decodeURIComponent(part.slice(separator + 1).trim()));
    } catch {
      // A malformed value belongs to somebody else's cookie.
    }
  }
  return cookies;
}

import { randomUuid } from './identity.ts';

const COOKIE = 'brelk_browser';
const YEAR_SECONDS = 365 * 24 * 60 * 60;

/**
 * Lets the host have this browser remove what other programs on its port have left there. That can take seconds, and only
 * the answer to this request waits for it. The host recognises the browser by a cookie, and asks for it once. The address
 * is one that needs the login: if that has changed, the browser asks for the new one. Returns whether the user has
 * declined to enter it.
 */
export async function clearForeignFiles(): Promise<{ isRefused: boolean }> {
  if (!document.cookie.includes(`${COOKIE}=`)) {
    // biome-ignore lint/suspicious/noDocumentCookie: pages over plain HTTP have no other way.
    document.cookie = `${COOKIE}=${randomUuid()}; path=/; max-age=${YEAR_SECONDS}; samesite=strict`;
  }
  const { status } = await fetch('/api/migration?clear-cache', { cache: 'no-store' });
  return { isRefused: status === 401 };
}

/** What a workspace file contains at the moment, without loading it. */

/**
 * Returns a text that differs for each version of the file, and is empty if there is no such file. Returns nothing if
 * the host can't say.
 */
export async function fileVersion(address: string): Promise<string | undefined> {
  try {
    const { ok, status, headers } = await fetch(address, { method: 'HEAD', cache: 'no-store' });
    if (ok) return headers.get('ETag') ?? '';
    return status === 401 || status >= 500 ? undefined : '';
  } catch {
    return undefined;
  }
}

/**
 * The address of an image in this version. A page that has once loaded an image shows it again for the same address,
 * whatever the host says about caching.
 */
export function versionedUrl(address: string, version: string): string {
  return version ? `${address}&${new URLSearchParams({ version })}` : address;
}

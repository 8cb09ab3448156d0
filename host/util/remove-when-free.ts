import { rm } from 'node:fs/promises';

/**
 * Removes a file, or a folder with everything in it, if it exists. Windows refuses this for a moment while a virus
 * scanner has any of it open.
 */
export function removeWhenFree(path: string | Buffer): Promise<void> {
  return rm(path, { recursive: true, force: true, maxRetries: 3, retryDelay: 100 });
}

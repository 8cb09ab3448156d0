import { rm } from 'node:fs/promises';

/** Removes a file or a folder with all in it, if there is one. Windows refuses for a moment while a scanner has any of it open. */
export function removeWhenFree(path: string): Promise<void> {
  return rm(path, { recursive: true, force: true, maxRetries: 3, retryDelay: 100 });
}

import { open, readdir } from 'node:fs/promises';
import { join } from 'node:path';
import { failureCode } from '../../node/failure.ts';

/**
 * Brings copies to the disk before their originals are removed. Until then, the system has them only in memory, and a
 * power cut would lose both.
 */

/** Most of the time is spent on waiting for the disk, which writes several files together. */
const FLUSHED_AT_ONCE = 16;
/** Windows can't flush folders, and some network drives can't flush anything. */
const UNSUPPORTED = new Set(['EPERM', 'EACCES', 'EISDIR', 'EINVAL', 'ENOTSUP', 'ENOSYS', 'EBADF']);

/** Flushes the content of a file, or the names in a folder. */
export async function flush(path: string): Promise<void> {
  try {
    const handle = await open(path, process.platform === 'win32' ? 'r+' : 'r');
    await handle.sync().finally(() => handle.close());
  } catch (error) {
    if (!UNSUPPORTED.has(failureCode(error) ?? '')) throw error;
  }
}

/** Flushes a folder with everything in it. Links aren't followed. */
export async function flushTree(folder: string): Promise<void> {
  const waiting = await pathsIn(folder);
  const flushNext = async () => {
    for (let path = waiting.pop(); path !== undefined; path = waiting.pop()) await flush(path);
  };
  await Promise.all(Array.from({ length: FLUSHED_AT_ONCE }, flushNext));
}

async function pathsIn(folder: string): Promise<string[]> {
  const paths = [folder];
  for (const entry of await readdir(folder, { withFileTypes: true })) {
    const path = join(folder, entry.name);
    if (entry.isDirectory()) paths.push(...(await pathsIn(path)));
    else if (entry.isFile()) paths.push(path);
  }
  return paths;
}

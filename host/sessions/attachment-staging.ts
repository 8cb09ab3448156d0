import { existsSync, mkdirSync, mkdtempSync, readdirSync, statSync } from 'node:fs';
import { rm } from 'node:fs/promises';
import { join, resolve } from 'node:path';
import { assertNotSymlink } from './attachment-index.ts';

const ABANDONED_MS = 24 * 60 * 60 * 1000;

/** A new folder for files that are on their way into the workspace. Its maker removes it. */
export function createStagingFolder(directory: string): string {
  const folder = stagingFolders(directory);
  mkdirSync(folder, { recursive: true, mode: 0o700 });
  return mkdtempSync(join(folder, 'request-'));
}

/** Removes what a host that ended in the middle has left behind. */
export async function removeAbandonedUploads(directory: string): Promise<void> {
  const folder = stagingFolders(directory);
  if (!existsSync(folder)) return;
  for (const path of readdirSync(folder).map((name) => join(folder, name))) {
    if (Date.now() - statSync(path).mtimeMs > ABANDONED_MS) await rm(path, { recursive: true, force: true });
  }
}

function stagingFolders(directory: string): string {
  const metadata = join(resolve(directory), '.brelk');
  const folder = join(metadata, 'attachment-tmp');
  assertNotSymlink(metadata);
  assertNotSymlink(folder);
  return folder;
}

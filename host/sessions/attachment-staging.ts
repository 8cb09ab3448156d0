import { mkdirSync, mkdtempSync } from 'node:fs';
import { join, resolve } from 'node:path';
import { assertNotSymlink } from './attachment-index.ts';

/** Creates a folder for files on their way into the workspace. The caller must remove it. */
export function createStagingFolder(directory: string): string {
  const folder = stagingFolders(directory);
  mkdirSync(folder, { recursive: true, mode: 0o700 });
  return mkdtempSync(join(folder, 'request-'));
}

function stagingFolders(directory: string): string {
  const metadata = join(resolve(directory), '.brelk');
  const folder = join(metadata, 'attachment-tmp');
  assertNotSymlink(metadata);
  assertNotSymlink(folder);
  return folder;
}

import { constants, lstatSync } from 'node:fs';
import { cp, readdir, rm, rmdir } from 'node:fs/promises';
import { join } from 'node:path';
import { hashFile } from '../../node/asset-integrity.ts';
import { relativePosixPath } from '../../node/path.ts';
import { renameWhenFree } from '../../node/rename-when-free.ts';
import { flush, flushTree } from '../util/flush.ts';
import { removeWhenFree } from '../util/remove-when-free.ts';
import { createStagingFolder } from './attachment-staging.ts';
import { type ResultKind, resultFolders } from './result-copies.ts';

/**
 * Copies the user's files from a conversation's own storage to the workspace that it enters, unless their name is taken
 * there. Hidden files are left out, because a repository or a program's settings would change the character of the
 * other workspace. Returns a function that removes the originals: if the conversation later returns to the storage, it
 * must not find outdated files. That function returns what stayed, relative to the storage.
 */
export async function bringOwnFiles(
  kinds: readonly ResultKind[],
  storage: string,
  workspace: string,
): Promise<() => Promise<string[]>> {
  // These are copied separately.
  const excluded = new Set(['.brelk', 'attachments', ...resultFolders(kinds, storage)]);
  const isOwn = (path: string) => {
    const relative = relativePosixPath(storage, path);
    return !relative.startsWith('.') && !excluded.has(relative);
  };
  const staging = createStagingFolder(workspace);
  try {
    await cp(storage, staging, {
      recursive: true,
      preserveTimestamps: true,
      verbatimSymlinks: true,
      mode: constants.COPYFILE_FICLONE,
      filter(path) {
        const info = lstatSync(path);
        return isOwn(path) && (info.isDirectory() || info.isFile() || info.isSymbolicLink());
      },
    });
    await flushTree(staging);
    await placeMissing(staging, workspace);
  } finally {
    await removeWhenFree(staging);
  }
  return async () => {
    const left = await removeCopied(storage, workspace, isOwn);
    const names = left.map((path) => relativePosixPath(storage, path));
    return names.filter((name) => !excluded.has(name)).sort();
  };
}

async function placeMissing(from: string, to: string): Promise<void> {
  for (const entry of await readdir(from, { withFileTypes: true })) {
    const [staged, target] = [join(from, entry.name), join(to, entry.name)];
    const existing = lstatSync(target, { throwIfNoEntry: false });
    if (!existing) await renameWhenFree(staged, target);
    else if (entry.isDirectory() && existing.isDirectory()) await placeMissing(staged, target);
  }
  await flush(to);
}

/** Removes the files of which the other folder has an identical copy. Returns what has none. */
async function removeCopied(from: string, to: string, isOwn: (path: string) => boolean): Promise<string[]> {
  const left: string[] = [];
  for (const entry of await readdir(from, { withFileTypes: true })) {
    const [original, copy] = [join(from, entry.name), join(to, entry.name)];
    const existing = isOwn(original) ? lstatSync(copy, { throwIfNoEntry: false }) : undefined;
    if (entry.isDirectory() && existing?.isDirectory()) {
      left.push(...(await removeCopied(original, copy, isOwn)));
      if ((await readdir(original)).length === 0) await rmdir(original);
    } else if (entry.isFile() && existing?.isFile() && (await hashFile(original)) === (await hashFile(copy))) {
      await rm(original);
    } else if (!(entry.isSymbolicLink() && existing?.isSymbolicLink())) {
      left.push(original);
    }
  }
  return left;
}

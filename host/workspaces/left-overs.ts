import { existsSync } from 'node:fs';
import { readdir, stat } from 'node:fs/promises';
import { join } from 'node:path';
import { removeWhenFree } from '../util/remove-when-free.ts';
import { workspaceMetadataPath } from '../util/workspace-metadata.ts';

/**
 * The folders of a workspace that contain unfinished work, with its names. Work that ends regularly removes its files.
 */
const STAGING: readonly [folder: string, names: RegExp][] = [
  ['.brelk', /^(?:moving|same-folder)-/],
  ['.brelk/attachment-tmp', /^/],
  ['.brelk/geo-resources', /^\.publishing-/],
  ['.brelk/video-output', /^/],
];
/** Nothing in progress takes this long, neither in this host nor in another. */
const ABANDONED_MS = 24 * 60 * 60 * 1000;

/** Removes from a workspace what killed hosts and agents have left of their work. */
export async function removeLeftOvers(directory: string): Promise<void> {
  for (const [relative, names] of STAGING) {
    const folder = workspaceMetadataPath(directory, relative);
    if (!existsSync(folder)) continue;
    for (const name of await readdir(folder)) {
      if (!names.test(name)) continue;
      const path = join(folder, name);
      if (Date.now() - (await stat(path)).mtimeMs > ABANDONED_MS) await removeWhenFree(path);
    }
  }
}

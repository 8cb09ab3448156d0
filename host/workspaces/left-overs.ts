import { existsSync } from 'node:fs';
import { readdir, stat } from 'node:fs/promises';
import { join } from 'node:path';
import { removeWhenFree } from '../util/remove-when-free.ts';
import { workspaceMetadataPath } from '../util/workspace-metadata.ts';

/** Where unfinished work lies in a workspace, and under which names. Whoever ends in order removes it. */
const STAGING: readonly [folder: string, names: RegExp][] = [
  ['.brelk', /^moving-/],
  ['.brelk/attachment-tmp', /^/],
  ['.brelk/geo-resources', /^\.publishing-/],
  ['.brelk/video-output', /^/],
];
/** Nothing takes so long that is still under way, in this host or in another. */
const ABANDONED_MS = 24 * 60 * 60 * 1000;

/** Removes from a workspace what hosts and agents that were killed have left of their work. */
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

import { realpathSync } from 'node:fs';
import type { WorkspaceEntry } from '../../contracts/workspace.ts';
import { comparablePath } from '../../node/path.ts';

/**
 * The real directories of all workspaces that aren't deleted, as they were at one moment. Resolving them makes a check
 * for overlaps expensive, so code that reads many workspaces at once resolves them once and passes this on.
 */
export class LiveDirectories {
  private readonly overlaps = new Map<string, string>();

  constructor(entries: readonly WorkspaceEntry[]) {
    const places = entries
      .filter(({ state }) => state !== 'deleted')
      .map(({ workspaceId, path }) => ({ workspaceId, path, directory: comparablePath(realPath(path)) }))
      // In this order, the contents of a directory directly follow it.
      .sort((first, second) => (first.directory < second.directory ? -1 : 1));
    const around: typeof places = [];
    for (const place of places) {
      while (around.length > 0 && !place.directory.startsWith(around.at(-1)?.directory ?? '')) around.pop();
      const outer = around.at(-1);
      if (outer) this.overlaps.set(outer.workspaceId, place.path).set(place.workspaceId, outer.path);
      around.push(place);
    }
  }

  /** Returns the path of another workspace that is inside this one's directory or around it, if there is one. */
  overlapping(workspaceId: string): string | undefined {
    return this.overlaps.get(workspaceId);
  }
}

/**
 * If a directory is gone, its former path counts. The native function needs one call, instead of one for each folder
 * above the directory.
 */
function realPath(path: string): string {
  try {
    return realpathSync.native(path);
  } catch {
    return path;
  }
}

import { realpathSync } from 'node:fs';
import type { WorkspaceEntry } from '../../contracts/workspace.ts';
import { areNested, comparablePath } from '../util/path.ts';

/**
 * The real directories of all workspaces that aren't deleted, as they were at one moment. Resolving them is what makes a
 * check for overlaps expensive: whoever reads many workspaces in one go resolves them once and hands this on.
 */
export class LiveDirectories {
  private readonly directories: ReadonlyMap<string, string>;

  constructor(entries: readonly WorkspaceEntry[]) {
    this.directories = new Map(
      entries
        .filter(({ state }) => state !== 'deleted')
        .map(({ workspaceId, path }) => [workspaceId, comparablePath(realPath(path))]),
    );
  }

  /** Whether another workspace than this one lies in the directory or around it. */
  overlapsAnother(workspaceId: string, directory: string): boolean {
    const own = comparablePath(realPath(directory));
    for (const [id, other] of this.directories) {
      if (id !== workspaceId && areNested(own, other)) return true;
    }
    return false;
  }
}

/** A directory that is gone counts where it was. Natively this is one call instead of one for each folder above it. */
function realPath(path: string): string {
  try {
    return realpathSync.native(path);
  } catch {
    return path;
  }
}

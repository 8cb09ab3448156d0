import type { WorkspaceEntry } from '../../../contracts/workspace.ts';
import { placeOf, type SeenFolder } from '../../../node/drives.ts';
import { comparablePath } from '../../../node/path.ts';

/**
 * The real directories of all workspaces that aren't deleted, as they were at one moment. Resolving them makes a check
 * for overlaps expensive, so code that reads many workspaces at once resolves them once and passes this on.
 */
export class LiveDirectories {
  private readonly overlaps = new Map<string, WorkspaceEntry[]>();

  /** What other drives have just said about their folders, so that nobody has to wait for them again. */
  readonly seen: ReadonlyMap<string, SeenFolder>;

  constructor(entries: readonly WorkspaceEntry[], seen: LiveDirectories['seen'] = new Map()) {
    this.seen = seen;
    const places = entries
      .filter(({ state }) => state !== 'deleted')
      .map((entry) => ({ entry, directory: comparablePath(placeOf(entry.path)) }))
      // In this order, the contents of a directory directly follow it.
      .sort((first, second) => (first.directory < second.directory ? -1 : 1));
    const around: typeof places = [];
    for (const place of places) {
      while (around.length > 0 && !place.directory.startsWith(around.at(-1)?.directory ?? '')) around.pop();
      for (const outer of around) {
        this.overlapping(outer.entry.workspaceId).push(place.entry);
        this.overlapping(place.entry.workspaceId).push(outer.entry);
      }
      around.push(place);
    }
  }

  /** Returns the other workspaces that are inside this one's directory or around it. */
  overlapping(workspaceId: string): WorkspaceEntry[] {
    const known = this.overlaps.get(workspaceId) ?? [];
    this.overlaps.set(workspaceId, known);
    return known;
  }
}

import { lstatSync } from 'node:fs';
import type { WorkspaceEntry } from '../../contracts/workspace.ts';
import { isSamePath, toPosixPath } from '../../node/path.ts';
import { realPath } from '../util/location.ts';
import { mayBeAway } from '../util/remembered-place.ts';
import { followMark, markDirectory } from './folders/reserved-directory.ts';
import { entryOfPeople, type WorkspaceStore } from './workspace-store.ts';

/**
 * Called at the start of a host. The list follows tasks that people have renamed, and folders that are now reached
 * through a link. Everything else waits until somebody chooses its folder: what looks like the workspace may be a
 * backup, with the original on a drive that is away.
 */
export function followRenamedWorkspaces(store: WorkspaceStore): Promise<void> {
  return store.followWorkspaces((entry) => {
    const { path, state, kind, directoryOwnership } = entry;
    if (state !== 'ready') return entry;
    const real = realPath(path);
    if (real !== undefined && !isSamePath(real, path)) return throughLink(store, entry, toPosixPath(real));
    const isTask = kind === undefined && directoryOwnership === undefined;
    if (!isTask || store.folders.isThere(entry) || mayBeAway(path)) return entry;
    const renamed = store.folders.renamedFrom(entry);
    return renamed === undefined ? entry : ownedByPeople(entry, renamed);
  });
}

function throughLink(store: WorkspaceStore, entry: WorkspaceEntry, real: string): WorkspaceEntry {
  const moved = { ...entry, path: real };
  if (!store.folders.isIn(real, entry)) return entry;
  // Whoever has left a link in the folder's place has moved the folder itself, and not one around it.
  if (lstatSync(entry.path).isSymbolicLink()) return ownedByPeople(entry, real);
  followMark(moved, entry.path);
  return moved;
}

function ownedByPeople(entry: WorkspaceEntry, path: string): WorkspaceEntry {
  const moved = entryOfPeople(entry.workspaceId, path, entry);
  markDirectory(moved);
  return moved;
}

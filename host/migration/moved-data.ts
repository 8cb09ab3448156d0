import { existsSync } from 'node:fs';
import { basename, dirname, join, relative } from 'node:path';
import type { WorkspaceEntry } from '../../contracts/workspace.ts';
import type { MigrationInventory, MigrationItem, MigrationScope } from '../../contracts/workspace-migration.ts';
import { isSilent } from '../../node/drives.ts';
import { conflict } from '../../node/failure.ts';
import { readJsonObject } from '../../node/json-storage.ts';
import { isSamePath, isWithin, toPosixPath } from '../../node/path.ts';
import { location } from '../util/location.ts';
import { mayBeAway } from '../util/remembered-place.ts';
import { ClosedWorkspaces } from '../workspaces/folders/closed-workspaces.ts';
import { followMark } from '../workspaces/folders/reserved-directory.ts';
import type { WorkspaceStore } from '../workspaces/workspace-store.ts';

/**
 * People rename their home, restore it from a backup or bring it to a new computer, and the data folder comes along.
 * The inventory remembers where the data was. It is changed only after everything else has followed, so if the host is
 * killed in between, the next one goes on.
 */
export interface DataMove {
  from: string;
  to: string;
}

/** Returns nothing if the data is where the inventory remembers it. */
export function dataMove(
  stored: Pick<MigrationInventory, 'scopes'> | undefined,
  present: string,
): DataMove | undefined {
  const [from, ...others] = new Set(stored?.scopes.map(({ userData }) => userData));
  if (from === undefined || (from === present && others.length === 0)) return undefined;
  if (others.length === 0) return { from, to: present };
  throw conflict('metadata_corrupt', 'Migration inventory belongs to another user-data directory.');
}

/** Returns the ids of everything that the data lists, or nothing if that can't be read. */
export function idsIn(userData: string): string[] | undefined {
  if (isSilent(userData)) return undefined;
  try {
    const { entries = [] } = readJsonObject(join(userData, 'workspaces.json')) as { entries?: WorkspaceEntry[] };
    const inventory = readJsonObject(join(userData, 'migrations/workspace-v1/state.json')) as {
      items?: MigrationItem[];
    };
    const workspaces = [...entries, ...new ClosedWorkspaces(userData).all()];
    return [...workspaces.map(({ workspaceId }) => workspaceId), ...(inventory.items ?? []).map(({ id }) => id)];
  } catch {
    return undefined;
  }
}

/**
 * Returns where something is now if it moved together with the data. For example, if the data came with its home, so
 * did everything else in that home.
 */
function movedPath(path: string, { from, to }: DataMove): string {
  for (let [former, present] = [from, to]; ; [former, present] = [dirname(former), dirname(present)]) {
    if (isWithin(former, path)) return toPosixPath(join(present, relative(former, path)));
    if (basename(former) !== basename(present) || former === dirname(former)) return path;
  }
}

/** Returns where something is if it was copied with the data. Links lead to what belongs to the original. */
export function copiedPath(path: string, move: DataMove): string | undefined {
  const copied = movedPath(path, move);
  return copied !== path && isSamePath(location(copied), copied) ? copied : undefined;
}

/**
 * Lets the list follow everything that has moved together with the data. What lies in the data folder has certainly
 * moved. Any other folder has if its records are at the new place, and it is certainly gone from the former one, or is
 * the very same folder. Otherwise it may be a backup.
 */
export function followData(store: WorkspaceStore, move: DataMove): Promise<void> {
  return store.followWorkspaces((entry) => {
    const moved = { ...entry, path: movedPath(entry.path, move) };
    const isSame = () => store.lists.isOf(moved.path, entry.workspaceId, entry.path);
    const isGone = () =>
      entry.state === 'ready' && !store.folders.isThere(entry) && (isSame() || !mayBeAway(entry.path));
    const hasMoved = isWithin(move.from, entry.path) || (store.folders.isIn(moved.path, entry) && isGone());
    if (!hasMoved) return entry;
    followMark(moved, entry.path);
    return moved;
  });
}

/** Returns the inventory as it is for the data's present place. */
export function followedInventory(stored: MigrationInventory, move: DataMove, isCopy: boolean): MigrationInventory {
  const isOwn = (path: string) => !isCopy || copiedPath(path, move) !== undefined;
  const follow = (path: string) => {
    const moved = movedPath(path, move);
    return isCopy || isWithin(move.from, path) || (!existsSync(path) && existsSync(moved)) ? moved : path;
  };
  const scopes = stored.scopes
    .filter(({ sessionsDirectory }) => isOwn(sessionsDirectory))
    .map(
      ({ agentDir, sessionsDirectory, workspaceRoots }): MigrationScope => ({
        userData: move.to,
        agentDir: follow(agentDir),
        sessionsDirectory: follow(sessionsDirectory),
        workspaceRoots: [...new Set(workspaceRoots.filter(isOwn).map(follow))].sort(),
      }),
    );
  const items = stored.items
    .filter(({ path }) => isOwn(path))
    .map((item) => ({
      ...item,
      path: follow(item.path),
      sessionsDirectory: follow(item.sessionsDirectory),
      protectedPaths: [...new Set(item.protectedPaths.map(follow))],
      report: item.report === null ? null : follow(item.report),
    }));
  return { ...stored, scopes, items, report: follow(stored.report) };
}

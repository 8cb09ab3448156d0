import { existsSync } from 'node:fs';
import { basename, dirname, join, relative } from 'node:path';
import type { WorkspaceEntry } from '../../contracts/workspace.ts';
import type { MigrationInventory, MigrationItem, MigrationScope } from '../../contracts/workspace-migration.ts';
import { conflict } from '../../node/failure.ts';
import { readJsonObject } from '../../node/json-storage.ts';
import { isWithin, toPosixPath } from '../../node/path.ts';
import { isSameFolder, mayBeAway } from '../util/remembered-place.ts';
import { followMark } from '../workspaces/reserved-directory.ts';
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

/**
 * Throws if the data is only a copy, and the original is still there. Both would use the same folders, and a deletion
 * here would remove what the original needs. If they have nothing in common, there is nothing to lose.
 */
export function assertNotCopied({ from, to }: DataMove): void {
  if (isSameFolder(from, to)) return;
  const own = new Set(idsIn(to));
  const others = idsIn(from);
  if (others && !others.some((id) => own.has(id))) return;
  throw conflict(
    'data_copied',
    `This data is a copy: the original is still in ${from}, and both would change the same folders. Start the original. Or, to go on with the copy in ${to}, rename the folder of the original first.`,
  );
}

/** Returns the ids of everything that the data lists, or nothing if that can't be read. */
function idsIn(userData: string): string[] | undefined {
  try {
    const { entries = [] } = readJsonObject(join(userData, 'workspaces.json')) as { entries?: WorkspaceEntry[] };
    const inventory = readJsonObject(join(userData, 'migrations/workspace-v1/state.json')) as {
      items?: MigrationItem[];
    };
    return [...entries.map(({ workspaceId }) => workspaceId), ...(inventory.items ?? []).map(({ id }) => id)];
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

/**
 * Lets the list follow everything that has moved together with the data. What lies in the data folder has certainly
 * moved. Any other folder has if its records are at the new place, and it is certainly gone from the former one.
 * Otherwise it may be a backup.
 */
export function followData(store: WorkspaceStore, move: DataMove): Promise<void> {
  return store.followWorkspaces((entry) => {
    const moved = { ...entry, path: movedPath(entry.path, move) };
    const isGone = () => entry.state === 'ready' && !store.folders.isThere(entry) && !mayBeAway(entry.path);
    const hasMoved = isWithin(move.from, entry.path) || (store.folders.isIn(moved.path, entry) && isGone());
    if (!hasMoved) return entry;
    followMark(moved, entry.path);
    return moved;
  });
}

/** Returns the inventory as it is for the data's present place. */
export function followedInventory(stored: MigrationInventory, move: DataMove): MigrationInventory {
  const follow = (path: string) => {
    const moved = movedPath(path, move);
    return isWithin(move.from, path) || (!existsSync(path) && existsSync(moved)) ? moved : path;
  };
  const scopes = stored.scopes.map(
    ({ agentDir, sessionsDirectory, workspaceRoots }): MigrationScope => ({
      userData: move.to,
      agentDir: follow(agentDir),
      sessionsDirectory: follow(sessionsDirectory),
      workspaceRoots: [...new Set(workspaceRoots.map(follow))].sort(),
    }),
  );
  const items = stored.items.map((item) => ({
    ...item,
    path: follow(item.path),
    sessionsDirectory: follow(item.sessionsDirectory),
    protectedPaths: [...new Set(item.protectedPaths.map(follow))],
    report: item.report === null ? null : follow(item.report),
  }));
  return { ...stored, scopes, items, report: follow(stored.report) };
}

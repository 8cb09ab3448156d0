import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { canBeListed, type WorkspaceEntry } from '../../contracts/workspace.ts';
import type { MigrationInventory, MigrationScope } from '../../contracts/workspace-migration.ts';
import { askDrives } from '../../node/drives.ts';
import { conflict } from '../../node/failure.ts';
import { isSamePath, isWithin } from '../../node/path.ts';
import { readFirstRow } from '../util/first-row.ts';
import { historySources } from '../util/history-files.ts';
import { isSameFolder, mayBeAway } from '../util/remembered-place.ts';
import { followMark } from '../workspaces/folders/reserved-directory.ts';
import { renameDirectory } from '../workspaces/histories/history-binding.ts';
import type { WorkspaceStore } from '../workspaces/workspace-store.ts';
import { copiedPath, type DataMove, idsIn } from './moved-data.ts';

/**
 * People also copy their home, to another place or for another account, and then use both. A copy works only in what
 * was copied with it. Everything else belongs to the original until somebody chooses its folder here, and a wrong guess
 * costs no more than that choice.
 */

/** There may be thousands of histories, and most of the time is spent waiting for the disk. */
const FOLLOWED_AT_ONCE = 16;

/**
 * Whether this is a copy whose original is still there, or can't be seen. Throws if both would write the same histories,
 * because those weren't copied.
 */
export async function isCopied(
  store: WorkspaceStore,
  move: DataMove,
  { scopes }: Pick<MigrationInventory, 'scopes'>,
  { sessionsDirectory }: MigrationScope,
): Promise<boolean> {
  const { from, to } = move;
  await askDrives([from, ...scopes.map((other) => other.sessionsDirectory)]);
  if (isSameFolder(to, from)) return false;
  const own = new Set(idsIn(to));
  const isThere = idsIn(from)?.some((id) => own.has(id)) ?? true;
  const isShared = (other: MigrationScope) =>
    isSamePath(sessionsDirectory, other.sessionsDirectory) || isSameFolder(sessionsDirectory, other.sessionsDirectory);
  if (!scopes.some(isShared)) {
    // Data that lists nothing loses nothing, and must not search the original's folders.
    if (isThere || own.size === 0) return true;
    const entries = existsSync(store.catalogFile) ? store.catalog().entries : [];
    const hasMoved = ({ workspaceId, path }: WorkspaceEntry) =>
      store.lists.isOf(copiedPath(path, move) ?? '', workspaceId, path);
    return store.closed.isSeparated(move, entries) || (mayBeAway(from) && !entries.some(hasMoved));
  }
  if (!isThere) return false;
  throw conflict(
    'data_copied',
    `This data is a copy: the original is still in ${from}, and both would change the same folders. Start the original. Or, to go on with the copy in ${to}, rename the folder of the original first.`,
  );
}

/**
 * Separates the copy from its original. If the host is killed meanwhile, the next one goes on, and nobody works in the
 * folders of the original in between.
 */
export async function separateCopy(store: WorkspaceStore, move: DataMove): Promise<void> {
  const { closed } = store;
  const { entries } = store.catalog();
  if (closed.isSeparated(move, entries)) return;
  const histories = historySources(store.sessionsDirectory, () => {}).values();
  const followHistories = async () => {
    for (const { file } of histories) {
      const place = placeInHistory(file);
      const copied = place && copiedPath(place, move);
      if (copied) await renameDirectory(file, copied);
    }
  };
  await Promise.all(Array.from({ length: FOLLOWED_AT_ONCE }, followHistories));
  const own = entries.flatMap((entry) => copiedEntry(store, entry, move) ?? []);
  closed.separate(move, own, entries);
  await store.relist(own);
}

function placeInHistory(file: string): string | undefined {
  try {
    return readFirstRow(file)?.cwd;
  } catch {
    // Opening the conversation shows what is wrong with its history.
    return undefined;
  }
}

/** Returns the workspace at its place in the copy, or nothing if its folder wasn't copied or both share it. */
function copiedEntry({ folders }: WorkspaceStore, entry: WorkspaceEntry, move: DataMove): WorkspaceEntry | undefined {
  if (entry.state === 'deleted') return entry;
  const path = copiedPath(entry.path, move);
  if (path === undefined || !canBeListed(path)) return undefined;
  const isThere = isWithin(move.from, entry.path) || folders.isIn(path, entry);
  if (!isThere || isSameFolder(join(path, '.brelk'), join(entry.path, '.brelk'))) return undefined;
  const copied = { ...entry, path };
  followMark(copied, entry.path);
  return copied;
}

/** Lists again what belonged to an original that is gone by now. */
export async function openAbandoned(store: WorkspaceStore): Promise<void> {
  const all = store.closed.all();
  await askDrives(all.map(({ original }) => original));
  for (const { workspaceId, path, original } of all) {
    const isGone = !mayBeAway(original) && !existsSync(original);
    if (!isGone && !isSamePath(original, store.userDataDirectory)) continue;
    // If another workspace needs its place, choosing the folder says so.
    await store.listAbsent(workspaceId, path).then(
      () => store.closed.forget(workspaceId),
      () => {},
    );
  }
}

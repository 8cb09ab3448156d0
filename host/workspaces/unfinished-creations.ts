import { existsSync } from 'node:fs';
import { dirname } from 'node:path';
import type { WorkspaceEntry } from '../../contracts/workspace.ts';
import { logHostError } from '../../node/diagnostic-log.ts';
import { isSilent } from '../../node/drives.ts';
import { failureCode } from '../../node/failure.ts';
import { mutateJson } from '../../node/json-storage.ts';
import { UNFINISHED_LOCK_MS } from '../../node/write-lease.ts';
import { editCurrent } from './current-edits.ts';
import { reservedManifest, takeBackDirectory } from './folders/reserved-directory.ts';
import { creationLock, overlaps } from './workspace-places.ts';
import type { WorkspaceStore } from './workspace-store.ts';

/**
 * Creations that were never finished, because their host was killed or the disk was full. Their reservations would
 * block the folder for good, so workspaces that were written completely are opened, and all others are removed.
 */

/**
 * Called at the start of a host, before anything is created. A creation that can't be settled is left for a later
 * start.
 */
export async function settleCreations(store: WorkspaceStore): Promise<void> {
  let entries: readonly WorkspaceEntry[];
  try {
    ({ entries } = store.catalog());
  } catch {
    // Before the first start there is no catalog. Any other problem is reported when the data is opened.
    return;
  }
  const locked: WorkspaceEntry[] = [];
  for (const entry of entries) {
    if (isSilent(entry.path)) continue;
    if (!isUnfinished(entry) && !isStillLocked(store, entry)) continue;
    await settleCreation(store, entry).catch((error) => {
      if (failureCode(error) === 'writer_busy') locked.push(entry);
      else report(entry, error);
    });
  }
  if (locked.length === 0) return;
  // Usually a host was killed before it signed this lock. By now, the lock has been released.
  const again = async () => {
    for (const entry of locked) await settleCreation(store, entry).catch((error) => report(entry, error));
  };
  setTimeout(again, UNFINISHED_LOCK_MS + 1_000).unref();
}

/** Called when a new request needs a folder. A creation that failed there must not block the next one. */
export async function settleCreationsAround(store: WorkspaceStore, directory: string): Promise<void> {
  for (const entry of store.catalog().entries) {
    if (isUnfinished(entry) && overlaps(entry, directory)) await settleCreation(store, entry);
  }
}

/** Entries without a request belong to a move or a conversion, which completes them. */
export function isUnfinished({ state, creationRequestId }: WorkspaceEntry): boolean {
  return state === 'creating' && creationRequestId !== null;
}

/** A host that was killed after finishing its work has left its lock, often in one of the user's folders. */
function isStillLocked({ userDataDirectory }: WorkspaceStore, entry: WorkspaceEntry): boolean {
  return entry.creationRequestId !== null && existsSync(`${creationLock(entry, userDataDirectory)}.orbanquel-lock`);
}

async function settleCreation(store: WorkspaceStore, reserved: WorkspaceEntry): Promise<void> {
  const { workspaceId, path, directoryOwnership } = reserved;
  // If the drive isn't available, parts of the creation may be invisible at the moment.
  if (!existsSync(directoryOwnership === 'external' ? path : dirname(path))) return;
  await mutateJson(creationLock(reserved, store.userDataDirectory), async () => {
    // The process that held the lock may have finished the creation.
    const entry = store.catalog().entries.find((candidate) => candidate.workspaceId === workspaceId);
    if (!entry || !isUnfinished(entry)) return;
    if (existsSync(path)) {
      const manifest = reservedManifest(path, entry);
      if (manifest) {
        await store.publishWorkspace(workspaceId, manifest);
        return;
      }
      await takeBackDirectory(entry);
    }
    await editCurrent(() =>
      store.editCatalog(store.catalog().revision, (catalog) => {
        catalog.entries = catalog.entries.filter((candidate) => candidate.workspaceId !== workspaceId);
      }),
    );
  });
}

function report({ path }: WorkspaceEntry, error: unknown): void {
  logHostError('creation_cleanup_failed', error, { path });
}

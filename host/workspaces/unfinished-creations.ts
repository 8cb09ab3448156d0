import { existsSync } from 'node:fs';
import { dirname } from 'node:path';
import type { WorkspaceEntry } from '../../contracts/workspace.ts';
import { logHostError } from '../../node/diagnostic-log.ts';
import { failureCode } from '../../node/failure.ts';
import { mutateJson, UNFINISHED_LOCK_MS } from '../../node/json-storage.ts';
import { editCurrent } from './current-edits.ts';
import { reservedManifest, takeBackDirectory } from './reserved-directory.ts';
import { creationLock, overlaps } from './workspace-places.ts';
import type { WorkspaceStore } from './workspace-store.ts';

/**
 * Creations that never came to their end, because their host was killed or the disk was full. Their reservations would keep
 * everybody from the folder for good: what is written in full is opened, all else is taken back.
 */

/** For the start of a host, before anybody creates. One that can't be settled stays for another start. */
export async function settleCreations(store: WorkspaceStore): Promise<void> {
  let entries: readonly WorkspaceEntry[];
  try {
    ({ entries } = store.catalog());
  } catch {
    // There is none before the first start. What else may be wrong with it is told when the data is opened.
    return;
  }
  const locked: WorkspaceEntry[] = [];
  for (const entry of entries) {
    if (!isUnfinished(entry) && !isStillLocked(store, entry)) continue;
    await settleCreation(store, entry).catch((error) => {
      if (failureCode(error) === 'writer_busy') locked.push(entry);
      else report(entry, error);
    });
  }
  if (locked.length === 0) return;
  // Mostly a lock that its host was killed over before it was signed: by then it is given up.
  const again = async () => {
    for (const entry of locked) await settleCreation(store, entry).catch((error) => report(entry, error));
  };
  setTimeout(again, UNFINISHED_LOCK_MS + 1_000).unref();
}

/** For a new request that wants a folder: one creation that failed in it doesn't keep it from the next. */
export async function settleCreationsAround(store: WorkspaceStore, directory: string): Promise<void> {
  for (const entry of store.catalog().entries) {
    if (isUnfinished(entry) && overlaps(entry, directory)) await settleCreation(store, entry);
  }
}

/** Without a request it belongs to a move or to a conversion, which completes it. */
function isUnfinished({ state, creationRequestId }: WorkspaceEntry): boolean {
  return state === 'creating' && creationRequestId !== null;
}

/** A host that was killed after all was done has left its lock, often in a folder of the user's. */
function isStillLocked({ userDataDirectory }: WorkspaceStore, entry: WorkspaceEntry): boolean {
  return entry.creationRequestId !== null && existsSync(`${creationLock(entry, userDataDirectory)}.orbanquel-lock`);
}

async function settleCreation(store: WorkspaceStore, reserved: WorkspaceEntry): Promise<void> {
  const { workspaceId, path, directoryOwnership } = reserved;
  // On a drive that is away there may be more of it than can be seen now.
  if (!existsSync(directoryOwnership === 'external' ? path : dirname(path))) return;
  await mutateJson(creationLock(reserved, store.userDataDirectory), async () => {
    // Whoever held the lock may have completed it.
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

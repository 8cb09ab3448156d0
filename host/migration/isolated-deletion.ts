/*
 * Carries out one confirmed request to delete an isolated source. The request is checked before
 * anything is read, and the item is read once to learn which directories to wait for, then again
 * when their turn has come. Under the deletion hold the folder goes first, then the history files,
 * and the inventory entry last, so an interrupted deletion still has an entry from which it can be
 * repeated. The boundary checks only read: they throw at the first objection, before anything in a
 * folder that still has content is removed.
 */
import { existsSync, lstatSync, realpathSync, rmSync, type Stats } from 'node:fs';
import { dirname, resolve } from 'node:path';
import type { JsonRecord } from '../../contracts/common.ts';
import { integer, text } from '../../contracts/parser-kit.ts';
import type { MigrationItem } from '../../contracts/workspace-migration.ts';
import { conflict } from '../../node/failure.ts';
import { readJsonObject } from '../../node/json-storage.ts';
import { isWithin, toPosixPath } from '../../node/path.ts';
import { assertWorkspaceProcessesStopped } from '../processes/process-inspection.ts';
import { protectedPathsOf } from '../util/history-files.ts';
import { locationOrPath } from '../util/location.ts';
import { WORKSPACE_MANIFEST, workspaceMetadataPath } from '../util/workspace-metadata.ts';
import { assertNoNestedWorkspace } from '../workspaces/deletion/deletion-boundary.ts';
import { isEmptied, removeEmptied, removeTaskDirectory } from '../workspaces/folders/task-directory.ts';
import { whileHeldForDeletion } from '../workspaces/running/held-directories.ts';
import { readHeaders } from './history-headers.ts';
import { type MigrationContext, migrationItem } from './migration-context.ts';
import { inTurn, itemDirectories } from './migration-decisions.ts';
import { OWNER_MARKER } from './migration-files.ts';
import { reportFile } from './prepared-report.ts';

/**
 * Deletes a folder that the user has isolated, together with its histories. The application must have created the
 * folder itself, it must contain no other workspace, and no other conversation may refer to it. All this is checked
 * twice, before and after looking for running processes.
 */

const NOT_OURS =
  'Nothing proves that Orbanquel Agent created this folder, so it doesn’t delete it. You can delete it yourself.';
const OVERLAP = 'This folder overlaps another workspace, so it isn’t deleted. Move one of them out of the other first.';

const isRequestId = text(200);
const isRevision = integer(0);

export async function deleteIsolatedSource(
  context: MigrationContext,
  id: string,
  { confirm, requestId, expectedRevision }: JsonRecord,
): Promise<{ deleted: true; id: string }> {
  // A requestId of blanks counts as missing. The revision is compared with undefined instead of
  // being tested for truth, because 0 is a valid revision.
  if (confirm !== true || !isRequestId(requestId)?.trim() || isRevision(expectedRevision) === undefined) {
    const message = 'Deleting an isolated source requires explicit confirmation, requestId and revision.';
    throw conflict('invalid_deletion_confirmation', message);
  }
  const item = isolatedItem(context, id);
  // lstat doesn't follow links, so a path that is missing or is a symbolic link isn't among the
  // directories to wait for.
  const directories = itemDirectories(
    item,
    (path) => lstatSync(path, { throwIfNoEntry: false })?.isDirectory() ?? false,
  );
  await inTurn(context, directories, async () => {
    // The item may have changed while this request waited for its turn, so the first reading no
    // longer counts. If the user saw revision 4 and the item is now at 5, nothing is deleted.
    const current = isolatedItem(context, id);
    if (current.revision !== expectedRevision) {
      const message = 'The isolated source changed. Refresh migration diagnostics before deleting it.';
      throw conflict('workspace_revision_conflict', message);
    }
    await deleteItem(context, current);
  });
  return { deleted: true, id };
}

function isolatedItem(context: MigrationContext, id: string): MigrationItem {
  const item = migrationItem(context, id);
  if (item.state !== 'isolated') {
    throw conflict('invalid_migration_action', 'Only an isolated migration source can be deleted here.');
  }
  if (!item.workspaceId) throw conflict('workspace_missing', 'The isolated source has no workspace identity.');
  return item;
}

async function deleteItem(context: MigrationContext, item: MigrationItem): Promise<void> {
  const { migration, gate } = context;
  const workspaceId = String(item.workspaceId);
  // This must come before any removal: an entry in the catalog means that the workspace is in
  // normal use, even if the inventory still calls its source isolated.
  if (migration.store.readCatalog().entries.some((entry) => entry.workspaceId === workspaceId)) {
    throw conflict('invalid_migration_action', 'Published workspaces use the normal deletion lifecycle.');
  }
  await whileHeldForDeletion(gate, { directory: item.path, workspaceId }, async () => {
    // A repeated run may find the folder or some of the histories already gone. It skips those and
    // goes on to the inventory entry.
    if (existsSync(item.path)) await deleteDirectory(context, item);
    for (const { key } of item.histories) {
      const file = workspaceMetadataPath(item.sessionsDirectory, key);
      // Only a regular file is removed. A link or a directory in its place is left alone.
      if (lstatSync(file, { throwIfNoEntry: false })?.isFile()) rmSync(file);
    }
    await migration.updateItem(item.id, (stored, inventory) => {
      // The entry is found by object identity, so `stored` must be the very object in this list.
      // For a copy, indexOf would give -1, and splice would remove the last item instead.
      inventory.items.splice(inventory.items.indexOf(stored), 1);
    });
  });
  try {
    rmSync(reportFile(migration.scope.userData, item), { force: true });
  } catch {
    // The source is gone, and a report about it does no harm.
  }
}

async function deleteDirectory(context: MigrationContext, item: MigrationItem): Promise<void> {
  const identity = lstatSync(item.path);
  // The path must lead to the folder without any symbolic link. If /a/link points to /a/real, the
  // path /a/link/b resolves to /a/real/b and is refused, because the deletion would reach a place
  // that the item doesn't name.
  if (!identity.isDirectory() || realpathSync(item.path) !== resolve(item.path)) {
    throw conflict('workspace_identity_conflict', NOT_OURS);
  }
  // A host that was killed in the last steps has left nothing that could prove whose the folder was.
  if (isEmptied(item.path)) return removeEmptied(item.path);
  await isolatedDeletionBoundary(context, item);
  await assertWorkspaceProcessesStopped(item.path, context.pythonCommand);
  // Looking for processes takes time, and another folder may have been put at the same path
  // meanwhile. The checks made before would then say nothing about it.
  if (!isSameDirectory(identity, lstatSync(item.path))) {
    throw conflict('workspace_identity_conflict', 'The isolated directory was replaced before deletion.');
  }
  await isolatedDeletionBoundary(context, item);
  await removeTaskDirectory(item.path);
}

/**
 * The file system can give the inode number of a deleted directory to a new one, so the time of
 * creation is compared too.
 */
function isSameDirectory(first: Stats, second: Stats): boolean {
  return first.dev === second.dev && first.ino === second.ino && first.birthtimeMs === second.birthtimeMs;
}

/** Throws unless the whole directory may be deleted. */
async function isolatedDeletionBoundary(context: MigrationContext, item: MigrationItem): Promise<void> {
  const { migration } = context;
  // Works in both directions: for /w/a, both /w and /w/a/b overlap, but /w/b doesn't.
  const overlaps = (path: string) => isWithin(path, item.path) || isWithin(item.path, path);
  if (migration.store.readCatalog().entries.some(({ path }) => overlaps(locationOrPath(path)))) {
    throw busy(OVERLAP);
  }
  const { items, scopes } = migration.read();
  // The item itself is left out, as it would always overlap. Items of other kinds are not judged
  // by their path here; the headers of the histories are read below.
  if (items.some(({ id, kind, path }) => id !== item.id && kind === 'workspace' && overlaps(path))) {
    throw busy(OVERLAP);
  }
  await assertNoNestedWorkspace(item.path, [WORKSPACE_MANIFEST, OWNER_MARKER]);

  const { directoryOwnership, version, workspace, parent } = readJsonObject(
    workspaceMetadataPath(item.path, OWNER_MARKER),
  );
  // The marker names the folder and its real parent, so it proves nothing once copied elsewhere:
  // one written for /w/a is refused in /w/b. A marker without directoryOwnership is accepted if
  // the rest agrees.
  const isOwned =
    directoryOwnership !== 'external' &&
    version === 1 &&
    workspace === item.path &&
    parent === toPosixPath(realpathSync(dirname(item.path)));
  if (!isOwned) {
    throw conflict('workspace_ownership_unproven', NOT_OURS);
  }
  // Scopes can share a sessions directory, which is then read only once.
  for (const sessionsDirectory of new Set(scopes.map((scope) => scope.sessionsDirectory))) {
    await assertNoOtherHistory(item, sessionsDirectory, overlaps);
  }
}

async function assertNoOtherHistory(
  item: MigrationItem,
  sessionsDirectory: string,
  overlaps: (path: string) => boolean,
): Promise<void> {
  for await (const { key, header } of readHeaders(sessionsDirectory)) {
    // Keys are relative to their sessions directory, so the same key in another directory belongs
    // to another conversation.
    const own =
      sessionsDirectory === item.sessionsDirectory ? item.histories.find((history) => history.key === key) : undefined;
    if (header instanceof Error) {
      // An unreadable header stops the deletion only if it belongs to this item or its error names
      // a path that overlaps the folder. Other damaged histories don't block it.
      if (own || protectedPathsOf(header)?.some(overlaps)) throw header;
    } else if (own) {
      if (header.cwd !== item.path || header.id !== own.headerId || header.sha256 !== own.headerSha256) {
        throw conflict(
          'history_identity_mismatch',
          'A conversation of this folder has changed since it was isolated, so the folder isn’t deleted.',
        );
      }
    } else if (overlaps(header.cwd)) {
      throw busy('Another conversation of an earlier version is in this folder, so it isn’t deleted.');
    }
  }
}

function busy(message: string) {
  return conflict('workspace_busy', message);
}

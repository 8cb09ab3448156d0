/*
 * Joins a leftover history to a workspace that is already published. The folder in the history's
 * header leads to the catalog entry, and that to the published item whose identity the plan uses.
 * The order of the writes matters: first the conversation's files, then the workspace's list, so
 * that the list never names a conversation whose files are still unwritten, and the inventory
 * last, so that an interrupted run still finds its item.
 */
import type { MigrationItem } from '../../contracts/workspace-migration.ts';
import { conflict } from '../../node/failure.ts';
import { writeJsonAtomic } from '../../node/json-storage.ts';
import { historyHeader } from '../util/history-files.ts';
import { workspaceMetadataPath } from '../util/workspace-metadata.ts';
import { editCurrent } from '../workspaces/current-edits.ts';
import type { MigrationContext } from './migration-context.ts';
import { planWorkspaceMigration } from './migration-plan.ts';

/**
 * Adds a conversation to the workspace in whose folder it was begun with the earlier version, after the folder had been
 * taken over. If this is interrupted, it can be repeated: the conversation keeps its id, and exists once the workspace's
 * list names it.
 */
export async function takeLateHistory(context: MigrationContext, item: MigrationItem): Promise<MigrationItem> {
  const { migration, convertCitations, ending } = context;
  const { store } = migration;
  const [history] = item.histories;
  const { cwd } = historyHeader(item.sessionsDirectory, history?.key ?? '');
  const { items } = migration.inventoryFile.committed();
  const workspaceId = store.catalog().entries.find(({ path }) => path === cwd)?.workspaceId;
  const own = items.find((other) => other.stage === 'published' && other.workspaceId === workspaceId);
  // Both are tested, because without a catalog entry workspaceId is undefined and could equal that
  // of a published item that has none.
  if (!own || !workspaceId) throw conflict('workspace_missing', 'Migration source is unavailable.');
  const { directory } = store.readWorkspace(workspaceId);
  // The plan covers only the late histories, since they replace those of the published item, and
  // it uses the directory where the workspace is now.
  const { manifest, writes } = await planWorkspaceMigration({
    item: { ...own, path: directory, histories: item.histories },
    isLate: true,
    preparedAt: new Date().toISOString(),
    singleHistoryProven: false,
    convertCitations,
    ending,
  });
  for (const { relative, value } of writes) {
    // Other planned files are not written, because the workspace already exists and its list is
    // edited below.
    const isPrivate = relative.startsWith('.brelk/conversations/');
    if (isPrivate) writeJsonAtomic(workspaceMetadataPath(directory, relative), value as object);
  }
  // The revision is read inside the callback, so each call edits against the current one.
  await editCurrent(() =>
    store.editWorkspace(workspaceId, store.readWorkspace(workspaceId).manifest.revision, ({ conversations }) => {
      // After an interruption the list may already name the conversation, and it must not appear
      // twice.
      const known = new Set(conversations.map(({ id }) => id));
      conversations.push(...manifest.conversations.filter(({ id }) => !known.has(id)));
    }),
  );
  return migration.updateItem(item.id, (stored, { items }) => {
    // `own` comes from an earlier reading, so its counterpart in this inventory is looked up by
    // id.
    items.find(({ id }) => id === own.id)?.histories.push(...stored.histories);
    items.splice(items.indexOf(stored), 1);
    Object.assign(stored, { state: 'ready', error: null });
  });
}

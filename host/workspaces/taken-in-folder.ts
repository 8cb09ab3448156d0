import { rm } from 'node:fs/promises';
import type { ConversationRecord, WorkspaceEntry } from '../../contracts/workspace.ts';
import { logHostError } from '../../node/diagnostic-log.ts';
import { readJsonObject, replaceFileAtomic } from '../../node/json-storage.ts';
import { workspaceMetadataPath } from '../util/workspace-metadata.ts';
import { editCurrent } from './current-edits.ts';
import { copiedRecords } from './folders/copied-records.ts';
import { hideFromGit, markDirectory } from './folders/reserved-directory.ts';
import type { WorkspaceStore } from './workspace-store.ts';

/**
 * What follows when the list has followed a workspace into a folder: the owner mark, the histories, and conversations
 * of which only this copy is left. All of it can be repeated, so the next choice of the folder completes it.
 */
export async function settleInFolder(store: WorkspaceStore, entry: WorkspaceEntry): Promise<void> {
  const { workspaceId, path } = entry;
  await store.completeList(entry);
  if (entry.directoryOwnership === 'external') markDirectory(entry);
  hideFromGit(path);
  await bringCopied(store, entry);
  for (const conversation of store.readWorkspace(workspaceId).manifest.conversations) {
    if (conversation.state === 'deleted') continue;
    // If this fails, opening the conversation tries again, and says what is wrong.
    await store.followHistory(path, conversation).catch((error) => {
      logHostError('history_not_followed', error, { conversationId: conversation.id });
    });
  }
}

/**
 * A copied folder doesn't have the original's conversations. They come once the original is gone and off the list,
 * because then nobody else has them.
 */
async function bringCopied(store: WorkspaceStore, { workspaceId, path }: WorkspaceEntry): Promise<void> {
  for (const { file, records } of copiedRecords(path)) {
    const { entries } = store.catalog();
    if (entries.some((entry) => entry.workspaceId === records.id)) continue;
    try {
      if (store.folders.identifyRecords(path, records, entries).kind !== 'workspace') continue;
    } catch {
      // Another folder may be the one that should get the conversations.
      continue;
    }
    const isFree = (record: ConversationRecord) => {
      try {
        return record.state !== 'deleted' && store.inspectHistory(path, record).sessionFile !== null;
      } catch {
        return false;
      }
    };
    const found = records.conversations.filter(isFree);
    if (found.length === 0) continue;
    await editCurrent(() =>
      store.editWorkspace(workspaceId, store.readWorkspace(workspaceId).manifest.revision, ({ conversations }) => {
        const known = new Set(conversations.map(({ id }) => id));
        conversations.push(...found.filter(({ id }) => !known.has(id)));
      }),
    );
    // The others may only be missing until their histories are restored.
    const missing = records.conversations.filter((record) => record.state !== 'deleted' && !found.includes(record));
    if (missing.length > 0) replaceFileAtomic(file, JSON.stringify({ ...records, conversations: missing }));
    else await rm(file, { force: true });
    // It would still name the others after their deletion.
    await rm(`${file}.bak`, { force: true });
  }
}

/** Returns the id under which the folder's citations are registered, if there are any. */
export function citationRegistryIn(directory: string): string | undefined {
  try {
    const { sessionId } = readJsonObject(workspaceMetadataPath(directory, '.brelk/citations.json'));
    return typeof sessionId === 'string' && sessionId.trim() !== '' ? sessionId.trim() : undefined;
  } catch {
    return undefined;
  }
}

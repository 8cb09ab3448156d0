import { lstatSync } from 'node:fs';
import { rm } from 'node:fs/promises';
import { basename } from 'node:path';
import { asRecord } from '../../../contracts/common.ts';
import { boolean, digest, matching, nullable, oneOf, type Reader, shape, text } from '../../../contracts/parser-kit.ts';
import { CONVERSATION_ID, type ConversationRecord, WORKSPACE_ID } from '../../../contracts/workspace.ts';
import { isUnreadable, readJsonObject } from '../../../node/json-storage.ts';
import { workspaceCreationDigest } from '../../util/workspace-metadata.ts';
import { editCurrent } from '../current-edits.ts';
import type { WorkspaceRuntimeLease } from '../running/runtime-lease.ts';
import type { WorkspaceStore } from '../workspace-store.ts';
import type { PrivateFiles } from './private-state.ts';

/**
 * The journal of one move. It is written when everything has been copied and before anything is changed, and removed
 * when the move is complete. Whoever finds it can finish the move or undo it, and can tell if the disk matches neither.
 */
export interface TransferIntent {
  schemaVersion: 1;
  conversationId: string;
  /** Whether the conversation had a history. If so, its first line says whether the move was committed. */
  historyExists: boolean;
  source: TransferSide;
  target: TransferSide;
}

export interface TransferSide {
  workspaceId: string;
  directory: string;
  rootIdentity: string;
  /** The generation of the runtime lease that the move holds on the directory. */
  generation: string;
  /** The conversation's record as it is, or will be, in this side's manifest. */
  record: ConversationRecord;
  /** Null if the conversation has no private files. */
  privateFiles: PrivateFiles | null;
}

const privateFiles: Reader<PrivateFiles> = (value) => {
  const files = asRecord(value);
  return files && Object.values(files).every((sha256) => digest(sha256)) ? (files as PrivateFiles) : undefined;
};

/** The rest of a record is only needed if a manifest has lost it, and is checked when it is written there. */
const recordReader: Reader<ConversationRecord> = (value) => {
  const record = asRecord(value);
  const isUsable = typeof record?.id === 'string' && typeof asRecord(record.history)?.key === 'string';
  return isUsable ? (record as unknown as ConversationRecord) : undefined;
};

const side = shape<TransferSide>({
  workspaceId: matching(WORKSPACE_ID, 100),
  directory: text(),
  rootIdentity: digest,
  generation: matching(/^[0-9a-f-]{36}$/, 36),
  record: recordReader,
  privateFiles: nullable(privateFiles),
});

const intent = shape<TransferIntent>({
  schemaVersion: oneOf([1]),
  conversationId: matching(CONVERSATION_ID, 100),
  historyExists: boolean,
  source: side,
  target: side,
});

/** Returns nothing if the journal is damaged. Throws if it can't be read now. */
export function readTransferIntent(file: string): TransferIntent | undefined {
  try {
    const stored = intent(readJsonObject(file));
    const names = [stored?.conversationId, stored?.source.record.id, stored?.target.record.id];
    return names.every((id) => id === basename(file, '.json')) ? stored : undefined;
  } catch (error) {
    if (isUnreadable(error)) throw error;
    return undefined;
  }
}

/**
 * Only earlier versions compare this. The number of a drive changes when it is plugged in again, so the identity in the
 * workspace's own records is what counts.
 */
export function moveRootIdentity(directory: string): string {
  const { dev, ino, birthtimeMs } = lstatSync(directory);
  return workspaceCreationDigest([dev, ino, birthtimeMs]);
}

/** Removes the conversation from a workspace's manifest. If it was deleted there, that stays known. */
export async function dropRecord(store: WorkspaceStore, workspaceId: string, conversationId: string): Promise<void> {
  const isDropped = ({ id, state }: ConversationRecord) => id === conversationId && state !== 'deleted';
  if (!store.readWorkspace(workspaceId).manifest.conversations.some(isDropped)) return;
  await editCurrent(() =>
    store.editWorkspace(workspaceId, store.readWorkspace(workspaceId).manifest.revision, (manifest) => {
      manifest.conversations = manifest.conversations.filter((record) => !isDropped(record));
    }),
  );
}

/** The stop is recorded while the directories are still held, so a crash after this point leaves nothing to recover. */
export async function clearJournal(file: string, leases: readonly WorkspaceRuntimeLease[] = []): Promise<void> {
  for (const lease of leases) lease.checkpointStopped();
  await rm(`${file}.bak`, { force: true });
  await rm(file, { force: true });
}

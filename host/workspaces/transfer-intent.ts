import { lstatSync } from 'node:fs';
import { rm } from 'node:fs/promises';
import { basename } from 'node:path';
import { asRecord } from '../../contracts/common.ts';
import { boolean, digest, matching, nullable, oneOf, type Reader, shape, text } from '../../contracts/parser-kit.ts';
import {
  CONVERSATION_ID,
  type ConversationRecord,
  parseWorkspaceManifestStructured,
  WORKSPACE_ID,
} from '../../contracts/workspace.ts';
import { conflict } from '../../node/failure.ts';
import { readJsonObject } from '../../node/json-storage.ts';
import { workspaceCreationDigest } from '../util/workspace-metadata.ts';
import { editCurrent } from './current-edits.ts';
import type { PrivateFiles } from './private-state.ts';
import type { WorkspaceRuntimeLease } from './runtime-lease.ts';
import type { WorkspaceStore } from './workspace-store.ts';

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

type StoredSide = Omit<TransferSide, 'record'> & { record: object };

const privateFiles: Reader<PrivateFiles> = (value) => {
  const files = asRecord(value);
  return files && Object.values(files).every((sha256) => digest(sha256)) ? (files as PrivateFiles) : undefined;
};

const side = shape<StoredSide>({
  workspaceId: matching(WORKSPACE_ID, 100),
  directory: text(),
  rootIdentity: digest,
  generation: matching(/^[0-9a-f-]{36}$/, 36),
  record: asRecord,
  privateFiles: nullable(privateFiles),
});

const intent = shape<Omit<TransferIntent, 'source' | 'target'> & { source: StoredSide; target: StoredSide }>({
  schemaVersion: oneOf([1]),
  conversationId: matching(CONVERSATION_ID, 100),
  historyExists: boolean,
  source: side,
  target: side,
});

/** Reads the journal after checking that both sides are still the workspaces for which it was written. */
export function readTransferIntent(file: string, store: WorkspaceStore): TransferIntent {
  const stored = intent(readJsonObject(file));
  if (!stored || basename(file) !== `${stored.conversationId}.json`) throw unverifiable();
  const { conversationId } = stored;
  const source = verifiedSide(stored.source, conversationId, store);
  const target = verifiedSide(stored.target, conversationId, store);
  if (source.workspaceId === target.workspaceId || source.record.history.key !== target.record.history.key) {
    throw unverifiable();
  }
  return { ...stored, source, target };
}

function verifiedSide(stored: StoredSide, conversationId: string, store: WorkspaceStore): TransferSide {
  const { directory, manifest } = store.readWorkspace(stored.workspaceId);
  if (directory !== stored.directory || moveRootIdentity(directory) !== stored.rootIdentity) throw unverifiable();
  const { value } = parseWorkspaceManifestStructured({ ...manifest, conversations: [stored.record] });
  const [record] = value?.conversations ?? [];
  if (record?.id !== conversationId) throw unverifiable();
  return { ...stored, record };
}

/**
 * Only compared with other results of this function, because deletions write a directory's identity in another form.
 */
export function moveRootIdentity(directory: string): string {
  const info = lstatSync(directory);
  if (!info.isDirectory()) {
    throw conflict('workspace_identity_conflict', 'Move directory is no longer a plain directory.');
  }
  return workspaceCreationDigest([info.dev, info.ino, info.birthtimeMs]);
}

export function unverifiable() {
  return conflict('metadata_corrupt', 'Conversation move intent cannot be verified.');
}

/** Removes the conversation from one side's manifest, where it must still match the journal. */
export async function dropRecord(
  store: WorkspaceStore,
  { workspaceId, record }: TransferSide,
  changed: () => Error,
): Promise<void> {
  await editCurrent(() =>
    store.editWorkspace(workspaceId, store.readWorkspace(workspaceId).manifest.revision, (manifest) => {
      const current = manifest.conversations.find(({ id }) => id === record.id);
      if (current && !isSameRecord(current, record)) throw changed();
      manifest.conversations = manifest.conversations.filter((conversation) => conversation !== current);
    }),
  );
}

export function isSameRecord(first: ConversationRecord, second: ConversationRecord): boolean {
  return workspaceCreationDigest(first) === workspaceCreationDigest(second);
}

/** The stop is recorded while the directories are still held, so a crash after this point leaves nothing to recover. */
export async function clearJournal(file: string, leases: readonly WorkspaceRuntimeLease[]): Promise<void> {
  for (const lease of leases) lease.checkpointStopped();
  await rm(`${file}.bak`, { force: true });
  await rm(file, { force: true });
}

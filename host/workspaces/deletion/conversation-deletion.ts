/*
 * Takes a single conversation out of its workspace in recorded steps, so that a repeated request
 * can resume after a failure. Control runs from `delete`, which checks the request and gets the
 * conversation stopped and the directory held, to `deleteConversation`, which goes through the
 * stages `frozen`, `invocations-cleaned` and `history-cleaned` and then writes the tombstone. The
 * steps share no state in memory: the manifest record carries the stage, the request's id and the
 * last error, and later steps read it again through the store.
 */
import { readdir } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import type { ConversationRecord } from '../../../contracts/workspace.ts';
import { conflict } from '../../../node/failure.ts';
import { mutateJson } from '../../../node/json-storage.ts';
import { removeWhenFree } from '../../util/remove-when-free.ts';
import { WORKSPACE_MANIFEST, workspaceMetadataPath } from '../../util/workspace-metadata.ts';
import { editCurrent } from '../current-edits.ts';
import { historyFile, removeHistory } from '../histories/history-binding.ts';
import { removePrivateState } from '../moves/private-state.ts';
import { whileHeldForDeletion } from '../running/held-directories.ts';
import type { WorkspaceStore } from '../workspace-store.ts';
import {
  type DeletionInput,
  deletionError,
  deletionInput,
  executionsOf,
  otherPlace,
  type WorkspaceDeletionOptions,
} from './deletion-request.ts';

/**
 * The suffix is mandatory, so `workspace.json` itself never matches. `workspace.json.bak` does,
 * and so do both names with a 36-character id before `.tmp`, which is the length of a UUID.
 */
const FORMER_MANIFEST = /^workspace\.json(?:\.bak|(?:\.bak)?\.[0-9a-f-]{36}\.tmp)$/;

/**
 * Deletes one conversation and nothing that belongs to others. Its record stays, so that its identity is never used
 * again.
 */
export class ConversationDeletion {
  private readonly options: WorkspaceDeletionOptions;

  constructor(options: WorkspaceDeletionOptions) {
    this.options = options;
  }

  /**
   * An unfinished move is settled before the lookup, because it may decide which workspace holds
   * the conversation.
   */
  async delete(conversationId: string, value: unknown): Promise<ConversationRecord> {
    const input = deletionInput(value);
    const { store, gate, runtime } = this.options;
    this.options.assertSystemReady();
    await this.options.moves.settle(conversationId);
    const target = store.findConversation(conversationId);
    const { directory, manifest, conversation } = target;
    this.options.assertReady(manifest.id);
    assertOwnRequest(conversation, input);
    // A repeated request must not stop what is running in the workspace by now.
    if (conversation.state === 'deleted') {
      // An earlier attempt may have written the tombstone and then failed in this cleanup, so the
      // repetition does it again.
      await forgetFormerManifests(directory);
      return conversation;
    }
    const remove = () => this.deleteConversation(conversationId, input);
    // If the runtime already holds the directory, the removal runs at once. Otherwise the hold is
    // taken here first.
    return runtime.withConversationStopped(target, input.stopCurrent, (isHeld) =>
      isHeld ? remove() : whileHeldForDeletion(gate, { directory, workspaceId: manifest.id }, remove),
    );
  }

  private async deleteConversation(conversationId: string, input: DeletionInput): Promise<ConversationRecord> {
    const { store } = this.options;
    // Another request may have changed the record during the wait for the stop, so it is looked up
    // and checked again.
    const { directory, conversation } = store.findConversation(conversationId);
    assertOwnRequest(conversation, input);
    if (conversation.state === 'deleted') return conversation;
    try {
      // A deletion that has begun skips the freeze, and with it the comparison of revisions, which
      // its own edits would make fail.
      let record = conversation.deletion ? conversation : await this.freezeConversation(conversationId, input);
      if (record.deletion?.stage === 'frozen') {
        const { invocationOwnerKey } = record.deletion;
        if (invocationOwnerKey !== null) await this.options.cleanupInvocations(invocationOwnerKey);
        record = await this.recordStage(conversationId, 'invocations-cleaned');
      }
      if (record.deletion?.stage === 'invocations-cleaned') {
        // The history may have moved since the freeze, for example between two attempts, so its
        // place is checked right before the removal.
        assertHere(store, directory, record);
        await removeHistory(historyFile(store.sessionsDirectory, record.history.key));
        record = await this.recordStage(conversationId, 'history-cleaned');
      }
      // These two removals have no stage of their own. They run again in each repetition until the
      // tombstone is written, so they must cope with having been done before.
      await this.options.forgetConverted(directory, conversationId);
      await removePrivateState(directory, conversationId);
      // The state `deleted` makes repetitions return early, so it is written after the removals.
      // `deletion` stays in the record, because its `requestId` is still compared.
      const tombstone = await this.editConversation(conversationId, (deleted) => {
        Object.assign(deleted, {
          state: 'deleted',
          name: '',
          plan: null,
          modelSpec: null,
          appendSystemPrompt: '',
          lastStartFailure: null,
        });
        if (deleted.deletion) deleted.deletion.error = null;
      });
      await forgetFormerManifests(directory);
      return tombstone;
    } catch (error) {
      await this.recordConversationError(conversationId, error);
      throw error;
    }
  }

  private async freezeConversation(
    conversationId: string,
    { requestId, expectedRevision }: DeletionInput,
  ): Promise<ConversationRecord> {
    const { store } = this.options;
    const { directory, manifest, conversation } = store.findConversation(conversationId);
    if (manifest.revision !== expectedRevision) {
      throw conflict('workspace_revision_conflict', 'Workspace changed before conversation deletion.');
    }
    assertHere(store, directory, conversation);
    // The key depends on the identity in the history file, so it is worked out and stored before a
    // later stage removes that file.
    const invocationOwnerKey = executionsOf(store, conversation);
    const frozen = await store.editWorkspace(manifest.id, expectedRevision, ({ conversations }) => {
      const record = recordOf(conversations, conversationId);
      record.state = 'deleting';
      record.deletion = { requestId, invocationOwnerKey, error: null, stage: 'frozen' };
    });
    return recordOf(frozen.conversations, conversationId);
  }

  private recordStage(
    conversationId: string,
    stage: 'invocations-cleaned' | 'history-cleaned',
  ): Promise<ConversationRecord> {
    // Completing a stage also clears the error that an earlier attempt left.
    return this.editConversation(conversationId, ({ deletion }) => {
      if (deletion) Object.assign(deletion, { stage, error: null });
    });
  }

  private async recordConversationError(conversationId: string, error: unknown): Promise<void> {
    try {
      // If the freeze was refused, the record isn't `deleting` and gets no error. A finished
      // tombstone isn't touched either.
      if (this.options.store.findConversation(conversationId).conversation.state !== 'deleting') return;
      await this.editConversation(conversationId, ({ deletion }) => {
        if (deletion) deletion.error = deletionError(error);
      });
    } catch {
      // The failure of the stage itself says more, so that is the one thrown.
    }
  }

  private async editConversation(
    conversationId: string,
    update: (record: ConversationRecord) => void,
  ): Promise<ConversationRecord> {
    const { store } = this.options;
    const { conversations } = await editCurrent(() => {
      // The revision is read inside the callback, so each call works with the current one and not
      // with one from before.
      const { id, revision } = store.findConversation(conversationId).manifest;
      return store.editWorkspace(id, revision, (edited) => update(recordOf(edited.conversations, conversationId)));
    });
    return recordOf(conversations, conversationId);
  }
}

/**
 * Earlier versions of the manifest still contain the conversation's name and what it told its agent. They are in the
 * backup, and in anything that a killed host was writing. While the manifest is locked, none of them is in use.
 */
async function forgetFormerManifests(directory: string): Promise<void> {
  const manifest = workspaceMetadataPath(directory, WORKSPACE_MANIFEST);
  await mutateJson(manifest, async () => {
    for (const name of await readdir(dirname(manifest))) {
      if (FORMER_MANIFEST.test(name)) await removeWhenFree(join(dirname(manifest), name));
    }
  });
}

/** Throws if the conversation is in another folder by now. Then its history isn't this record's to delete. */
function assertHere(store: WorkspaceStore, directory: string, { history }: ConversationRecord): void {
  // `otherPlace` also returns nothing if the history names no folder, so a lost history doesn't
  // block the deletion.
  const place = otherPlace(store, directory, history.key);
  if (place === undefined) return;
  throw conflict('history_identity_mismatch', `This conversation is in ${place}. Open it there.`);
}

/**
 * A record without a deletion accepts any request. After the freeze with `requestId` "r", a
 * request with "other" is refused, even if the first one failed.
 */
function assertOwnRequest({ deletion }: ConversationRecord, { requestId }: DeletionInput): void {
  if (deletion && deletion.requestId !== requestId) {
    throw conflict(
      'workspace_revision_conflict',
      'The deletion of this conversation has already begun. Load the page again and continue it.',
    );
  }
}

/**
 * Returns the element itself and not a copy, because the edit callbacks change the record in
 * place.
 */
function recordOf(conversations: readonly ConversationRecord[], id: string): ConversationRecord {
  const record = conversations.find((conversation) => conversation.id === id);
  if (record) return record;
  throw conflict('conversation_missing', 'Conversation is unavailable.', { status: 404 });
}

import { existsSync } from 'node:fs';
import { dirname, join } from 'node:path';
import type { ConversationRecord, WorkspaceView } from '../../../contracts/workspace.ts';
import { logHostError } from '../../../node/diagnostic-log.ts';
import { isSilent } from '../../../node/drives.ts';
import { conflict, failureCode, messageOf } from '../../../node/failure.ts';
import { isSamePath } from '../../../node/path.ts';
import { flush } from '../../util/flush.ts';
import { conversationStatePath } from '../../util/workspace-metadata.ts';
import { editCurrent } from '../current-edits.ts';
import { namedDirectory, ownPlace } from '../histories/conversation-place.ts';
import { discardMovedHistory, historyFile, renameDirectory } from '../histories/history-binding.ts';
import { queueInAll } from '../running/held-directories.ts';
import type { WorkspaceRuntimeGate } from '../running/workspace-runtime.ts';
import type { WorkspaceStore } from '../workspace-store.ts';
import { pendingWorkspaceTransfers, transferJournal } from './pending-transfers.ts';
import { discardStagedState, placeStagedState, privateFiles, removeCopiedState } from './private-state.ts';
import {
  clearJournal,
  dropRecord,
  readTransferIntent,
  type TransferIntent,
  type TransferSide,
} from './transfer-intent.ts';

/** One of the two workspaces of a move, as it is now. */
interface PresentSide {
  recorded: TransferSide;
  directory: string;
  /** Whether the list still contains it, so that it may come back. */
  isListed: boolean;
  workspace?: WorkspaceView;
  record?: ConversationRecord;
  /** Why the workspace can't be read. */
  reason?: unknown;
}

/**
 * Settles moves that were interrupted, and conversations that two workspaces name because one of them was restored to
 * its state before a move. The history says to which workspace such a conversation belongs. If that one isn't available,
 * only this conversation waits for it.
 */
export class TransferRecovery {
  private readonly store: WorkspaceStore;
  private readonly gate: WorkspaceRuntimeGate;
  /** Why moves couldn't be settled, by conversation. */
  private readonly reasons = new Map<string, unknown>();

  constructor(store: WorkspaceStore, gate: WorkspaceRuntimeGate) {
    this.store = store;
    this.gate = gate;
  }

  /** What can't be settled now is tried again the next time. */
  async recover(): Promise<void> {
    for (const id of pendingWorkspaceTransfers(this.store.userDataDirectory)) {
      try {
        await this.recoverMove(id);
        this.reasons.delete(id);
      } catch (error) {
        if (!this.reasons.has(id)) logHostError('move_unfinished', error, { conversationId: id });
        this.reasons.set(id, error);
      }
    }
    // Before the very first start there is no list.
    if (!existsSync(this.store.catalogFile)) return;
    // A read-only workspace keeps its outdated record, which nobody uses.
    for (const id of this.store.sharedConversations(await this.store.lookAround()))
      await this.settleShared(id).catch(() => {});
  }

  /** Returns the failure for a conversation whose move is unfinished. */
  unfinished(conversationId: string): Error {
    const reason = this.reasons.get(conversationId);
    if (reason instanceof Error && failureCode(reason) === 'workspace_transfer_pending') return reason;
    const message = `The move of this conversation couldn’t be completed yet. ${reason ? messageOf(reason) : ''}`;
    return conflict('workspace_transfer_pending', message.trim());
  }

  private async recoverMove(conversationId: string): Promise<void> {
    const file = transferJournal(this.store.userDataDirectory, conversationId);
    const intent = readTransferIntent(file);
    if (!intent) {
      // The manifests and the history say enough, unless the conversation's workspace isn't available.
      if (this.store.conversationTargets(conversationId).length > 0) return clearJournal(file);
      throw conflict('metadata_corrupt', `The record of this conversation’s move is damaged: ${file}`);
    }
    // If the conversation must wait, it is enough to know that.
    this.decide(intent);
    const here = [intent.source, intent.target].filter((side) => this.presentSide(side).workspace);
    for (const side of here) await this.confirmStopped(side);
    await queueInAll(
      here.map((side) => this.presentSide(side).directory),
      (directory, work) => this.gate.serialize(directory, work),
      () => this.complete(intent),
    );
    await clearJournal(file);
  }

  /** Throws if the conversation must wait for its workspace. */
  private decide({ source, target }: TransferIntent) {
    const named = namedDirectory(this.store.sessionsDirectory, target.record);
    const sides = [source, target].map((side) => this.presentSide(side));
    const kept = keptSide(sides, named);
    return { named, kept, left: sides.find((side) => side !== kept) };
  }

  private presentSide(recorded: TransferSide): PresentSide {
    const { workspaceId, directory } = recorded;
    const entry = this.store.catalog().entries.find((candidate) => candidate.workspaceId === workspaceId);
    const isListed = entry !== undefined && entry.state !== 'deleting' && entry.state !== 'deleted';
    const side = { recorded, directory: entry?.path ?? directory, isListed };
    try {
      const workspace = this.store.readWorkspace(workspaceId);
      return {
        ...side,
        workspace,
        record: workspace.manifest.conversations.find(({ id }) => id === recorded.record.id),
      };
    } catch (reason) {
      return { ...side, reason };
    }
  }

  /**
   * Only runtimes of the move itself, or of an earlier recovery, may be closed here. If one can't be, the next start in
   * its directory says so.
   */
  private async confirmStopped(side: TransferSide): Promise<void> {
    const { directory } = this.presentSide(side);
    const { generation, phase, ...runtime } = this.gate.diagnostics(directory);
    if (generation === null || phase === 'stopped') return;
    const isRecovery =
      'workspaceId' in runtime && runtime.conversationId === null && runtime.workspaceId === side.workspaceId;
    if (generation === side.generation || isRecovery) {
      await this.gate.recover(directory, generation, 'recheck').catch(() => {});
    }
  }

  /** Makes sure that only one of the two workspaces has the conversation. Nobody may be working with it meanwhile. */
  async complete(intent: TransferIntent): Promise<void> {
    const { store } = this;
    const { conversationId, target } = intent;
    const { named, kept, left } = this.decide(intent);
    if (!kept?.workspace || !left) return;
    const { directory } = kept.workspace;
    if (!kept.record) await this.addRecord(kept.recorded);
    const history = historyFile(store.sessionsDirectory, target.record.history.key);
    if (named !== undefined && isAt(left, named)) await renameDirectory(history, directory);
    await discardMovedHistory(history);
    if (kept.recorded === target) await placeStagedState(directory, conversationId);
    if (!left.workspace) return;
    // The two workspaces may be on different drives, and what is removed from one must already be on the other.
    for (const changed of [join(directory, '.brelk/conversations'), join(directory, '.brelk'), dirname(history)]) {
      if (existsSync(changed)) await flush(changed);
    }
    await this.clearSide(left.recorded, left.workspace.directory, directory);
  }

  /** The workspace was restored to its state before the move. */
  private async addRecord({ workspaceId, record }: TransferSide): Promise<void> {
    const { store } = this;
    await editCurrent(() =>
      store.editWorkspace(workspaceId, store.readWorkspace(workspaceId).manifest.revision, ({ conversations }) => {
        conversations.push(record);
      }),
    );
  }

  /** Removes the conversation from the workspace that it has left. */
  private async clearSide(
    { workspaceId, record: { id }, privateFiles: copied }: TransferSide,
    directory: string,
    keptDirectory: string,
  ): Promise<void> {
    try {
      await dropRecord(this.store, workspaceId, id);
      await removeCopiedState(directory, id, copied, keptDirectory);
      await discardStagedState(directory, id);
    } catch (error) {
      // Somebody is working there and will have finished soon. Otherwise the workspace has become read-only or has
      // changed, and what is left there is in nobody's way.
      if (failureCode(error) === 'writer_busy') throw error;
      logHostError('move_cleanup_failed', error, { conversationId: id });
    }
  }

  private async settleShared(conversationId: string): Promise<void> {
    const targets = this.store.conversationTargets(conversationId);
    const own = ownPlace(targets, this.store.sessionsDirectory);
    if (!own) return;
    for (const { manifest, directory } of targets) {
      if (manifest.id === own.manifest.id) continue;
      await dropRecord(this.store, manifest.id, conversationId);
      const copied = await privateFiles(own.directory, conversationId);
      await removeCopiedState(directory, conversationId, copied, own.directory);
    }
  }
}

/**
 * Returns the side to which the conversation belongs: the one that its history names, unless only the other one still
 * has it. Returns nothing if neither side exists any more, and throws if the conversation must wait.
 */
function keptSide(sides: readonly PresentSide[], named: string | undefined): PresentSide | undefined {
  const owner = sides.find((side) => named !== undefined && isAt(side, named));
  if (owner?.isListed && !owner.workspace) throw waitsFor(owner);
  if (owner?.record) return owner;
  // Without a history, the target gets the record before the source loses it.
  const holder = sides.findLast(({ record }) => record);
  if (holder) return holder;
  const away = sides.find(({ isListed, workspace }) => isListed && !workspace);
  if (away) throw waitsFor(away);
  const here = sides.filter(({ workspace }) => workspace);
  return here.find(hasPrivateState) ?? here.find((side) => side === owner) ?? here[0];
}

function isAt({ directory, recorded }: PresentSide, named: string): boolean {
  return isSamePath(directory, named) || isSamePath(recorded.directory, named);
}

function hasPrivateState({ directory, recorded }: PresentSide): boolean {
  return existsSync(conversationStatePath({ cwd: directory, conversationId: recorded.record.id }));
}

function waitsFor({ directory, reason }: PresentSide): Error {
  const message = `This conversation was being moved and waits for its workspace. ${messageOf(reason)}`;
  return conflict(
    'workspace_transfer_pending',
    isSilent(directory) || existsSync(directory)
      ? message
      : `${message} If the folder is gone for good, take that workspace off the list, and the conversation opens here.`,
  );
}

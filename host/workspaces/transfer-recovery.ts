import { existsSync, realpathSync } from 'node:fs';
import { conflict } from '../../node/failure.ts';
import { toPosixPath } from '../../node/path.ts';
import { whileHeld } from './held-directories.ts';
import { discardMovedHistory, historyFile, historyHeaderCwd } from './history-binding.ts';
import { pendingWorkspaceTransfers } from './pending-transfers.ts';
import { assertPrivateFiles, discardStagedState, removePrivateState } from './private-state.ts';
import type { WorkspaceRuntimeLease } from './runtime-lease.ts';
import {
  clearJournal,
  dropRecord,
  isSameRecord,
  readTransferIntent,
  type TransferSide,
  unverifiable,
} from './transfer-intent.ts';
import type { WorkspaceRuntimeGate } from './workspace-runtime.ts';
import type { WorkspaceStore } from './workspace-store.ts';

/**
 * Settles moves according to their journals. If the history already names the target, the move is finished, otherwise
 * it is undone. If anything doesn't match the journal, this stops and leaves everything in place.
 */
export class TransferRecovery {
  private readonly store: WorkspaceStore;
  private readonly gate: WorkspaceRuntimeGate;
  private running: Promise<void> | undefined;

  constructor(store: WorkspaceStore, gate: WorkspaceRuntimeGate) {
    this.store = store;
    this.gate = gate;
  }

  /** Finishes or undoes every interrupted move. Callers that come meanwhile share one run. */
  recover(): Promise<void> {
    this.running ??= this.recoverAll().finally(() => {
      this.running = undefined;
    });
    return this.running;
  }

  private async recoverAll(): Promise<void> {
    for (const file of pendingWorkspaceTransfers(this.store.userDataDirectory)) {
      try {
        if (existsSync(file)) await this.recoverMove(file);
      } catch (error) {
        // If the journal is gone, the move was still in progress and has finished meanwhile. Others may already be
        // working in its directories.
        if (existsSync(file)) throw error;
      }
    }
  }

  private async recoverMove(file: string): Promise<void> {
    const { source, target } = readTransferIntent(file, this.store);
    for (const side of [source, target]) await this.confirmStopped(side);
    await whileHeld(
      this.gate,
      [source, target],
      (directory, work) => this.gate.serialize(directory, work),
      async (leases) => {
        if (existsSync(file)) await this.settle(file, leases);
      },
    );
  }

  /**
   * This may only close runtimes of the move itself or of an earlier recovery. Anybody else who works in the directory
   * must stop first.
   */
  private async confirmStopped({ directory, generation, workspaceId }: TransferSide): Promise<void> {
    const runtime = this.gate.diagnostics(directory);
    if (runtime.phase === 'stopped') return;
    const isOwn =
      runtime.phase !== 'available' &&
      (runtime.generation === generation || (runtime.conversationId === null && runtime.workspaceId === workspaceId));
    if (!isOwn) throw conflict('workspace_busy', 'Another runtime generation owns a pending move directory.');
    await this.gate.recover(directory, runtime.generation, 'recheck');
  }

  private async settle(file: string, leases: readonly WorkspaceRuntimeLease[]): Promise<void> {
    const { store } = this;
    const { conversationId, historyExists, source, target } = readTransferIntent(file, store);
    const [before, after] = [source, target].map(({ workspaceId, record }) => {
      const { conversations } = store.readWorkspace(workspaceId).manifest;
      const current = conversations.find(({ id }) => id === conversationId);
      if (current && !isSameRecord(current, record)) throw unverifiable();
      return current;
    });
    const history = historyFile(store.sessionsDirectory, target.record.history.key);
    if (existsSync(history) !== historyExists) {
      throw conflict('history_identity_mismatch', 'Move history presence changed before recovery.');
    }
    const isCommitted = historyExists ? namesTarget(history, source, target) : after !== undefined;
    const [kept, discarded] = isCommitted ? [target, source] : [source, target];
    if (!(isCommitted ? after : before)) throw unverifiable();

    await assertPrivateFiles(kept.directory, conversationId, kept.privateFiles);
    if (isCommitted ? before : after) {
      await assertPrivateFiles(discarded.directory, conversationId, discarded.privateFiles);
      await dropRecord(store, discarded, unverifiable);
    }
    await removePrivateState(discarded.directory, conversationId, discarded.privateFiles, true);
    await discardStagedState(target.directory, conversationId);
    await discardMovedHistory(history);
    await clearJournal(file, leases);
  }
}

/** Whether the history's first line already names the target. */
function namesTarget(history: string, source: TransferSide, target: TransferSide): boolean {
  const cwd = toPosixPath(realpathSync(historyHeaderCwd(history, target.record)));
  if (cwd !== source.directory && cwd !== target.directory) throw unverifiable();
  return cwd === target.directory;
}

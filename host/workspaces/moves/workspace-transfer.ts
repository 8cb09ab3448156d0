import { accessSync, constants, existsSync, mkdtempSync, rmdirSync } from 'node:fs';
import { join } from 'node:path';
import { boolean, members, text } from '../../../contracts/parser-kit.ts';
import {
  type ConversationRecord,
  type ConversationTarget,
  WORKSPACE_ID,
  type WorkspaceEntry,
  type WorkspaceView,
} from '../../../contracts/workspace.ts';
import { logHostError } from '../../../node/diagnostic-log.ts';
import { conflict, failureCode } from '../../../node/failure.ts';
import { writeJsonAtomic } from '../../../node/json-storage.ts';
import { toPosixPath } from '../../../node/path.ts';
import { workspaceMetadataPath } from '../../util/workspace-metadata.ts';
import { editCurrent } from '../current-edits.ts';
import type { DirectoryRuntime } from '../running/held-directories.ts';
import { whileHeld } from '../running/held-directories.ts';
import type { WorkspaceRuntimeLease } from '../running/runtime-lease.ts';
import type { WorkspaceRuntimeGate } from '../running/workspace-runtime.ts';
import type { WorkspaceStore } from '../workspace-store.ts';
import { transferJournal } from './pending-transfers.ts';
import { discardStagedState, privateFiles, stagePrivateState } from './private-state.ts';
import { ensureStandalone } from './standalone-storage.ts';
import { clearJournal, moveRootIdentity, type TransferIntent, type TransferSide } from './transfer-intent.ts';
import { TransferRecovery } from './transfer-recovery.ts';

/**
 * Moves a conversation to another workspace, or to storage of its own. First everything is copied. Then a journal is
 * written and both manifests change. Between these two changes, a single atomic step decides: the history's first line
 * names the new directory. Whenever a move is interrupted, the recovery finishes or undoes it according to that line.
 * Until then, only this conversation is closed.
 */

export interface WorkspaceTransferOptions {
  store: WorkspaceStore;
  runtime: Pick<DirectoryRuntime, 'withWorkspaceStopped'> & {
    /** Throws if stopping what runs in the directories would end something that the user hasn't given up. */
    requireIdleIn(directories: readonly string[]): Promise<void>;
  };
  gate: WorkspaceRuntimeGate;
  assertSystemReady(): void;
  assertWorkspaceReady(workspaceId: string): void;
  /** Returns the attachments that the conversation uses or has uploaded. */
  conversationAttachmentIds(directory: string, conversationId: string): string[];
  /** Copies attachments between workspaces. The source keeps its own. */
  copySessionAttachments(sourceDirectory: string, targetDirectory: string, ids: string[]): void | Promise<void>;
  /** Copies the citations of a workspace to another one. The source keeps its own. */
  transferCitations(source: WorkspaceView, target: WorkspaceView): Promise<void>;
  /**
   * Copies the user's files from a conversation's own storage to a workspace. Returns a function that removes the
   * originals, and returns the names of those that weren't copied.
   */
  bringOwnFiles(storage: string, workspace: string): Promise<() => Promise<string[]>>;
  /**
   * Copies what tools have made for the conversation with this history. The source keeps its own. Returns the titles of
   * what can't be copied, because something else has its place.
   */
  copyResults(sourceDirectory: string, targetDirectory: string, historyFile: string): Promise<string[]>;
}

export interface LocatedConversation extends ConversationTarget {
  kind: 'workspace' | 'standalone';
}

export type MovedConversation = LocatedConversation & {
  standalone: boolean;
  /** The titles of results that stayed, and the names of the user's files with their folder. */
  stayed: string[];
};

const REFUSALS = ['EROFS', 'EACCES', 'EPERM'];

const readInput = members({ target: text() }, { stopCurrent: boolean });

export class WorkspaceTransfer {
  private readonly options: WorkspaceTransferOptions;
  /** Resolves when everything requested so far has ended. */
  private chain: Promise<unknown> = Promise.resolve();
  /** How many of the requests are moves that haven't ended. */
  private moves = 0;
  /** Resolves when the manifests are no longer being changed. */
  private change: Promise<unknown> = Promise.resolve();
  /** The conversation whose move is in progress. */
  private moving: string | undefined;
  private readonly recovery: TransferRecovery;

  constructor(options: WorkspaceTransferOptions) {
    this.options = options;
    this.recovery = new TransferRecovery(options.store, options.gate);
  }

  async move(conversationId: string, value: unknown): Promise<MovedConversation> {
    const input = readInput(value);
    if (!input || !(input.target === 'standalone' || WORKSPACE_ID.test(input.target))) {
      throw conflict('invalid_move_input', 'Choose a registered workspace or the standalone destination.', {
        status: 400,
      });
    }
    this.moves += 1;
    return this.inTurn(() => this.moveAlone(conversationId, input.target, input.stopCurrent === true)).finally(() => {
      this.moves -= 1;
    });
  }

  private inTurn<Result>(work: () => Promise<Result>): Promise<Result> {
    const result = this.chain.then(work);
    this.chain = result.catch(() => {});
    return result;
  }

  /** Returns when no move is in progress or waits for another one. */
  async whenIdle(): Promise<void> {
    while (this.moves > 0) await this.chain;
  }

  /** Finishes or undoes interrupted moves, as far as their workspaces are available. */
  recover(): Promise<void> {
    return this.inTurn(() => this.recovery.recover());
  }

  private changing<Result>(work: () => Promise<Result>): Promise<Result> {
    const result = work();
    this.change = result.catch(() => {});
    return result;
  }

  /**
   * Reads the manifests while every conversation is in exactly one of them. A move that is still copying gigabytes holds
   * nobody up.
   */
  async whileSettled<Result>(read: () => Promise<Result>): Promise<Result> {
    // A move settles interrupted ones itself before it begins.
    if (this.moves === 0) await this.recover();
    for (;;) {
      const { change } = this;
      await change;
      const result = await read();
      if (this.change === change) return result;
    }
  }

  /** Like `recover`, but throws if this conversation must still wait. */
  async settle(conversationId: string): Promise<void> {
    if (this.isInterrupted(conversationId) && this.moves === 0) await this.recover();
    this.assertSettled(conversationId);
  }

  /** Throws if the conversation's move was interrupted and nobody has completed it yet. */
  assertSettled(conversationId: string): void {
    if (this.isInterrupted(conversationId)) throw this.recovery.unfinished(conversationId);
  }

  private isInterrupted(conversationId: string): boolean {
    const { userDataDirectory } = this.options.store;
    return conversationId !== this.moving && existsSync(transferJournal(userDataDirectory, conversationId));
  }

  private async moveAlone(conversationId: string, wanted: string, stopCurrent: boolean): Promise<MovedConversation> {
    const { gate, runtime } = this.options;
    await this.changing(() => this.recovery.recover());
    this.options.assertSystemReady();
    this.assertSettled(conversationId);
    const source = this.locate(conversationId);
    if (source.conversation.state === 'deleting' || source.conversation.state === 'deleted') {
      throw conflict('conversation_missing', 'Conversation is being deleted.', { status: 404 });
    }
    this.options.assertWorkspaceReady(source.manifest.id);
    const target = await this.target(wanted, source);
    if (target.manifest.id === source.manifest.id)
      return { ...source, standalone: source.kind === 'standalone', stayed: [] };

    const sides = [source, target].map(({ directory, manifest }) => ({ directory, workspaceId: manifest.id }));
    for (const { directory } of sides) assertChangeable(directory, conversationId);
    // Otherwise one workspace would already be stopped when the other one refuses.
    if (!stopCurrent) await runtime.requireIdleIn(sides.map(({ directory }) => directory));
    const stayed: string[] = [];
    try {
      await whileHeld(
        gate,
        sides,
        (directory, work) => runtime.withWorkspaceStopped(directory, stopCurrent, work),
        (leases) =>
          this.commit(source, target, leases, stayed).finally(() => {
            this.moving = undefined;
          }),
      );
    } catch (error) {
      // Both directories have been released only now, so the recovery can't come earlier.
      await this.changing(() => this.recovery.recover());
      const holders = this.options.store.conversationTargets(conversationId);
      const isMoved = holders.some(({ manifest }) => manifest.id === target.manifest.id);
      if (!isMoved || this.isInterrupted(conversationId)) throw error;
    }
    const { directory, manifest } = this.options.store.readWorkspace(target.manifest.id);
    const conversation = manifest.conversations.find(({ id }) => id === conversationId) ?? target.conversation;
    return { directory, manifest, conversation, kind: target.kind, standalone: target.kind === 'standalone', stayed };
  }

  private locate(conversationId: string): LocatedConversation {
    const found = this.options.store.findConversation(conversationId);
    return { ...found, kind: this.entry(found.manifest.id)?.kind ?? 'workspace' };
  }

  private async target(wanted: string, source: LocatedConversation): Promise<LocatedConversation> {
    const { store, gate, assertWorkspaceReady } = this.options;
    if (wanted === 'standalone') {
      if (source.kind === 'standalone') return source;
      const storage = await ensureStandalone(store, source);
      // If a host was killed while using this storage, only this code can confirm its end, because no list shows empty
      // storage.
      const { phase, generation } = gate.diagnostics(storage.directory);
      if (generation !== null && phase !== 'stopped') await gate.recover(storage.directory, generation, 'recheck');
      return { ...storage, conversation: source.conversation, kind: 'standalone' };
    }
    if (wanted === source.manifest.id) return source;
    assertWorkspaceReady(wanted);
    const entry = this.entry(wanted);
    if (!entry || entry.kind === 'standalone') {
      throw conflict('workspace_missing', 'Target workspace is unavailable.', { status: 404 });
    }
    return { ...store.readWorkspace(wanted), conversation: source.conversation, kind: 'workspace' };
  }

  private entry(workspaceId: string): WorkspaceEntry | undefined {
    return this.options.store.catalog().entries.find((entry) => entry.workspaceId === workspaceId);
  }

  private async commit(
    { manifest: { id: sourceId }, conversation: { id }, kind }: LocatedConversation,
    { manifest: { id: targetId } }: LocatedConversation,
    leases: readonly WorkspaceRuntimeLease[],
    stayed: string[],
  ): Promise<void> {
    const { store, assertWorkspaceReady } = this.options;
    const source = store.findConversation(id);
    if (source.manifest.id !== sourceId) {
      throw conflict(
        'workspace_revision_conflict',
        'Conversation ownership changed before the move acquired its leases.',
      );
    }
    const target = store.readWorkspace(targetId);
    assertWorkspaceReady(sourceId);
    assertWorkspaceReady(targetId);

    // From now on no list shows the storage, and the files that the agent has written there belong only to this
    // conversation.
    const removeOriginals =
      kind === 'standalone' ? await this.options.bringOwnFiles(source.directory, target.directory) : undefined;
    const file = transferJournal(store.userDataDirectory, id);
    this.moving = id;
    const intent = await this.prepare(source, target, leases, stayed, (prepared) => writeJsonAtomic(file, prepared));
    await this.changing(() => this.changeManifests(intent));
    await clearJournal(file, leases);
    // The move is complete, even if some of the originals are left.
    const files = await removeOriginals?.().catch((error) => {
      logHostError('move_cleanup_failed', error, { conversationId: id });
    });
    if (files?.length) stayed.push(`${files.join(', ')} (${source.directory})`);
  }

  private async changeManifests(intent: TransferIntent): Promise<void> {
    const { store } = this.options;
    const { source, target } = intent;
    const { workspaceId, record } = target;
    await editCurrent(() =>
      store.editWorkspace(workspaceId, store.readWorkspace(workspaceId).manifest.revision, ({ conversations }) => {
        if (conversations.some(({ id }) => id === record.id)) {
          throw conflict('workspace_identity_conflict', 'The move target already owns this conversation.');
        }
        if (conversations.some(({ history }) => history.key === record.history.key)) {
          throw conflict('workspace_identity_conflict', 'Target workspace already reserves this conversation history.');
        }
        conversations.push(record);
      }),
    );
    await store.relocateHistory(record, source.directory, target.directory);
    await this.recovery.complete(intent);
  }

  /** Copies everything that the conversation needs to the target, and writes the journal by calling `save`. */
  private async prepare(
    source: ConversationTarget,
    target: WorkspaceView,
    leases: readonly WorkspaceRuntimeLease[],
    stayed: string[],
    save: (intent: TransferIntent) => void,
  ): Promise<TransferIntent> {
    const { store, conversationAttachmentIds, copySessionAttachments, transferCitations, copyResults } = this.options;
    const { conversation } = source;
    const { id } = conversation;
    const { sessionFile, headerId } = store.inspectHistory(source.directory, conversation);
    const sourceFiles = await privateFiles(source.directory, id);
    try {
      const staged = await stagePrivateState(source.directory, conversation, target.directory);
      await copySessionAttachments(source.directory, target.directory, conversationAttachmentIds(source.directory, id));
      await transferCitations(source, target);
      if (sessionFile) stayed.push(...(await copyResults(source.directory, target.directory, sessionFile)));
      await store.relocatePlan(source.directory, conversation, target.directory, staged.planFile);
      const side = (
        { directory, manifest }: WorkspaceView,
        record: ConversationRecord,
        files: TransferSide['privateFiles'],
      ): TransferSide => ({
        workspaceId: manifest.id,
        directory,
        rootIdentity: moveRootIdentity(directory),
        generation: generationOf(leases, directory),
        record,
        privateFiles: files,
      });
      const moved = {
        ...conversation,
        history: { ...conversation.history, headerId },
        updatedAt: new Date().toISOString(),
      };
      const intent: TransferIntent = {
        schemaVersion: 1,
        conversationId: id,
        historyExists: sessionFile !== null,
        source: side(source, conversation, sourceFiles),
        target: side(target, moved, await staged.files()),
      };
      save(intent);
      // This comes last, because files that were there without a journal would block every later move.
      await staged.place();
      return intent;
    } catch (error) {
      await discardStagedState(target.directory, id);
      throw error;
    }
  }
}

function generationOf(leases: readonly WorkspaceRuntimeLease[], directory: string): string {
  const lease = leases.find((candidate) => toPosixPath(candidate.directory) === directory);
  if (!lease) throw conflict('workspace_busy', 'The move no longer holds its workspaces.');
  return lease.generation;
}

/** Asks the disk itself, because permissions don't tell whether a drive is read-only. */
function assertChangeable(directory: string, conversationId: string): void {
  const metadata = workspaceMetadataPath(directory, '.brelk');
  try {
    rmdirSync(mkdtempSync(join(metadata, 'moving-')));
    for (const folder of ['conversations', `conversations/${conversationId}`]) {
      const path = join(metadata, folder);
      if (existsSync(path)) accessSync(path, constants.W_OK | constants.X_OK);
    }
  } catch (cause) {
    if (!REFUSALS.includes(failureCode(cause) ?? '')) throw cause;
    throw conflict(
      'workspace_read_only',
      `The conversation can’t be moved, because ${directory} is read-only. Allow changes to that folder and try again.`,
      { cause },
    );
  }
}

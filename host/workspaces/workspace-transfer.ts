/*
 * Carries one conversation at a time between workspaces and repairs moves that stopped part-way. A
 * request to `move` joins a promise chain; leftover journals are recovered first, then source and
 * target are resolved and `commit` runs while both directories are held. `commit` lets `prepare`
 * copy and journal, adds the record to the target manifest, relocates the history, drops the
 * source record, and clears the journal last. `recover` takes the same directories through the
 * same locking, and `settle` then keeps one side and cleans the other. Both routes refuse to drop
 * a record whose digest differs from the journal's.
 */
import { existsSync, realpathSync } from 'node:fs';
import { rm } from 'node:fs/promises';
import { boolean, members, text } from '../../contracts/parser-kit.ts';
import { type ConversationRecord, WORKSPACE_ID, type WorkspaceEntry } from '../../contracts/workspace.ts';
import { conflict } from '../util/failure.ts';
import { writeJsonAtomic } from '../util/json-storage.ts';
import { toPosixPath } from '../util/path.ts';
import { workspaceCreationDigest, workspaceMetadataPath } from '../util/workspace-metadata.ts';
import { editCurrent } from './current-edits.ts';
import { historyFile, historyHeaderCwd } from './history-binding.ts';
import { pendingWorkspaceTransfers } from './pending-transfers.ts';
import { assertPrivateFiles, privateFiles, removePrivateState, stagePrivateState } from './private-state.ts';
import { ensureStandalone } from './standalone-storage.ts';
import { transferCitations } from './transfer-citations.ts';
import {
  moveRootIdentity,
  readTransferIntent,
  type TransferIntent,
  type TransferSide,
  unverifiable,
} from './transfer-intent.ts';
import type { DirectoryRuntime } from './workspace-deletion.ts';
import type { WorkspaceRuntimeGate, WorkspaceRuntimeLease } from './workspace-runtime.ts';
import type { ConversationTarget, WorkspaceStore, WorkspaceView } from './workspace-store.ts';

/**
 * Moves a conversation to another workspace, or to storage of its own. Everything is copied first; then a journal is
 * written and both manifests change, with one atomic step between them that decides: the history's first line names the new
 * directory. Whenever a move stops, recovery finishes it or undoes it by that line, so a conversation is never in two
 * places and never in none.
 */

export interface WorkspaceTransferOptions {
  store: WorkspaceStore;
  /**
   * Holds a directory with its runtime stopped during a move; recovery goes through `gate`
   * instead.
   */
  runtime: DirectoryRuntime;
  gate: WorkspaceRuntimeGate;
  assertSystemReady(): void;
  /**
   * Asked about the source before the target is resolved, and about both sides again once the
   * leases are held, because either may change during the wait.
   */
  assertWorkspaceReady(workspaceId: string): void;
  /** The attachments that a conversation refers to or that came with it. */
  conversationAttachmentIds(directory: string, conversationId: string): string[];
  /** Copies attachments between workspaces; the source keeps its own. */
  copySessionAttachments(sourceDirectory: string, targetDirectory: string, ids: string[]): void | Promise<void>;
}

/**
 * For a resolved target, `conversation` is still the source's record, since the target manifest
 * does not hold it yet.
 */
export interface LocatedConversation extends ConversationTarget {
  kind: 'workspace' | 'standalone';
}

export type MovedConversation = LocatedConversation & { standalone: boolean };

/**
 * The part of a side that locking needs, so that a fresh move can pass plain pairs and recovery
 * can pass the journal's full sides.
 */
type LockedSide = Pick<TransferSide, 'directory' | 'workspaceId'>;

const readInput = members({ target: text() }, { stopCurrent: boolean });

export class WorkspaceTransfer {
  private readonly options: WorkspaceTransferOptions;
  /** Settles when the last move that was asked for has. */
  private chain: Promise<unknown> = Promise.resolve();
  /**
   * The run in progress, or undefined when the next `recover` has to start a new scan.
   */
  private recovery: Promise<void> | undefined;

  constructor(options: WorkspaceTransferOptions) {
    this.options = options;
  }

  // --- Moving ---

  async move(conversationId: string, value: unknown): Promise<MovedConversation> {
    const input = readInput(value);
    // Checked before the request joins the queue, so malformed input fails without waiting for
    // earlier moves.
    if (!input || !(input.target === 'standalone' || WORKSPACE_ID.test(input.target))) {
      throw conflict('invalid_move_input', 'Choose a registered workspace or the standalone destination.', {
        status: 400,
      });
    }
    // The chain itself never rejects, so this callback runs whether the previous move succeeded or
    // failed.
    const move = this.chain.then(() => this.moveAlone(conversationId, input.target, input.stopCurrent === true));
    // Only the chain swallows the failure; the caller still gets it from `move`. Without the
    // catch, one failed move would reject every later one.
    this.chain = move.catch(() => {});
    return move;
  }

  /** Waits for the moves asked for so far, whatever becomes of them. */
  async settled(): Promise<void> {
    await this.chain;
  }

  private async moveAlone(conversationId: string, wanted: string, stopCurrent: boolean): Promise<MovedConversation> {
    // Earlier journals must be settled before ownership is read, since a half-finished move can
    // leave the record in both manifests. If recovery fails, this move fails too.
    await this.recover();
    this.options.assertSystemReady();
    const source = this.locate(conversationId);
    if (source.conversation.state === 'deleting' || source.conversation.state === 'deleted') {
      throw conflict('conversation_missing', 'Conversation is being deleted.', { status: 404 });
    }
    this.options.assertWorkspaceReady(source.manifest.id);
    const target = await this.target(wanted, source);
    // Already at the destination: no lease is taken and no journal written. Asking for
    // 'standalone' when the conversation is standalone ends here, because `target` then returns
    // the source itself.
    if (target.manifest.id === source.manifest.id) return { ...source, standalone: source.kind === 'standalone' };

    const sides = [source, target].map(({ directory, manifest }) => ({ directory, workspaceId: manifest.id }));
    try {
      await this.locked(sides, stopCurrent, true, (leases) => this.commit(source, target, leases));
    } catch (error) {
      // A journal left behind would keep the whole host from its data. Both directories are free again only by now.
      await this.recover().catch(() => {});
      // The recovery's own failure is dropped so that the caller sees what stopped the move. A
      // journal that could not be settled stays for the next `recover`.
      throw error;
    }
    // The views resolved earlier predate the commit, so the manifest is read again to return the
    // record as it was stored.
    const { directory, manifest } = this.options.store.readWorkspace(target.manifest.id);
    const conversation = manifest.conversations.find(({ id }) => id === conversationId) ?? target.conversation;
    return { directory, manifest, conversation, kind: target.kind, standalone: target.kind === 'standalone' };
  }

  /**
   * Demands exactly one owner: none gives a 404, two or more give a conflict, since a move could
   * not tell which copy to take. A workspace without a catalog entry counts as kind 'workspace'.
   */
  private locate(conversationId: string): LocatedConversation {
    const { store } = this.options;
    const [found, ...others] = store.conversationTargets(conversationId);
    if (!found) throw conflict('conversation_missing', 'Conversation is unavailable.', { status: 404 });
    if (others.length > 0) {
      throw conflict(
        'workspace_identity_conflict',
        'Conversation appears in more than one workspace; run the index diagnostics before moving it.',
      );
    }
    return { ...found, kind: this.entry(found.manifest.id)?.kind ?? 'workspace' };
  }

  private async target(wanted: string, source: LocatedConversation): Promise<LocatedConversation> {
    const { store, assertWorkspaceReady } = this.options;
    if (wanted === 'standalone') {
      if (source.kind === 'standalone') return source;
      const storage = await ensureStandalone(store, source);
      return { ...storage, conversation: source.conversation, kind: 'standalone' };
    }
    if (wanted === source.manifest.id) return source;
    assertWorkspaceReady(wanted);
    const entry = this.entry(wanted);
    // Standalone storage is reached by the word 'standalone', not by its id. The one exception is
    // the source's own id, which has already returned above.
    if (!entry || entry.kind === 'standalone') {
      throw conflict('workspace_missing', 'Target workspace is unavailable.', { status: 404 });
    }
    return { ...store.readWorkspace(wanted), conversation: source.conversation, kind: 'workspace' };
  }

  private entry(workspaceId: string): WorkspaceEntry | undefined {
    return this.options.store.readCatalog().entries.find((entry) => entry.workspaceId === workspaceId);
  }

  private async commit(
    { manifest: { id: sourceId }, conversation: { id } }: LocatedConversation,
    { manifest: { id: targetId } }: LocatedConversation,
    leases: readonly WorkspaceRuntimeLease[],
  ): Promise<void> {
    const { store, assertWorkspaceReady } = this.options;
    // Ownership was first looked up before the leases were held. It is read again here, and a
    // changed or second owner stops the move before anything is copied.
    const [source, ...others] = store.conversationTargets(id);
    if (source?.manifest.id !== sourceId || others.length > 0) {
      throw conflict(
        'workspace_revision_conflict',
        'Conversation ownership changed before the move acquired its leases.',
      );
    }
    const target = store.readWorkspace(targetId);
    assertWorkspaceReady(sourceId);
    assertWorkspaceReady(targetId);

    // The journal is named after the conversation, and `prepare` writes it as its last step, so no
    // manifest changes without one.
    const file = workspaceMetadataPath(store.userDataDirectory, `transfers/${id}.json`);
    const intent = await this.prepare(source, target, leases, (prepared) => writeJsonAtomic(file, prepared));
    const { record } = intent.target;
    // The target record must exist before the history is relocated: `settle` insists that the side
    // it keeps still has its record. If the move stops between the two steps, the history still
    // names the source and this record is removed again.
    await editCurrent(() =>
      store.editWorkspace(targetId, store.readWorkspace(targetId).manifest.revision, ({ conversations }) => {
        if (conversations.some((conversation) => conversation.id === id)) {
          throw conflict('workspace_identity_conflict', 'The move target already owns this conversation.');
        }
        // The history file is found by its key alone, so two records with the same key would share
        // one file.
        if (conversations.some(({ history }) => history.key === record.history.key)) {
          throw conflict('workspace_identity_conflict', 'Target workspace already reserves this conversation history.');
        }
        conversations.push(record);
      }),
    );
    await store.relocateHistory(record, source.directory, target.directory);
    // The source lets go only after the history names the target; dropping it earlier could leave
    // a stop with no record on the side the history names.
    await this.dropRecord(intent.source, () =>
      conflict('workspace_revision_conflict', 'The source conversation changed before the move committed.'),
    );
    // The target's files are compared with the journal before the source's are removed.
    await assertPrivateFiles(target.directory, id, intent.target.privateFiles);
    await removePrivateState(source.directory, id, intent.source.privateFiles, false);
    await clearJournal(file, leases);
  }

  /** Brings everything to the target that the conversation needs there, and writes the journal by `save`. */
  private async prepare(
    source: ConversationTarget,
    target: WorkspaceView,
    leases: readonly WorkspaceRuntimeLease[],
    save: (intent: TransferIntent) => void,
  ): Promise<TransferIntent> {
    const { store, conversationAttachmentIds, copySessionAttachments } = this.options;
    const { conversation } = source;
    const { id } = conversation;
    // A null `sessionFile` means there is no history yet; the journal notes that, because recovery
    // then has to decide by other evidence.
    const { sessionFile, headerId } = store.inspectHistory(source.directory, conversation);
    const sourceFiles = await privateFiles(source.directory, id);
    const staged = await stagePrivateState(source.directory, conversation, target.directory);
    try {
      await copySessionAttachments(source.directory, target.directory, conversationAttachmentIds(source.directory, id));
      await transferCitations(source, target);
      await staged?.place();
      await store.relocatePlan(source.directory, conversation, target.directory);
      // The lease's generation goes into the journal so that `confirmStopped` can later recognise
      // a runtime that belonged to this move.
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
      // Only the header id and the time differ from the source record. Each side journals its own
      // version, so each manifest is later compared with the record it should hold.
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
        target: side(target, moved, await privateFiles(target.directory, id)),
      };
      // Saved only after every copy is in place and the target's files have been listed. A failure
      // before this point leaves the manifests untouched, and the staged state is discarded.
      save(intent);
      return intent;
    } catch (error) {
      await staged?.discard();
      throw error;
    }
  }

  /** Removes the conversation from a side's manifest, where it must still be what the journal says. */
  private async dropRecord({ workspaceId, record }: TransferSide, changed: () => Error): Promise<void> {
    const { store } = this.options;
    await editCurrent(() =>
      store.editWorkspace(workspaceId, store.readWorkspace(workspaceId).manifest.revision, (manifest) => {
        // An absent record is accepted: `current` is undefined, the filter removes nothing, and a
        // repeated recovery passes through unharmed. A record that is present but has another
        // digest throws instead of being lost.
        const current = manifest.conversations.find(({ id }) => id === record.id);
        if (current && !isSameRecord(current, record)) throw changed();
        manifest.conversations = manifest.conversations.filter((conversation) => conversation !== current);
      }),
    );
  }

  /** Runs the work while nothing else happens in either directory, in this host or in another. */
  private async locked(
    sides: readonly LockedSide[],
    stopRunning: boolean,
    closesRuntimes: boolean,
    execute: (leases: WorkspaceRuntimeLease[]) => Promise<void>,
  ): Promise<void> {
    const { runtime, gate } = this.options;
    // The same order in every host, so that two moves never wait for each other.
    const ordered = [...sides].sort((first, second) => (first.directory < second.directory ? -1 : 1));
    const holdLeases = async () => {
      const leases: WorkspaceRuntimeLease[] = [];
      try {
        // Leases are collected one by one, so if the second cannot be taken, the finally block
        // still releases the first.
        for (const { directory, workspaceId } of ordered) leases.push(gate.takeMaintenance(directory, workspaceId));
        await execute(leases);
      } finally {
        releaseAll(leases);
      }
    };
    // Wraps from the last directory inwards. For the order [A, B] this builds A(B(holdLeases)), so
    // A is entered first, then B, and the leases are taken only when both are held.
    await ordered.reduceRight<() => Promise<void>>(
      (inner, { directory }) =>
        () =>
          closesRuntimes
            ? runtime.withWorkspaceStopped(directory, stopRunning, inner)
            : gate.serialize(directory, inner),
      holdLeases,
    )();
  }

  // --- Recovery ---

  /** Finishes or undoes every move that stopped half-way; callers who come meanwhile share one run. */
  recover(): Promise<void> {
    // Cleared on failure as well as success, so a failed run is not handed to later callers and
    // the next call scans again.
    this.recovery ??= this.recoverAll().finally(() => {
      this.recovery = undefined;
    });
    return this.recovery;
  }

  private async recoverAll(): Promise<void> {
    // Journals are settled one after another, and the first that fails ends the run.
    for (const file of pendingWorkspaceTransfers(this.options.store.userDataDirectory)) {
      // A move that was still running has completed meanwhile.
      if (existsSync(file)) await this.recoverMove(file);
    }
  }

  private async recoverMove(file: string): Promise<void> {
    const { source, target } = readTransferIntent(file, this.options.store);
    // Done before locking, because with `closesRuntimes` false the lock only serializes work and
    // stops no runtime.
    for (const side of [source, target]) await this.confirmStopped(side);
    await this.locked([source, target], false, false, async (leases) => {
      // Checked again under the locks, since whoever held the directories during the wait may have
      // settled this journal.
      if (existsSync(file)) await this.settle(file, leases);
    });
  }

  /**
   * Only a runtime of the move itself, or of an earlier recovery of it, may be closed here. Whoever else works in the
   * directory must stop first.
   */
  private async confirmStopped({ directory, generation, workspaceId }: TransferSide): Promise<void> {
    const { gate } = this.options;
    const runtime = gate.diagnostics(directory);
    if (runtime.phase === 'stopped') return;
    // A phase of 'available' never counts as the move's own. Otherwise the generation must match
    // the journal, or the runtime must serve this workspace with no conversation attached.
    const isOwn =
      runtime.phase !== 'available' &&
      (runtime.generation === generation || (runtime.conversationId === null && runtime.workspaceId === workspaceId));
    if (!isOwn) throw conflict('workspace_busy', 'Another runtime generation owns a pending move directory.');
    await gate.recover(directory, runtime.generation, 'recheck');
  }

  private async settle(file: string, leases: readonly WorkspaceRuntimeLease[]): Promise<void> {
    const { store } = this.options;
    // The journal is read afresh now that the directories are held. `before` and `after` below are
    // the records still present at source and target; either may be missing, but one that differs
    // from the journal stops recovery.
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
    // With a history, its header decides: if the target record was added but the header still
    // names the source, the move is undone. Without one, the target record decides, so the same
    // stop is finished forwards.
    const isCommitted = historyExists ? namesTarget(history, source, target) : after !== undefined;
    const [kept, discarded] = isCommitted ? [target, source] : [source, target];
    // The side to keep must still own the conversation, or the cleanup below would remove the last
    // record of it.
    if (!(isCommitted ? after : before)) throw unverifiable();

    await assertPrivateFiles(kept.directory, conversationId, kept.privateFiles);
    // The record is dropped before its files are removed. If it is already gone, an earlier
    // cleanup may have removed some files, so they are no longer compared with the journal.
    if (isCommitted ? before : after) {
      await assertPrivateFiles(discarded.directory, conversationId, discarded.privateFiles);
      await this.dropRecord(discarded, unverifiable);
    }
    await removePrivateState(discarded.directory, conversationId, discarded.privateFiles, true);
    await clearJournal(file, leases);
  }
}

/** Whether the history's first line names the target already. */
function namesTarget(history: string, source: TransferSide, target: TransferSide): boolean {
  // Links are resolved and separators unified so that the path compares with the journal's
  // directories. A path that matches neither side throws, since choosing one would delete the
  // other's data.
  const cwd = toPosixPath(realpathSync(historyHeaderCwd(history, target.record)));
  if (cwd !== source.directory && cwd !== target.directory) throw unverifiable();
  return cwd === target.directory;
}

/** The stop is recorded while the directories are still held: a crash after this leaves nothing to recover. */
async function clearJournal(file: string, leases: readonly WorkspaceRuntimeLease[]): Promise<void> {
  for (const lease of leases) lease.checkpointStopped();
  // The backup goes first, so a stop between the two removals still leaves the journal itself to
  // be found.
  await rm(`${file}.bak`, { force: true });
  await rm(file, { force: true });
}

function releaseAll(leases: readonly WorkspaceRuntimeLease[]): void {
  const failures: unknown[] = [];
  // Released in reverse order of taking. One failing lease does not keep the others held; the
  // errors are gathered and thrown together at the end.
  for (const lease of leases.toReversed()) {
    try {
      lease.finish();
    } catch (error) {
      failures.push(error);
    }
  }
  if (failures.length > 0) throw new AggregateError(failures, 'Move runtime leases could not be released safely.');
}

function generationOf(leases: readonly WorkspaceRuntimeLease[], directory: string): string {
  // Lease paths are converted to the form that the sides use before comparing. No matching lease
  // means the directory is not held, so no generation can be journaled.
  const lease = leases.find((candidate) => toPosixPath(candidate.directory) === directory);
  if (!lease) throw unverifiable();
  return lease.generation;
}

/**
 * Compares by content, because manifests are read anew each time and object identity would say
 * nothing.
 */
function isSameRecord(first: ConversationRecord, second: ConversationRecord): boolean {
  return workspaceCreationDigest(first) === workspaceCreationDigest(second);
}

/*
 * A workspace deletion runs as a chain of stages whose progress is kept in the catalog entry,
 * while single conversations are handed to ConversationDeletion. The public method turns away
 * requests that it can't serve and runs the stages inside two wrappers, one for stopping the
 * workspace and one for holding its directory. Freezing copies the manifest's revision, ids and
 * keys and the directory's identity into the entry, and later stages compare with that copy.
 * Executions go first, then histories, then the directory, because the first two steps still read
 * the manifest stored under it.
 */
import { existsSync, lstatSync, realpathSync } from 'node:fs';
import { resolve } from 'node:path';
import {
  type ConversationRecord,
  parseWorkspaceManifestStructured,
  type WorkspaceEntry,
  type WorkspaceManifest,
} from '../../contracts/workspace.ts';
import { conflict } from '../../node/failure.ts';
import { readJsonObject } from '../../node/json-storage.ts';
import { assertWorkspaceProcessesStopped } from '../processes/process-inspection.ts';
import type { ExecutionContext } from '../util/execution-owner.ts';
import { WORKSPACE_MANIFEST, workspaceCreationDigest, workspaceMetadataPath } from '../util/workspace-metadata.ts';
import { ConversationDeletion } from './conversation-deletion.ts';
import { editCurrent } from './current-edits.ts';
import { assertDeletionBoundary } from './deletion-boundary.ts';
import {
  type DeletionInput,
  deletionError,
  deletionInput,
  invocationOwner,
  type WorkspaceDeletionOptions,
} from './deletion-request.ts';
import { whileHeldForDeletion } from './held-directories.ts';
import { historyFile, removeHistory } from './history-binding.ts';

/**
 * Deletes one conversation, or one workspace that the application created, with everything that the host stores about
 * it. The first stage records what is to be deleted. Each later stage checks that this hasn't changed before it removes
 * anything, and records its completion. If the same request is repeated, it continues where the last one ended. A
 * missing file never counts as proof.
 */

export class WorkspaceDeletion {
  private readonly options: WorkspaceDeletionOptions;
  private readonly conversations: ConversationDeletion;

  constructor(options: WorkspaceDeletionOptions) {
    this.options = options;
    this.conversations = new ConversationDeletion(options);
  }

  /** Returns the conversation's record after the deletion. */
  conversation(conversationId: string, value: unknown): Promise<ConversationRecord> {
    return this.conversations.delete(conversationId, value);
  }

  async workspace(workspaceId: string, value: unknown): Promise<WorkspaceEntry> {
    const input = deletionInput(value);
    this.options.assertSystemReady();
    const entry = this.entry(workspaceId);
    if (entry.directoryOwnership === 'external') {
      throw conflict(
        'workspace_directory_external',
        'Existing project folders cannot be deleted by the application. Delete individual conversations instead.',
      );
    }
    if (entry.kind === 'standalone') {
      throw conflict(
        'workspace_system_managed',
        'Standalone conversation storage is managed by conversation moves, not workspace deletion.',
      );
    }
    // This stands before the return for deleted entries, so repeating the same request id gives
    // back the finished entry, while another id is refused even after the deletion has ended.
    if (entry.deletion && entry.deletion.requestId !== input.requestId) {
      throw conflict('workspace_revision_conflict', 'A different request owns this workspace deletion.');
    }
    if (entry.state === 'deleted') return entry;
    // Only a first attempt must pass this. An entry that already records a deletion skips it and
    // goes on from its stage.
    if (!entry.deletion) this.options.assertReady(workspaceId);
    const { gate, runtime } = this.options;
    return runtime.withWorkspaceStopped(entry.path, input.stopCurrent, () =>
      whileHeldForDeletion(gate, { directory: entry.path, workspaceId }, () =>
        this.deleteWorkspace(workspaceId, input),
      ),
    );
  }

  /**
   * The stage checks are separate ifs, not alternatives, because each edit returns the entry with
   * its new stage and so lets the next block run. An entry found at 'history-cleaned', for
   * example, skips the first two blocks, loses its directory and is then marked as deleted.
   */
  private async deleteWorkspace(workspaceId: string, input: DeletionInput): Promise<WorkspaceEntry> {
    try {
      let entry = this.entry(workspaceId);
      if (!entry.deletion) entry = await this.freezeWorkspace(entry, input);
      if (entry.deletion?.stage === 'frozen') {
        // The stage advances only after every owner is cleaned up. If the second of three fails,
        // the entry stays 'frozen' and a repeat goes through all three again, so the cleanup must
        // tolerate owners that it has already handled.
        for (const context of this.frozenInvocations(entry)) await this.options.cleanupInvocations(context);
        entry = await this.editEntry(workspaceId, { stage: 'invocations-cleaned' });
      }
      if (entry.deletion?.stage === 'invocations-cleaned') {
        await this.removeHistories(entry, entry.deletion.historyKeys);
        entry = await this.editEntry(workspaceId, { stage: 'history-cleaned' });
      }
      if (entry.deletion?.stage === 'history-cleaned') {
        // If the process ends after the removal but before the next edit, a repeat comes back
        // here, finds no directory and carries on. That works because nothing from this stage on
        // reads the manifest.
        await this.removeDirectory(entry);
        await this.editEntry(workspaceId, { stage: 'workspace-cleaned' });
      }
      // The empty progress still clears a recorded error, since editEntry puts null there first.
      return await this.editEntry(workspaceId, {}, 'deleted');
    } catch (error) {
      await this.recordWorkspaceError(workspaceId, error);
      throw error;
    }
  }

  /**
   * All checks come before the only write, so a refused request leaves the entry without a
   * deletion record. The entry has none yet, so manifest() can't compare revisions, and the
   * caller's expected revision is compared here instead.
   */
  private async freezeWorkspace(
    entry: WorkspaceEntry,
    { requestId, expectedRevision }: DeletionInput,
  ): Promise<WorkspaceEntry> {
    const { store } = this.options;
    const { revision, conversations } = this.manifest(entry);
    if (revision !== expectedRevision) {
      throw conflict('workspace_revision_conflict', 'Workspace changed before deletion.');
    }
    // Deleted conversations are left out of the checks and the invocation owners, but their ids
    // and history keys are frozen too. With A active and B deleted, both ids and both history keys
    // are recorded, but at most A's owner key.
    const live = conversations.filter(({ state }) => state !== 'deleted');
    if (live.some(({ state }) => state === 'deleting')) {
      throw conflict('workspace_busy', 'Finish the recorded conversation deletion before deleting its workspace.');
    }
    await this.assertBoundary(
      entry,
      live.map(({ history }) => history.key),
    );
    if (!this.options.verifyWorkspace(entry.path)) {
      throw conflict('workspace_ownership_unproven', 'This directory has no physical deletion ownership proof.');
    }
    const catalog = await store.freezeWorkspaceDeletion(entry.workspaceId, expectedRevision, {
      requestId,
      manifestRevision: revision,
      rootIdentity: rootIdentity(entry.path),
      conversationIds: conversations.map(({ id }) => id),
      historyKeys: conversations.map(({ history }) => history.key),
      invocationOwnerKeys: live.flatMap((record) => invocationOwner(this.options.store, entry.path, record).key ?? []),
      error: null,
      stage: 'frozen',
    });
    return entryOf(catalog.entries, entry.workspaceId);
  }

  /** Returns the owners whose executions are to be removed, after checking that they are the recorded ones. */
  private frozenInvocations(entry: WorkspaceEntry): ExecutionContext[] {
    const { conversations } = this.manifest(entry);
    const { conversationIds, historyKeys, invocationOwnerKeys } = entry.deletion ?? {};
    const keys = conversations.map(({ history }) => history.key);
    const ids = conversations.map(({ id }) => id);
    if (!isSame(keys, historyKeys) || !isSame(ids, conversationIds)) {
      throw conflict('history_identity_mismatch', 'Frozen conversation or history targets changed.');
    }
    const owners = conversations
      .filter(({ state }) => state !== 'deleted')
      .map((record) => invocationOwner(this.options.store, entry.path, record));
    // Owners without a key are left out on both sides, so a workspace without any compares two
    // empty lists and passes.
    if (
      !isSame(
        owners.flatMap(({ key }) => key ?? []),
        invocationOwnerKeys,
      )
    ) {
      throw conflict('history_identity_mismatch', 'Frozen invocation owners changed.');
    }
    return owners.flatMap(({ context }) => context ?? []);
  }

  private async removeHistories(entry: WorkspaceEntry, historyKeys: readonly string[]): Promise<void> {
    const { store } = this.options;
    const { conversations } = this.manifest(entry);
    for (const key of historyKeys) {
      // The frozen keys include those of conversations deleted earlier. Their files should be
      // gone, so finding one stops the deletion instead of removing a history of unknown origin.
      const file = historyFile(store.sessionsDirectory, key);
      if (existsSync(file)) {
        const record = conversations.find(({ history }) => history.key === key);
        if (!record || record.state === 'deleted') {
          throw conflict('history_identity_mismatch', 'A deleted conversation history unexpectedly reappeared.');
        }
        // The result isn't used: this call matters only because a throw here keeps the file from
        // being removed.
        store.inspectHistory(entry.path, record);
      }
      await removeHistory(file);
    }
  }

  private async removeDirectory(entry: WorkspaceEntry): Promise<void> {
    // No histories are passed as the workspace's own, because the previous stage has removed them.
    await this.assertBoundary(entry, []);
    if (!existsSync(entry.path)) return;
    // Ownership is proven again right before the removal, since the check made when freezing may
    // belong to a much earlier attempt.
    if (!this.options.verifyWorkspace(entry.path)) {
      throw conflict('workspace_ownership_unproven', 'Directory deletion ownership is unavailable.');
    }
    await this.options.removeWorkspace(entry.path);
  }

  private async assertBoundary(entry: WorkspaceEntry, historyKeys: readonly string[]): Promise<void> {
    const { store, pythonCommand, historyDirectories } = this.options;
    if (existsSync(entry.path)) {
      // This also runs before anything is frozen, when there is no identity to compare, because
      // rootIdentity itself throws if the path is a link or not a directory.
      const identity = rootIdentity(entry.path);
      if (entry.deletion && entry.deletion.rootIdentity !== identity) {
        throw conflict('workspace_identity_conflict', 'The directory was replaced after deletion froze.');
      }
    }
    await assertDeletionBoundary(entry, {
      entries: store.readCatalog().entries,
      historyDirectories: historyDirectories(),
      ownHistories: { sessionsDirectory: store.sessionsDirectory, keys: historyKeys },
    });
    // Existence is asked again because the directory may have vanished during the await above.
    if (existsSync(entry.path)) await assertWorkspaceProcessesStopped(entry.path, pythonCommand);
  }

  private async recordWorkspaceError(workspaceId: string, error: unknown): Promise<void> {
    try {
      // A failure before freezing must leave the entry alone. Without this check, editEntry would
      // set the state to 'deleting' on a workspace that has no deletion record.
      if (this.entry(workspaceId).state !== 'deleting') return;
      await this.editEntry(workspaceId, { error: deletionError(error) });
    } catch {
      // The failure of the stage itself says more, so that is the one thrown.
    }
  }

  private entry(workspaceId: string): WorkspaceEntry {
    return entryOf(this.options.store.readCatalog().entries, workspaceId);
  }

  private async editEntry(
    workspaceId: string,
    progress: Partial<NonNullable<WorkspaceEntry['deletion']>>,
    state: WorkspaceEntry['state'] = 'deleting',
  ): Promise<WorkspaceEntry> {
    const { store } = this.options;
    // The revision is read inside the callback, so whenever editCurrent calls it, the edit builds
    // on the catalog as it is then.
    const { entries } = await editCurrent(() =>
      store.editCatalog(store.readCatalog().revision, (catalog) => {
        const entry = entryOf(catalog.entries, workspaceId);
        entry.state = state;
        // Later members win: { stage: 'history-cleaned' } clears the error and advances the stage,
        // while { error } replaces the null and leaves the stage as it was.
        if (entry.deletion) Object.assign(entry.deletion, { error: null, ...progress });
      }),
    );
    return entryOf(entries, workspaceId);
  }

  /** Reads the file directly, because the store no longer opens a workspace that is being deleted. */
  private manifest({ workspaceId, path, deletion }: WorkspaceEntry): WorkspaceManifest {
    const file = workspaceMetadataPath(path, WORKSPACE_MANIFEST);
    const { value: manifest } = parseWorkspaceManifestStructured(readJsonObject(file));
    if (manifest?.id !== workspaceId) {
      throw conflict('metadata_corrupt', 'Deletion requires its original verified Manifest.');
    }
    // Any edit of the manifest after freezing blocks the stages that read it, even if the ids and
    // keys are unchanged.
    if (deletion && deletion.manifestRevision !== manifest.revision) {
      throw conflict('workspace_revision_conflict', 'Manifest changed after workspace deletion froze.');
    }
    return manifest;
  }
}

function entryOf(entries: readonly WorkspaceEntry[], workspaceId: string): WorkspaceEntry {
  const entry = entries.find((candidate) => candidate.workspaceId === workspaceId);
  if (entry) return entry;
  throw conflict('workspace_missing', 'Workspace is not registered.');
}

/** Returns the identity of a directory. Neither a copy nor another directory with the same path has the same one. */
function rootIdentity(directory: string): string {
  // lstat doesn't follow a link, so a link to a directory fails the check below. Bigint values
  // keep large inode numbers and nanosecond times exact, which ordinary numbers would round.
  const info = lstatSync(directory, { bigint: true });
  // The comparison with the real path also catches a link higher up in the path, which lstat
  // doesn't reveal.
  if (!info.isDirectory() || realpathSync(directory) !== resolve(directory)) {
    throw conflict('workspace_identity_conflict', 'Deletion root is no longer its canonical directory.');
  }
  return workspaceCreationDigest([info.dev, info.ino, info.birthtimeNs].map(String));
}

/**
 * A missing frozen list never matches, not even an empty current one: [] against undefined is
 * false, [] against [] is true.
 */
function isSame(current: readonly string[], frozen: readonly string[] | undefined): boolean {
  return frozen !== undefined && workspaceCreationDigest(current) === workspaceCreationDigest(frozen);
}

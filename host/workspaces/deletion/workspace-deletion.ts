/*
 * Carries out the deletion of a whole workspace and passes that of a single conversation on to
 * `ConversationDeletion`. `workspace` refuses what may not be deleted, has the workspace stopped
 * and held, and then lets `deleteWorkspace` go through the stages. The freeze copies all that
 * later stages need, such as history keys, owner keys and the folder's identity, from the manifest
 * into the catalog entry, because the manifest disappears with the folder. Each stage reads that
 * entry and writes its progress back through `editEntry`, so a repeated request resumes from the
 * catalog alone.
 */
import { existsSync } from 'node:fs';
import {
  type ConversationRecord,
  parseWorkspaceManifestStructured,
  type WorkspaceEntry,
  type WorkspaceManifest,
} from '../../../contracts/workspace.ts';
import { conflict } from '../../../node/failure.ts';
import { assertWorkspaceProcessesStopped } from '../../processes/process-inspection.ts';
import { mayBeAway } from '../../util/remembered-place.ts';
import { readFolderRecord, WORKSPACE_MANIFEST, workspaceMetadataPath } from '../../util/workspace-metadata.ts';
import { editCurrent } from '../current-edits.ts';
import { directoryIdentity, hasIdentity } from '../folders/directory-identity.ts';
import { isEmptied, removeEmptied } from '../folders/task-directory.ts';
import { historyFile, removeHistory } from '../histories/history-binding.ts';
import { dropRecord } from '../moves/transfer-intent.ts';
import { whileHeldForDeletion } from '../running/held-directories.ts';
import { ConversationDeletion } from './conversation-deletion.ts';
import { assertDeletionBoundary } from './deletion-boundary.ts';
import {
  type DeletionInput,
  deletionError,
  deletionInput,
  executionsOf,
  otherPlace,
  type WorkspaceDeletionOptions,
} from './deletion-request.ts';

/**
 * Deletes one conversation, or one workspace that the application created, with everything that the host stores about
 * it. The first stage records what is to be deleted, and each later stage records its completion. If the same request is
 * repeated, it continues where the last one ended. What is missing or damaged by then doesn't matter, but a folder that
 * was replaced or restored meanwhile stays, and so does a conversation that is in another folder.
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
    // This comes before the check for `deleted`, so a finished deletion also answers only the
    // request that began it.
    if (entry.deletion && entry.deletion.requestId !== input.requestId) {
      throw conflict(
        'workspace_revision_conflict',
        'The deletion of this workspace has already begun. Load the page again and continue it.',
      );
    }
    if (entry.state === 'deleted') return entry;
    // Only a new deletion needs these. A workspace whose deletion has begun is no longer opened by
    // the store, so its continuation skips them.
    if (!entry.deletion) {
      this.options.assertReady(workspaceId);
      await this.options.moves.recover();
    }
    const { gate, runtime } = this.options;
    return runtime.withWorkspaceStopped(entry.path, input.stopCurrent, () =>
      whileHeldForDeletion(gate, { directory: entry.path, workspaceId }, () =>
        this.deleteWorkspace(workspaceId, input),
      ),
    );
  }

  private async deleteWorkspace(workspaceId: string, input: DeletionInput): Promise<WorkspaceEntry> {
    try {
      let entry = this.entry(workspaceId);
      // The entry was read again after the wait for the hold. If a deletion is recorded, the
      // folder must still be the recorded one before anything is removed.
      if (entry.deletion) await this.assertUnchanged(entry);
      else entry = await this.freezeWorkspace(entry, input);
      // The stages are separate conditions and not alternatives, so one call runs through all that
      // remain. An entry at `invocations-cleaned` skips this block and enters the next two.
      if (entry.deletion?.stage === 'frozen') {
        // If one key fails, the stage stays `frozen` and the repetition starts again with the
        // first key.
        for (const key of entry.deletion.invocationOwnerKeys) await this.options.cleanupInvocations(key);
        entry = await this.editEntry(workspaceId, { stage: 'invocations-cleaned' });
      }
      if (entry.deletion?.stage === 'invocations-cleaned') {
        await this.removeHistories(entry, entry.deletion.historyKeys);
        entry = await this.editEntry(workspaceId, { stage: 'history-cleaned' });
      }
      if (entry.deletion?.stage === 'history-cleaned') {
        await this.removeDirectory(entry);
        // From this stage on, a repetition neither checks nor removes the folder, so a new one at
        // the same path isn't touched.
        await this.editEntry(workspaceId, { stage: 'workspace-cleaned' });
      }
      // This has to precede the state `deleted`, because a repetition returns early once that is
      // set and would never get here.
      this.options.store.lists.remove(workspaceId);
      return await this.editEntry(workspaceId, {}, 'deleted');
    } catch (error) {
      await this.recordWorkspaceError(workspaceId, error);
      throw error;
    }
  }

  private async freezeWorkspace(
    entry: WorkspaceEntry,
    { requestId, expectedRevision }: DeletionInput,
  ): Promise<WorkspaceEntry> {
    const { store } = this.options;
    const { revision, conversations } = this.manifest(entry);
    if (revision !== expectedRevision) {
      throw conflict('workspace_revision_conflict', 'Workspace changed before deletion.');
    }
    const live = conversations.filter(({ state }) => state !== 'deleted');
    // A conversation that is being deleted has its own request and stage. Freezing the workspace
    // over it would leave two unfinished deletions for the same files.
    if (live.some(({ state }) => state === 'deleting')) {
      throw conflict('workspace_busy', 'Finish the recorded conversation deletion before deleting its workspace.');
    }
    // The keys of deleted conversations are included too, so a history that remains of one doesn't
    // count as foreign.
    await this.assertBoundary(
      entry,
      conversations.map(({ history }) => history.key),
    );
    if (!this.options.verifyWorkspace(entry.path)) {
      throw conflict('workspace_ownership_unproven', 'This directory has no physical deletion ownership proof.');
    }
    // Conversations that are in another folder by now are only taken off this one's list.
    for (const { id, history } of live) {
      // Without this, the frozen lists would include a conversation that now belongs to the other
      // folder.
      if (otherPlace(store, entry.path, history.key) !== undefined) await dropRecord(store, entry.workspaceId, id);
    }
    // Dropping records changes the manifest, so it is read again. The frozen revision and lists
    // must describe what is on disk now.
    const manifest = this.manifest(entry);
    // Ids and history keys cover every record in the manifest, but owner keys leave out deleted
    // conversations, whose executions were cleaned before. One that has never run has a null key,
    // which `flatMap` turns into no element.
    const catalog = await store.freezeWorkspaceDeletion(entry.workspaceId, manifest.revision, {
      requestId,
      manifestRevision: manifest.revision,
      rootIdentity: directoryIdentity(entry.path),
      conversationIds: manifest.conversations.map(({ id }) => id),
      historyKeys: manifest.conversations.map(({ history }) => history.key),
      invocationOwnerKeys: manifest.conversations
        .filter(({ state }) => state !== 'deleted')
        .flatMap((record) => executionsOf(store, record) ?? []),
      error: null,
      stage: 'frozen',
    });
    return entryOf(catalog.entries, entry.workspaceId);
  }

  private async removeHistories(entry: WorkspaceEntry, historyKeys: readonly string[]): Promise<void> {
    const { store } = this.options;
    for (const key of historyKeys) {
      // The freeze already dropped such conversations, but one may have moved between two
      // attempts, so each key is checked again before its history is removed.
      if (otherPlace(store, entry.path, key) === undefined) {
        await removeHistory(historyFile(store.sessionsDirectory, key));
      }
    }
  }

  private async removeDirectory(entry: WorkspaceEntry): Promise<void> {
    // The workspace's own histories were removed in the stage before, so none is exempted by its
    // key any more.
    await this.assertBoundary(entry, []);
    await this.assertUnchanged(entry);
    // A host that was killed in the last steps has left nothing that could prove whose the folder was.
    if (isEmptied(entry.path)) removeEmptied(entry.path);
    // A folder that is already gone counts as removed, so a host that was killed right after the
    // removal can finish.
    if (!existsSync(entry.path)) return;
    if (!this.options.verifyWorkspace(entry.path)) {
      throw conflict('workspace_ownership_unproven', 'Directory deletion ownership is unavailable.');
    }
    await this.options.removeWorkspace(entry.path);
  }

  private async assertBoundary(entry: WorkspaceEntry, historyKeys: readonly string[]): Promise<void> {
    const { store, pythonCommand, historyDirectories } = this.options;
    await assertDeletionBoundary(entry, {
      entries: store.readCatalog().entries,
      historyDirectories: historyDirectories(),
      ownHistories: { sessionsDirectory: store.sessionsDirectory, keys: historyKeys },
    });
    // The boundary check has passed by now, and a missing folder can't be any process's directory,
    // so the inspection is skipped for it.
    if (existsSync(entry.path)) await assertWorkspaceProcessesStopped(entry.path, pythonCommand);
  }

  private async recordWorkspaceError(workspaceId: string, error: unknown): Promise<void> {
    try {
      // A refusal before the freeze leaves the entry in its former state, and `editEntry` would
      // turn it into `deleting`.
      if (this.entry(workspaceId).state !== 'deleting') return;
      await this.editEntry(workspaceId, { error: deletionError(error) });
    } catch {
      // The failure of the stage itself says more, so that is the one thrown.
    }
  }

  private entry(workspaceId: string): WorkspaceEntry {
    return entryOf(this.options.store.readCatalog().entries, workspaceId);
  }

  /**
   * Any edit clears the error unless `progress` brings one: `{ stage }` stores the stage with a
   * null error, while `{ error }` keeps the stage and stores the error. The default state keeps
   * the entry in `deleting`.
   */
  private async editEntry(
    workspaceId: string,
    progress: Partial<NonNullable<WorkspaceEntry['deletion']>>,
    state: WorkspaceEntry['state'] = 'deleting',
  ): Promise<WorkspaceEntry> {
    const { store } = this.options;
    const { entries } = await editCurrent(() =>
      store.editCatalog(store.readCatalog().revision, (catalog) => {
        const entry = entryOf(catalog.entries, workspaceId);
        entry.state = state;
        if (entry.deletion) Object.assign(entry.deletion, { error: null, ...progress });
      }),
    );
    return entryOf(entries, workspaceId);
  }

  /** Throws if the folder isn't the one whose deletion has begun, or if that one may come back with a drive. */
  private async assertUnchanged({ path, deletion }: WorkspaceEntry): Promise<void> {
    if (!deletion || deletion.stage === 'workspace-cleaned') return;
    if (!existsSync(path)) {
      // At `history-cleaned` the removal may have been completed without being recorded, so a
      // missing folder is expected. Before that, it is accepted only if its drive can't be away.
      if (deletion.stage === 'history-cleaned' || !mayBeAway(path)) return;
      throw conflict(
        'workspace_drive_away',
        `The drive with ${path} may be away. Connect it and continue the deletion. If the folder is gone for good, create an empty one in its place first.`,
      );
    }
    // An empty folder is what the message above asks for, and it has neither a manifest nor the
    // old identity to compare.
    if (isEmptied(path)) return;
    // An unreadable manifest takes the frozen revision, so the identity alone decides. If 5 was
    // frozen, a restored manifest with 4 is refused at once, while a damaged one passes as 5 and
    // goes on to `hasIdentity`.
    const { revision = deletion.manifestRevision } = this.writtenManifest(path) ?? {};
    if (revision === deletion.manifestRevision && (await hasIdentity(path, deletion.rootIdentity))) return;
    throw conflict(
      'workspace_identity_conflict',
      `${path} has been replaced or restored since its deletion began, so it stays. To delete it, remove it yourself and continue here. To keep it, rename it, continue here, and choose it again.`,
    );
  }

  /**
   * The freeze is stricter than a continuation: without a readable manifest that has this id, it
   * couldn't tell what belongs to the workspace.
   */
  private manifest({ workspaceId, path }: WorkspaceEntry): WorkspaceManifest {
    const manifest = this.writtenManifest(path);
    if (manifest?.id === workspaceId) return manifest;
    throw conflict('metadata_corrupt', 'Deletion requires its original verified Manifest.');
  }

  /** Reads the file directly, because the store no longer opens a workspace that is being deleted. */
  private writtenManifest(path: string): WorkspaceManifest | undefined {
    try {
      return parseWorkspaceManifestStructured(readFolderRecord(workspaceMetadataPath(path, WORKSPACE_MANIFEST), null))
        .value;
    } catch {
      // Missing, unreadable and invalid files all give the same result, and the callers decide
      // whether that matters.
      return undefined;
    }
  }
}

/**
 * Returns the element itself, which `editEntry` relies on to change the catalog in place.
 */
function entryOf(entries: readonly WorkspaceEntry[], workspaceId: string): WorkspaceEntry {
  const entry = entries.find((candidate) => candidate.workspaceId === workspaceId);
  if (entry) return entry;
  throw conflict('workspace_missing', 'Workspace is not registered.');
}

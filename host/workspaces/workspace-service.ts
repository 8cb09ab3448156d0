import { randomUUID } from 'node:crypto';
import { mkdirSync, realpathSync } from 'node:fs';
import { dirname, join, resolve } from 'node:path';
import { asRecord } from '../../contracts/common.ts';
import type { ResolvedSessionPlan } from '../../contracts/session-plan.ts';
import type { SessionProfileV1 } from '../../contracts/session-profile.ts';
import {
  type ConversationRecord,
  type ConversationTarget,
  type CreateConversationInput,
  type CreationTarget,
  conversationPlanPath,
  parseCreateConversationStructured,
  type WorkspaceDefaults,
  type WorkspaceEntry,
  type WorkspaceManifest,
} from '../../contracts/workspace.ts';
import { askDrives, isSilent, silentDrive, WAKING_MS } from '../../node/drives.ts';
import { conflict, Failure } from '../../node/failure.ts';
import { mutateJson } from '../../node/json-storage.ts';
import { workspaceCreationDigest, workspaceMetadataPath } from '../util/workspace-metadata.ts';
import { editCurrent } from './current-edits.ts';
import { openDirectory, reservedManifest } from './folders/reserved-directory.ts';
import type { FolderIdentity } from './folders/workspace-folders.ts';
import { citationRegistryIn, settleInFolder } from './taken-in-folder.ts';
import { settleCreationsAround } from './unfinished-creations.ts';
import { creationLock, type PlaceOptions, projectFolder, taskDirectory } from './workspace-places.ts';
import { assertSameInput, type WorkspaceStore } from './workspace-store.ts';

/**
 * The only creator of conversations. Each request has an id. If it is repeated with the same input, it continues where
 * it stopped or gets its first answer again; with different input, it is refused. When `create` returns, everything
 * needed to find and start the conversation is on the disk.
 */

export interface WorkspaceServiceOptions extends PlaceOptions {
  store: WorkspaceStore;
  assemble: AssemblePlan;
  /** Throws unless the model is configured. */
  validateModel(modelSpec: string): Promise<void>;
  /** Throws unless the workspace may be used now, or the whole system if no workspace is given. */
  assertReady(workspaceId?: string): void;
  /** Brings records that an earlier version has left in a folder into the present form. */
  renewRecords(directory: string): Promise<void>;
  /** Ends the conversation that is open in a directory, even if that is no longer there. Throws if it is working. */
  stopIn(directory: string): Promise<void>;
  /** Runs the work while no conversation of the directory starts, moves or is deleted. */
  inTurn(directory: string, work: () => Promise<void>): Promise<void>;
}

/** Everything needed to create a conversation. */
export interface WorkspaceConfiguration {
  domainId: string;
  modelSpec: string;
  profile: SessionProfileV1;
}

export type AssemblePlan = (
  configuration: WorkspaceConfiguration,
  directory: string,
) => ResolvedSessionPlan | Promise<ResolvedSessionPlan>;

/** A parsed request, and the digest by which its repetitions are recognised. */
interface CreationRequest {
  input: CreateConversationInput;
  inputSha256: string;
}

type ExistingWorkspace = Extract<CreationTarget, { kind: 'existing' }>;
type NewWorkspace = Exclude<CreationTarget, ExistingWorkspace>;

const NO_DEFAULTS: WorkspaceDefaults = { domainId: null, modelSpec: null, profile: null };

export class WorkspaceService {
  private readonly options: WorkspaceServiceOptions;

  constructor(options: WorkspaceServiceOptions) {
    this.options = options;
  }

  async create(value: unknown): Promise<ConversationTarget> {
    const input = creationInput(value);
    const request = { input, inputSha256: workspaceCreationDigest(input) };
    return input.workspace.kind === 'existing'
      ? this.addConversation(request, input.workspace)
      : this.createWorkspace(request, input.workspace);
  }

  /** Adds the conversation to a workspace whose folder was chosen. Nobody has seen its revisions. */
  private addToFolder(request: CreationRequest, { workspaceId }: WorkspaceEntry): Promise<ConversationTarget> {
    return editCurrent(() => {
      const { revision, defaultsRevision } = this.options.store.readWorkspace(workspaceId).manifest;
      return this.addConversation(request, { workspaceId, expectedRevision: revision, defaultsRevision });
    });
  }

  private async addConversation(
    request: CreationRequest,
    target: Omit<ExistingWorkspace, 'kind'>,
  ): Promise<ConversationTarget> {
    const { store, assemble, validateModel, assertReady } = this.options;
    const { input, inputSha256 } = request;
    const { workspaceId, expectedRevision, defaultsRevision } = target;
    assertReady(workspaceId);
    const { directory, manifest } = store.readWorkspace(workspaceId);
    const known = manifest.conversations.find(({ creationRequestId }) => creationRequestId === input.requestId);
    if (known) {
      assertSameInput(known, inputSha256);
      return { directory, manifest, conversation: known };
    }
    if (manifest.revision !== expectedRevision || manifest.defaultsRevision !== defaultsRevision) {
      throw conflict(
        'workspace_revision_conflict',
        'Workspace or defaults changed; reload before creating a conversation.',
      );
    }
    const configuration = this.configuration(input, manifest.defaults);
    await validateModel(configuration.modelSpec);
    const plan = await assemble(configuration, directory);
    return store.commitConversation(
      workspaceId,
      input.requestId,
      inputSha256,
      expectedRevision,
      defaultsRevision,
      (current) => {
        assertReady(workspaceId);
        return this.prepare(request, directory, current.defaultsRevision, configuration, plan);
      },
    );
  }

  private async createWorkspace(request: CreationRequest, target: NewWorkspace): Promise<ConversationTarget> {
    const { store, assemble, validateModel, assertReady } = this.options;
    const { input, inputSha256 } = request;
    assertReady();
    const known = store.catalog().entries.find(({ creationRequestId }) => creationRequestId === input.requestId);
    if (known) {
      assertSameInput(known, inputSha256);
      return this.completeNew(known, request);
    }
    const configuration = this.configuration(input, NO_DEFAULTS);
    await validateModel(configuration.modelSpec);
    await this.reachPlace(target);
    const place =
      target.kind === 'folder'
        ? projectFolder(target.directory, this.options)
        : taskDirectory(target.name, target.parentDirectory, this.options);
    const isFolder = place.ownership === 'external';
    const folder = isFolder ? place.base : join(place.base, 'new');
    await store.folders.assertNoneMoved(folder, store.catalog().entries, await store.lookAround());
    if (isFolder) {
      await settleCreationsAround(store, place.base);
      const workspace = await this.recognise(place.base);
      if (workspace) return this.addToFolder(request, workspace);
    }
    // This comes before anything is reserved, so that modules that can't run together leave neither an entry nor a
    // directory behind.
    const plan = await assemble(configuration, place.base);
    const entry = await store.reserveWorkspace(input.requestId, inputSha256, place.allocate, place.ownership);
    return this.completeNew(entry, request, plan);
  }

  private async reachPlace(target: NewWorkspace): Promise<void> {
    const { defaultParentDirectory, expandHome } = this.options;
    const chosen = target.kind === 'folder' ? target.directory : (target.parentDirectory ?? defaultParentDirectory);
    const path = resolve(expandHome(chosen));
    // Whether a folder is in or around the one for tasks is always checked.
    await Promise.all([askDrives([path], { patienceMs: WAKING_MS }), askDrives([defaultParentDirectory])]);
    if (isSilent(path)) throw silentDrive(path);
  }

  /** Returns the workspace that the folder already is, with everything that belongs to it. */
  private async recognise(folder: string): Promise<WorkspaceEntry | undefined> {
    const { store } = this.options;
    const identity = await this.identify(folder);
    const own = identity.kind === 'workspace' ? identity.entry : undefined;
    if (!own || !store.folders.isInPlace(own)) await this.stopReplaced(folder, own?.workspaceId);
    if (identity.kind !== 'workspace') return undefined;
    const entry = await store.takeIn(folder);
    if (entry) await this.options.inTurn(entry.path, () => settleInFolder(store, entry));
    return entry;
  }

  /**
   * Agents may still be working in a folder that was renamed, and in workspaces that leave the list for this one.
   * Afterwards, nobody would find them there.
   */
  private async stopReplaced(folder: string, ownId: string | undefined): Promise<void> {
    const { store, stopIn } = this.options;
    const { entries } = store.catalog();
    const remaining = store.folders.withRoomFor(folder, entries, ownId);
    for (const entry of entries) {
      const isReplaced = entry.workspaceId === ownId || !remaining.includes(entry);
      if (isReplaced && entry.state === 'ready') await stopIn(entry.path);
    }
  }

  private async identify(folder: string): Promise<FolderIdentity> {
    const { store } = this.options;
    await askDrives(store.closed.originals());
    try {
      return store.folders.identify(folder, store.catalog().entries);
    } catch (error) {
      // The refusal says to take the workspace off the list. After that was restored from a backup, it may not be in it.
      const { workspaceId, path } = asRecord(asRecord(error)?.absent) ?? {};
      if (typeof workspaceId === 'string' && typeof path === 'string') await store.listAbsent(workspaceId, path);
      throw error;
    }
  }

  /** Returns the values in the request, completed by the workspace's defaults. */
  configuration(input: CreateConversationInput, defaults: WorkspaceDefaults): WorkspaceConfiguration {
    const domainId = input.domainId ?? defaults.domainId;
    const modelSpec = input.model ?? defaults.modelSpec;
    const profile = input.profile ?? defaults.profile;
    if (domainId && modelSpec && profile?.modules.selectionMode === 'explicit') return { domainId, modelSpec, profile };
    throw conflict(
      'workspace_defaults_incomplete',
      'Choose a domain, model and complete explicit profile before creating this conversation.',
    );
  }

  /** Stores the plan and creates the record. The conversation exists once a manifest contains the record. */
  private async prepare(
    { input, inputSha256 }: CreationRequest,
    directory: string,
    defaultsRevision: number,
    { modelSpec }: WorkspaceConfiguration,
    plan: ResolvedSessionPlan,
  ): Promise<ConversationRecord> {
    const { store } = this.options;
    const id = `conv_${randomUUID()}`;
    const key = store.newHistoryKey(id);
    await store.savePlan(directory, id, { ...plan, workspace: directory });
    mkdirSync(store.sessionsDirectory, { recursive: true, mode: 0o700 });
    const histories = dirname(workspaceMetadataPath(realpathSync(store.sessionsDirectory), key));
    mkdirSync(histories, { recursive: true, mode: 0o700 });
    const now = new Date().toISOString();
    return {
      id,
      creationRequestId: input.requestId,
      creationInputSha256: inputSha256,
      name: input.name,
      createdAt: now,
      updatedAt: now,
      defaultsRevision,
      modelSpec,
      appendSystemPrompt: input.appendSystemPrompt ?? '',
      state: 'created',
      history: { key, headerId: null },
      plan: { path: conversationPlanPath(id), source: 'created' },
      privateState: 'isolated',
      lastStartFailure: null,
      deletion: null,
    };
  }

  /** Finishes the creation of a reserved workspace, or returns the first answer again if it is already finished. */
  private async completeNew(
    entry: WorkspaceEntry,
    request: CreationRequest,
    draft?: ResolvedSessionPlan,
  ): Promise<ConversationTarget> {
    const { store } = this.options;
    if (entry.state === 'deleting' || entry.state === 'deleted') {
      throw conflict('conversation_deleted', 'This creation request belongs to a deleted workspace.', { status: 410 });
    }
    if (entry.state === 'ready') {
      const { directory, manifest } = store.readWorkspace(entry.workspaceId);
      return requested(
        { directory, manifest },
        request,
        'Created workspace does not contain its original conversation.',
      );
    }
    const created = await mutateJson(creationLock(entry, store.userDataDirectory), async () => {
      if (!store.catalog().entries.some(({ workspaceId }) => workspaceId === entry.workspaceId)) return undefined;
      this.options.assertReady();
      this.options.assertAllocationAllowed(entry.path);
      if (entry.directoryOwnership === 'external') this.assertStillFree(entry);
      const directory = openDirectory(entry);
      if (entry.directoryOwnership === 'external') await this.options.renewRecords(directory);
      const manifest =
        reservedManifest(directory, entry) ?? (await this.firstManifest(entry, directory, request, draft));
      const { conversation } = requested(
        { directory, manifest },
        request,
        'Incomplete manifest does not match this creation request.',
      );
      return { directory, manifest: await store.publishWorkspace(entry.workspaceId, manifest), conversation };
    });
    // Somebody took the reservation for abandoned before this request returned to it.
    return created ?? this.create(request.input);
  }

  /** Throws if somebody else has opened the folder with data of their own since it was reserved. */
  private assertStillFree(entry: WorkspaceEntry): void {
    if (reservedManifest(entry.path, entry)) return;
    const { store } = this.options;
    const others = store.catalog().entries.filter(({ workspaceId }) => workspaceId !== entry.workspaceId);
    store.folders.identify(entry.path, others);
  }

  private async firstManifest(
    { workspaceId }: WorkspaceEntry,
    directory: string,
    request: CreationRequest,
    draft: ResolvedSessionPlan | undefined,
  ): Promise<WorkspaceManifest> {
    const { input } = request;
    const configuration = this.configuration(input, NO_DEFAULTS);
    const plan = draft ?? (await this.options.assemble(configuration, directory));
    const conversation = await this.prepare(request, directory, 0, configuration, plan);
    const now = new Date().toISOString();
    return {
      schemaVersion: 1,
      id: workspaceId,
      revision: 1,
      name: input.workspace.kind === 'existing' ? input.name : input.workspace.name,
      createdAt: now,
      updatedAt: now,
      defaultsRevision: 0,
      defaults: configuration,
      // What a folder's former records cite can still be found.
      citationRegistryId: citationRegistryIn(directory) ?? workspaceId,
      conversations: [conversation],
    };
  }
}

function creationInput(value: unknown): CreateConversationInput {
  const { value: input, diagnostics } = parseCreateConversationStructured(value);
  if (input) return input;
  const message = diagnostics.map((finding) => `${finding.path}: ${finding.message}`).join('; ');
  throw new Failure(message, { code: 'invalid_conversation_input', status: 400, diagnostics });
}

function requested(
  { directory, manifest }: { directory: string; manifest: WorkspaceManifest },
  { input, inputSha256 }: CreationRequest,
  refusal: string,
): ConversationTarget {
  const conversation = manifest.conversations.find(
    (record) => record.creationRequestId === input.requestId && record.creationInputSha256 === inputSha256,
  );
  if (conversation) return { directory, manifest, conversation };
  throw conflict('workspace_identity_conflict', refusal);
}

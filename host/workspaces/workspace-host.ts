import { existsSync, realpathSync } from 'node:fs';
import { parse, relative, resolve } from 'node:path';
import { asRecord, type JsonRecord } from '../../contracts/common.ts';
import type { SessionMetadata } from '../../contracts/live-session.ts';
import type { SessionSnapshot } from '../../contracts/session.ts';
import { parseSessionProfileStructured } from '../../contracts/session-profile.ts';
import {
  CONVERSATION_ID,
  type ConversationRecord,
  type ConversationTarget,
  conversationPlanPath,
  MAXIMUM_NAME_LENGTH,
  type PlanPointer,
  type WorkspaceDefaults,
  type WorkspaceManifest,
} from '../../contracts/workspace.ts';
import type {
  ConversationSearchResult,
  LinkedConversationSnapshot,
  WorkspaceIndex,
  WorkspaceIndexEntry,
} from '../../contracts/workspace-index.ts';
import type { MigrationInventory, MigrationItem, MigrationStatus } from '../../contracts/workspace-migration.ts';
import { askDrives, isSilent, silentDrive } from '../../node/drives.ts';
import { conflict, Failure, failureCode } from '../../node/failure.ts';
import { isSamePath, isWithin } from '../../node/path.ts';
import type { LiveSessionManager } from '../sessions/live-session-manager.ts';
import type { PiRpcSession } from '../sessions/pi-rpc-session.ts';
import type { SessionHistories } from '../sessions/session-histories.ts';
import { workspaceCreationDigest, workspaceMetadataPath } from '../util/workspace-metadata.ts';
import type { WorkspaceDeletion } from './deletion/workspace-deletion.ts';
import type { LiveDirectories } from './folders/live-directories.ts';
import { presentPath } from './folders/reserved-directory.ts';
import { historicalResourceLinks } from './histories/historical-resource-links.ts';
import type { WorkspaceTransfer } from './moves/workspace-transfer.ts';
import type { ConversationRuntime } from './running/conversation-runtime.ts';
import type { WorkspaceRuntimeGate } from './running/workspace-runtime.ts';
import { type MigratedWorkspaces, WorkspaceIndexReader } from './workspace-index.ts';
import type { AssemblePlan, WorkspaceConfiguration, WorkspaceService } from './workspace-service.ts';
import type { WorkspaceStore } from './workspace-store.ts';

/**
 * Answers the host's questions about workspaces and conversations, and makes the changes that users request. It reads
 * from the disk, and only actions that concern a running agent need one.
 */

export interface WorkspaceHostOptions {
  store: WorkspaceStore;
  migration: DataReadiness;
  runner: MigrationRunner;
  gate: WorkspaceRuntimeGate;
  runtime: ConversationRuntime;
  creation: WorkspaceService;
  deletion: WorkspaceDeletion;
  transfer: WorkspaceTransfer;
  sessions: LiveSessionManager;
  histories: SessionHistories;
  assemble: AssemblePlan;
  validateModel(modelSpec: string): Promise<void>;
  /** Counts work that an update must not interrupt. Returns the function that ends it. */
  beginOperation(): () => void;
}

/** Whether the data can be used yet, and the inventory of earlier layouts that decides this. */
export interface DataReadiness extends MigratedWorkspaces {
  /** Runs the inventory. Callers that come during a run share it. */
  initialize(): Promise<unknown>;
  /** Never throws: any problem becomes a reason for not being ready. */
  status(): MigrationStatus;
  assertSystemReady(): void;
  /** Throws unless the workspace may be used now. Callers that check many workspaces at once can pass `live`. */
  assertWorkspaceReady(workspaceId: string, live?: LiveDirectories): void;
}

/** Converts what the inventory found of earlier layouts, one source at a time. */
export interface MigrationRunner {
  /** If one source fails, the others are still converted. */
  convertPending(): Promise<unknown>;
  /** Whether some conversions wait for room on the disk or for a drive, and should then continue. */
  readonly isWaiting: boolean;
  /** Whether sources without an error are being converted, or will be at once. */
  readonly isConverting: boolean;
  report(itemId: string): SourceReport | Promise<SourceReport>;
  resolveSource(itemId: string, decision: JsonRecord): Promise<unknown>;
  resolvePrivate(itemId: string, decision: JsonRecord): Promise<unknown>;
  deleteIsolated(itemId: string, input: JsonRecord): Promise<unknown>;
}

export interface SourceReport {
  prepared: { notes: readonly { code: string }[] } | null;
}

/** Every attempt reads the histories again, so there must be a pause between them. */
const WAITING_PAUSE_MS = 10_000;
/** More than fits into a window. */
const END_ENTRIES = 100;
/** The answers to these ask the drives themselves. */
const LOOKS_AROUND = ['/api/workspaces', '/api/conversations/search'];
const IGNORES_CASE = process.platform === 'darwin' || process.platform === 'win32';

export class WorkspaceHost {
  /** Public for the routes that use them directly. */
  readonly collaborators: Readonly<WorkspaceHostOptions>;
  private readonly indexReader: WorkspaceIndexReader;
  private background: Promise<unknown> | null = null;
  private nextConversions: NodeJS.Timeout | undefined;

  constructor(options: WorkspaceHostOptions) {
    this.collaborators = options;
    this.indexReader = new WorkspaceIndexReader({
      ...options,
      boundRuntime: (conversationId, workspaceId) => this.boundRuntime(conversationId, workspaceId),
    });
  }

  async reach(conversationId: string): Promise<void> {
    await this.collaborators.store.reach(conversationId);
  }

  /** Waits for the drives at which a request with this path will look. */
  async reachFolders(path: string): Promise<void> {
    const { store } = this.collaborators;
    const [, subject, id = ''] = /^\/api\/(workspaces|conversations)(?:\/([^/]+))?/.exec(path) ?? [];
    if (!subject || LOOKS_AROUND.includes(path)) return;
    const reached = CONVERSATION_ID.test(id) ? store.reach(id) : store.askDrives();
    // If the list can't be read, the route itself says so.
    await reached.catch(() => {});
  }

  async index(): Promise<WorkspaceIndex> {
    const { migration, transfer } = this.collaborators;
    migration.assertSystemReady();
    return {
      schemaVersion: 1,
      workspaces: await transfer.whileSettled(() => this.indexReader.read()),
      migration: migration.status(),
      sources: migration.read().items.filter(({ workspaceId }) => workspaceId === null),
    };
  }

  async workspace(workspaceId: string): Promise<WorkspaceIndexEntry> {
    const { store, migration } = this.collaborators;
    migration.assertSystemReady();
    const live = await store.lookAround();
    return this.indexReader.projectWorkspace(workspaceId, migration.read(), store.catalog(), live);
  }

  async search(query: string, signal: AbortSignal): Promise<{ results: ConversationSearchResult[] }> {
    this.collaborators.migration.assertSystemReady();
    return { results: await this.indexReader.search(query, signal) };
  }

  target(conversationId: string): ConversationTarget {
    const { store, migration, transfer } = this.collaborators;
    transfer.assertSettled(conversationId);
    // This runs for every request that concerns a conversation, so it must be fast.
    const live = store.liveDirectories();
    const target = store.findConversation(conversationId, live);
    migration.assertWorkspaceReady(target.manifest.id, live);
    if (isGone(target.conversation)) {
      throw conflict('conversation_missing', 'Conversation is unavailable.', { status: 404 });
    }
    return target;
  }

  /**
   * Returns the conversation's running session. If there is none, it throws, or returns null if the session isn't
   * required.
   */
  live(conversationId: string): PiRpcSession;
  live(conversationId: string, required: boolean): PiRpcSession | null;
  live(conversationId: string, required = true): PiRpcSession | null {
    const { manifest } = this.target(conversationId);
    const session = this.boundRuntime(conversationId, manifest.id);
    if (session) return session;
    if (!required) return null;
    throw conflict('conversation_not_active', 'Activate this conversation explicitly to use this view.');
  }

  boundRuntime(conversationId: string, workspaceId: string): PiRpcSession | undefined {
    return [...this.collaborators.sessions.sessions.values()].find(
      (session) =>
        session.conversationId === conversationId &&
        session.workspaceId === workspaceId &&
        !session.terminating &&
        session.lifecycle.isReady(session),
    );
  }

  /**
   * Returns the real path of something in the conversation's workspace that the user may see, or of the workspace
   * itself if no path is given.
   */
  file(conversationId: string, requested = '.'): string {
    const { directory } = this.target(conversationId);
    return visibleFile(directory, requested);
  }

  /** Like `file`, but first asks the drive of a path outside of the workspace, which any message may name. */
  async reachFile(conversationId: string, requested = '.'): Promise<string> {
    const { directory } = this.target(conversationId);
    const path = resolve(directory, requested);
    if (!isWithin(directory, path) && !isOnOtherMachine(path, directory)) await askDrives([path]);
    return visibleFile(directory, requested);
  }

  /** Returns the whole conversation, or only its end, which is available much sooner and is enough to start reading. */
  async snapshot(conversationId: string, isEndEnough = false): Promise<LinkedConversationSnapshot> {
    await this.collaborators.transfer.settle(conversationId);
    const { directory } = this.target(conversationId);
    const whole = await this.collaborators.runtime.snapshot(conversationId);
    const snapshot = isEndEnough ? { ...whole, snapshot: endOf(whole.snapshot) } : whole;
    const resourceLinks = historicalResourceLinks(snapshot.snapshot.entries, conversationId, directory, (path) =>
      visibleFile(directory, path),
    );
    return { ...snapshot, resourceLinks };
  }

  async renameConversation(
    conversationId: string,
    input: JsonRecord,
  ): Promise<{ conversation: ConversationRecord | undefined; revision: number }> {
    const { directory } = this.target(conversationId);
    const name = nameOf(input.name);
    const expectedRevision = revisionOf(input.expectedRevision);
    const { store, gate, sessions } = this.collaborators;
    return gate.serialize(directory, async () => {
      const { manifest } = this.target(conversationId);
      const { conversations, revision } = await store.editWorkspace(manifest.id, expectedRevision, (current) => {
        const record = current.conversations.find(({ id }) => id === conversationId);
        if (record) record.name = name;
      });
      const session = this.boundRuntime(conversationId, manifest.id);
      if (session) {
        session.setSessionName(name);
        session.pendingSessionNamePersistence = name;
        session.persistPendingSessionName();
        sessions.broadcastUpdated(session.id);
      }
      return { conversation: conversations.find(({ id }) => id === conversationId), revision };
    });
  }

  /** Changes the name or the defaults. Each has a revision of its own. */
  async editWorkspace(workspaceId: string, input: JsonRecord): Promise<WorkspaceManifest> {
    const { store, migration, gate } = this.collaborators;
    migration.assertWorkspaceReady(workspaceId);
    const { directory } = store.readWorkspace(workspaceId);
    const { name, defaults } = input;
    if ((name === undefined) === (defaults === undefined)) {
      throw invalidInput('Edit either name or complete defaults.');
    }
    return gate.serialize(directory, async () => {
      migration.assertWorkspaceReady(workspaceId);
      if (defaults !== undefined) return this.editDefaults(workspaceId, directory, input);
      return store.editWorkspace(workspaceId, revisionOf(input.expectedRevision), (manifest) => {
        manifest.name = nameOf(name);
      });
    });
  }

  /** Takes a workspace off the list whose folder isn't where it was. */
  async unlist(workspaceId: string, { stopCurrent }: JsonRecord): Promise<{ unlisted: true }> {
    const { store, migration, runtime } = this.collaborators;
    migration.assertSystemReady();
    const entry = store.catalog().entries.find((candidate) => candidate.workspaceId === workspaceId);
    const unlist = () => store.unlist(workspaceId);
    // An agent may still be working in the folder, wherever that is now.
    if (entry) await runtime.withWorkspaceStopped(entry.path, stopCurrent === true, unlist);
    else await unlist();
    return { unlisted: true };
  }

  private async editDefaults(workspaceId: string, directory: string, input: JsonRecord): Promise<WorkspaceManifest> {
    const { store, assemble, validateModel } = this.collaborators;
    const defaults = asRecord(input.defaults);
    if (!defaults || !['domainId', 'modelSpec', 'profile'].every((member) => defaults[member] !== undefined)) {
      throw invalidInput('Complete workspace defaults are required.');
    }
    const { domainId, modelSpec, profile } = defaults;
    if (typeof modelSpec === 'string' && modelSpec) await validateModel(modelSpec);
    // Unusable defaults would cause failures later, possibly for somebody who didn't choose them.
    if (domainId && modelSpec && profile) await assemble(configurationOf(defaults), directory);
    const expectedRevision = revisionOf(input.expectedDefaultsRevision);
    // The store checks this and refuses invalid defaults.
    return store.updateDefaults(workspaceId, expectedRevision, defaults as unknown as WorkspaceDefaults);
  }

  async activate(conversationId: string, input: JsonRecord): Promise<{ runtime: SessionMetadata }> {
    await this.collaborators.transfer.settle(conversationId);
    this.target(conversationId);
    if (input.confirmCurrentConfiguration !== undefined) {
      await this.confirmPlan(conversationId, asRecord(input.confirmCurrentConfiguration) ?? {});
    }
    const session = await this.collaborators.runtime.activate(conversationId, input.stopCurrent === true);
    return { runtime: session.metadata() };
  }

  /** Gives a conversation from an earlier layout, which has no plan, the one to which the user agreed. */
  private async confirmPlan(conversationId: string, confirmation: JsonRecord): Promise<void> {
    const { store, gate, assemble, validateModel } = this.collaborators;
    await gate.serialize(this.target(conversationId).directory, async () => {
      const { directory, manifest, conversation } = this.target(conversationId);
      if (conversation.plan) throw planConflict('This conversation already has its frozen plan.');
      await this.assertConfirmable(manifest.id);
      const configuration = configurationOf(confirmation);
      await validateModel(configuration.modelSpec);
      const assembled = await assemble(configuration, directory);

      const pointer: PlanPointer = { path: conversationPlanPath(conversationId), source: 'confirmed-current' };
      let plan = assembled;
      if (existsSync(workspaceMetadataPath(directory, `.brelk/${pointer.path}`))) {
        // An earlier confirmation was interrupted after writing the plan and before updating the record.
        plan = store.readPlan(directory, { id: conversationId, plan: pointer });
        const isSame =
          plan.domain.id === assembled.domain.id &&
          workspaceCreationDigest(plan.profile) === workspaceCreationDigest(assembled.profile);
        if (!isSame) throw planConflict('A different confirmation plan is already saved.');
      }
      await store.editWorkspace(manifest.id, revisionOf(confirmation.expectedRevision), async ({ conversations }) => {
        const record = conversations.find(({ id }) => id === conversationId);
        if (!record || record.plan || isGone(record)) throw planConflict('Conversation changed before confirmation.');
        await store.savePlan(directory, conversationId, plan);
        record.plan = pointer;
        record.modelSpec = configuration.modelSpec;
      });
    });
  }

  private async assertConfirmable(workspaceId: string): Promise<void> {
    const { migration, runner } = this.collaborators;
    const item = migration.read().items.find((candidate) => candidate.workspaceId === workspaceId);
    const report = item && (await runner.report(item.id));
    // Elsewhere, a plan is only missing after the folder was cleaned or restored.
    if (!report?.prepared?.notes.some(({ code }) => code === 'invalid_session_plan')) return;
    throw conflict('invalid_session_plan', 'This plan error cannot be replaced with current configuration.');
  }

  async moveConversation(conversationId: string, { target, stopCurrent }: JsonRecord) {
    await this.collaborators.store.askDrives();
    if (typeof target !== 'string') {
      const message = 'Choose a registered workspace or the standalone destination.';
      throw new Failure(message, { code: 'invalid_move_input', status: 400 });
    }
    const { transfer } = this.collaborators;
    const moved = await transfer.move(conversationId, { target, stopCurrent: stopCurrent === true });
    const { directory, manifest, conversation, standalone, stayed } = moved;
    return {
      workspace: { id: manifest.id, path: directory, revision: manifest.revision },
      conversation,
      runtime: null,
      standalone,
      stayed,
    };
  }

  create(input: unknown): Promise<ConversationTarget> {
    return this.collaborators.creation.create(input);
  }

  /**
   * Converts the sources of earlier layouts in the background. A call during that time waits for the same conversions.
   */
  async startConversions(): Promise<unknown> {
    if (this.background) return this.background;
    const { runner, beginOperation } = this.collaborators;
    const endOperation = beginOperation();
    const task = runner.convertPending().finally(() => {
      endOperation();
      if (this.background === task) this.background = null;
      if (runner.isWaiting) this.convertLater();
    });
    this.background = task;
    return task;
  }

  private convertLater(): void {
    clearTimeout(this.nextConversions);
    // An update may be in preparation, or the data may be closed.
    const convert = () => this.startConversions().catch(() => this.convertLater());
    this.nextConversions = setTimeout(convert, WAITING_PAUSE_MS).unref();
  }

  migrationStatus(): MigrationStatus & { inventory: MigrationInventory | null } {
    const { migration } = this.collaborators;
    return { ...migration.status(), inventory: committedInventory(migration) };
  }

  /** Returns the source of an earlier layout from which a workspace was made. */
  migrationItem(workspaceId: string): MigrationItem {
    const item = this.collaborators.migration.read().items.find((candidate) => candidate.workspaceId === workspaceId);
    if (item) return item;
    throw conflict('workspace_missing', 'Workspace has no migration source.', { status: 404 });
  }
}

/** Returns the latest entries, beginning with a message of the user. */
function endOf<Snapshot extends SessionSnapshot>(snapshot: Snapshot): Snapshot {
  const { entries } = snapshot;
  const isSaidByUser = ({ message }: JsonRecord) => asRecord(message)?.role === 'user';
  const start = entries.slice(0, -END_ENTRIES).findLastIndex(isSaidByUser);
  return start > 0 ? { ...snapshot, entries: entries.slice(start), earlierEntries: start } : snapshot;
}

function committedInventory(migration: DataReadiness): MigrationInventory | null {
  try {
    return migration.read();
  } catch {
    return null; // The status gives the reason.
  }
}

function visibleFile(directory: string, requested: string): string {
  const path = resolve(directory, presentPath(directory, requested));
  if (isOnOtherMachine(path, directory)) throw outOfScope();
  if (isSilent(path)) throw silentDrive(path);
  let file: string;
  try {
    file = realpathSync(path);
  } catch (error) {
    if (!isWithin(directory, path)) throw outOfScope();
    const code = failureCode(error);
    if (code === 'ENOENT' || code === 'ENOTDIR') {
      throw conflict('resource_missing', 'Workspace file is unavailable.', { status: 404 });
    }
    if (code === 'EACCES' || code === 'EPERM') {
      throw conflict('resource_forbidden', 'Workspace file cannot be read.', { status: 403 });
    }
    throw error;
  }
  const [first = ''] = relative(directory, file).split(/[\\/]/);
  const isMetadata = (IGNORES_CASE ? first.toLowerCase() : first) === '.brelk';
  if (!isWithin(directory, file) || isMetadata) throw outOfScope();
  return file;
}

/**
 * The text may name a file on a stranger's machine. Just to check whether it exists, Windows would log the user in there.
 */
function isOnOtherMachine(path: string, directory: string): boolean {
  const { root } = parse(path);
  return root.startsWith('\\\\') && !isSamePath(root, parse(directory).root);
}

function outOfScope(): Failure {
  return conflict('resource_forbidden', 'File is outside the ordinary workspace file scope.', { status: 403 });
}

function isGone({ state }: ConversationRecord): boolean {
  return state === 'deleting' || state === 'deleted';
}

function nameOf(value: unknown): string {
  const name = typeof value === 'string' ? value.trim() : '';
  if (name.length >= 1 && name.length <= MAXIMUM_NAME_LENGTH) return name;
  throw new Failure(`Name must contain 1–${MAXIMUM_NAME_LENGTH} characters.`, { code: 'invalid_name', status: 400 });
}

function revisionOf(value: unknown): number {
  if (typeof value === 'number' && Number.isSafeInteger(value) && value >= 0) return value;
  throw conflict('workspace_revision_conflict', 'A current revision is required.');
}

/**
 * Reads a complete configuration sent by a user. If a part is invalid, the service that reads it explains the failure.
 */
function configurationOf({ domainId, modelSpec, profile }: JsonRecord): WorkspaceConfiguration {
  const { value, diagnostics } = parseSessionProfileStructured(profile);
  if (!value) throw new Failure(diagnostics.map(({ message }) => message).join('; '));
  return { domainId: textOf(domainId), modelSpec: textOf(modelSpec), profile: value };
}

function textOf(value: unknown): string {
  return typeof value === 'string' ? value : '';
}

function invalidInput(message: string): Failure {
  return new Failure(message, { code: 'invalid_workspace_input', status: 400 });
}

function planConflict(message: string): Failure {
  return conflict('workspace_revision_conflict', message);
}

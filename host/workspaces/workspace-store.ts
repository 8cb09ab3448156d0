import { randomUUID } from 'node:crypto';
import { existsSync, lstatSync, readFileSync, realpathSync, statSync } from 'node:fs';
import { join } from 'node:path';
import { parseJsonRecord } from '../../contracts/common.ts';
import { accepted, type ContractDiagnostic } from '../../contracts/diagnostic.ts';
import type { ResolvedSessionPlan } from '../../contracts/session-plan.ts';
import {
  CONVERSATION_ID,
  type ConversationRecord,
  type ConversationTarget,
  type CreationRequest,
  canBeListed,
  conversationHistoryKey,
  parseWorkspaceCatalogStructured,
  parseWorkspaceManifestStructured,
  type WorkspaceCatalog,
  type WorkspaceDefaults,
  type WorkspaceDeletionRecord,
  type WorkspaceEntry,
  type WorkspaceManifest,
  type WorkspaceView,
} from '../../contracts/workspace.ts';
import { askDrives, isSilent, lastSeen, placeOf, silentDrive, WAKING_MS } from '../../node/drives.ts';
import { conflict, type Failure } from '../../node/failure.ts';
import { damagedFile, missingFile, mutateJson, readJsonObject, writeJsonAtomic } from '../../node/json-storage.ts';
import { isSamePath, toPosixPath } from '../../node/path.ts';
import { fileVersion } from '../util/file-version.ts';
import { realPath } from '../util/location.ts';
import { mayBeAway } from '../util/remembered-place.ts';
import {
  isSound,
  readFolderRecord,
  WORKSPACE_MANIFEST,
  workspaceCreationDigest,
  workspaceMetadataPath,
} from '../util/workspace-metadata.ts';
import { ClosedWorkspaces } from './folders/closed-workspaces.ts';
import { keepCopied } from './folders/copied-records.ts';
import { FormerWorkspaces } from './folders/former-workspaces.ts';
import { KeptLists, merged, withoutPlan } from './folders/kept-lists.ts';
import { LiveDirectories } from './folders/live-directories.ts';
import { WorkspaceFolders } from './folders/workspace-folders.ts';
import { namedDirectory, ownPlace, writtenPlace } from './histories/conversation-place.ts';
import * as frozenPlans from './histories/frozen-plans.ts';
import * as histories from './histories/history-binding.ts';

/**
 * The only writer of the workspace catalog and of the manifests. Every change is based on what the disk contains while
 * the file is locked. It names the revision on which it was based, and is written completely or not at all. Every call
 * checks the disk, so changes made by other hosts are seen at once.
 */

const CONVERSATION_IDS = /conv_[0-9a-f-]{36}/g;

/** What a runtime has learned about its conversation. */
export type RuntimeUpdate = Pick<ConversationRecord, 'state' | 'history' | 'modelSpec' | 'lastStartFailure'>;

export class WorkspaceStore {
  readonly userDataDirectory: string;
  /** The keys of histories are relative to this folder. */
  readonly sessionsDirectory: string;
  readonly catalogFile: string;
  readonly folders: WorkspaceFolders;
  readonly lists: KeptLists;
  readonly closed: ClosedWorkspaces;
  private readonly former: FormerWorkspaces;
  private lastCatalog: { version: string; catalog: WorkspaceCatalog } | undefined;
  private readonly lastWorkspaces = new Map<string, { version: string; workspace: WorkspaceView }>();
  /** The workspaces in which conversations were found last. */
  private readonly lastHolders = new Map<string, string>();
  private readonly lastNamed = new Map<string, { version: string; ids: ReadonlySet<string> }>();

  constructor(userDataDirectory: string, sessionsDirectory: string) {
    this.userDataDirectory = userDataDirectory;
    this.sessionsDirectory = sessionsDirectory;
    this.catalogFile = join(userDataDirectory, 'workspaces.json');
    this.former = new FormerWorkspaces(userDataDirectory);
    this.lists = new KeptLists(userDataDirectory);
    this.closed = new ClosedWorkspaces(userDataDirectory);
    this.folders = new WorkspaceFolders(sessionsDirectory, this.former, this.lists, this.closed);
  }

  /** Returns a separate copy of the catalog. */
  readCatalog(): WorkspaceCatalog {
    return structuredClone(this.catalog());
  }

  /**
   * Returns the present catalog. It is parsed again only if the file has changed. Callers share the object and must not
   * change it.
   */
  catalog(): Readonly<WorkspaceCatalog> {
    const info = lstatSync(this.catalogFile, { bigint: true, throwIfNoEntry: false });
    if (!info) throw missingFile(this.catalogFile, 'catalog_missing');
    if (info.isSymbolicLink()) {
      throw conflict(
        'metadata_corrupt',
        `${this.catalogFile} must be a file of its own, not a link. Put the file to which it leads in its place.`,
      );
    }
    const version = fileVersion(info);
    if (this.lastCatalog?.version !== version) {
      const catalog = accepted(
        parseWorkspaceCatalogStructured(readJsonObject(this.catalogFile)),
        damagedAt(this.catalogFile),
      );
      this.lastCatalog = { version, catalog };
    }
    return this.lastCatalog.catalog;
  }

  /**
   * Must come before anything that looks at the folders of several workspaces. The ones on drives that don't answer in
   * time then count as being where the list remembers them.
   */
  async askDrives(options?: Parameters<typeof askDrives>[1]): Promise<void> {
    const entries = this.catalog().entries.filter(({ state }) => state !== 'deleted');
    const folders = [...entries, ...this.closed.all()].map(({ path }) => path);
    await askDrives(folders, options);
  }

  /**
   * Must come before anything that looks at a conversation's folder. If its drive is asleep, this waits for it. Returns
   * what that drive has just said, for those who only compare.
   */
  async reach(conversationId: string): Promise<LiveDirectories['seen']> {
    const own = this.ownWorkspace(conversationId);
    if (own) await askDrives([own.path], { patienceMs: WAKING_MS, withRecords: true });
    const seen = lastSeen(own ? [own.path] : []);
    if (own && (isSilent(own.path) || this.namedConversations(own.path, seen).has(conversationId))) return seen;
    const { seen: around } = await this.lookAround();
    const [holder, ...others] = this.holders(conversationId, around);
    if (!holder) await this.askDrives({ patienceMs: WAKING_MS });
    else if (others.length === 0) this.lastHolders.set(conversationId, holder.workspaceId);
    return new Map();
  }

  /** Returns the places of all workspaces, for code that reads several of them at once. */
  liveDirectories(seen?: LiveDirectories['seen']): LiveDirectories {
    return new LiveDirectories(this.catalog().entries, seen);
  }

  /** Also for code that reads several workspaces, but only to show them: it may be some seconds old when it is used. */
  async lookAround(): Promise<LiveDirectories> {
    await this.askDrives({ withRecords: true });
    const { entries } = this.catalog();
    return new LiveDirectories(entries, lastSeen(entries.map(({ path }) => path)));
  }

  /** Returns the entry of a workspace after checking that its directory is still its own. */
  entry(workspaceId: string, allowCreating = false, live?: LiveDirectories): WorkspaceEntry {
    const { entries } = this.catalog();
    const entry = entries.find((candidate) => candidate.workspaceId === workspaceId);
    if (!entry || entry.state === 'deleted') {
      throw conflict('workspace_missing', 'Workspace is not registered.', { status: 404 });
    }
    if (entry.state !== 'ready' && !(allowCreating && entry.state === 'creating')) {
      throw conflict('workspace_migration_required', 'Workspace is not ready; open its migration report.');
    }
    if (isSilent(entry.path)) throw silentDrive(entry.path);
    const seen = live?.seen.get(entry.path);
    if (!seen?.records && !(existsSync(entry.path) && statSync(entry.path).isDirectory())) {
      throw missingFolder(entry.path);
    }
    const directory = seen?.records ? seen.place : realpathSync(entry.path);
    const isLink = !isSamePath(directory, entry.path);
    if (isLink && !this.needsPlace(entry)) throw this.missingRecords(entry);
    const other = (live ?? new LiveDirectories(entries)).overlapping(workspaceId).find(this.needsPlace);
    if (other && this.needsPlace(entry)) {
      throw conflict(
        'workspace_identity_conflict',
        `${entry.path} overlaps another workspace: ${other.path}. Move one of them out of the other.`,
      );
    }
    if (isLink) {
      throw conflict(
        'workspace_identity_conflict',
        `${entry.path} is a link to another folder by now. Start Orbanquel Agent again, and the list follows it.`,
      );
    }
    return entry;
  }

  /** A workspace whose folder is gone, or was replaced, is in nobody's way. */
  private readonly needsPlace = (entry: WorkspaceEntry) => entry.state !== 'ready' || this.folders.isThere(entry);

  readWorkspace(workspaceId: string, live?: LiveDirectories): WorkspaceView {
    const entry = this.entry(workspaceId, false, live);
    const { path: directory } = entry;
    const seen = parseJsonRecord(live?.seen.get(directory)?.records);
    const file = seen ? join(directory, WORKSPACE_MANIFEST) : manifestFile(directory);
    const written = seen ?? readFolderRecord(file, null);
    if (!written) throw existsSync(`${file}.bak`) ? missingFile(file) : this.missingRecords(entry);
    const manifest = accepted(parseWorkspaceManifestStructured(written), damagedAt(file));
    if (manifest.id !== workspaceId) throw this.missingRecords(entry);
    return { directory, manifest };
  }

  private missingRecords({ workspaceId, path }: WorkspaceEntry): Failure {
    // It may be the empty folder in which a drive appears.
    if (mayBeAway(path)) return missingFolder(path);
    const isSameFolder = this.lists.isOf(path, workspaceId, path);
    const hasOthers = existsSync(join(path, WORKSPACE_MANIFEST));
    // Whoever restored the records here would overwrite another workspace's.
    if (hasOthers && !isSameFolder) return missingFolder(path);
    return conflict(
      'workspace_missing',
      isSameFolder && !hasOthers
        ? `${path} no longer has the records of this workspace. Choose the folder for a new conversation, and its earlier ones are back.`
        : `${path} no longer has the records of this workspace. If a backup has its hidden folder .brelk, restore that, and the earlier conversations are back. Otherwise choose the folder for a new conversation, and it begins anew.`,
      { status: 404 },
    );
  }

  /**
   * Completes the folder's list of conversations from the latest one, if it was restored from a backup or, after
   * somebody has chosen the folder, is missing.
   */
  async completeList({ workspaceId, path }: Pick<WorkspaceEntry, 'workspaceId' | 'path'>): Promise<void> {
    const file = manifestFile(path);
    await mutateJson(file, () => {
      const kept = this.lists.of(workspaceId);
      const found = existsSync(file) ? this.readWorkspace(workspaceId).manifest : undefined;
      if (!kept || (found && found.revision >= kept.revision)) return;
      const { conversations, ...list } = found ? merged(kept, found) : kept;
      const hasLostPlan = ({ plan }: ConversationRecord) => plan && !existsSync(join(path, '.brelk', plan.path));
      const records = conversations.map((record) => (hasLostPlan(record) ? withoutPlan(record) : record));
      const completed = { ...list, conversations: records };
      writeJsonAtomic(file, completed);
      this.lists.keep(path, completed);
    });
  }

  /**
   * Like `readWorkspace`, but the manifest is parsed again only if it has changed. Callers share the object and must
   * not change it.
   */
  workspace(workspaceId: string, live?: LiveDirectories): Readonly<WorkspaceView> {
    const { path } = this.entry(workspaceId, false, live);
    const version = live?.seen.get(path)?.records ?? manifestVersion(path);
    const known = this.lastWorkspaces.get(workspaceId);
    if (known?.version === version) return known.workspace;
    const workspace = this.readWorkspace(workspaceId, live);
    this.lastWorkspaces.set(workspaceId, { version, workspace });
    return workspace;
  }

  /** This also finds deleted conversations. A workspace that can't be read counts as empty. */
  findConversation(conversationId: string, live?: LiveDirectories): ConversationTarget {
    if (!CONVERSATION_ID.test(conversationId)) {
      throw conflict('conversation_missing', 'Conversation is not registered.', { status: 404 });
    }
    const own = this.ownWorkspace(conversationId);
    if (own && isSilent(own.path)) throw silentDrive(own.path);
    const found =
      (own && this.conversationIn(own.workspaceId, conversationId, live)) ??
      ownPlace(this.conversationTargets(conversationId, live), this.sessionsDirectory);
    if (found) this.lastHolders.set(conversationId, found.manifest.id);
    else {
      this.assertPlaceAvailable(conversationId);
      throw conflict(
        'conversation_missing',
        'This conversation isn’t in any workspace that can be opened now. If its folder is on a drive, connect that.',
        { status: 404 },
      );
    }
    return found;
  }

  /**
   * Returns the workspace that the conversation's history names, or else the one in which it was last, without looking at
   * either.
   */
  private ownWorkspace(conversationId: string): WorkspaceEntry | undefined {
    const entries = this.catalog().entries.filter(({ state }) => state === 'ready');
    const place = writtenPlace(this.sessionsDirectory, { history: { key: conversationHistoryKey(conversationId) } });
    const holder = this.lastHolders.get(conversationId);
    return entries.find(({ path }) => path === place) ?? entries.find(({ workspaceId }) => workspaceId === holder);
  }

  /** If the history names a workspace that can't be read, this throws the reason. */
  private assertPlaceAvailable(conversationId: string): void {
    const history = { key: conversationHistoryKey(conversationId) };
    const place = namedDirectory(this.sessionsDirectory, { history });
    const entry = this.catalog().entries.find(
      ({ state, path }) => state === 'ready' && toPosixPath(placeOf(path)) === place,
    );
    if (entry) this.readWorkspace(entry.workspaceId);
  }

  /**
   * Returns every workspace that names the conversation. There is more than one only after an interrupted move, or if a
   * workspace was restored to its state before a move.
   */
  conversationTargets(conversationId: string, live?: LiveDirectories): ConversationTarget[] {
    return this.holders(conversationId).flatMap(
      ({ workspaceId }) => this.conversationIn(workspaceId, conversationId, live) ?? [],
    );
  }

  private holders(conversationId: string, seen?: LiveDirectories['seen']): WorkspaceEntry[] {
    const isHolder = ({ state, path }: WorkspaceEntry) =>
      state === 'ready' && this.namedConversations(path, seen).has(conversationId);
    return this.catalog().entries.filter(isHolder);
  }

  /** Returns the conversations that more than one workspace may name. */
  sharedConversations(live?: LiveDirectories): Set<string> {
    const named = new Set<string>();
    const shared = new Set<string>();
    for (const { state, path } of this.catalog().entries) {
      if (state !== 'ready') continue;
      for (const id of this.namedConversations(path, live?.seen)) (named.has(id) ? shared : named).add(id);
    }
    return shared;
  }

  /**
   * Returns the ids of all conversations that a workspace's manifest mentions. When one conversation is searched for
   * among hundreds of workspaces, only the manifest that mentions it is parsed completely, and the others are read
   * again only if they have changed.
   */
  private namedConversations(directory: string, seen?: LiveDirectories['seen']): ReadonlySet<string> {
    const records = seen?.get(directory)?.records;
    if (records) return new Set(records.match(CONVERSATION_IDS));
    const file = join(directory, WORKSPACE_MANIFEST);
    if (isSilent(directory)) return this.lastNamed.get(file)?.ids ?? new Set();
    try {
      const version = fileVersion(statSync(file, { bigint: true }));
      const known = this.lastNamed.get(file);
      if (known?.version === version) return known.ids;
      const ids = new Set(isSound(file) ? readFileSync(file, 'utf8').match(CONVERSATION_IDS) : []);
      this.lastNamed.set(file, { version, ids });
      return ids;
    } catch {
      return new Set();
    }
  }

  private conversationIn(
    workspaceId: string,
    conversationId: string,
    live: LiveDirectories | undefined,
  ): ConversationTarget | undefined {
    try {
      const workspace = this.readWorkspace(workspaceId, live);
      const conversation = workspace.manifest.conversations.find(({ id }) => id === conversationId);
      return conversation && { ...workspace, conversation };
    } catch {
      // The index shows what is wrong with that workspace. Here it just can't be the right one.
      return undefined;
    }
  }

  newHistoryKey(conversationId: string): string {
    if (!CONVERSATION_ID.test(conversationId)) {
      throw conflict('workspace_identity_conflict', 'Invalid conversation ID.');
    }
    return conversationHistoryKey(conversationId);
  }

  /** Only for the very first start. A lost catalog must never be mistaken for that. */
  async initializeCatalog(catalog: WorkspaceCatalog): Promise<void> {
    await mutateJson(this.catalogFile, () => {
      if (existsSync(this.catalogFile)) {
        throw conflict('workspace_revision_conflict', 'Workspace catalog already exists.');
      }
      const migrationState = join(this.userDataDirectory, 'migrations/workspace-v1/state.json');
      if (existsSync(`${this.catalogFile}.bak`) || existsSync(migrationState)) {
        throw conflict(
          'metadata_corrupt',
          'A catalog backup or migration marker exists; explicit catalog recovery is required.',
        );
      }
      this.writeCatalog(catalog);
    });
  }

  async editCatalog(expectedRevision: number, update: (catalog: WorkspaceCatalog) => void): Promise<WorkspaceCatalog> {
    return mutateJson(this.catalogFile, () => {
      const catalog = this.readCatalog();
      if (catalog.revision !== expectedRevision) {
        throw conflict('workspace_revision_conflict', 'Workspace catalog changed; reload before retrying.');
      }
      const tombstones = catalog.entries.filter(({ state }) => state === 'deleted').map(workspaceCreationDigest);
      update(catalog);
      const remaining = new Set(catalog.entries.map(workspaceCreationDigest));
      if (!tombstones.every((tombstone) => remaining.has(tombstone))) {
        throw conflict('workspace_identity_conflict', 'Deleted workspace tombstones cannot be removed or replaced.');
      }
      catalog.revision += 1;
      return this.writeCatalog(catalog);
    });
  }

  /**
   * Reserves a directory for a creation request. If the request is repeated, it gets its first reservation, whatever
   * its present state. `allocate` chooses the directory while nobody else can register one, and can refuse by throwing.
   */
  async reserveWorkspace(
    requestId: string,
    inputSha256: string,
    allocate: (catalog: WorkspaceCatalog) => string,
    directoryOwnership?: 'external',
  ): Promise<WorkspaceEntry> {
    return mutateJson(this.catalogFile, () => {
      const catalog = this.readCatalog();
      const existing = catalog.entries.find(({ creationRequestId }) => creationRequestId === requestId);
      if (existing) {
        assertSameInput(existing, inputSha256);
        return existing;
      }
      return this.addEntry(catalog, {
        workspaceId: `ws_${randomUUID()}`,
        path: toPosixPath(allocate(catalog)),
        creationRequestId: requestId,
        creationInputSha256: inputSha256,
        state: 'creating',
        deletion: null,
        ...(directoryOwnership && { directoryOwnership }),
      });
    });
  }

  /**
   * Returns the workspace that the folder is, after the list has followed it there. Returns nothing if the folder must
   * begin anew.
   */
  async takeIn(folder: string): Promise<WorkspaceEntry | undefined> {
    return mutateJson(this.catalogFile, () => {
      const catalog = this.readCatalog();
      const identity = this.folders.identify(folder, catalog.entries);
      if (identity.kind !== 'workspace') return undefined;
      const { records, entry } = identity;
      if (entry && this.folders.isInPlace(entry)) return entry;
      return this.addEntry(catalog, entryOfPeople(records.id, toPosixPath(folder), entry));
    });
  }

  /** Lists a workspace whose folder is away, so that people can see it, and take it off the list if it never returns. */
  async listAbsent(workspaceId: string, path: string): Promise<void> {
    await mutateJson(this.catalogFile, () => {
      const catalog = this.readCatalog();
      if (catalog.entries.some((entry) => entry.workspaceId === workspaceId)) return;
      this.addEntry(catalog, entryOfPeople(workspaceId, toPosixPath(path)));
    });
  }

  /**
   * Lets the list follow workspaces that are somewhere else now, all at once. `follow` returns the entry with its new
   * place, or the same one.
   */
  async followWorkspaces(follow: (entry: WorkspaceEntry) => WorkspaceEntry): Promise<void> {
    await mutateJson(this.catalogFile, () => {
      const catalog = this.readCatalog();
      let { entries } = catalog;
      for (const entry of catalog.entries) {
        try {
          const moved = follow(entry);
          if (moved.path === entry.path || !canBeListed(moved.path)) continue;
          const others = this.folders.withRoomFor(moved.path, entries, entry.workspaceId);
          entries = others.map((other) => (other.workspaceId === entry.workspaceId ? moved : other));
        } catch {
          // Another workspace needs that place, or nothing can be saved there. Choosing the folder says so.
        }
      }
      if (entries !== catalog.entries) this.replaceEntries(catalog, entries);
    });
  }

  /** Replaces the whole list, before anybody works with it. */
  async relist(entries: WorkspaceEntry[]): Promise<void> {
    await mutateJson(this.catalogFile, () => this.replaceEntries(this.readCatalog(), entries));
  }

  /**
   * Takes a workspace off the list whose folder isn't where it was, or can't be read. Nothing else changes, and choosing
   * the folder, or a copy, brings the conversations back.
   */
  async unlist(workspaceId: string): Promise<void> {
    await mutateJson(this.catalogFile, () => {
      const catalog = this.readCatalog();
      const entry = catalog.entries.find((candidate) => candidate.workspaceId === workspaceId);
      this.closed.forget(workspaceId);
      if (!entry || entry.state === 'deleted') return;
      if (entry.state !== 'ready' || (this.folders.isThere(entry) && !this.folders.isClosed(entry))) {
        throw conflict(
          'workspace_revision_conflict',
          `Only a workspace whose folder is missing can be taken off the list. This one is in ${entry.path}.`,
        );
      }
      this.replaceEntries(
        catalog,
        catalog.entries.filter((candidate) => candidate !== entry),
      );
      this.lists.forgetFolder(workspaceId);
    });
  }

  /** Reserves the system's own storage for one conversation. `directory` must be a real path. */
  async reserveStandaloneWorkspace(workspaceId: string, directory: string): Promise<WorkspaceEntry> {
    return this.reserveIdentity(workspaceId, toPosixPath(directory), {
      kind: 'standalone',
      isSame: ({ kind }) => kind === 'standalone',
      differs: 'Standalone reservation differs from its identity.',
    });
  }

  /** Reserves a directory from an earlier layout under the id that the inventory assigned to it. */
  async reserveMigratedWorkspace(workspaceId: string, directory: string): Promise<WorkspaceEntry> {
    return this.reserveIdentity(workspaceId, toPosixPath(realpathSync(directory)), {
      isSame: ({ creationRequestId, state }) =>
        creationRequestId === null && (state === 'creating' || state === 'ready'),
      differs: 'Migration reservation differs from its inventory identity.',
    });
  }

  /** For workspaces that aren't created by a request. If this is repeated, it returns the first reservation. */
  private reserveIdentity(
    workspaceId: string,
    path: string,
    { kind, isSame, differs }: { kind?: 'standalone'; isSame(entry: WorkspaceEntry): boolean; differs: string },
  ): Promise<WorkspaceEntry> {
    return mutateJson(this.catalogFile, () => {
      const catalog = this.readCatalog();
      const existing = catalog.entries.find((entry) => entry.workspaceId === workspaceId);
      if (existing) {
        if (existing.path === path && isSame(existing)) return existing;
        throw conflict('workspace_identity_conflict', differs);
      }
      return this.addEntry(catalog, {
        workspaceId,
        path,
        creationRequestId: null,
        creationInputSha256: null,
        state: 'creating',
        ...(kind && { kind }),
        deletion: null,
      });
    });
  }

  /**
   * Writes the first manifest of a reserved workspace and opens the workspace. If this is interrupted, publishing the
   * same manifest again completes it.
   */
  async publishWorkspace(workspaceId: string, manifest: WorkspaceManifest): Promise<WorkspaceManifest> {
    const file = manifestFile(this.entry(workspaceId, true).path);
    return mutateJson(file, async () => {
      const { path, directoryOwnership } = this.entry(workspaceId, true);
      if (manifest.id !== workspaceId) {
        throw conflict('workspace_identity_conflict', 'Workspace ID differs from its reservation.');
      }
      const published = accepted(parseWorkspaceManifestStructured(manifest), corruptMetadata);
      for (const conversation of published.conversations) if (conversation.plan) this.readPlan(path, conversation);
      const existing = existsSync(file)
        ? accepted(parseWorkspaceManifestStructured(readFolderRecord(file, null)), damagedAt(file))
        : undefined;
      if (existing && existing.id !== workspaceId && directoryOwnership === 'external') keepCopied(path, existing);
      else if (existing && workspaceCreationDigest(existing) !== workspaceCreationDigest(published)) {
        throw conflict('workspace_revision_conflict', 'A different workspace manifest is already committed.');
      }
      if (existing?.id !== workspaceId) writeJsonAtomic(file, published);
      this.lists.keep(path, published);
      await this.openWorkspace(workspaceId, path);
      return published;
    });
  }

  private async openWorkspace(workspaceId: string, path: string): Promise<void> {
    await mutateJson(this.catalogFile, () => {
      const catalog = this.readCatalog();
      const entry = catalog.entries.find((candidate) => candidate.workspaceId === workspaceId);
      if (entry?.path !== path || (entry.state !== 'creating' && entry.state !== 'ready')) {
        throw conflict('workspace_identity_conflict', 'Workspace reservation changed before publication.');
      }
      if (entry.state === 'ready') return;
      entry.state = 'ready';
      catalog.revision += 1;
      this.writeCatalog(catalog);
    });
  }

  async editWorkspace(
    workspaceId: string,
    expectedRevision: number,
    update: (manifest: WorkspaceManifest) => Promise<void> | void,
  ): Promise<WorkspaceManifest> {
    return this.mutateManifest(workspaceId, async ({ manifest }, write) => {
      if (manifest.revision !== expectedRevision) {
        throw conflict('workspace_revision_conflict', 'Workspace changed; reload before retrying.');
      }
      const defaults = workspaceCreationDigest([manifest.defaultsRevision, manifest.defaults]);
      const tombstones = manifest.conversations.flatMap(tombstoneIdentity);
      await update(manifest);
      if (manifest.id !== workspaceId) {
        throw conflict('workspace_identity_conflict', 'Workspace identity cannot be changed.');
      }
      if (workspaceCreationDigest([manifest.defaultsRevision, manifest.defaults]) !== defaults) {
        throw conflict('workspace_revision_conflict', 'Defaults must be edited with their own revision.');
      }
      const remaining = new Set(manifest.conversations.flatMap(tombstoneIdentity));
      if (!tombstones.every((tombstone) => remaining.has(tombstone))) {
        throw conflict(
          'workspace_identity_conflict',
          'Deleted conversation identities and history keys must be retained.',
        );
      }
      return write({ ...manifest, revision: manifest.revision + 1, updatedAt: new Date().toISOString() });
    });
  }

  /** Closes the workspace for its deletion. No edit of the manifest can happen in between. */
  async freezeWorkspaceDeletion(
    workspaceId: string,
    expectedRevision: number,
    deletion: WorkspaceDeletionRecord,
  ): Promise<WorkspaceCatalog> {
    return this.mutateManifest(workspaceId, ({ manifest }) => {
      if (manifest.revision !== expectedRevision) {
        throw conflict('workspace_revision_conflict', 'Workspace changed before deletion targets froze.');
      }
      return this.editCatalog(this.readCatalog().revision, ({ entries }) => {
        const entry = entries.find((candidate) => candidate.workspaceId === workspaceId);
        if (entry?.state !== 'ready') {
          throw conflict('workspace_revision_conflict', 'Workspace lifecycle changed before deletion.');
        }
        entry.state = 'deleting';
        entry.deletion = deletion;
      });
    });
  }

  /**
   * Adds the conversation that `prepare` creates. By then, the conversation's plan must be stored. If the request is
   * repeated, it gets its first conversation, however the workspace has changed since.
   */
  async commitConversation(
    workspaceId: string,
    requestId: string,
    inputSha256: string,
    expectedRevision: number,
    defaultsRevision: number,
    prepare: (manifest: WorkspaceManifest, directory: string) => Promise<ConversationRecord>,
  ): Promise<ConversationTarget> {
    return this.mutateManifest(workspaceId, async ({ directory, manifest }, write) => {
      const existing = manifest.conversations.find(({ creationRequestId }) => creationRequestId === requestId);
      if (existing) {
        assertSameInput(existing, inputSha256);
        return { directory, manifest, conversation: existing };
      }
      if (manifest.revision !== expectedRevision || manifest.defaultsRevision !== defaultsRevision) {
        throw conflict(
          'workspace_revision_conflict',
          'Workspace or defaults changed; reload before creating a conversation.',
        );
      }
      const conversation = await prepare(manifest, directory);
      if (conversation.creationRequestId !== requestId || conversation.creationInputSha256 !== inputSha256) {
        throw conflict('workspace_identity_conflict', 'Prepared conversation does not match its creation request.');
      }
      this.readPlan(directory, conversation);
      const changed = write({
        ...manifest,
        conversations: [...manifest.conversations, conversation],
        revision: manifest.revision + 1,
        updatedAt: new Date().toISOString(),
      });
      return { directory, manifest: changed, conversation };
    });
  }

  async updateDefaults(
    workspaceId: string,
    expectedDefaultsRevision: number,
    defaults: WorkspaceDefaults,
  ): Promise<WorkspaceManifest> {
    return this.mutateManifest(workspaceId, ({ manifest }, write) => {
      if (manifest.defaultsRevision !== expectedDefaultsRevision) {
        throw conflict('workspace_revision_conflict', 'Workspace defaults changed; reload before retrying.');
      }
      const defaultsRevision = manifest.defaultsRevision + 1;
      return write({ ...manifest, defaults, defaultsRevision, updatedAt: new Date().toISOString() });
    });
  }

  /**
   * Records what a runtime has learned, without raising any revision, so that it never conflicts with a user's edit.
   * Returns nothing if `isCurrent` says that another runtime has taken over.
   */
  async updateRuntime(
    workspaceId: string,
    conversationId: string,
    update: RuntimeUpdate,
    isCurrent: () => boolean = () => true,
  ): Promise<ConversationRecord | undefined> {
    if (!isCurrent()) return undefined;
    return this.mutateManifest(workspaceId, ({ directory, manifest }, write) => {
      if (!isCurrent()) return undefined;
      const conversation = manifest.conversations.find(({ id }) => id === conversationId);
      if (!conversation || conversation.state === 'deleting' || conversation.state === 'deleted') {
        throw conflict('conversation_missing', 'Conversation is unavailable.', { status: 404 });
      }
      const { key, headerId } = conversation.history;
      if (
        !['created', 'ready', 'start-failed'].includes(update.state) ||
        update.history.key !== key ||
        (headerId !== null && update.history.headerId !== headerId)
      ) {
        throw conflict('history_identity_mismatch', 'Runtime cannot replace a conversation history binding.');
      }
      const isUnchangedFailure = update.state === 'start-failed' && update.history.headerId === headerId;
      if (!isUnchangedFailure && this.inspectHistory(directory, conversation).headerId !== update.history.headerId) {
        throw conflict('history_identity_mismatch', 'Runtime history binding differs from the persisted Pi header.');
      }
      const { state, history, modelSpec, lastStartFailure } = update;
      Object.assign(conversation, { state, history, modelSpec, lastStartFailure });
      return write(manifest).conversations.find(({ id }) => id === conversationId);
    });
  }

  savePlan(directory: string, conversationId: string, plan: ResolvedSessionPlan): Promise<void> {
    return frozenPlans.savePlan(directory, conversationId, plan);
  }

  readPlan(directory: string, conversation: Pick<ConversationRecord, 'id' | 'plan'>): ResolvedSessionPlan {
    return frozenPlans.readPlan(directory, conversation);
  }

  relocatePlan(
    sourceDirectory: string,
    conversation: Pick<ConversationRecord, 'id' | 'plan'>,
    targetDirectory: string,
    file?: string,
  ): Promise<ResolvedSessionPlan | undefined> {
    return frozenPlans.relocatePlan(sourceDirectory, conversation, targetDirectory, file);
  }

  inspectHistory(directory: string, conversation: Pick<ConversationRecord, 'history'>): histories.HistoryInspection {
    return histories.inspectHistory(this.sessionsDirectory, directory, conversation, (place) =>
      this.holdsHistory(place, conversation),
    );
  }

  /** Whether a conversation is in the folder that its history names. */
  holdsHistory(place: string, { history }: Pick<ConversationRecord, 'history'>): boolean {
    const held = this.folders.historiesOf(place, this.catalog().entries);
    return held === 'any' || held.has(history.key);
  }

  /** Makes the history name the folder in which its conversation is now, for example after people have renamed it. */
  async followHistory(
    directory: string,
    conversation: Pick<ConversationRecord, 'id' | 'plan' | 'history'>,
  ): Promise<void> {
    const { sessionFile, namedDirectory } = this.inspectHistory(directory, conversation);
    if (!sessionFile || namedDirectory === null || realPath(namedDirectory) === realPath(directory)) return;
    // This version doesn't need it, but after a way back to an earlier one, the conversation still opens.
    await this.relocatePlan(directory, conversation, directory);
    await histories.renameDirectory(sessionFile, directory);
  }

  relocateHistory(
    conversation: Pick<ConversationRecord, 'history'>,
    sourceDirectory: string,
    targetDirectory: string,
  ): Promise<string | null> {
    const directories = { source: sourceDirectory, target: targetDirectory };
    return histories.relocateHistory(this.sessionsDirectory, conversation, directories, (place) =>
      this.holdsHistory(place, conversation),
    );
  }

  private writeCatalog(catalog: WorkspaceCatalog): WorkspaceCatalog {
    const value = accepted(parseWorkspaceCatalogStructured(catalog), corruptMetadata);
    writeJsonAtomic(this.catalogFile, value);
    return value;
  }

  /** Adds an entry, or replaces the one with the same id. Entries that the new place has made pointless leave the list. */
  private addEntry(catalog: WorkspaceCatalog, entry: WorkspaceEntry): WorkspaceEntry {
    const others = this.folders.withRoomFor(entry.path, catalog.entries, entry.workspaceId);
    const isNew = others.every(({ workspaceId }) => workspaceId !== entry.workspaceId);
    const entries = others.map((other) => (other.workspaceId === entry.workspaceId ? entry : other));
    this.replaceEntries(catalog, isNew ? [...entries, entry] : entries);
    return entry;
  }

  private replaceEntries(catalog: WorkspaceCatalog, entries: WorkspaceEntry[]): void {
    const remaining = new Set(entries.map(({ workspaceId }) => workspaceId));
    this.former.remember(catalog.entries.filter(({ workspaceId }) => !remaining.has(workspaceId)));
    this.writeCatalog({ ...catalog, revision: catalog.revision + 1, entries });
  }

  /** Locks the workspace and passes its present state to `change`, together with a function that writes it. */
  private async mutateManifest<Result>(
    workspaceId: string,
    change: (
      workspace: WorkspaceView,
      write: (manifest: WorkspaceManifest) => WorkspaceManifest,
    ) => Promise<Result> | Result,
  ): Promise<Result> {
    const file = manifestFile(this.readWorkspace(workspaceId).directory);
    return mutateJson(file, () => {
      const workspace = this.readWorkspace(workspaceId);
      const { revision } = workspace.manifest;
      return change(workspace, (manifest) => {
        const value = accepted(parseWorkspaceManifestStructured(manifest), corruptMetadata);
        writeJsonAtomic(file, value);
        this.lists.keep(workspace.directory, value, revision);
        return value;
      });
    });
  }
}

function manifestVersion(directory: string): string {
  const file = manifestFile(directory);
  const info = statSync(file, { bigint: true, throwIfNoEntry: false });
  return `${file} ${info && fileVersion(info)}`;
}

function manifestFile(directory: string): string {
  return workspaceMetadataPath(directory, WORKSPACE_MANIFEST);
}

/**
 * Returns the entry for a folder that people have put where it is. They may have put more into it, so no deletion may
 * remove it. Without a request, it would count as a folder from an earlier version.
 */
export function entryOfPeople(workspaceId: string, path: string, former?: WorkspaceEntry): WorkspaceEntry {
  return {
    workspaceId,
    path,
    creationRequestId: former?.creationRequestId ?? randomUUID(),
    creationInputSha256: former?.creationInputSha256 ?? workspaceCreationDigest(workspaceId),
    state: 'ready',
    deletion: null,
    directoryOwnership: 'external',
  };
}

function missingFolder(path: string): Failure {
  return conflict(
    'workspace_missing',
    `The workspace’s folder isn’t at ${path} any more. If it is on a drive, connect that. If it was moved, start a new conversation and choose it where it is now.`,
    { status: 404 },
  );
}

function damagedAt(file: string): (diagnostics: readonly ContractDiagnostic[]) => Failure {
  return (diagnostics) => damagedFile(file, { diagnostics });
}

/** For records that can't be written. */
function corruptMetadata(diagnostics: readonly ContractDiagnostic[]): Failure {
  const message = diagnostics.map((finding) => `${finding.path}: ${finding.message}`).join('; ');
  return conflict('metadata_corrupt', message, { diagnostics });
}

/** Throws if a known request was repeated with different input. */
export function assertSameInput({ creationInputSha256 }: CreationRequest, inputSha256: string): void {
  if (creationInputSha256 === inputSha256) return;
  throw conflict('workspace_revision_conflict', 'Creation request ID was already used for different input.');
}

/** Returns what an edit must preserve of a deleted conversation, and nothing for any other. */
function tombstoneIdentity({ id, state, history, deletion }: ConversationRecord): string[] {
  return state === 'deleted' ? [JSON.stringify([id, history.key, deletion?.requestId])] : [];
}

import { randomUUID } from 'node:crypto';
import { existsSync, readdirSync } from 'node:fs';
import { join } from 'node:path';
import { setImmediate as nextTurn } from 'node:timers/promises';
import { asRecord } from '../../contracts/common.ts';
import { isWorkspaceHistoryKey, type WorkspaceCatalog, type WorkspaceEntry } from '../../contracts/workspace.ts';
import type {
  InventoriedHistory,
  MigrationInventory,
  MigrationItem,
  MigrationScope,
} from '../../contracts/workspace-migration.ts';
import { conflict, failureCode, messageOf } from '../util/failure.ts';
import {
  type HistoryHeader,
  type HistorySource,
  historyHeader,
  historySources,
  protectedPathsOf,
} from '../util/history-files.ts';
import { readJsonObject, writeJsonAtomic } from '../util/json-storage.ts';
import { location } from '../util/location.ts';
import { areNested, comparablePath, toPosixPath } from '../util/path.ts';
import { workspaceCreationDigest } from '../util/workspace-metadata.ts';
import type { WorkspaceStore } from '../workspaces/workspace-store.ts';
import { type InventoryFile, isInWorkspaceRoots, isSameScope, isScoped, migrationPhase } from './inventory-file.ts';

/**
 * One search for everything that an earlier layout left and that nobody may touch before it is converted or set aside.
 * A source that can't be taken over safely becomes an issue of its own item; only damage to the shared records ends the
 * run. Nothing is ever deleted, and an item keeps its identity and the user's decisions from run to run. However much there
 * is to read, the host keeps answering in between.
 */

interface InventoryOwner {
  readonly store: WorkspaceStore;
  readonly scope: MigrationScope;
  readonly inventoryFile: InventoryFile;
  save(inventory: MigrationInventory): MigrationInventory;
  assertInventoryWriter(): void;
}

type Kind = MigrationItem['kind'];

const MANIFEST = '.brelk/workspace.json';
const MAXIMUM_MESSAGE = 4_096;

export class InventoryRun {
  private readonly owner: InventoryOwner;
  /** What this run found, in the order of finding. */
  private readonly found = new Map<string, MigrationItem>();
  private committed = new Map<string, MigrationItem>();
  private scopes: MigrationScope[] = [];
  /** By their path. */
  private registered = new Map<string, WorkspaceEntry>();
  private readonly registeredHistories = new Set<string>();
  /** Registered workspaces whose metadata is damaged, or out of reach for now. */
  private readonly unreadable = new Set<string>();

  constructor(owner: InventoryOwner) {
    this.owner = owner;
  }

  async run(): Promise<MigrationInventory> {
    const { store, scope, inventoryFile } = this.owner;
    const previous = this.previousInventory();
    if (!existsSync(store.catalogFile)) await this.beginCatalog(previous !== undefined);
    const catalog = store.readCatalog();

    const scopes = previous?.scopes ?? [];
    this.scopes = scopes.some((stored) => isSameScope(stored, scope)) ? scopes : [...scopes, scope];
    let inventory = this.owner.save({
      schemaVersion: 1,
      targetWorkspaceSchema: 1,
      revision: previous?.revision ?? 0,
      scopes: this.scopes,
      systemReadiness: 'initializing',
      phase: 'inventory',
      items: previous?.items ?? [],
      report: toPosixPath(inventoryFile.reportFile),
      updatedAt: '',
    });
    this.committed = new Map(inventory.items.map((item) => [itemKey(item), item]));

    await this.registerWorkspaces(catalog);
    for (const discovered of this.scopes) {
      await this.discoverHistories(discovered);
      this.discoverDirectories(discovered);
      await nextTurn();
    }
    for (const [key, item] of this.committed) if (!this.found.has(key)) this.found.set(key, item);
    await this.checkPlaces(catalog);

    const items = [...this.found.values()];
    this.owner.assertInventoryWriter();
    writeJsonAtomic(inventoryFile.reportFile, {
      schemaVersion: 1,
      inventoryRevision: inventory.revision + 1,
      items: items.map(({ id, workspaceId, kind, path, state, error }) => ({
        id,
        workspaceId,
        kind,
        path,
        state,
        error,
      })),
    });
    inventory = { ...inventory, items, systemReadiness: 'ready', phase: migrationPhase(items) };
    return this.owner.save(inventory);
  }

  // --- What earlier runs left ---

  /** The stored inventory without what lies outside every scope by now, which goes to an audit of its own. */
  private previousInventory(): MigrationInventory | undefined {
    const { stateFile } = this.owner.inventoryFile;
    if (!existsSync(stateFile)) {
      if (!existsSync(`${stateFile}.bak`)) return undefined;
      throw conflict(
        'metadata_corrupt',
        'Migration inventory is missing but its backup exists. Explicit verified recovery is required.',
      );
    }
    const stored = this.owner.inventoryFile.stored();
    if (stored.scopes.some(({ userData }) => userData !== this.owner.scope.userData)) {
      throw conflict('metadata_corrupt', 'Migration inventory belongs to another user-data directory.');
    }
    const scopes = [...stored.scopes, this.owner.scope];
    const excluded = stored.items.filter((item) => !isScoped(item, scopes));
    if (excluded.length > 0) this.auditExcluded(excluded);
    return { ...stored, items: stored.items.filter((item) => !excluded.includes(item)) };
  }

  private auditExcluded(excluded: readonly MigrationItem[]): void {
    const file = join(this.owner.inventoryFile.directory, 'excluded-sources.json');
    const audit = readJsonObject(file, { schemaVersion: 1, items: [] });
    if (audit.schemaVersion !== 1 || !Array.isArray(audit.items)) {
      throw conflict('metadata_corrupt', 'Excluded-source audit is invalid.');
    }
    const items = new Map<unknown, unknown>(audit.items.map((item) => [asRecord(item)?.id, item]));
    for (const item of excluded) items.set(item.id, item);
    writeJsonAtomic(file, { schemaVersion: 1, items: [...items.values()] });
  }

  /** Creates the empty catalog of a first start. A lost catalog also holds what was deleted and can't be made again. */
  private async beginCatalog(hasInventory: boolean): Promise<void> {
    const { store, inventoryFile } = this.owner;
    if (hasInventory || existsSync(inventoryFile.reportFile) || existsSync(`${store.catalogFile}.bak`)) {
      throw conflict(
        'metadata_corrupt',
        'Workspace catalog is missing after prior migration. Inventory cannot recreate deletion tombstones.',
      );
    }
    const paths = [...new Set(this.candidateDirectories())].filter((path) => existsSync(join(path, MANIFEST)));
    if (paths.length > 0) {
      throw conflict(
        'metadata_corrupt',
        'New-format workspace markers exist without a catalog. Recover the catalog explicitly; first-install import cannot prove deletion tombstones.',
        { paths },
      );
    }
    await store.initializeCatalog({ schemaVersion: 1, revision: 0, entries: [] });
  }

  private candidateDirectories(): string[] {
    const { scope } = this.owner;
    const children = scope.workspaceRoots.flatMap((root) =>
      childrenOf(root)
        .filter((child) => child.isDirectory())
        .map(({ name }) => toPosixPath(join(root, name))),
    );
    const directories = historySources(scope.sessionsDirectory, () => {}).flatMap(({ key }) => {
      try {
        return historyHeader(scope.sessionsDirectory, key).cwd;
      } catch {
        // The search that follows reports it; here only readable headers can name a directory.
        return [];
      }
    });
    return [...children, ...directories.filter((directory) => isInWorkspaceRoots(directory, [scope]))];
  }

  // --- What is registered already ---

  private async registerWorkspaces({ entries }: WorkspaceCatalog): Promise<void> {
    const { store, scope } = this.owner;
    this.registered = new Map(entries.map((entry) => [entry.path, entry]));
    const conversationOwners = new Map<string, string>();
    const historyOwners = new Map<string, string>();
    for (const { workspaceId, deletion } of entries) {
      const claim = (owners: Map<string, string>, targets: readonly string[], message: string) => {
        for (const target of targets) {
          if ((owners.get(target) ?? workspaceId) !== workspaceId) throw conflict('metadata_corrupt', message);
          owners.set(target, workspaceId);
        }
      };
      const { conversationIds = [], historyKeys = [] } = deletion ?? {};
      claim(conversationOwners, conversationIds, 'Workspace deletion identities overlap in the catalog.');
      claim(historyOwners, historyKeys, 'Workspace deletion targets overlap in the catalog.');
      this.registerHistories(historyKeys);
    }

    const known = new Set<string>();
    const live = store.liveDirectories();
    for (const entry of entries) {
      await nextTurn();
      const { workspaceId, path, state, creationRequestId } = entry;
      if (state === 'deleting' || state === 'deleted') continue;
      if (creationRequestId === null) {
        if (!isInWorkspaceRoots(path, this.scopes)) continue;
        this.registerConverted(entry);
      }
      // Its creation, its conversion or its move completes it. An item here would protect the path against just that.
      if (state === 'creating') continue;
      let conversations: { id: string; history: { key: string } }[];
      try {
        conversations = store.readWorkspace(workspaceId, live).manifest.conversations;
      } catch (error) {
        const item = this.candidate('path', path, scope.sessionsDirectory);
        raiseIssue(item, 'workspace_metadata_unavailable', error, [path]);
        this.unreadable.add(workspaceId);
        continue;
      }
      for (const { id, history } of conversations) {
        const isReused =
          known.has(id) ||
          known.has(history.key) ||
          (conversationOwners.get(id) ?? workspaceId) !== workspaceId ||
          (historyOwners.get(history.key) ?? workspaceId) !== workspaceId;
        if (isReused) {
          throw conflict(
            'metadata_corrupt',
            'Registered workspaces reuse a conversation identity/history key or conflict with a deletion target. Repair the shared index before business writes.',
          );
        }
        known.add(id).add(history.key);
        this.registerHistories([history.key]);
      }
    }
  }

  /** A directory that was converted, or is being converted, keeps its item. */
  private registerConverted({ workspaceId, path }: WorkspaceEntry): void {
    for (const item of this.committed.values()) {
      if (item.kind !== 'workspace' || item.workspaceId !== workspaceId || item.path !== path) continue;
      this.candidate(item.kind, item.path, item.sessionsDirectory);
      this.registerHistories(item.histories.map(({ key }) => key));
    }
  }

  private registerHistories(keys: readonly string[]): void {
    for (const { sessionsDirectory } of this.scopes) {
      for (const key of keys) this.registeredHistories.add(historyPlace(sessionsDirectory, key));
    }
  }

  // --- What lies on the disk ---

  private async discoverHistories({ sessionsDirectory }: MigrationScope): Promise<void> {
    const sources = historySources(sessionsDirectory, (path, code, message) => {
      raiseIssue(this.candidate('path', path, sessionsDirectory), code, message);
    });
    for (const source of sources) {
      await nextTurn();
      const path = toPosixPath(source.file);
      if (this.registeredHistories.has(historyPlace(sessionsDirectory, source.key))) continue;
      const isSetAside = (['history', 'path'] as const).some(
        (kind) => this.committed.get(itemKey({ kind, path, sessionsDirectory }))?.state === 'isolated',
      );
      if (isSetAside) continue;
      let header: HistoryHeader;
      try {
        header = historyHeader(sessionsDirectory, source.key);
      } catch (error) {
        this.raiseInvalidHistory(sessionsDirectory, path, error, protectedPathsOf(error));
        continue;
      }
      this.takeHistory(sessionsDirectory, source, header);
    }
  }

  private raiseInvalidHistory(
    sessionsDirectory: string,
    path: string,
    reason: unknown,
    protectedPaths: string[] | undefined,
  ): void {
    const concernsNoScope = protectedPaths?.every((candidate) => !isInWorkspaceRoots(candidate, this.scopes));
    if (protectedPaths && concernsNoScope) return;
    const item = this.candidate('history', path, sessionsDirectory);
    raiseIssue(item, 'history_header_invalid', reason, protectedPaths);
  }

  private takeHistory(sessionsDirectory: string, { file, key }: HistorySource, header: HistoryHeader): void {
    const path = toPosixPath(file);
    const entry = this.registered.get(header.cwd);
    if (!entry?.creationRequestId && !isInWorkspaceRoots(header.cwd, this.scopes)) return;
    if (!isWorkspaceHistoryKey(key)) {
      this.raiseInvalidHistory(sessionsDirectory, path, 'Invalid history key.', [header.cwd]);
      return;
    }
    if (entry) {
      // Its manifest would say whether the history is its own; the workspace has an item that says what is wrong.
      if (this.unreadable.has(entry.workspaceId)) return;
      const converting = this.convertingItem(entry, sessionsDirectory);
      if (!converting) {
        const message =
          'This history is not referenced by the registered workspace. Review it without importing a second legacy workspace.';
        raiseIssue(this.candidate('history', path, sessionsDirectory), 'unregistered_history', message, [header.cwd]);
        return;
      }
      if (converting.stage !== 'inventory') {
        const message = 'A new history appeared after preparation; preserve the prepared target for source review.';
        raiseIssue(converting, 'migration_source_changed', message);
      }
    }
    const item = this.candidate('workspace', header.cwd, sessionsDirectory);
    if (item.state === 'isolated') return;
    observe(item, key, header);
    if (!existsSync(header.cwd)) {
      raiseIssue(item, 'workspace_missing', 'History points to a missing workspace directory.');
    }
  }

  private convertingItem({ workspaceId }: WorkspaceEntry, sessionsDirectory: string): MigrationItem | undefined {
    return [...this.found.values()].find(
      (item) =>
        item.kind === 'workspace' &&
        item.workspaceId === workspaceId &&
        item.stage !== 'published' &&
        item.sessionsDirectory === sessionsDirectory,
    );
  }

  private discoverDirectories({ workspaceRoots, sessionsDirectory }: MigrationScope): void {
    for (const root of workspaceRoots) {
      for (const child of childrenOf(root)) {
        const path = toPosixPath(join(root, child.name));
        if (child.isSymbolicLink()) {
          const message = 'Workspace discovery does not follow symbolic-link entries.';
          const item = this.candidate('path', path, sessionsDirectory);
          raiseIssue(item, 'workspace_symlink', message, [path, ...locationOf(path)]);
        } else if (child.isDirectory()) {
          this.takeDirectory(location(path), sessionsDirectory);
        }
      }
    }
  }

  private takeDirectory(directory: string, sessionsDirectory: string): void {
    if (this.registered.has(directory)) return;
    const key = itemKey({ kind: 'workspace', path: directory, sessionsDirectory });
    const isKnown = this.found.has(key) || this.committed.has(key);
    // A folder without any trace of the application is the user's own: they may still open it as a workspace.
    if (!isKnown && !existsSync(join(directory, '.brelk'))) return;
    const item = this.candidate('workspace', directory, sessionsDirectory);
    if (existsSync(join(directory, MANIFEST))) {
      const message =
        'An unindexed new-format Manifest exists. Recover the catalog explicitly; do not reimport it as legacy.';
      raiseIssue(item, 'workspace_identity_conflict', message);
    }
  }

  /** Every workspace found must exist and have its place for itself. */
  private async checkPlaces({ entries }: WorkspaceCatalog): Promise<void> {
    const deleted = new Set(entries.flatMap(({ workspaceId, deletion }) => (deletion ? [workspaceId] : [])));
    const places = new Map(
      [...this.found.values()].map((item) => [item, item.protectedPaths.map(comparablePath)] as const),
    );
    for (const item of places.keys()) {
      await nextTurn();
      if (item.kind !== 'workspace') continue;
      if (!existsSync(item.path) && !deleted.has(item.workspaceId ?? '')) {
        raiseIssue(item, 'workspace_missing', 'Inventory workspace is no longer available.');
      }
      const own = comparablePath(item.path);
      const isShared = [...places].some(
        ([other, paths]) => other !== item && other.state !== 'isolated' && paths.some((path) => areNested(path, own)),
      );
      if (isShared) {
        raiseIssue(item, 'workspace_path_conflict', 'Inventory paths overlap or alias another protected object.');
      }
    }
  }

  /** The item of an object: as this run or an earlier one has it, else a new one. */
  private candidate(kind: Kind, path: string, sessionsDirectory: string): MigrationItem {
    const key = itemKey({ kind, path, sessionsDirectory });
    const known = this.found.get(key) ?? structuredClone(this.committed.get(key));
    const isWorkspace = kind === 'workspace';
    const item: MigrationItem = known ?? {
      id: `mig_${randomUUID()}`,
      kind,
      path,
      sessionsDirectory,
      workspaceId: isWorkspace ? `ws_${randomUUID()}` : null,
      histories: [],
      protectedPaths: isWorkspace ? [path] : [],
      state: 'pending',
      stage: 'inventory',
      revision: 0,
      sourceDigest: null,
      preparedDigest: null,
      report: null,
      error: null,
      decisions: [],
    };
    this.found.set(key, item);
    return item;
  }
}

/** Sets an item aside for the user's review; one that the user has isolated stays so. */
function raiseIssue(item: MigrationItem, code: string, reason: unknown, protectedPaths: readonly string[] = []): void {
  item.protectedPaths = [...new Set([...item.protectedPaths, ...protectedPaths])];
  if (item.state === 'isolated') return;
  item.state = 'needs-review';
  // An error may come without a message, but an inventory with an empty text is none.
  const message = messageOf(reason) || failureCode(reason) || code;
  item.error = { code, message: message.slice(0, MAXIMUM_MESSAGE) };
}

/** Notes a history with its item. What a prepared conversion was planned on is never replaced. */
function observe(item: MigrationItem, key: string, { id, sha256, size, mtimeMs }: HistoryHeader): void {
  const known = item.histories.find((history) => history.key === key);
  const observed: InventoriedHistory = {
    key,
    conversationId: known?.conversationId ?? `conv_${randomUUID()}`,
    headerId: id,
    headerSha256: sha256,
    size,
    mtimeMs,
  };
  if (!known) {
    item.histories.push(observed);
  } else if (known.headerId !== null && known.headerId !== id) {
    const message =
      'The native history identity changed; restore the original header or explicitly isolate its source.';
    raiseIssue(item, 'history_identity_mismatch', message);
  } else if (item.stage !== 'inventory' && workspaceCreationDigest(known) !== workspaceCreationDigest(observed)) {
    const message = 'History changed after migration preparation; preserve the prepared report and explicitly retry.';
    raiseIssue(item, 'migration_source_changed', message);
  } else {
    Object.assign(known, observed);
  }
}

function itemKey({
  kind,
  path,
  sessionsDirectory,
}: Pick<MigrationItem, 'kind' | 'path' | 'sessionsDirectory'>): string {
  return [kind, path, sessionsDirectory].join('\0');
}

function historyPlace(sessionsDirectory: string, key: string): string {
  return `${sessionsDirectory}\0${key}`;
}

function childrenOf(root: string) {
  return existsSync(root) ? readdirSync(root, { withFileTypes: true }) : [];
}

function locationOf(path: string): string[] {
  try {
    return [location(path)];
  } catch {
    // A link to nowhere protects only itself.
    return [];
  }
}

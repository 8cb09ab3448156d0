import { existsSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { setImmediate as nextTurn } from 'node:timers/promises';
import { isWorkspaceHistoryKey, type WorkspaceCatalog, type WorkspaceEntry } from '../../contracts/workspace.ts';
import {
  isSettled,
  type MigrationInventory,
  type MigrationItem,
  type MigrationScope,
} from '../../contracts/workspace-migration.ts';
import { isSilent } from '../../node/drives.ts';
import { replaceFileAtomic } from '../../node/json-storage.ts';
import { areNested, comparablePath, toPosixPath } from '../../node/path.ts';
import {
  type HistoryHeader,
  type HistorySource,
  historyHeader,
  historySources,
  isCreatedHistory,
  protectedPathsOf,
} from '../util/history-files.ts';
import { locationOrPath } from '../util/location.ts';
import { isHidden } from '../util/remembered-place.ts';
import { WORKSPACE_MANIFEST } from '../util/workspace-metadata.ts';
import { childrenOf, isInWorkspaceRoots, isSameScope, migrationPhase, protectsPlace } from './inventory-file.ts';
import { InventoryItems, keepHistories, observe, raiseIssue } from './inventory-items.ts';
import { beginCatalog, type InventoryOwner, previousInventory } from './inventory-start.ts';

/**
 * One search for everything that earlier layouts left behind and that nobody may touch until it is converted or
 * isolated. If a source can't be taken over safely, that becomes an issue of its own item; only damage to the shared
 * records ends the run. Nothing on the disk is ever deleted, and an item keeps its identity and the user's decisions
 * from run to run. However much there is to read, the host keeps answering requests.
 *
 * Workspaces of the present format aren't sources, wherever people put them. One stays closed only if reading it fails
 * at that moment, or if an unresolved source is in its folder.
 */

const MISSING_FOLDER =
  'This folder is missing. Connect its drive or put the folder back. If it is gone for good, isolate this source.';

export class InventoryRun {
  /** Folders that histories name, and that may have to be taken over once their drives answer. */
  readonly unseen = new Set<string>();
  /** All folders that the histories name, on whatever drive they are. */
  readonly named = new Set<string>();
  private readonly owner: InventoryOwner;
  private readonly isCopy: boolean;
  private items = new InventoryItems([]);
  private scopes: MigrationScope[] = [];
  /** The keys are paths. */
  private registered = new Map<string, WorkspaceEntry>();
  private readonly registeredHistories = new Set<string>();
  /** The directories of the workspaces that could be read, and the files of the histories that they name. */
  private readonly readDirectories = new Set<string>();
  private readonly namedHistories = new Set<string>();
  /** The files of the other histories that could be read. */
  private readonly soundHistories = new Set<string>();
  /** The items with which this run has found histories, by the places of those. */
  private readonly holders = new Map<string, MigrationItem>();

  /** `isCopy` says whether the data was just copied, and the original is still there. */
  constructor(owner: InventoryOwner, isCopy = false) {
    this.owner = owner;
    this.isCopy = isCopy;
  }

  async run(): Promise<MigrationInventory> {
    const { store, scope, inventoryFile } = this.owner;
    const previous = previousInventory(this.owner, this.isCopy);
    if (!existsSync(store.catalogFile)) await beginCatalog(this.owner, previous !== undefined);
    const catalog = await this.openConverted(previous?.items ?? []);

    this.scopes = withScope(previous?.scopes ?? [], scope);
    let inventory = this.owner.writer.save({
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
    this.items = new InventoryItems(inventory.items);

    await this.registerWorkspaces(catalog);
    for (const discovered of this.scopes) {
      await this.discoverHistories(discovered);
      this.discoverDirectories(discovered);
      await nextTurn();
    }
    this.items.keepVanished((item) => this.isOver(item));
    // No history may belong to two items, and those of a source that has moved name another place than before. What the
    // user has isolated stays as it was, also while its drive is away.
    for (const item of this.items.all.filter(({ state }) => state === 'isolated')) {
      for (const { key } of item.histories) this.holders.set(historyPlace(item.sessionsDirectory, key), item);
    }
    for (const item of this.items.all) {
      keepHistories(item, ({ key }) => (this.holderOf(item, key) ?? item) === item);
    }
    await this.checkPlaces();

    const items = this.items.all;
    this.owner.writer.assertHeld();
    const report = {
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
    };
    // The report is written anew each time, so it doesn't matter if the last one is damaged.
    replaceFileAtomic(inventoryFile.reportFile, `${JSON.stringify(report, null, 2)}\n`);
    inventory = { ...inventory, items, systemReadiness: 'ready', phase: migrationPhase(items) };
    return this.owner.writer.save(inventory);
  }

  /**
   * If the catalog was restored from its backup, it may lack the last step of a conversion, which opens the workspace.
   */
  private async openConverted(items: readonly MigrationItem[]): Promise<WorkspaceCatalog> {
    const { store } = this.owner;
    const converted = new Set(items.flatMap(({ stage, workspaceId }) => (stage === 'published' ? workspaceId : [])));
    const isBehind = ({ workspaceId, state }: WorkspaceEntry) => state === 'creating' && converted.has(workspaceId);
    const catalog = store.readCatalog();
    if (!catalog.entries.some(isBehind)) return catalog;
    return store.editCatalog(catalog.revision, ({ entries }) => {
      for (const entry of entries.filter(isBehind)) entry.state = 'ready';
    });
  }

  private async registerWorkspaces({ entries }: WorkspaceCatalog): Promise<void> {
    const { store } = this.owner;
    this.registered = new Map(entries.map((entry) => [entry.path, entry]));
    for (const { deletion } of entries) this.registerHistories(deletion?.historyKeys ?? []);

    const live = await store.lookAround();
    for (const entry of entries) {
      await nextTurn();
      const { workspaceId, path, state, creationRequestId } = entry;
      if (state === 'deleting' || state === 'deleted') continue;
      if (creationRequestId === null) {
        if (!isInWorkspaceRoots(path, this.scopes)) continue;
        if (this.takeConverted(entry).some(({ stage }) => stage !== 'published')) continue;
      }
      // The workspace will be completed by its creation, conversion or move. An item would protect the path against
      // exactly that.
      if (state === 'creating') continue;
      let conversations: { history: { key: string } }[];
      try {
        let { manifest } = store.readWorkspace(workspaceId, live);
        if (store.lists.isLaterThan(manifest)) {
          // A folder that nobody may change keeps its older list.
          await store.completeList(entry).catch(() => {});
          ({ manifest } = store.readWorkspace(workspaceId));
        }
        ({ conversations } = manifest);
      } catch {
        // Opening it, or choosing its folder, says what is wrong. On a drive that doesn't answer, everything is as before.
        const kept = isSilent(path) ? store.lists.of(workspaceId) : undefined;
        if (!kept) continue;
        ({ conversations } = kept);
      }
      this.readDirectories.add(path);
      for (const { history } of conversations) {
        for (const { sessionsDirectory } of this.scopes) this.namedHistories.add(`${sessionsDirectory}/${history.key}`);
        this.registerHistories([history.key]);
      }
    }
  }

  /**
   * A directory that has been converted, or is being converted, keeps its item. If the conversion was interrupted, its
   * histories may have changed since.
   */
  private takeConverted({ workspaceId, path }: WorkspaceEntry): MigrationItem[] {
    const own = this.items.earlier.filter(
      (item) => item.kind === 'workspace' && item.workspaceId === workspaceId && item.path === path,
    );
    for (const { kind, sessionsDirectory, stage, histories } of own) {
      this.items.candidate(kind, path, sessionsDirectory);
      if (stage === 'published') this.registerHistories(histories.map(({ key }) => key));
    }
    return own;
  }

  private registerHistories(keys: readonly string[]): void {
    for (const { sessionsDirectory } of this.scopes) {
      for (const key of keys) this.registeredHistories.add(historyPlace(sessionsDirectory, key));
    }
  }

  private async discoverHistories({ sessionsDirectory }: MigrationScope): Promise<void> {
    const sources = historySources(sessionsDirectory, (path, code, message) => {
      raiseIssue(this.items.candidate('path', path, sessionsDirectory), code, message);
    });
    for (const source of sources) {
      await nextTurn();
      const path = toPosixPath(source.file);
      // After a folder was restored or has begun anew, its records don't name all histories. Those stay as they are.
      if (isCreatedHistory(source.key)) continue;
      if (this.registeredHistories.has(historyPlace(sessionsDirectory, source.key))) continue;
      const isIsolated = (['history', 'path'] as const).some(
        (kind) => this.items.find(kind, path, sessionsDirectory)?.state === 'isolated',
      );
      if (isIsolated) continue;
      let header: HistoryHeader;
      try {
        header = historyHeader(sessionsDirectory, source.key);
      } catch (error) {
        this.raiseInvalidHistory(sessionsDirectory, path, error, protectedPathsOf(error));
        continue;
      }
      this.soundHistories.add(path);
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
    const item = this.items.candidate('history', path, sessionsDirectory);
    raiseIssue(item, 'history_header_invalid', reason, protectedPaths);
  }

  private takeHistory(sessionsDirectory: string, { file, key }: HistorySource, header: HistoryHeader): void {
    const path = toPosixPath(file);
    this.named.add(header.cwd);
    if (!isInWorkspaceRoots(header.cwd, this.scopes)) return;
    const entry = this.registered.get(header.cwd);
    if (isHidden(header.cwd)) {
      const known = this.items.find('workspace', header.cwd, sessionsDirectory);
      const isSource = !entry || this.isConverting(entry, sessionsDirectory);
      if (isSource && !(known && isSettled(known))) this.unseen.add(header.cwd);
      return;
    }
    if (!isWorkspaceHistoryKey(key)) {
      this.raiseInvalidHistory(sessionsDirectory, path, 'Invalid history key.', [header.cwd]);
      return;
    }
    if (!entry && existsSync(join(header.cwd, WORKSPACE_MANIFEST))) return;
    if (entry && !this.isConverting(entry, sessionsDirectory)) {
      // Somebody has gone back to the earlier version for a while, and began a conversation there.
      const isLate = this.readDirectories.has(header.cwd) && this.isTakenOver(entry, sessionsDirectory, key);
      if (isLate) this.hold(this.items.candidate('history', path, sessionsDirectory), key, header);
      return;
    }
    const item = this.items.candidate('workspace', header.cwd, sessionsDirectory);
    if (isSettled(item)) return;
    this.hold(item, key, header);
    if (!existsSync(header.cwd)) {
      raiseIssue(item, 'workspace_missing', MISSING_FOLDER);
    }
  }

  private hold(item: MigrationItem, key: string, header: HistoryHeader): void {
    observe(item, key, header);
    this.holders.set(historyPlace(item.sessionsDirectory, key), item);
  }

  private holderOf({ sessionsDirectory }: MigrationItem, key: string): MigrationItem | undefined {
    return this.holders.get(historyPlace(sessionsDirectory, key));
  }

  /**
   * Whether this very workspace was made from a folder of an earlier version that didn't have the history yet. Another
   * one may be in the same place by now.
   */
  private isTakenOver({ workspaceId }: WorkspaceEntry, sessionsDirectory: string, key: string): boolean {
    return this.items.earlier.some(
      (item) =>
        item.workspaceId === workspaceId &&
        item.stage === 'published' &&
        item.sessionsDirectory === sessionsDirectory &&
        item.histories.every((history) => history.key !== key),
    );
  }

  private isConverting({ workspaceId }: WorkspaceEntry, sessionsDirectory: string): boolean {
    return this.items.all.some(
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
        const directory = locationOrPath(path);
        if (!this.isUnconverted(directory)) continue;
        if (child.isSymbolicLink()) {
          const isNamed = this.items.all.some((item) => item.kind === 'history' && item.protectedPaths.includes(path));
          // The folder itself is found in its own place, and a history that names the link already says what to do.
          if (isInWorkspaceRoots(directory, this.scopes) || isNamed) continue;
          const message = `This is a link to a folder of an earlier version. Start once with BRELK_PROJECTS_DIR naming ${dirname(directory)}: that takes the folder over with its conversations.`;
          const item = this.items.candidate('path', path, sessionsDirectory);
          raiseIssue(item, 'workspace_symlink', message, [path, directory]);
        } else if (child.isDirectory()) {
          this.items.candidate('workspace', directory, sessionsDirectory);
        }
      }
    }
  }

  /**
   * A folder without any trace of the application is the user's own, and choosing a workspace that the list doesn't know
   * says whose it is.
   */
  private isUnconverted(directory: string): boolean {
    const isMarked = existsSync(join(directory, '.brelk')) && !existsSync(join(directory, WORKSPACE_MANIFEST));
    return isMarked && !this.registered.has(directory);
  }

  /** Whether an item that this run didn't find no longer matters. */
  private isOver(item: MigrationItem): boolean {
    const { kind, path, sessionsDirectory, stage, histories } = item;
    // The directory has a valid workspace, so there is nothing to convert.
    if (kind !== 'history' && stage !== 'published' && this.readDirectories.has(path)) return true;
    // A folder around it has moved and left a link, so this run has looked for it in its present place.
    const hasMoved = kind === 'workspace' && locationOrPath(path) !== path;
    // The user's decisions remain, even while a drive is missing.
    if ((isSettled(item) && !hasMoved) || isSilent(path)) return false;
    // If the problem still exists, every run reports it again.
    if (kind === 'path') return existsSync(dirname(path));
    if (!existsSync(sessionsDirectory)) return false;
    if (kind === 'history') {
      const isRepaired = histories.length === 0 && this.soundHistories.has(path);
      return isRepaired || !existsSync(path) || this.namedHistories.has(path);
    }
    // Either nothing refers to the directory any more, or it has become the user's own.
    const isUnmarked = hasMoved || !existsSync(join(path, '.brelk'));
    const isGone = (key: string) => this.holderOf(item, key) !== undefined || !existsSync(join(sessionsDirectory, key));
    return stage === 'inventory' && isUnmarked && histories.every(({ key }) => isGone(key));
  }

  /** Every workspace that still has to be converted must exist, and no other may overlap it. */
  private async checkPlaces(): Promise<void> {
    const isConvertedHere = ({ stage, path, workspaceId }: MigrationItem) =>
      stage === 'published' && this.registered.get(path)?.workspaceId === workspaceId;
    const protecting = this.items.all.filter(
      (item) => (protectsPlace(item) || isConvertedHere(item)) && item.state !== 'isolated',
    );
    const places = new Map(protecting.map((item) => [item, item.protectedPaths.map(comparablePath)] as const));
    for (const item of this.items.all) {
      await nextTurn();
      if (item.kind !== 'workspace' || item.stage === 'published') continue;
      if (!isSilent(item.path) && !existsSync(item.path)) {
        raiseIssue(item, 'workspace_missing', MISSING_FOLDER);
      }
      const own = comparablePath(item.path);
      const [other] =
        [...places].find(([source, paths]) => source !== item && paths.some((path) => areNested(path, own))) ?? [];
      if (other) {
        const message =
          other.kind === 'history'
            ? `One conversation of this folder can’t be read yet: ${other.path}. Its own entry in the migration diagnostics says why. Once it is mended or isolated, the folder opens.`
            : `This folder overlaps another one of an earlier version: ${other.path}. If you isolate one of them, the other opens.`;
        raiseIssue(item, 'workspace_path_conflict', message);
      }
    }
  }
}

function withScope(stored: readonly MigrationScope[], scope: MigrationScope): MigrationScope[] {
  // If the directory is a link to another drive, a start without that drive recorded the path of the link itself.
  const isPassing = (other: MigrationScope) => !isSameScope(other, scope) && isSameScope(located(other), scope);
  const scopes = stored.filter((other) => !isPassing(other));
  return scopes.some((other) => isSameScope(other, scope)) ? scopes : [...scopes, scope];
}

function located({ userData, agentDir, sessionsDirectory, workspaceRoots }: MigrationScope): MigrationScope {
  return {
    userData: locationOrPath(userData),
    agentDir: locationOrPath(agentDir),
    sessionsDirectory: locationOrPath(sessionsDirectory),
    workspaceRoots: [...new Set(workspaceRoots.map(locationOrPath))].sort(),
  };
}

function historyPlace(sessionsDirectory: string, key: string): string {
  return `${sessionsDirectory}\0${key}`;
}

import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { dataHolder } from '../../contracts/host-protocol.ts';
import type { ConversationRecord, WorkspaceView } from '../../contracts/workspace.ts';
import {
  isSettled,
  type MigrationInventory,
  type MigrationItem,
  type MigrationPhase,
  type MigrationScope,
  type MigrationStatus,
} from '../../contracts/workspace-migration.ts';
import { askDrives, isSilent, placeOf } from '../../node/drives.ts';
import { conflict, failureCode, messageOf } from '../../node/failure.ts';
import { areNested, comparablePath, toPosixPath } from '../../node/path.ts';
import { location, locationOrPath } from '../util/location.ts';
import { mayBeAway } from '../util/remembered-place.ts';
import { WORKSPACE_MANIFEST, workspaceMetadataPath } from '../util/workspace-metadata.ts';
import type { LiveDirectories } from '../workspaces/folders/live-directories.ts';
import { relistStandalone } from '../workspaces/moves/standalone-storage.ts';
import { followRenamedWorkspaces } from '../workspaces/renamed-workspaces.ts';
import type { WorkspaceStore } from '../workspaces/workspace-store.ts';
import { isCopied, openAbandoned, separateCopy } from './copied-data.ts';
import { InventoryFile, isInWorkspaceRoots, protectsPlace } from './inventory-file.ts';
import { InventoryRun } from './inventory-run.ts';
import { InventoryWriter } from './inventory-writer.ts';
import { dataMove, followData } from './moved-data.ts';

/**
 * Says whether the user's data may be used: all of it, one workspace, or a place for a new workspace. It is "ready"
 * only if a run has committed the inventory, and a single failed write withdraws that.
 */

export interface WorkspaceMigrationOptions {
  agentDir: string;
  /** The folders in which workspaces of earlier layouts may be. */
  workspaceRoots: string[];
  /**
   * Completes or undoes interrupted creations of workspaces and moves of conversations, as far as that is possible now.
   * It is only called if the data is in its own place.
   */
  recoverTransfers: () => Promise<void>;
  /**
   * Opens the data again by calling `initialize` and everything that follows it. Without this function, the data isn't
   * reopened automatically.
   */
  reopen?: () => Promise<void>;
}

const MAXIMUM_MESSAGE = 4_096;
const REOPENING_PAUSE_MS = 1_000;
/**
 * How long the real places of sources count as known. With hundreds of sources, finding them takes much longer than
 * everything else that a request checks.
 */
const PLACES_LIFETIME_MS = 1_000;

export class WorkspaceMigration {
  readonly store: WorkspaceStore;
  readonly scope: MigrationScope;
  readonly inventoryFile: InventoryFile;
  readonly writer: InventoryWriter;
  private readonly options: WorkspaceMigrationOptions;
  private initializing: Promise<MigrationInventory> | null = null;
  private reopening: NodeJS.Timeout | undefined;
  private reopeningPauseMs = REOPENING_PAUSE_MS;
  /** Folders of an earlier version that the last run couldn't see, because their drives didn't answer. */
  private unseen: readonly string[] = [];
  /** All folders at which a search looks, for as long as there is a reason for another one. */
  private named: readonly string[] = [];
  /** What `protectedPlaces` has returned since `placesSince`. */
  private places = new WeakMap<MigrationItem, readonly string[]>();
  private placesSince = 0;

  constructor(store: WorkspaceStore, options: WorkspaceMigrationOptions) {
    this.store = store;
    this.options = options;
    this.scope = {
      userData: location(store.userDataDirectory),
      agentDir: location(options.agentDir),
      sessionsDirectory: location(store.sessionsDirectory),
      workspaceRoots: [...new Set(options.workspaceRoots.map(locationOrPath))].sort(),
    };
    this.inventoryFile = new InventoryFile(this.scope);
    this.writer = new InventoryWriter(this.scope, this.inventoryFile, () => {
      if (this.writer.isPassing) this.reopenSoon();
    });
  }

  /** Returns a separate copy of the committed inventory. */
  read(): MigrationInventory {
    return structuredClone(this.inventoryFile.committed());
  }

  /** Never throws: any problem becomes a reason for not being ready. */
  status(): MigrationStatus {
    const { fault, isMomentary } = this.writer;
    if (fault) return this.unready(isMomentary ? 'initializing' : 'blocked', 'needs-attention', fault);
    try {
      this.writer.assertHost();
      const { systemReadiness, phase, items } = this.inventoryFile.committed();
      this.store.catalog();
      if (systemReadiness === 'ready' && this.writer.isLocked) {
        const message =
          'Global inventory Writer has not confirmed its release. Retry inventory after its owner finishes or resolves the write failure.';
        return this.unready('initializing', 'inventory', conflict('writer_busy', message));
      }
      // What an earlier run has found may be over.
      if (systemReadiness !== 'initializing' && !this.writer.hasLooked) {
        const message = 'Workspace inventory has not been committed.';
        return this.unready('initializing', 'inventory', conflict('system_not_ready', message));
      }
      return {
        dataState: systemReadiness,
        phase,
        pending: items.filter(({ state }) => state === 'pending' || state === 'converting').length,
        blocked: items.filter(({ state }) => state === 'failed' || state === 'needs-review').length,
        report: toPosixPath(this.inventoryFile.reportFile),
      };
    } catch (error) {
      const dataState = failureCode(error) === 'system_not_ready' ? 'initializing' : 'blocked';
      return this.unready(dataState, 'needs-attention', error);
    }
  }

  private unready(dataState: 'initializing' | 'blocked', phase: MigrationPhase, reason: unknown): MigrationStatus {
    return {
      dataState,
      phase,
      pending: null,
      blocked: null,
      report: toPosixPath(this.inventoryFile.reportFile),
      code: failureCode(reason) ?? 'metadata_corrupt',
      message: messageOf(reason).slice(0, MAXIMUM_MESSAGE),
      holder: dataHolder(reason),
    };
  }

  assertSystemReady(): void {
    const migration = this.status();
    if (migration.dataState === 'ready') return;
    throw conflict('system_not_ready', 'Workspace inventory is not globally safe. Open migration diagnostics.', {
      migration,
    });
  }

  /** Throws unless the workspace may be used now. Callers that check many workspaces at once can pass `live`. */
  assertWorkspaceReady(workspaceId: string, live?: LiveDirectories): void {
    this.readyWorkspace(workspaceId, live);
  }

  /** Returns the workspace if it may be used now. Callers share the object and must not change it. */
  readyWorkspace(workspaceId: string, live?: LiveDirectories): Readonly<WorkspaceView> {
    this.assertSystemReady();
    const { scopes, items } = this.inventoryFile.committed();
    const entry = this.store.catalog().entries.find((candidate) => candidate.workspaceId === workspaceId);
    const isUnrequested = entry?.creationRequestId === null && entry.kind !== 'standalone';
    if (isUnrequested && !isInWorkspaceRoots(entry.path, scopes)) {
      throw conflict(
        'workspace_out_of_scope',
        'This legacy directory is outside the configured application workspace roots.',
      );
    }
    const own = items.find((item) => item.workspaceId === workspaceId);
    if (own && own.state !== 'ready')
      throw this.migrationRequired(
        'This folder of an earlier version isn’t converted yet. Its migration report says what is missing.',
        own,
      );

    const workspace = this.store.workspace(workspaceId, live);
    const protecting = items.find(
      (item) => item !== own && !isSettled(item) && overlaps(this.recentPlaces(item), workspace.directory),
    );
    if (protecting) {
      throw this.migrationRequired(
        `Something of an earlier version overlaps this workspace: ${protecting.path}. Convert or isolate it in the migration diagnostics.`,
        protecting,
      );
    }
    return workspace;
  }

  private recentPlaces(item: MigrationItem): readonly string[] {
    const now = performance.now();
    if (now - this.placesSince > PLACES_LIFETIME_MS) {
      this.places = new WeakMap();
      this.placesSince = now;
    }
    // A drive may have fallen silent since it was asked, and every request about a conversation comes here.
    const places = this.places.get(item) ?? protectedPlaces(item, placeOf);
    this.places.set(item, places);
    return places;
  }

  /**
   * If the host once ran with another sessions directory, a conversation's history may be there alone. Continuing here
   * would start it again from nothing.
   */
  assertHistoryInPlace({ history }: Pick<ConversationRecord, 'history'>): void {
    const own = workspaceMetadataPath(this.scope.sessionsDirectory, history.key);
    if (existsSync(own)) return;
    const others = this.inventoryFile
      .committed()
      // Not in its own place again: the agent may create the history there at this very moment.
      .scopes.filter(({ sessionsDirectory }) => sessionsDirectory !== this.scope.sessionsDirectory)
      .map(({ sessionsDirectory }) => join(sessionsDirectory, history.key));
    const found = others.find((file) => existsSync(file));
    if (!found) return;
    throw conflict(
      'history_missing',
      `The history of this conversation is in another folder, because Orbanquel was started differently then. Start it that way again, or copy ${found} to ${own}.`,
    );
  }

  /** Throws if a new workspace would be inside, or around, anything in the inventory. */
  assertAllocationAllowed(directory: string): void {
    this.assertSystemReady();
    const canonical = location(directory);
    const unseen = this.unseen.find((path) => overlaps(protectedPlaces({ protectedPaths: [path] }), canonical));
    if (unseen !== undefined) {
      throw conflict(
        'workspace_migration_required',
        `${unseen} has conversations of an earlier version, and its drive hadn’t answered. They are taken over within seconds of its answer. Until then, choose a folder outside of it.`,
      );
    }
    const source = this.inventoryFile
      .committed()
      .items.find((item) => protectsPlace(item) && overlaps(protectedPlaces(item), canonical));
    if (!source) return;
    const message = `${source.path} is from an earlier version and hasn’t been taken over yet. The migration diagnostics say why. Until then, choose a folder outside of it.`;
    throw this.migrationRequired(message, source);
  }

  /** Whether the directory is in a place that is searched for workspaces of earlier layouts. */
  includesWorkspace(directory: string, scopes = this.inventoryFile.committed().scopes): boolean {
    return isInWorkspaceRoots(directory, scopes);
  }

  private migrationRequired(message: string, { id, report }: MigrationItem) {
    return conflict('workspace_migration_required', message, {
      itemId: id,
      report: report ?? toPosixPath(this.inventoryFile.reportFile),
    });
  }

  /** Runs the inventory. Callers that come during a run share it. */
  initialize(): Promise<MigrationInventory> {
    this.initializing ??= this.inventory().finally(() => {
      this.initializing = null;
    });
    return this.initializing;
  }

  private inventory(): Promise<MigrationInventory> {
    return this.writer.whileHeld(async () => {
      const remembered = this.inventoryFile.remembered();
      await askDrives([...this.scope.workspaceRoots, ...(remembered?.items ?? []).map(({ path }) => path)]);
      if (existsSync(this.store.catalogFile)) await this.store.askDrives();
      const move = dataMove(remembered, this.scope.userData);
      const isCopy = Boolean(remembered && move && (await isCopied(this.store, move, remembered, this.scope)));
      if (existsSync(this.store.catalogFile)) {
        if (move) await (isCopy ? separateCopy(this.store, move) : followData(this.store, move));
        await openAbandoned(this.store);
      }
      if (existsSync(this.store.catalogFile)) await relistStandalone(this.store);
      // An interrupted move may have left a conversation in two workspaces.
      await this.options.recoverTransfers();
      if (existsSync(this.store.catalogFile)) await followRenamedWorkspaces(this.store);
      const run = new InventoryRun(this, isCopy);
      const inventory = await run.run();
      this.unseen = [...run.unseen];
      const isWaiting = this.unseen.length > 0;
      this.named = isWaiting ? [...run.named] : [];
      // Each search closes the data for a moment, and some drives answer late each time.
      this.reopeningPauseMs = isWaiting ? this.reopeningPauseMs * 2 : REOPENING_PAUSE_MS;
      if (isWaiting) this.reopenSoon();
      return inventory;
    });
  }

  /**
   * Reopens data that is closed because a disk is full or somebody else is working, and searches again once a drive with
   * folders of an earlier version answers. Nobody should have to press a button for something that passes by itself.
   */
  reopenSoon(): void {
    const { reopen } = this.options;
    if (!reopen) return;
    this.reopening ??= setTimeout(async () => {
      this.reopening = undefined;
      const isReady = () => this.status().dataState === 'ready';
      // Some drives answer late each time, and others hang by now.
      await askDrives(this.named);
      // Searching for nothing would only keep people from their work.
      if (isReady() && !this.unseen.some((path) => !isSilent(path) && isUnconverted(path))) {
        this.unseen = this.unseen.filter(mayBeAway);
        if (this.unseen.length > 0) this.reopenSoon();
        return;
      }
      await reopen().catch(() => {
        // An update may be in preparation.
        if (this.writer.isPassing || isReady()) this.reopenSoon();
      });
    }, this.reopeningPauseMs).unref();
  }

  /** Does something between two runs, so that work on a source doesn't fail just because a run is in progress. */
  async betweenRuns<Result>(work: () => Result): Promise<Result> {
    while (this.initializing) await this.initializing.catch(() => {});
    return work();
  }

  /** Records the progress of one source's conversion. */
  async updateItem(
    id: string,
    update: (item: MigrationItem, inventory: MigrationInventory) => void,
  ): Promise<MigrationItem> {
    return this.betweenRuns(() => {
      this.assertSystemReady();
      return this.writer.updateItem(id, update);
    });
  }

  /** Called if this host can't write its data at all. */
  refuse(reason: unknown): void {
    this.writer.refuse(reason);
  }
}

function isUnconverted(directory: string): boolean {
  return existsSync(directory) && !existsSync(join(directory, WORKSPACE_MANIFEST));
}

/** Returns the paths that the item protects, as stored and by their real locations, in comparable form. */
function protectedPlaces({ protectedPaths }: Pick<MigrationItem, 'protectedPaths'>, locate = locationOrPath): string[] {
  return [...new Set(protectedPaths.flatMap((path) => [path, locate(path)]))].map(comparablePath);
}

/** Whether the directory is one of the places, or inside or around one. */
function overlaps(places: readonly string[], directory: string): boolean {
  const own = comparablePath(directory);
  return places.some((place) => areNested(place, own));
}

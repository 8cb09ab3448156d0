import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { dataHolder } from '../../contracts/host-protocol.ts';
import type { MigrationInventory, MigrationItem, MigrationScope } from '../../contracts/workspace-migration.ts';
import { conflict, failureCode } from '../../node/failure.ts';
import { acquireWriteLease, assertHostWriter, type WriteLease } from '../../node/write-lease.ts';
import { workspaceCreationDigest, workspaceMetadataPath } from '../util/workspace-metadata.ts';
import { type InventoryFile, migrationPhase } from './inventory-file.ts';

/** After one of these errors, it is uncertain whether a write has changed anything. */
const STORAGE_FAILURES = new Set(['ENOSPC', 'EDQUOT', 'EIO', 'EROFS', 'EACCES', 'EPERM']);
/** These mean that somebody else is working, or was when the system ended. */
const BUSY_FAILURES = new Set(['writer_busy', 'workspace_busy', 'process_stop_unconfirmed']);
/** If a host was killed before it signed its lock, the lock is released after ten seconds. */
const BUSY_PATIENCE_MS = 15_000;

/**
 * The only writer of the inventory. After a failed write it withdraws the state "ready": in this process at once, and
 * in the file if that can still be written. If it can't, the lease stays held, which keeps other hosts out.
 */
export class InventoryWriter {
  /** Why the last run or write failed. The data stays closed until a new run begins. */
  fault: Error | null = null;
  /** Whether this host has searched the data since it has been its writer. Until then, the records may be outdated. */
  hasLooked = false;
  /** Since when other processes have continuously kept this host from its data. */
  private busySince: number | null = null;
  private readonly scope: MigrationScope;
  private readonly inventoryFile: InventoryFile;
  private readonly onFault: () => void;
  private held: WriteLease | null = null;

  /** `onFault` is called each time the data is closed. */
  constructor(scope: MigrationScope, inventoryFile: InventoryFile, onFault: () => void) {
    this.scope = scope;
    this.inventoryFile = inventoryFile;
    this.onFault = onFault;
  }

  /** Throws unless this host holds the agent directory. */
  assertHost(): void {
    if (!existsSync(join(this.scope.agentDir, 'host.orbanquel-lock'))) {
      throw conflict('writer_busy', 'Agent Host Writer ownership is required before workspace inventory.');
    }
    assertHostWriter(this.scope.agentDir);
  }

  /** Whether a host is writing the inventory, or ended before it had finished. */
  get isLocked(): boolean {
    return existsSync(`${this.target}.orbanquel-lock`);
  }

  /**
   * Keeps the data closed if this host can't write it. If the reason is that another host does, the lock itself already
   * says so.
   */
  refuse(reason: unknown): void {
    this.hasLooked = false;
    if (!dataHolder(reason)) this.close(reason);
  }

  /** Whether the reason for closing the data may disappear without anybody's help here. */
  get isPassing(): boolean {
    if (!this.fault) return this.isLocked;
    const code = failureCode(this.fault) ?? '';
    return BUSY_FAILURES.has(code) || STORAGE_FAILURES.has(code) || code === 'data_copied';
  }

  /** Whether the reason will probably disappear within moments. */
  get isMomentary(): boolean {
    return this.busySince !== null && Date.now() - this.busySince < BUSY_PATIENCE_MS;
  }

  private close(reason: unknown): void {
    this.fault = asError(reason);
    this.busySince = BUSY_FAILURES.has(failureCode(reason) ?? '') ? (this.busySince ?? Date.now()) : null;
  }

  /** Holds the inventory during a whole run. The run starts without the previous fault. */
  async whileHeld<Result>(run: () => Promise<Result>): Promise<Result> {
    // If this throws, it isn't recorded as a fault, because the other host's lock says it for as long as it is true.
    this.assertHost();
    let lease: WriteLease | undefined;
    let isRetained = false;
    try {
      lease = this.take();
      this.fault = null;
      const result = await run();
      this.hasLooked = true;
      this.busySince = null;
      return result;
    } catch (error) {
      isRetained = this.blockFailure(error, lease);
      throw error;
    } finally {
      if (!isRetained) this.release(lease);
    }
  }

  /**
   * Changes one item and saves the inventory, without a pause in between, so that requests to this host never see it
   * half changed.
   */
  updateItem(id: string, update: (item: MigrationItem, inventory: MigrationInventory) => void): MigrationItem {
    let lease: WriteLease | undefined;
    let isRetained = false;
    /** Whether a failure at this point leaves the content of the file uncertain. */
    let isInDoubt = true;
    try {
      lease = this.take();
      const inventory = structuredClone(this.inventoryFile.committed());
      isInDoubt = false;
      if (inventory.systemReadiness !== 'ready') {
        throw conflict('system_not_ready', 'Inventory is not ready for a target update.');
      }
      const item = inventory.items.find((candidate) => candidate.id === id);
      if (!item) throw conflict('workspace_missing', 'Migration source is unavailable.');
      const identity = itemIdentity(item);
      update(item, inventory);
      if (itemIdentity(item) !== identity) {
        throw conflict('workspace_identity_conflict', 'Target progress cannot replace source identity.');
      }
      isInDoubt = true;
      this.save({ ...inventory, phase: migrationPhase(inventory.items) });
      return structuredClone(item);
    } catch (error) {
      if (isInDoubt || STORAGE_FAILURES.has(failureCode(error) ?? '')) isRetained = this.blockFailure(error, lease);
      throw error;
    } finally {
      if (!isRetained) this.release(lease);
    }
  }

  /** Saves a new revision. The inventory must be held. */
  save(inventory: MigrationInventory): MigrationInventory {
    this.assertHeld();
    return this.inventoryFile.write({
      ...inventory,
      revision: inventory.revision + 1,
      updatedAt: new Date().toISOString(),
    });
  }

  assertHeld(): void {
    if (!this.held) throw conflict('writer_busy', 'Global inventory has no Writer lease.');
    this.held.assertOwned();
  }

  private take(): WriteLease {
    this.assertHost();
    if (this.held) {
      // The lease was kept after a failure and serves the next run.
      try {
        this.held.assertOwned();
        return this.held;
      } catch (error) {
        this.held = null;
        throw error;
      }
    }
    this.held = acquireWriteLease(this.target);
    return this.held;
  }

  private release(lease: WriteLease | undefined): void {
    lease?.();
    if (lease === this.held) this.held = null;
    // If a lock can't be removed, it keeps everybody out until the next run takes it over.
    if (this.isLocked) this.onFault();
  }

  private get target(): string {
    return workspaceMetadataPath(this.scope.userData, 'migrations/workspace-v1/coordinator');
  }

  /** Returns true if the lease must stay held, because the file still says "ready" and can't be changed. */
  private blockFailure(error: unknown, lease: WriteLease | undefined): boolean {
    this.close(error);
    this.onFault();
    if (!lease) return false;
    let trusted: MigrationInventory;
    try {
      lease.assertOwned();
      trusted = this.inventoryFile.stored();
      if (trusted.scopes.some(({ userData }) => userData !== this.scope.userData)) return false;
    } catch {
      // There is no valid inventory that anybody could take for ready.
      return false;
    }
    try {
      this.save({ ...trusted, systemReadiness: 'blocked' });
      return false;
    } catch {
      return true;
    }
  }
}

function itemIdentity({ id, workspaceId, path, sessionsDirectory }: MigrationItem): string {
  return workspaceCreationDigest([id, workspaceId, path, sessionsDirectory]);
}

function asError(reason: unknown): Error {
  return reason instanceof Error ? reason : new Error(String(reason));
}

import { existsSync } from 'node:fs';
import { join } from 'node:path';
import type { MigrationInventory, MigrationItem, MigrationScope } from '../../contracts/workspace-migration.ts';
import { conflict, failureCode } from '../util/failure.ts';
import { acquireWriteLease, assertHostWriter, type WriteLease } from '../util/json-storage.ts';
import { workspaceCreationDigest, workspaceMetadataPath } from '../util/workspace-metadata.ts';
import { type InventoryFile, migrationPhase } from './inventory-file.ts';

/** After these a write can't be trusted to have left things as they were. */
const STORAGE_FAILURES = new Set(['ENOSPC', 'EDQUOT', 'EIO', 'EROFS', 'EACCES', 'EPERM']);

/**
 * The one hand that changes the inventory. It takes "ready" back after a failed write: in this process at once, in the file
 * where that can still be written, and for other hosts otherwise by not letting go of the lease.
 */
export class InventoryWriter {
  /** Why the last run or write failed; keeps the data closed until a run begins anew. */
  fault: Error | null = null;
  private readonly scope: MigrationScope;
  private readonly inventoryFile: InventoryFile;
  private held: WriteLease | null = null;

  constructor(scope: MigrationScope, inventoryFile: InventoryFile) {
    this.scope = scope;
    this.inventoryFile = inventoryFile;
  }

  /** Fails unless this host holds the agent directory. */
  assertHost(): void {
    if (!existsSync(join(this.scope.agentDir, 'host.orbanquel-lock'))) {
      throw conflict('writer_busy', 'Agent Host Writer ownership is required before workspace inventory.');
    }
    assertHostWriter(this.scope.agentDir);
  }

  /** Whether some host is writing the inventory, or has ended without confirming that it is written. */
  get isLocked(): boolean {
    return existsSync(`${this.target}.orbanquel-lock`);
  }

  /** Keeps the data closed for a host that can't write it. That another host does is told by the lock itself. */
  refuse(reason: unknown): void {
    if (failureCode(reason) !== 'writer_busy') this.fault = asError(reason);
  }

  /** Holds the inventory for a whole run, which starts with a clean slate. */
  async whileHeld<Result>(run: () => Promise<Result>): Promise<Result> {
    let lease: WriteLease | undefined;
    let isRetained = false;
    try {
      lease = this.take();
      this.fault = null;
      return await run();
    } catch (error) {
      isRetained = this.blockFailure(error, lease);
      throw error;
    } finally {
      if (!isRetained) this.release(lease);
    }
  }

  /** Changes one item and saves the inventory, without a pause: this host's own requests never meet it half-changed. */
  updateItem(id: string, update: (item: MigrationItem, inventory: MigrationInventory) => void): MigrationItem {
    let lease: WriteLease | undefined;
    let isRetained = false;
    /** Whether a failure at this point leaves it open what the file holds. */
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

  /** Saves a new revision; only while the inventory is held. */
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
      // Retained after a failure, and good for the run that follows it.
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
  }

  private get target(): string {
    return workspaceMetadataPath(this.scope.userData, 'migrations/workspace-v1/coordinator');
  }

  /** True when the lease must stay held, because a file that still says "ready" couldn't be changed. */
  private blockFailure(error: unknown, lease: WriteLease | undefined): boolean {
    this.fault = asError(error);
    if (!lease) return false;
    let trusted: MigrationInventory;
    try {
      lease.assertOwned();
      trusted = this.inventoryFile.stored();
      if (trusted.scopes.some(({ userData }) => userData !== this.scope.userData)) return false;
    } catch {
      // There is no inventory that anybody could take for ready.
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

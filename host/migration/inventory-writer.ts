import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { asRecord } from '../../contracts/common.ts';
import type { MigrationInventory, MigrationItem, MigrationScope } from '../../contracts/workspace-migration.ts';
import { conflict, failureCode } from '../../node/failure.ts';
import { acquireWriteLease, assertHostWriter, type WriteLease } from '../../node/json-storage.ts';
import { workspaceCreationDigest, workspaceMetadataPath } from '../util/workspace-metadata.ts';
import { type InventoryFile, migrationPhase } from './inventory-file.ts';

/** After these a write can't be trusted to have left things as they were. */
const STORAGE_FAILURES = new Set(['ENOSPC', 'EDQUOT', 'EIO', 'EROFS', 'EACCES', 'EPERM']);
/** Somebody else is at work, or was when the system ended. */
const BUSY_FAILURES = new Set(['writer_busy', 'workspace_busy', 'process_stop_unconfirmed']);
/** A lock that its host was killed over before it was signed is given up after ten seconds. */
const BUSY_PATIENCE_MS = 15_000;

/**
 * The one hand that changes the inventory. It takes "ready" back after a failed write: in this process at once, in the file
 * where that can still be written, and for other hosts otherwise by not letting go of the lease.
 */
export class InventoryWriter {
  /** Why the last run or write failed; keeps the data closed until a run begins anew. */
  fault: Error | null = null;
  /** Since when others have kept this host from the data without a break. */
  private busySince: number | null = null;
  private readonly scope: MigrationScope;
  private readonly inventoryFile: InventoryFile;
  private readonly onFault: () => void;
  private held: WriteLease | null = null;

  /** `onFault` is told each time that the data was closed. */
  constructor(scope: MigrationScope, inventoryFile: InventoryFile, onFault: () => void) {
    this.scope = scope;
    this.inventoryFile = inventoryFile;
    this.onFault = onFault;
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
    const isAnotherHost = failureCode(reason) === 'writer_busy' && asRecord(reason)?.holderPid !== undefined;
    if (!isAnotherHost) this.close(reason);
  }

  /** Whether what keeps the data closed may pass without anybody's help. */
  get isPassing(): boolean {
    if (!this.fault) return this.isLocked;
    const code = failureCode(this.fault) ?? '';
    return BUSY_FAILURES.has(code) || STORAGE_FAILURES.has(code);
  }

  /** Whether it will pass in a moment, as far as anybody can tell by now. */
  get isMomentary(): boolean {
    return this.busySince !== null && Date.now() - this.busySince < BUSY_PATIENCE_MS;
  }

  private close(reason: unknown): void {
    this.fault = asError(reason);
    this.busySince = BUSY_FAILURES.has(failureCode(reason) ?? '') ? (this.busySince ?? Date.now()) : null;
  }

  /** Holds the inventory for a whole run, which starts with a clean slate. */
  async whileHeld<Result>(run: () => Promise<Result>): Promise<Result> {
    // No fault of the data: the lock of the other host says it for as long as it is so.
    this.assertHost();
    let lease: WriteLease | undefined;
    let isRetained = false;
    try {
      lease = this.take();
      this.fault = null;
      const result = await run();
      this.busySince = null;
      return result;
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
    // A lock that couldn't be removed keeps everybody out until the next run takes it over.
    if (this.isLocked) this.onFault();
  }

  private get target(): string {
    return workspaceMetadataPath(this.scope.userData, 'migrations/workspace-v1/coordinator');
  }

  /** True when the lease must stay held, because a file that still says "ready" couldn't be changed. */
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

import type { WorkspaceRuntimeLease } from './runtime-lease.ts';
import type { WorkspaceRuntimeGate } from './workspace-runtime.ts';

/** The directories that this host holds for deletions, by workspace. */
export class DeletionLeases {
  private readonly gate: WorkspaceRuntimeGate;
  /** One stays here after its deletion only when its release couldn't be recorded. */
  private readonly leases = new Map<string, WorkspaceRuntimeLease>();

  constructor(gate: WorkspaceRuntimeGate) {
    this.gate = gate;
  }

  has(workspaceId: string): boolean {
    return this.leases.has(workspaceId);
  }

  /** Runs the work while no runtime of any host can start in the directory. */
  async hold<Result>(directory: string, workspaceId: string, execute: () => Promise<Result>): Promise<Result> {
    const lease = this.leases.get(workspaceId) ?? this.gate.takeDeletion(directory, workspaceId);
    this.leases.set(workspaceId, lease);
    try {
      const result = await lease.finishWithCommit(execute);
      this.leases.delete(workspaceId);
      return result;
    } catch (error) {
      this.releaseAfterFailure(workspaceId, lease);
      throw error;
    }
  }

  private releaseAfterFailure(workspaceId: string, lease: WorkspaceRuntimeLease): void {
    try {
      lease.finish();
      this.leases.delete(workspaceId);
    } catch {
      // Without a recorded stop the directory stays closed, and the next request here takes the lease over.
      try {
        lease.unconfirmed();
      } catch {
        // The record already says that something is at work.
      }
    }
  }
}

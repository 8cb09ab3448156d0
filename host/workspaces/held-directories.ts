import type { WorkspaceRuntimeLease } from './runtime-lease.ts';
import type { WorkspaceRuntimeGate } from './workspace-runtime.ts';

/** Runs the work while nothing else happens in any of the directories, in this host (by `enqueue`) or in another. */
export async function whileHeld(
  gate: WorkspaceRuntimeGate,
  directories: readonly { directory: string; workspaceId: string }[],
  enqueue: (directory: string, work: () => Promise<void>) => Promise<void>,
  execute: (leases: WorkspaceRuntimeLease[]) => Promise<void>,
): Promise<void> {
  // The same order for everybody, so that no two wait for each other.
  const ordered = [...directories].sort((first, second) => (first.directory < second.directory ? -1 : 1));
  const holdLeases = async () => {
    const leases: WorkspaceRuntimeLease[] = [];
    try {
      for (const { directory, workspaceId } of ordered) leases.push(gate.takeMaintenance(directory, workspaceId));
      await execute(leases);
    } finally {
      releaseAll(leases);
    }
  };
  await ordered.reduceRight<() => Promise<void>>(
    (work, { directory }) =>
      () =>
        enqueue(directory, work),
    holdLeases,
  )();
}

function releaseAll(leases: readonly WorkspaceRuntimeLease[]): void {
  const failures: unknown[] = [];
  for (const lease of leases.toReversed()) {
    try {
      lease.finish();
    } catch (error) {
      failures.push(error);
    }
  }
  if (failures.length > 0) throw new AggregateError(failures, 'Move runtime leases could not be released safely.');
}

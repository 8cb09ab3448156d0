import type { WorkspaceRuntimeLease } from './runtime-lease.ts';
import type { WorkspaceRuntimeGate } from './workspace-runtime.ts';

/**
 * Runs the work while nothing else happens in any of the directories, neither in this host (which `enqueue` ensures)
 * nor in another.
 */
export async function whileHeld(
  gate: WorkspaceRuntimeGate,
  directories: readonly { directory: string; workspaceId: string }[],
  enqueue: (directory: string, work: () => Promise<void>) => Promise<void>,
  execute: (leases: WorkspaceRuntimeLease[]) => Promise<void>,
): Promise<void> {
  // Everybody uses the same order, so that no two callers wait for each other.
  const ordered = [...directories].sort((first, second) => (first.directory < second.directory ? -1 : 1));
  const holdLeases = async () => {
    const leases: WorkspaceRuntimeLease[] = [];
    try {
      for (const { directory, workspaceId } of ordered) leases.push(gate.takeMaintenance(directory, workspaceId));
      await execute(leases);
    } finally {
      for (const lease of leases.toReversed()) lease.finishWhenPossible();
    }
  };
  await ordered.reduceRight<() => Promise<void>>(
    (work, { directory }) =>
      () =>
        enqueue(directory, work),
    holdLeases,
  )();
}

/** Runs the work while no host can start a runtime in the directory. The directory may be gone afterwards. */
export async function whileHeldForDeletion<Result>(
  gate: WorkspaceRuntimeGate,
  { directory, workspaceId }: { directory: string; workspaceId: string },
  execute: () => Promise<Result>,
): Promise<Result> {
  const lease = gate.takeDeletion(directory, workspaceId);
  try {
    lease.stopping();
    return await execute();
  } finally {
    lease.finishWhenPossible();
  }
}

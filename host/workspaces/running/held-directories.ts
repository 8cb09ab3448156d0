import type { ConversationTarget } from '../../../contracts/workspace.ts';
import type { WorkspaceRuntimeLease } from './runtime-lease.ts';
import type { WorkspaceRuntimeGate } from './workspace-runtime.ts';

/** The part of the conversation runtime that closes a directory's conversations while some work is done. */
export interface DirectoryRuntime {
  /**
   * Runs `execute` while the conversation isn't running, and none of its workspace starts. Another one that runs there
   * goes on, and its agent holds the directory.
   */
  withConversationStopped<Result>(
    target: ConversationTarget,
    stopRunning: boolean,
    execute: (isHeld: boolean) => Promise<Result>,
  ): Promise<Result>;
  withWorkspaceStopped<Result>(
    directory: string,
    stopRunning: boolean,
    execute: () => Promise<Result>,
  ): Promise<Result>;
}

/** Runs the work once it is its turn in all of the directories. */
export function queueInAll(
  directories: readonly string[],
  enqueue: (directory: string, work: () => Promise<void>) => Promise<void>,
  execute: () => Promise<void>,
): Promise<void> {
  // Everybody uses the same order, so that no two callers wait for each other.
  return [...directories]
    .sort()
    .reduceRight<() => Promise<void>>((work, directory) => () => enqueue(directory, work), execute)();
}

/**
 * Runs the work while nothing else happens in any of the directories, neither in this host (which `enqueue` ensures)
 * nor in another.
 */
export function whileHeld(
  gate: WorkspaceRuntimeGate,
  sides: readonly { directory: string; workspaceId: string }[],
  enqueue: (directory: string, work: () => Promise<void>) => Promise<void>,
  execute: (leases: WorkspaceRuntimeLease[]) => Promise<void>,
): Promise<void> {
  const ordered = [...sides].sort((first, second) => (first.directory < second.directory ? -1 : 1));
  const directories = ordered.map(({ directory }) => directory);
  return queueInAll(directories, enqueue, async () => {
    const leases: WorkspaceRuntimeLease[] = [];
    try {
      for (const { directory, workspaceId } of ordered) leases.push(gate.takeMaintenance(directory, workspaceId));
      await execute(leases);
    } finally {
      for (const lease of leases.toReversed()) lease.finishWhenPossible();
    }
  });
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

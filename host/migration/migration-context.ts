import type { MigrationItem } from '../../contracts/workspace-migration.ts';
import { conflict, failureCode, messageOf } from '../../node/failure.ts';
import { toPosixPath } from '../../node/path.ts';
import { workspaceMetadataPath } from '../util/workspace-metadata.ts';
import type { WorkspaceRuntimeGate } from '../workspaces/running/workspace-runtime.ts';
import type { ConvertCitations } from './migration-plan.ts';
import type { WorkspaceMigration } from './workspace-migration.ts';

export interface MigrationCollaborators {
  migration: WorkspaceMigration;
  gate: WorkspaceRuntimeGate;
  pythonCommand: string;
  convertCitations: ConvertCitations;
}

/** What all code that works on the inventory's sources shares. */
export interface MigrationContext extends MigrationCollaborators {
  /** Aborted when the host ends. A conversion then stops where it is and continues at the next start. */
  ending: AbortSignal;
}

const MAXIMUM_MESSAGE = 4_096;

export function migrationItem({ migration }: MigrationContext, id: string): MigrationItem {
  migration.assertSystemReady();
  const item = migration.inventoryFile.committed().items.find((candidate) => candidate.id === id);
  if (!item) throw conflict('workspace_missing', 'Migration source is unavailable.');
  return structuredClone(item);
}

/** Whether the source belongs to the workspace and is therefore converted together with it. */
export function covers(workspace: MigrationItem, { kind, path, sessionsDirectory }: MigrationItem): boolean {
  if (kind === 'workspace' || sessionsDirectory !== workspace.sessionsDirectory) return false;
  return (
    path === workspace.path ||
    workspace.histories.some(({ key }) => path === toPosixPath(workspaceMetadataPath(sessionsDirectory, key)))
  );
}

/**
 * If the user wants to retry a source that belongs to the workspace, it waits for the workspace and therefore must not
 * block it.
 */
export function isRetriedWith(workspace: MigrationItem, other: MigrationItem): boolean {
  return other.decisions.at(-1)?.action === 'retry' && covers(workspace, other);
}

/** Whether no other source can contain another conversation of the workspace. */
export function singleHistoryProven({ migration }: MigrationContext, item: MigrationItem): boolean {
  return !migration.inventoryFile
    .committed()
    .items.some(
      (other) =>
        other.id !== item.id &&
        other.kind !== 'workspace' &&
        other.histories.length === 0 &&
        other.state !== 'ready' &&
        !isRetriedWith(item, other) &&
        (other.protectedPaths.includes(item.path) || (other.kind === 'history' && other.protectedPaths.length === 0)),
    );
}

/**
 * Records on the item why the work on it ended. The caller still has to handle the failure itself. If the work ended
 * only because the host did, the user needn't decide anything.
 */
export async function recordFailure(
  { migration, ending }: MigrationContext,
  id: string,
  error: unknown,
): Promise<void> {
  const code = failureCode(error) ?? 'migration_failed';
  const message = (messageOf(error) || code).slice(0, MAXIMUM_MESSAGE);
  const isInterrupted = ending.aborted && error === ending.reason;
  await migration
    .updateItem(id, (item) => {
      item.state = isInterrupted ? 'pending' : 'failed';
      item.error = isInterrupted ? null : { code, message };
    })
    // The inventory itself may be what can't be written.
    .catch(() => {});
}

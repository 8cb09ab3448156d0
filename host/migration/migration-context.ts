import type { MigrationItem } from '../../contracts/workspace-migration.ts';
import { conflict, failureCode, messageOf } from '../../node/failure.ts';
import { toPosixPath } from '../../node/path.ts';
import { workspaceMetadataPath } from '../util/workspace-metadata.ts';
import type { WorkspaceRuntimeGate } from '../workspaces/workspace-runtime.ts';
import type { ConvertCitations } from './migration-plan.ts';
import type { WorkspaceMigration } from './workspace-migration.ts';

export interface MigrationCollaborators {
  migration: WorkspaceMigration;
  gate: WorkspaceRuntimeGate;
  pythonCommand: string;
  convertCitations: ConvertCitations;
}

/** What everything that works on the inventory's sources shares. */
export interface MigrationContext extends MigrationCollaborators {
  /** Tells that the host ends: a conversion then stops where it is and waits for the next start. */
  ending: AbortSignal;
}

const MAXIMUM_MESSAGE = 4_096;

export function migrationItem({ migration }: MigrationContext, id: string): MigrationItem {
  migration.assertSystemReady();
  const item = migration.inventoryFile.committed().items.find((candidate) => candidate.id === id);
  if (!item) throw conflict('workspace_missing', 'Migration source is unavailable.');
  return structuredClone(item);
}

/** Whether the source is a part of the workspace, which then takes it along. */
export function covers(workspace: MigrationItem, { kind, path, sessionsDirectory }: MigrationItem): boolean {
  if (kind === 'workspace' || sessionsDirectory !== workspace.sessionsDirectory) return false;
  return (
    path === workspace.path ||
    workspace.histories.some(({ key }) => path === toPosixPath(workspaceMetadataPath(sessionsDirectory, key)))
  );
}

/** A covered source that the user wants tried again waits for its workspace, and so can't hold it up. */
export function isRetriedWith(workspace: MigrationItem, other: MigrationItem): boolean {
  return other.decisions.at(-1)?.action === 'retry' && covers(workspace, other);
}

/** Whether no other source can hold a further conversation of the workspace. */
export function singleHistoryProven({ migration }: MigrationContext, item: MigrationItem): boolean {
  return !migration.inventoryFile
    .committed()
    .items.some(
      (other) =>
        other.id !== item.id &&
        other.kind !== 'workspace' &&
        other.state !== 'ready' &&
        !isRetriedWith(item, other) &&
        (other.protectedPaths.includes(item.path) || (other.kind === 'history' && other.protectedPaths.length === 0)),
    );
}

/**
 * Notes on the item why the work on it ended; the failure itself goes on to the caller. Work that ended only because the host
 * does needs nobody's decision.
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
    // The inventory may be the very thing that can't be written.
    .catch(() => {});
}

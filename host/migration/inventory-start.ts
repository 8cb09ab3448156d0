import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { asRecord } from '../../contracts/common.ts';
import type { MigrationInventory, MigrationItem, MigrationScope } from '../../contracts/workspace-migration.ts';
import { isSilent } from '../../node/drives.ts';
import { conflict } from '../../node/failure.ts';
import { missingFile, readJsonObject, writeJsonAtomic } from '../../node/json-storage.ts';
import { relativePosixPath } from '../../node/path.ts';
import { putDamagedAside } from '../util/damaged-record.ts';
import { isCreatedHistory } from '../util/history-files.ts';
import { WORKSPACE_MANIFEST } from '../util/workspace-metadata.ts';
import type { WorkspaceStore } from '../workspaces/workspace-store.ts';
import { type InventoryFile, isScoped } from './inventory-file.ts';
import type { InventoryWriter } from './inventory-writer.ts';
import { dataMove, followedInventory } from './moved-data.ts';

/** What a run starts from: the records of earlier runs, or proof that there were none. */

export interface InventoryOwner {
  readonly store: WorkspaceStore;
  readonly scope: MigrationScope;
  readonly inventoryFile: InventoryFile;
  readonly writer: InventoryWriter;
}

/**
 * Returns the stored inventory. Items that are now outside every scope are left out and written to a separate audit
 * file.
 */
export function previousInventory(
  { scope, inventoryFile }: InventoryOwner,
  isCopy: boolean,
): MigrationInventory | undefined {
  const { stateFile } = inventoryFile;
  if (!existsSync(stateFile)) {
    if (!existsSync(`${stateFile}.bak`)) return undefined;
    throw missingFile(stateFile);
  }
  const remembered = inventoryFile.stored();
  const move = dataMove(remembered, scope.userData);
  const stored = move ? followedInventory(remembered, move, isCopy) : remembered;
  const scopes = [...stored.scopes, scope];
  const excluded = stored.items.filter((item) => !isScoped(item, scopes));
  if (excluded.length > 0) auditExcluded(inventoryFile.directory, excluded);
  const items = stored.items.filter((item) => !excluded.includes(item) && !isObsolete(item));
  return { ...stored, items: items.map(healed) };
}

/**
 * Earlier versions closed folders and histories that the list of workspaces didn't know, or knew at another place. They
 * aren't sources: choosing such a folder says what it is.
 */
function isObsolete({ kind, path, sessionsDirectory, stage, histories, error }: MigrationItem): boolean {
  if (kind === 'history' && isCreatedHistory(relativePosixPath(sessionsDirectory, path))) return true;
  if (kind !== 'workspace') {
    return error?.code === 'unregistered_history' || error?.code === 'workspace_metadata_unavailable';
  }
  if (stage !== 'inventory') return false;
  return (
    histories.some(({ key }) => isCreatedHistory(key)) ||
    (!isSilent(path) && existsSync(join(path, WORKSPACE_MANIFEST)))
  );
}

/** Earlier versions isolated workspaces that had long been converted, and nothing could open those again. */
function healed(item: MigrationItem): MigrationItem {
  return item.stage === 'published' ? { ...item, state: 'ready', error: null } : item;
}

function auditExcluded(directory: string, excluded: readonly MigrationItem[]): void {
  const file = join(directory, 'excluded-sources.json');
  const items = new Map<unknown, unknown>(auditedItems(file).map((item) => [asRecord(item)?.id, item]));
  for (const item of excluded) items.set(item.id, item);
  writeJsonAtomic(file, { schemaVersion: 1, items: [...items.values()] });
}

/** Nothing depends on the audit, so a damaged one is put aside. */
function auditedItems(file: string): unknown[] {
  try {
    const { schemaVersion, items } = readJsonObject(file, { schemaVersion: 1, items: [] });
    if (schemaVersion === 1 && Array.isArray(items)) return items;
  } catch {
    // It is put aside below.
  }
  putDamagedAside(file);
  return [];
}

/**
 * Creates the empty catalog of a first start. A lost catalog can't simply be created again, because it also recorded
 * what was deleted.
 */
export async function beginCatalog({ store, inventoryFile }: InventoryOwner, hasInventory: boolean): Promise<void> {
  const { catalogFile } = store;
  if (existsSync(`${catalogFile}.bak`)) throw missingFile(catalogFile);
  if (hasInventory || existsSync(inventoryFile.reportFile)) {
    throw conflict(
      'metadata_corrupt',
      `The list of workspaces is missing. Restore ${catalogFile} from a backup. If there is none, rename ${inventoryFile.directory}: the list then begins anew, and choosing a folder brings its conversations back.`,
    );
  }
  await store.initializeCatalog({ schemaVersion: 1, revision: 0, entries: [] });
}

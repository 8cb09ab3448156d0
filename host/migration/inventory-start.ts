import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { asRecord } from '../../contracts/common.ts';
import type { MigrationInventory, MigrationItem, MigrationScope } from '../../contracts/workspace-migration.ts';
import { conflict } from '../../node/failure.ts';
import { readJsonObject, writeJsonAtomic } from '../../node/json-storage.ts';
import { toPosixPath } from '../../node/path.ts';
import { historyHeader, historySources } from '../util/history-files.ts';
import { WORKSPACE_MANIFEST } from '../util/workspace-metadata.ts';
import type { WorkspaceStore } from '../workspaces/workspace-store.ts';
import { childrenOf, type InventoryFile, isInWorkspaceRoots, isScoped } from './inventory-file.ts';
import type { InventoryWriter } from './inventory-writer.ts';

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
export function previousInventory({ scope, inventoryFile }: InventoryOwner): MigrationInventory | undefined {
  const { stateFile } = inventoryFile;
  if (!existsSync(stateFile)) {
    if (!existsSync(`${stateFile}.bak`)) return undefined;
    throw conflict(
      'metadata_corrupt',
      'Migration inventory is missing but its backup exists. Explicit verified recovery is required.',
    );
  }
  const stored = inventoryFile.stored();
  if (stored.scopes.some(({ userData }) => userData !== scope.userData)) {
    throw conflict('metadata_corrupt', 'Migration inventory belongs to another user-data directory.');
  }
  const scopes = [...stored.scopes, scope];
  const excluded = stored.items.filter((item) => !isScoped(item, scopes));
  if (excluded.length > 0) auditExcluded(inventoryFile.directory, excluded);
  return { ...stored, items: stored.items.filter((item) => !excluded.includes(item)).map(healed) };
}

/** Earlier versions isolated workspaces that had long been converted, and nothing could open those again. */
function healed(item: MigrationItem): MigrationItem {
  return item.stage === 'published' ? { ...item, state: 'ready', error: null } : item;
}

function auditExcluded(directory: string, excluded: readonly MigrationItem[]): void {
  const file = join(directory, 'excluded-sources.json');
  const audit = readJsonObject(file, { schemaVersion: 1, items: [] });
  if (audit.schemaVersion !== 1 || !Array.isArray(audit.items)) {
    throw conflict('metadata_corrupt', 'Excluded-source audit is invalid.');
  }
  const items = new Map<unknown, unknown>(audit.items.map((item) => [asRecord(item)?.id, item]));
  for (const item of excluded) items.set(item.id, item);
  writeJsonAtomic(file, { schemaVersion: 1, items: [...items.values()] });
}

/**
 * Creates the empty catalog of a first start. A lost catalog can't simply be created again, because it also recorded
 * what was deleted.
 */
export async function beginCatalog(
  { store, scope, inventoryFile }: InventoryOwner,
  hasInventory: boolean,
): Promise<void> {
  if (hasInventory || existsSync(inventoryFile.reportFile) || existsSync(`${store.catalogFile}.bak`)) {
    throw conflict(
      'metadata_corrupt',
      'Workspace catalog is missing after prior migration. Inventory cannot recreate deletion tombstones.',
    );
  }
  const paths = [...new Set(candidateDirectories(scope))].filter((path) => existsSync(join(path, WORKSPACE_MANIFEST)));
  if (paths.length > 0) {
    throw conflict(
      'metadata_corrupt',
      'New-format workspace markers exist without a catalog. Recover the catalog explicitly; first-install import cannot prove deletion tombstones.',
      { paths },
    );
  }
  await store.initializeCatalog({ schemaVersion: 1, revision: 0, entries: [] });
}

function candidateDirectories(scope: MigrationScope): string[] {
  const children = scope.workspaceRoots.flatMap((root) =>
    childrenOf(root)
      .filter((child) => child.isDirectory())
      .map(({ name }) => toPosixPath(join(root, name))),
  );
  const directories = historySources(scope.sessionsDirectory, () => {}).flatMap(({ key }) => {
    try {
      return historyHeader(scope.sessionsDirectory, key).cwd;
    } catch {
      // The search that follows will report this. Here, only readable headers can name a directory.
      return [];
    }
  });
  return [...children, ...directories.filter((directory) => isInWorkspaceRoots(directory, [scope]))];
}

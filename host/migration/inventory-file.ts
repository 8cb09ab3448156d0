import { type Dirent, existsSync, readdirSync, statSync } from 'node:fs';
import { join } from 'node:path';
import { accepted } from '../../contracts/diagnostic.ts';
import {
  isSettled,
  type MigrationInventory,
  type MigrationItem,
  type MigrationPhase,
  type MigrationScope,
  parseWorkspaceMigrationStructured,
} from '../../contracts/workspace-migration.ts';
import { isSilent } from '../../node/drives.ts';
import { conflict } from '../../node/failure.ts';
import { damagedFile, readJsonObject, writeJsonAtomic } from '../../node/json-storage.ts';
import { isWithin, toPosixPath } from '../../node/path.ts';
import { fileVersion } from '../util/file-version.ts';
import { workspaceCreationDigest, workspaceMetadataPath } from '../util/workspace-metadata.ts';

/**
 * The stored inventory of one configuration of the host. Every request for the user's data checks it, so it is parsed
 * only when the file has changed. Whether it has is checked on the disk each time.
 */
export class InventoryFile {
  readonly directory: string;
  readonly stateFile: string;
  readonly reportFile: string;
  private readonly scope: MigrationScope;
  private last: { version: string; inventory: Readonly<MigrationInventory> } | undefined;

  constructor(scope: MigrationScope) {
    this.scope = scope;
    this.directory = join(scope.userData, 'migrations', 'workspace-v1');
    this.stateFile = join(this.directory, 'state.json');
    this.reportFile = join(this.directory, 'report.json');
  }

  /** Returns the inventory as it concerns this host. Callers share the object and must not change it. */
  committed(): Readonly<MigrationInventory> {
    const file = workspaceMetadataPath(this.scope.userData, 'migrations/workspace-v1/state.json');
    if (!existsSync(file)) throw notReady('Workspace inventory has not been committed.');
    const version = fileVersion(statSync(file, { bigint: true }));
    if (this.last?.version !== version) this.last = { version, inventory: this.scoped(this.stored()) };
    return this.last.inventory;
  }

  /** Returns what the file says of the data's place, or nothing before the first run. */
  remembered(): MigrationInventory | undefined {
    return existsSync(this.stateFile) ? this.stored() : undefined;
  }

  /** Returns the content of the whole file, for its writer. */
  stored(): MigrationInventory {
    const stored = parseWorkspaceMigrationStructured(readJsonObject(this.stateFile));
    return accepted(stored, (diagnostics) => damagedFile(this.stateFile, { diagnostics }));
  }

  write(inventory: MigrationInventory): MigrationInventory {
    const value = acceptedInventory(inventory);
    this.last = undefined;
    writeJsonAtomic(this.stateFile, value);
    return value;
  }

  private scoped(inventory: MigrationInventory): MigrationInventory {
    if (inventory.scopes.every(({ userData }) => userData !== this.scope.userData)) {
      throw notReady('The data has moved, and nothing has followed it yet.');
    }
    if (inventory.report !== toPosixPath(this.reportFile)) {
      throw conflict('metadata_corrupt', 'Migration report path differs from this inventory.');
    }
    if (!inventory.scopes.some((scope) => isSameScope(scope, this.scope))) {
      throw notReady('This configured scope has not been inventoried.');
    }
    return { ...inventory, items: inventory.items.filter((item) => isScoped(item, inventory.scopes)) };
  }
}

export function isSameScope(first: MigrationScope, second: MigrationScope): boolean {
  return workspaceCreationDigest(first) === workspaceCreationDigest(second);
}

/** Whether the directory is in a workspace root of one of the scopes. */
export function isInWorkspaceRoots(directory: string, scopes: readonly MigrationScope[]): boolean {
  return scopes.some(({ workspaceRoots }) => workspaceRoots.some((root) => isWithin(root, directory)));
}

/** Returns the entries of a workspace root, or none if it isn't available. */
export function childrenOf(root: string): Dirent[] {
  if (isSilent(root)) return [];
  try {
    return readdirSync(root, { withFileTypes: true });
  } catch {
    return [];
  }
}

/**
 * Whether the item concerns one of the scopes. For a workspace this depends on its place, for everything else on the
 * paths it protects.
 */
export function isScoped({ kind, path, protectedPaths }: MigrationItem, scopes: readonly MigrationScope[]): boolean {
  if (kind === 'workspace') return isInWorkspaceRoots(path, scopes);
  return protectedPaths.length === 0 || protectedPaths.some((candidate) => isInWorkspaceRoots(candidate, scopes));
}

/**
 * Whether nobody else may use the paths that the item protects. A directory keeps its place until it has been
 * converted, and then the list of workspaces says where it is. Other items do so until they are settled.
 */
export function protectsPlace(item: MigrationItem): boolean {
  return item.kind === 'workspace' ? item.stage !== 'published' : !isSettled(item);
}

/** Summarises the state of all items. */
export function migrationPhase(items: readonly MigrationItem[]): MigrationPhase {
  if (items.every(isSettled)) return 'complete';
  return items.some(({ state }) => state === 'failed' || state === 'needs-review') ? 'needs-attention' : 'converting';
}

function acceptedInventory(value: unknown): MigrationInventory {
  return accepted(parseWorkspaceMigrationStructured(value), (findings) =>
    conflict('metadata_corrupt', findings.map(({ message }) => message).join('; ')),
  );
}

function notReady(message: string) {
  return conflict('system_not_ready', message);
}

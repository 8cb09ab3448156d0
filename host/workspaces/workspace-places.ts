import { accessSync, constants, existsSync, lstatSync, mkdirSync, readdirSync, realpathSync, statSync } from 'node:fs';
import { basename, dirname, isAbsolute, join, resolve } from 'node:path';
import { canBeListed, type WorkspaceCatalog, type WorkspaceEntry } from '../../contracts/workspace.ts';
import { isSilent } from '../../node/drives.ts';
import { conflict, failureCode } from '../../node/failure.ts';
import { isWithin, toPosixPath } from '../../node/path.ts';
import { sha256 } from '../../node/sha256.ts';
import type { WorkspaceStore } from './workspace-store.ts';

/** The places for new workspaces. They are never in private data. */

export interface WorkspacePlace {
  /** An existing directory with which the conversation's plan is tested. */
  base: string;
  ownership?: 'external';
  /** Chooses the directory while nobody else can register one. */
  allocate(catalog: WorkspaceCatalog): string;
}

export interface PlaceOptions {
  store: Pick<WorkspaceStore, 'userDataDirectory' | 'sessionsDirectory' | 'folders'>;
  defaultParentDirectory: string;
  expandHome(path: string): string;
  directoryPrefix(name: string): string;
  assertAllocationAllowed(directory: string): void;
}

const MAXIMUM_CANDIDATES = 999;

/** Uses a folder of the user's own, as it is. */
export function projectFolder(requested: string, options: PlaceOptions): WorkspacePlace {
  const path = options.expandHome(requested);
  if (!isAbsolute(path) || !isDirectory(path)) {
    // Forms remove a blank around a name, and nobody sees it.
    for (const name of isAbsolute(path) ? namesBeside(path) : []) {
      if (name.trim() === basename(path)) assertNameable(join(dirname(path), name));
    }
    const message = `There is no folder ${path} on this machine. Choose an existing one by its full path.`;
    throw conflict('workspace_missing', message, { status: 404 });
  }
  const folder = ownName(path);
  assertNameable(folder);
  assertNotPrivate(folder, options);
  options.assertAllocationAllowed(folder);
  assertWritable(folder);
  return {
    base: folder,
    ownership: 'external',
    allocate({ entries }) {
      const { kind } = options.store.folders.identify(folder, entries);
      if (kind === 'workspace') {
        throw conflict('workspace_revision_conflict', 'Workspace catalog changed; reload before retrying.');
      }
      return folder;
    },
  };
}

/** Uses a separate directory that the application will create, named after the time and the workspace. */
export function taskDirectory(
  name: string,
  requestedParent: string | undefined,
  options: PlaceOptions,
): WorkspacePlace {
  const path = resolve(options.expandHome(requestedParent ?? options.defaultParentDirectory));
  if (requestedParent === undefined) mkdirSync(path, { recursive: true });
  if (!isDirectory(path)) {
    const message = `There is no folder ${path} in which the new one could be. Create it, or choose another one.`;
    throw conflict('workspace_missing', message, { status: 404 });
  }
  const parent = ownName(path);
  assertWritable(parent);
  const prefix = options.directoryPrefix(name);
  return {
    base: parent,
    allocate({ entries }) {
      if (entries.some((entry) => isWithin(entry.path, parent) && options.store.folders.isThere(entry))) {
        throw conflict(
          'workspace_identity_conflict',
          'New tasks get a folder of their own, which cannot lie inside a workspace. Choose a parent folder outside of it; in a terminal, with --cwd.',
        );
      }
      for (let number = 1; number <= MAXIMUM_CANDIDATES; number++) {
        const directory = join(parent, number === 1 ? prefix : `${prefix}-${number}`);
        const isTaken =
          lstatSync(directory, { throwIfNoEntry: false }) !== undefined ||
          entries.some((entry) => isWithin(directory, entry.path));
        if (isTaken) continue;
        assertNameable(directory);
        options.assertAllocationAllowed(directory);
        return directory;
      }
      throw conflict('workspace_identity_conflict', 'Cannot allocate a unique task directory.');
    },
  };
}

/**
 * Returns the path of the lock for completing a reserved workspace, which only one process at a time may do. The lock
 * is beside the directory, where all hosts find it. If that place isn't writable, it is in the user's own data.
 */
export function creationLock({ path, workspaceId, directoryOwnership }: WorkspaceEntry, userData: string): string {
  const parent = dirname(path);
  if (directoryOwnership !== 'external') return join(parent, `.orbanquel-create-${workspaceId}`);
  const name = `.orbanquel-register-${sha256(path)}`;
  return join(isWritable(parent) ? parent : userData, name);
}

/**
 * Returns the real path as it is written on the disk. macOS finds a folder in any mixture of upper and lower case, but
 * comparisons need one form. On Windows, comparisons ignore case, and the native function would replace a network drive
 * by the name of its server.
 */
function ownName(path: string): string {
  return process.platform === 'win32' ? realpathSync(path) : realpathSync.native(path);
}

function assertNotPrivate(folder: string, { store, defaultParentDirectory }: PlaceOptions): void {
  const userData = realpathSync(store.userDataDirectory);
  const isForTasks = isWithin(realOrResolved(defaultParentDirectory), folder);
  const own = [userData, realOrResolved(store.sessionsDirectory)].find(
    (place) => isWithin(folder, place) || (isWithin(place, folder) && !(place === userData && isForTasks)),
  );
  if (own === undefined) return;
  throw conflict(
    'workspace_identity_conflict',
    `Orbanquel keeps its own data in ${own}. Choose a folder that is neither in it nor around it.`,
  );
}

export function overlaps({ path }: WorkspaceEntry, directory: string): boolean {
  return isWithin(path, directory) || isWithin(directory, path);
}

function assertNameable(folder: string): void {
  if (canBeListed(process.platform === 'win32' ? toPosixPath(folder) : folder)) return;
  throw conflict(
    'workspace_identity_conflict',
    `${folder} can’t be a workspace, because its path ends with a blank, or contains a backslash or a line break. Rename that folder, and choose it again.`,
  );
}

function namesBeside(path: string): string[] {
  try {
    return readdirSync(dirname(path));
  } catch {
    return [];
  }
}

/**
 * This is checked before the catalog names the directory, because an entry whose directory can't be created could never
 * be removed.
 */
function assertWritable(directory: string): void {
  try {
    accessSync(directory, constants.W_OK | constants.X_OK);
  } catch (cause) {
    const message = `Nothing can be saved in ${directory}. Change its permissions, or choose another folder.`;
    throw conflict(failureCode(cause) ?? 'EACCES', message, { cause });
  }
}

function isWritable(directory: string): boolean {
  try {
    assertWritable(directory);
    return true;
  } catch {
    return false;
  }
}

function isDirectory(path: string): boolean {
  return statSync(path, { throwIfNoEntry: false })?.isDirectory() ?? false;
}

function realOrResolved(path: string): string {
  return !isSilent(path) && existsSync(path) ? realpathSync(path) : resolve(path);
}

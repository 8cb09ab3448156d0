import { lstatSync, realpathSync } from 'node:fs';
import { isAbsolute, join, resolve } from 'node:path';
import { CAD_MAX_INPUT_BYTES } from '../../contracts/cad/cad.ts';
import { Failure } from '../../node/failure.ts';
import { isWithin } from '../../node/path.ts';

/**
 * The files from which drawings are read and to which they are written. They are always inside the workspace, never
 * behind a link, and named by relative paths with forward slashes, as these are stored.
 */

/** The part of a conversation that drawings need. */
export interface CadWorkspace {
  readonly cwd: string;
}

export function serviceError(message: string, status = 400, code?: string): Failure {
  return new Failure(message, { status, code });
}

/** All paths are resolved against the real path of the workspace. */
export function workspaceRoot({ cwd }: CadWorkspace): string {
  return realpathSync(cwd);
}

export function assertRelativePath(path: string): void {
  if (path === '' || isAbsolute(path) || path.startsWith('/') || path.includes('\\') || /^[A-Za-z]:/.test(path)) {
    throw unsafePath('CAD paths must be relative POSIX paths.');
  }
  if (path.split('/').some((segment) => ['', '.', '..'].includes(segment))) {
    throw unsafePath('CAD paths cannot contain empty, "." or ".." segments.');
  }
}

/**
 * Returns the absolute path of a file in the workspace. An existing file must be a regular one of permitted size. If
 * the file needn't exist, its path must be safe to write to.
 */
export function safePath(
  session: CadWorkspace,
  path: string,
  extensions: readonly string[] = [],
  mustExist = true,
): string {
  assertRelativePath(path);
  const root = workspaceRoot(session);
  const target = join(root, path);
  let info: ReturnType<typeof entryAt>;
  let place = root;
  for (const segment of path.split('/')) {
    place = join(place, segment);
    info = entryAt(place);
    if (info?.isSymbolicLink()) throw unsafePath(`CAD path cannot use symbolic links: ${path}`);
  }
  if (!isWithin(root, target)) throw unsafePath(`CAD path escapes the session: ${path}`);
  if (extensions.length > 0 && !extensions.some((extension) => target.toLowerCase().endsWith(extension))) {
    throw unsafePath(`CAD path must end with ${extensions.join(' or ')}.`);
  }
  if (!mustExist) return target;
  if (!info) throw serviceError(`CAD file not found: ${path}`, 404, 'cad.not_found');
  const file = realpathSync(target);
  if (!isWithin(root, file) || !info.isFile()) throw unsafePath(`CAD file is outside the session: ${path}`);
  if (info.size > CAD_MAX_INPUT_BYTES) {
    throw serviceError(`CAD input exceeds ${CAD_MAX_INPUT_BYTES} bytes.`, 413, 'cad.too_large');
  }
  return file;
}

/** Returns the path of a file that the engine left in a job's folder. */
export function jobArtifact(jobDirectory: string, name: string): string {
  const file = resolve(jobDirectory, 'out', name);
  if (isWithin(jobDirectory, file) && entryAt(file)?.isFile()) return file;
  throw serviceError(`CAD engine artifact is missing: ${name}`, 502, 'cad.engine_artifact');
}

/**
 * Describes what is at a path, without following links. Returns nothing if a part of the path is a file instead of a
 * folder.
 */
export function entryAt(path: string) {
  try {
    return lstatSync(path, { throwIfNoEntry: false });
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code === 'ENOTDIR') return undefined;
    throw error;
  }
}

function unsafePath(message: string): Failure {
  return serviceError(message, 400, 'cad.unsafe_path');
}

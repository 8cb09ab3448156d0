import { existsSync, realpathSync, statSync } from 'node:fs';
import { join, resolve } from 'node:path';
import { Failure } from '../../node/failure.ts';

/**
 * The desktop build packs the application into one archive. Files that other programs open are beside it, in a
 * directory of the same structure. Only the application itself can read the archive.
 */

/** Returns the path outside the archive if the file exists there. */
export function preferUnpackedPath(path: string): string {
  const unpacked = unpackedPath(path);
  return unpacked !== path && existsSync(unpacked) ? unpacked : path;
}

/** Returns the path outside the archive, whether or not it exists. Any other path is returned unchanged. */
export function unpackedPath(path: string): string {
  return path.replace(/([\\/]app\.asar)(?=[\\/])/, '$1.unpacked');
}

/** Returns a directory of the module package that a file manager can open. */
export function resolveModuleDirectory(packageRoot: string): string {
  const directory = unpackedPath(join(resolve(packageRoot), '/'));
  if (!statSync(directory).isDirectory()) throw new Failure('Module directory is unavailable');
  return realpathSync(directory);
}

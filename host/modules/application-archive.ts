import { existsSync, realpathSync, statSync } from 'node:fs';
import { join, resolve } from 'node:path';
import { Failure } from '../../node/failure.ts';

/**
 * The desktop build packs the application into one archive and lays files that other programs open beside it, in a
 * directory of the same structure. Only the application itself can look into the archive.
 */

/** The path outside of the archive, when the file exists there. */
export function preferUnpackedPath(path: string): string {
  const unpacked = unpackedPath(path);
  return unpacked !== path && existsSync(unpacked) ? unpacked : path;
}

/** Where the path would lie outside of the archive, whether or not it exists; any other path as it is. */
export function unpackedPath(path: string): string {
  return path.replace(/([\\/]app\.asar)(?=[\\/])/, '$1.unpacked');
}

/** The directory of a module package that a file manager can open. */
export function resolveModuleDirectory(packageRoot: string): string {
  const directory = unpackedPath(join(resolve(packageRoot), '/'));
  if (!statSync(directory).isDirectory()) throw new Failure('Module directory is unavailable');
  return realpathSync(directory);
}

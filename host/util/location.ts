import { realpathSync } from 'node:fs';
import { dirname, join, relative, resolve } from 'node:path';
import { isSilent } from '../../node/drives.ts';
import { conflict } from '../../node/failure.ts';
import { toPosixPath } from '../../node/path.ts';

/**
 * Returns the real path with forward slashes. If the place doesn't exist yet, its name is added to the real path of the
 * nearest folder that does.
 */
export function location(path: string): string {
  const target = resolve(path);
  for (let existing = target; ; existing = dirname(existing)) {
    const real = realPath(existing);
    if (real !== undefined) return toPosixPath(join(real, relative(existing, target)));
    if (existing === dirname(existing)) {
      throw conflict('migration_scope_unavailable', 'Cannot resolve migration scope.');
    }
  }
}

/** Like `location`, but if the place is on a drive that isn't available, the path is returned as written. */
export function locationOrPath(path: string): string {
  try {
    return location(path);
  } catch {
    return toPosixPath(resolve(path));
  }
}

/** Returns nothing if the place is missing or can't be reached. */
export function realPath(path: string): string | undefined {
  if (isSilent(path)) return undefined;
  try {
    return realpathSync(path);
  } catch {
    return undefined;
  }
}

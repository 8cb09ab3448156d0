import { realpathSync } from 'node:fs';
import { dirname, join, relative, resolve } from 'node:path';
import { conflict } from '../../node/failure.ts';
import { toPosixPath } from '../../node/path.ts';

/** The real path with forward slashes; of a place that doesn't exist yet, its name below the real path of what does. */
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

/** As `location`; of a place on a drive that is away, the path as it is written. */
export function locationOrPath(path: string): string {
  try {
    return location(path);
  } catch {
    return toPosixPath(resolve(path));
  }
}

/** Nothing for a place that is missing or out of reach. */
export function realPath(path: string): string | undefined {
  try {
    return realpathSync(path);
  } catch {
    return undefined;
  }
}

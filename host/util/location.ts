import { existsSync, realpathSync } from 'node:fs';
import { dirname, join, relative, resolve } from 'node:path';
import { conflict } from './failure.ts';
import { toPosixPath } from './path.ts';

/** The real path with forward slashes; of a place that doesn't exist yet, its name below the real path of what does. */
export function location(path: string): string {
  const target = resolve(path);
  for (let existing = target; ; existing = dirname(existing)) {
    if (existsSync(existing)) return toPosixPath(join(realpathSync(existing), relative(existing, target)));
    if (existing === dirname(existing)) {
      throw conflict('migration_scope_unavailable', 'Cannot resolve migration scope.');
    }
  }
}

import { existsSync } from 'node:fs';
import { access } from 'node:fs/promises';
import { dirname } from 'node:path';
import { failureCode } from './failure.ts';

/** How often programs that must end together with a lease look whether it is still held. */
export const LEASE_WATCH_MS = 2_000;

/**
 * Calls `onLost` when the lease with this file is no longer held. A host that is asleep can't end its programs when
 * another one takes its lease, so they do it themselves.
 */
export function watchLease(file: string, onLost: () => void): void {
  const watch = setInterval(() => {
    access(file).catch((error) => {
      if (failureCode(error) !== 'ENOENT' || !isLeaseLost(file)) return;
      clearInterval(watch);
      onLost();
    });
  }, LEASE_WATCH_MS);
  watch.unref();
}

/**
 * Whether somebody else has taken a lease with this file. If the folder with the lock is missing too, its disk isn't
 * available, and nobody has taken anything.
 */
export function isLeaseLost(file: string): boolean {
  return !existsSync(file) && existsSync(dirname(dirname(file)));
}

import { renameSync } from 'node:fs';
import { rename } from 'node:fs/promises';
import { setTimeout as delay } from 'node:timers/promises';
import { failureCode } from './failure.ts';

/**
 * Windows refuses to move a file that any program has open, and virus scanners and search indexers open every new file
 * for a moment. On Windows these functions retry for a short while before they fail; elsewhere a refusal is final at
 * once.
 */

const PAUSES_MS = [5, 10, 20, 40, 80, 160, 320, 640];
const OPEN_ELSEWHERE = ['EPERM', 'EACCES', 'EBUSY'];

export async function renameWhenFree(from: string, to: string): Promise<void> {
  for (const pause of PAUSES_MS) {
    try {
      return await rename(from, to);
    } catch (error) {
      if (!mayPass(error)) throw error;
      await delay(pause);
    }
  }
  return rename(from, to);
}

/**
 * Blocks the whole process while it waits, so use it only for small files that must be in place before the caller goes
 * on.
 */
export function renameWhenFreeSync(from: string, to: string): void {
  for (const pause of PAUSES_MS) {
    try {
      renameSync(from, to);
      return;
    } catch (error) {
      if (!mayPass(error)) throw error;
      Atomics.wait(new Int32Array(new SharedArrayBuffer(4)), 0, 0, pause);
    }
  }
  renameSync(from, to);
}

function mayPass(error: unknown): boolean {
  return process.platform === 'win32' && OPEN_ELSEWHERE.includes(failureCode(error) ?? '');
}

import { rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { createHome, type HostOptions } from './host.ts';

/**
 * A home whose disk fails when a test asks for it.
 *
 *     const disk = createFailingDisk();
 *     const host = await startHost(disk.options);
 *     disk.fail({ at: 3 });                        // the host ends before its third change from here
 *     disk.fail({ at: 1, code: 'ENOSPC', times: Infinity });
 *     disk.mend();
 */
export interface FailingDisk {
  home: string;
  /** Must be passed to every host that should be affected. */
  options: HostOptions;
  fail(failure: DiskFailure): void;
  mend(): void;
}

export interface DiskFailure {
  /** The number of the change, counted from 1. */
  at: number;
  /** If given, only changes to matching paths are counted. */
  of?: string;
  /** The error with which the change is refused. Without it, the host is killed just before the change. */
  code?: string;
  /** How many changes in a row are refused. */
  times?: number;
}

export function createFailingDisk(): FailingDisk {
  const home = createHome();
  const file = join(home, 'failing-disk.json');
  return {
    home,
    options: {
      home,
      nodeParameters: ['--import', new URL('failing-disk-preload.mjs', import.meta.url).href],
      env: { ORBANQUEL_FAILING_DISK: file },
    },
    fail({ at, of = '', code, times = 1 }) {
      writeFileSync(file, JSON.stringify({ at, of, code, until: Math.min(at + times, Number.MAX_SAFE_INTEGER) }));
    },
    mend: () => rmSync(file),
  };
}

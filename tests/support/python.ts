import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';

const ENVIRONMENT = fileURLToPath(new URL('../../.venv', import.meta.url));

/** The interpreter that runs the modules' scripts. */
export const pythonFile = join(
  ENVIRONMENT,
  ...(process.platform === 'win32' ? ['Scripts', 'python.exe'] : ['bin', 'python']),
);

/**
 * Whether the libraries could be installed on this machine. Without them, drawings and spatial analyses are
 * unavailable, and tests that run those scripts are skipped.
 */
export const hasPythonLibraries = existsSync(join(ENVIRONMENT, 'installed.txt'));

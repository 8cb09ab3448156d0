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
 * Whether its libraries could be installed on this machine. Tests that run those scripts are skipped without them, as
 * drawings and spatial analyses are unavailable then.
 */
export const hasPythonLibraries = existsSync(join(ENVIRONMENT, 'installed.txt'));

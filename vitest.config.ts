import { tmpdir } from 'node:os';
import { delimiter, join } from 'node:path';
import { defineConfig } from 'vitest/config';

const { PATH = '' } = process.env;
/** Where setup puts the Python that the application uses. The system's may be a launcher, which takes ten times as long. */
const PYTHON_FOLDER = join(import.meta.dirname, '.venv', 'bin');

export default defineConfig({
  test: {
    include: ['**/*.test.ts', '**/*.test.tsx'],
    exclude: ['**/node_modules/**', 'dist/**', '.venv/**'],
    // A line printed while a test file is ending, such as by a socket that closes, would count as an error of the run.
    disableConsoleIntercept: true,
    setupFiles: ['tests/support/no-navigator.ts'],
    env: {
      PATH: PYTHON_FOLDER + delimiter + PATH,
      // The drive with the user's own data is never asked whether it answers, and the tests' folders are on this one.
      BRELK_USER_DATA_DIR: join(tmpdir(), 'orbanquel-data'),
    },
    // Many tests start real programs; on a busy machine a start takes seconds.
    testTimeout: 120_000,
    hookTimeout: 120_000,
    expect: { poll: { timeout: 40_000 } },
  },
});

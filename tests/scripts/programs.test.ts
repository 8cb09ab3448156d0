import { symlinkSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { programFile } from '../../scripts/programs.mjs';
import { temporaryFolder } from '../support/temporary-folder.ts';

test('Python is found although its settings belong to another program', () => {
  vi.stubEnv('PYTHONHOME', '/another/program');
  expect(programFile('python')).toBeTruthy();
});

test.runIf(process.platform === 'linux')("Python from the store of Windows doesn't count", () => {
  const store = join(temporaryFolder(), 'WindowsApps');
  symlinkSync('/usr', store);
  vi.stubEnv('PATH', join(store, 'bin'));
  expect(programFile('python')).toBe(undefined);
});

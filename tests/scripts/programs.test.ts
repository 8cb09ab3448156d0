import { expect, test, vi } from 'vitest';
import { programFile } from '../../scripts/programs.mjs';

test('Python is found although its settings belong to another program', () => {
  vi.stubEnv('PYTHONHOME', '/another/program');
  expect(programFile('python')).toBeTruthy();
});

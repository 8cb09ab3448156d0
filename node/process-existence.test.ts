/*
 * Checks that `hasSuccessor` caches only real answers, using a Node.js script as the system's
 * program.
 */
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { temporaryFolder } from '../tests/support/temporary-folder.ts';
import { hasSuccessor } from './process-existence.ts';

test('asks again when the system could not tell about a process', () => {
  const answer = join(temporaryFolder(), 'answer.json');
  const script = `process.stdout.write(require('fs').readFileSync(${JSON.stringify(answer)}))`;
  const system = { command: process.execPath, args: ['-e', script] };
  // The file doesn't exist yet, so the script fails; caching this `false` would break the second
  // call.
  expect(hasSuccessor(7, 0, system)).toBe(false);
  writeFileSync(answer, '{"startedAt":"2026-01-01T00:00:00Z"}');
  expect(hasSuccessor(7, 0, system)).toBe(true);
});

/*
 * Checks the parsing of `/proc` against a live child whose name contains the separators.
 */
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { symlinkSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { temporaryFolder } from '../tests/support/temporary-folder.ts';
import { readProcessStatus } from './process-status.ts';

test.runIf(process.platform === 'linux')('a program may have any name', async () => {
  // Cutting at the first parenthesis instead of the last would read state Z and parent 1.
  const program = join(temporaryFolder(), ') Z 1 (a\n) b');
  symlinkSync('/bin/cat', program);
  // `detached` makes the child lead its own group and session; `cat` then waits for input, so it
  // stays readable.
  const child = spawn(program, { detached: true });
  await once(child, 'spawn');
  const { pid = 0 } = child;
  const { startedAt } = readProcessStatus('self');
  const status = readProcessStatus(pid);
  expect(status).toMatchObject({ parentPid: process.pid, groupId: pid, sessionId: pid });
  expect(status.state).not.toBe('Z');
  expect(status.startedAt).toBeGreaterThanOrEqual(startedAt);
  child.stdin.end();
  await once(child, 'exit');
});

/*
 * Checks rotation, redaction and failed writes of the diagnostic log by reading back the files it
 * leaves. The first test calls a logger directly. The other two start a separate program, because
 * the host log is one per process, capturing replaces the console's methods, and an uncaught
 * exception ends the process.
 */
import { readdirSync, readFileSync, statSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { beforeEach, expect, test } from 'vitest';
import { startSourceProgram } from '../tests/support/source-program.ts';
import { temporaryFolder } from '../tests/support/temporary-folder.ts';
import { createDiagnosticLogger } from './diagnostic-log.ts';

let folder: string;
beforeEach(() => {
  folder = temporaryFolder();
});

function entries(name: string): Record<string, unknown>[] {
  return readFileSync(join(folder, name), 'utf8')
    .split('\n')
    .filter(Boolean)
    .map((line) => JSON.parse(line));
}

test('a full log is set aside, and the oldest of three earlier ones is removed', () => {
  // Each text is cut to 8,192 characters, which is 16,384 bytes for 'é', so a single line exceeds
  // the limit of 10,000. The first line creates the file and each of the next five rotates it,
  // which pushes out entries 1 and 2.
  const log = createDiagnosticLogger(join(folder, 'x.log'), 10_000);
  for (let count = 1; count <= 6; count += 1)
    log('info', 'filled', { count, text: 'é'.repeat(9_000), path: 'C:\\a\\b' });
  expect(readdirSync(folder).sort()).toEqual(['x.log', 'x.log.1', 'x.log.2', 'x.log.3']);
  const names = ['x.log', 'x.log.1', 'x.log.2', 'x.log.3'];
  expect(names.map((name) => entries(name).map(({ count }) => count))).toEqual([[6], [5], [4], [3]]);
  expect(entries('x.log')[0]).toMatchObject({ text: 'é'.repeat(8_192), path: 'C:/a/b' });
  // The mask removes the file type from the mode and leaves the permission bits.
  if (process.platform !== 'win32') expect(statSync(join(folder, 'x.log')).mode & 0o777).toBe(0o600);
});

test('a program logs what it prints and what ends it, without its secrets', async () => {
  const program = startSourceProgram(
    `const log = await load('node/diagnostic-log.ts');
     log.logHostEvent('info', 'too_early');
     log.initializeHostLogging(process.argv[1], true);
     log.initializeHostLogging('/nowhere');
     console.error('login', { password: 'hunter2', headers: { cookie: 'a=hunter2; b=hunter2' } });
     log.logHostEvent('warn', 'http_failed', { token: 5, nested: [{ Authorization: ['hunter2'], text: 'Authorization: Basic hunter2' }] });
     setImmediate(() => { throw Object.assign(new Error('password=hunter2'), { code: 'EBAD' }); });
     say('done');`,
    { args: [folder], shell: 'exec 2>/dev/null' },
  );
  await program.heard();
  // The exception is thrown after 'done' is said, so its entry is sure to be there only once the
  // program has ended.
  await program.exited;
  // `too_early` is missing because no log existed yet, and the second initialization neither moves
  // the log nor adds another start entry.
  const events = entries('runtime.jsonl');
  expect(events.map(({ level, event }) => [level, event])).toEqual([
    ['info', 'host_logging_started'],
    ['warn', 'http_failed'],
    ['error', 'uncaught_exception'],
  ]);
  // A secret name replaces the whole value, be it a number or an array, at any depth.
  expect(events[1]).toMatchObject({ token: '[REDACTED]', nested: [{ Authorization: '[REDACTED]' }] });
  expect(events[2]).toMatchObject({ code: 'EBAD', message: 'password=[REDACTED]' });
  // Console arguments are formatted into one message first, so here secrets must be found in text,
  // not by member name.
  expect(entries('agent-host.log')).toMatchObject([{ level: 'error', event: 'console' }]);
  for (const name of readdirSync(folder)) expect(readFileSync(join(folder, name), 'utf8')).not.toContain('hunter2');
});

test("a log that can't be written says so once and never fails", async () => {
  // A regular file stands where the log's folder should be, so every write fails, whatever the
  // user's permissions.
  writeFileSync(join(folder, 'file'), '');
  const program = startSourceProgram(
    `const { createDiagnosticLogger } = await load('node/diagnostic-log.ts');
     const log = createDiagnosticLogger(process.argv[1]);
     log('info', 'lost'); log('info', 'lost'); say('done');`,
    { args: [join(folder, 'file', 'x.log')], shell: `exec 2>'${join(folder, 'errors')}'` },
  );
  // 'done' is said after both log calls, so hearing it shows that neither threw.
  expect(await program.heard()).toBe('done');
  await program.exited;
  // For a file where a folder is expected, Node 22 and later report EEXIST.
  expect(readFileSync(join(folder, 'errors'), 'utf8').replace('EEXIST', 'ENOTDIR')).toBe(
    `[Orbanquel] Cannot write diagnostic log (ENOTDIR): ${join(folder, 'file', 'x.log')}\n`,
  );
});

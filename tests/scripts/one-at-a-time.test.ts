import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { temporaryFolder } from '../support/temporary-folder.ts';

const SOURCE = new URL('../../scripts/one-at-a-time.mjs', import.meta.url);

/** Each command writes down when it begins and ends its work, and the first one begins when `work` is there. */
function command(folder: string, name: string, work = 'delay(300)') {
  const program = `
    import { appendFileSync } from 'node:fs';
    import { setTimeout as delay } from 'node:timers/promises';
    import { oneAtATime } from ${JSON.stringify(SOURCE)};
    await oneAtATime('lock', 'trying', async () => {
      appendFileSync('notes', '${name} begins\\n');
      await ${work};
      appendFileSync('notes', '${name} ends\\n');
    });`;
  return spawn(process.execPath, ['--input-type=module', '-e', program], { cwd: folder, stdio: 'inherit' });
}

const notes = (folder: string) => readFileSync(join(folder, 'notes'), 'utf8').trim().split('\n');

test('commands that need the same folder work one after the other', async () => {
  const folder = temporaryFolder();
  await Promise.all(['a', 'b', 'c'].map((name) => once(command(folder, name), 'exit')));
  const names = notes(folder).map((note) => note.split(' ')[0]);
  expect(names).toHaveLength(6);
  for (const index of [0, 2, 4]) expect(names[index]).toBe(names[index + 1]);
});

test.runIf(process.platform === 'linux')(
  'a command that was killed blocks nobody, though another program has its number now',
  async () => {
    const folder = temporaryFolder();
    const killed = command(folder, 'killed', 'delay(60_000)');
    await expect.poll(() => notes(folder)).toEqual(['killed begins']);
    killed.kill('SIGKILL');
    await once(killed, 'exit');
    const lock = join(folder, 'lock');
    writeFileSync(lock, JSON.stringify({ ...JSON.parse(readFileSync(lock, 'utf8')), pid: process.pid }));
    const startedAt = Date.now();
    await once(command(folder, 'next'), 'exit');
    expect(notes(folder)).toEqual(['killed begins', 'next begins', 'next ends']);
    expect(Date.now() - startedAt).toBeLessThan(10_000);
  },
);

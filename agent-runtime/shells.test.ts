import { execFileSync } from 'node:child_process';
import { once } from 'node:events';
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { temporaryFolder } from '../tests/support/temporary-folder.ts';
import { onBackgroundChange, runningCommands, startShell, stopAllShells } from './shells.ts';

/** Only this run of the test sleeps for so long. */
const SECONDS = 100_000 + process.pid;

async function run(command: string): Promise<void> {
  const shell = startShell('/bin/bash', command, { cwd: process.cwd(), env: process.env });
  shell.stdout.resume();
  await once(shell, 'exit');
}

function sleeping(): string[] {
  const list = execFileSync('ps', ['-axww', '-o', 'stat=,command='], { encoding: 'utf8' });
  return list.split('\n').flatMap((line) => new RegExp(`^[^Z]\\S*\\s+(sleep ${SECONDS}.*)$`).exec(line)?.[1] ?? []);
}

test.runIf(process.platform === 'linux')(
  'whatever a command leaves running is known by name and ends with the agent, except what it gave away',
  async () => {
    // On an unknown desktop, the real command also turns into the program that it opens.
    const folder = temporaryFolder();
    writeFileSync(join(folder, 'xdg-open'), '#!/bin/sh\nexec sleep "$1"\n', { mode: 0o755 });
    vi.stubEnv('PATH', `${folder}:${process.env.PATH}`);
    const changes: string[][] = [];
    onBackgroundChange((commands) => changes.push(commands));
    await run(`sleep ${SECONDS}.1 & sleep 0.1`);
    await run(`cd / && nohup sleep ${SECONDS}.2 > /dev/null & (sleep ${SECONDS}.3 &)`);
    await run(`timeout 1h sleep ${SECONDS}.4 &`);
    await run(`for i in 1 2; do sleep ${SECONDS}.5; done &`);
    await run(`setsid -f nohup sleep ${SECONDS}.7`);
    const opened = `xdg-open ${SECONDS}.6`;
    await run(
      `${opened}; setsid -f ${opened}; nohup ${opened} > /dev/null & python3 -c 'import os; os.system("${opened}")'`,
    );
    // What it opened may open something itself when the conversation has ended.
    await run(`rm -r "$(dirname "$(type -P xdg-open)")"; ${opened}`);
    const known = [1, 2, 3, 5, 7].map((part) => `sleep ${SECONDS}.${part}`);
    await expect.poll(() => runningCommands().sort()).toEqual([...known, `timeout 1h sleep ${SECONDS}.4`]);
    await expect.poll(() => changes.at(-1)?.length).toBe(6);

    // A shell that goes on to its next program is no longer known by the first.
    execFileSync('pkill', ['-f', `^sleep ${SECONDS}.5`]);
    await expect.poll(() => runningCommands()).toContain(`for i in 1 2; do sleep ${SECONDS}.5; done &`);

    await stopAllShells();
    await expect.poll(() => sleeping()).toEqual(Array(5).fill(`sleep ${SECONDS}.6`));
    execFileSync('pkill', ['-f', `^sleep ${SECONDS}.6`]);
  },
);

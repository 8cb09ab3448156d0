import { execFileSync } from 'node:child_process';
import { once } from 'node:events';
import { expect, test } from 'vitest';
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
    const changes: string[][] = [];
    onBackgroundChange((commands) => changes.push(commands));
    await run(`sleep ${SECONDS}.1 & sleep 0.1`);
    await run(`cd / && nohup sleep ${SECONDS}.2 > /dev/null & (sleep ${SECONDS}.3 &)`);
    await run(`timeout 1h sleep ${SECONDS}.4 &`);
    await run(`for i in 1 2; do sleep ${SECONDS}.5; done &`);
    await run(`setsid -f sleep ${SECONDS}.6`);
    const known = [`sleep ${SECONDS}.1`, `sleep ${SECONDS}.2`, `sleep ${SECONDS}.3`, `timeout 1h sleep ${SECONDS}.4`];
    await expect.poll(() => runningCommands().sort()).toEqual([...known, `sleep ${SECONDS}.5`].sort());
    await expect.poll(() => changes.at(-1)?.length).toBe(5);

    // A shell that goes on to its next program is no longer known by the first.
    execFileSync('pkill', ['-f', `^sleep ${SECONDS}.5`]);
    await expect.poll(() => runningCommands()).toContain(`for i in 1 2; do sleep ${SECONDS}.5; done &`);

    await stopAllShells();
    await expect.poll(() => sleeping()).toEqual([`sleep ${SECONDS}.6`]);
    execFileSync('pkill', ['-f', `^sleep ${SECONDS}.6`]);
  },
);

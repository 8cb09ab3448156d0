/*
 * Tries the inspection on real processes: shells and sleepers are started in a temporary folder,
 * identified by the ids they print, then observed, stopped or searched for by working directory.
 * What the tests start is kept in one shared list, which is cleared after each test, so a failed
 * expectation leaves no sleeper behind for the next one. The macOS inventory is the exception, as
 * its script runs against a fake tool and needs no such processes.
 */
import { type ChildProcess, execFileSync, spawn } from 'node:child_process';
import { chmodSync, mkdirSync, symlinkSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { hostOperations } from '../../node/host-platform.ts';
import { processExited } from '../../node/process-existence.ts';
import { terminateProcessTree } from '../../node/process-tree.ts';
import { temporaryFolder } from '../../tests/support/temporary-folder.ts';
import {
  assertWorkspaceProcessesStopped,
  inspectProcess,
  inspectRecordedProcess,
  type ProcessIdentity,
  stopRecordedProcess,
} from './process-inspection.ts';

const PYTHON = 'python3';

let folder: string;
const children: ChildProcess[] = [];
beforeEach(() => {
  folder = temporaryFolder();
});
afterEach(async () => {
  // `splice(0)` empties the list while handing over its content, so the next test doesn't
  // terminate the same children again.
  await Promise.all(children.splice(0).map(terminateProcessTree));
});

/** Starts a shell that leads its own group, and returns the process ids that it prints. */
async function startShell(script: string, cwd = folder): Promise<number[]> {
  // `detached` makes the shell the leader of a new group, so its group id equals its process id.
  // `stopRecordedProcess` relies on that equality when it chooses between the group and a single
  // process.
  const child = spawn('bash', ['-c', script], { cwd, detached: true, stdio: ['ignore', 'pipe', 'ignore'] });
  children.push(child);
  // Waits for the first output, so the shell is certainly running its script by then. The ids must
  // come from a single `echo`: "12 34" becomes 12 and 34, while a later line would be lost.
  const line = await new Promise<string>((done) => child.stdout.once('data', (chunk) => done(String(chunk))));
  return line.trim().split(' ').map(Number);
}

function identityOf(pid: number): ProcessIdentity {
  const observed = inspectProcess(pid, PYTHON);
  if (observed.state !== 'running') throw new Error(`Not running: ${JSON.stringify(observed)}`);
  return observed.identity;
}

test('a record identifies the process for which it was made, and never a successor', async () => {
  // The final `true` keeps bash from replacing itself with `sleep` as its last command, which
  // would change the executable under the same process id.
  const [pid = 0] = await startShell('echo $$; sleep 60; true');
  const identity = identityOf(pid);
  expect(inspectRecordedProcess(identity, PYTHON)).toEqual({
    state: 'running',
    identity,
    parentPid: process.pid,
    groupId: pid,
  });
  // Each altered record differs in one member. Another start time means that the id was reused.
  // Another boot settles the matter before the process is even looked at. Another executable with
  // the same start time remains in doubt, because a running process can replace its own program.
  const other = 'f'.repeat(64);
  expect(inspectRecordedProcess({ ...identity, startedAt: '1' }, PYTHON).state).toBe('replaced');
  expect(inspectRecordedProcess({ ...identity, bootId: other }, PYTHON).state).toBe('exited');
  expect(inspectRecordedProcess({ ...identity, executableSha256: other }, PYTHON)).toMatchObject({
    state: 'unknown',
    reason: 'Recorded process changed its executable; identity cannot be confirmed.',
  });
  // The process still exists and only the question failed, so the answer must not be "exited".
  expect(inspectProcess(pid, 'no-such-python')).toEqual({
    state: 'unknown',
    reason: 'Native process identity is unavailable (ENOENT).',
  });
  expect(inspectProcess(0, PYTHON)).toEqual({ state: 'unknown', reason: 'Invalid recorded PID.' });
});

test("a host that was started in somebody's folder runs none of its files", () => {
  // Python run with `-c` normally looks for modules in the current directory first. This file
  // would then take the place of the standard `json` and end the script, and the state would not
  // be "running".
  writeFileSync(join(folder, 'json.py'), 'raise SystemExit("This file was run")');
  const directory = process.cwd();
  process.chdir(folder);
  try {
    expect(inspectProcess(process.ppid, PYTHON).state).toBe('running');
  } finally {
    process.chdir(directory);
  }
});

test.runIf(process.platform === 'linux')(
  'a process that has ended counts as exited even before its parent collects it',
  async () => {
    // The parent first turns into a program that never collects its children, and only then does the child end.
    const [pid = 0] = await startShell('until grep -q sleep /proc/$$/comm; do :; done & echo $!; exec sleep 60');
    await expect.poll(() => processExited(pid)).toBe(true);
    // Signal 0 only asks whether the id is taken. It succeeds here, which shows that the ended
    // child is still waiting to be collected.
    expect(() => process.kill(pid, 0)).not.toThrow();
    expect(inspectProcess(pid, PYTHON)).toEqual({ state: 'exited' });
    const { pythonScript = '' } = hostOperations().processInspection;
    // `inspectProcess` already answers from `processExited` and never gets as far as the script,
    // so the script is run directly to test its own answer.
    expect(execFileSync(PYTHON, ['-c', pythonScript, String(pid)], { encoding: 'utf8' })).toBe('{"state":"exited"}\n');
  },
);

test('a recorded process is stopped with its group, or alone if it leads none', async () => {
  // The `sleep` inherits the ignored SIGTERM from the shell, so both survive the first signal, and
  // only the later SIGKILL to the whole group ends them.
  const [leader = 0, follower = 0] = await startShell(
    `trap '' TERM; sleep 60 & echo $$ $!; while :; do sleep 60; done`,
  );
  await stopRecordedProcess(identityOf(leader), PYTHON);
  // Stopping returns once the leader is gone, and the follower may take a moment longer, hence the
  // polling.
  await expect.poll(() => [leader, follower].map(processExited)).toEqual([true, true]);

  // The child prints the ids itself. Any earlier, it might still be about to turn into another program.
  const [parent = 0, child = 0] = await startShell(`bash -c 'echo $PPID $$; sleep 60; true' & wait; sleep 60; true`);
  // The child belongs to its parent's group, so its group id differs from its own id and it is
  // signalled alone. The parent then gets past `wait` and sleeps on, which proves that the group
  // was spared.
  await stopRecordedProcess(identityOf(child), PYTHON);
  expect([parent, child].map(processExited)).toEqual([false, true]);
});

test("a workspace isn't free while somebody works in it, whichever way they got there", async () => {
  const workspace = join(folder, 'workspace');
  mkdirSync(join(workspace, 'deep'), { recursive: true });
  symlinkSync(join(workspace, 'deep'), join(folder, 'link'));
  // This shell works in the folder above the workspace, so it must not appear in the inventory.
  // The expected list below has exactly one entry.
  await startShell('echo $$; sleep 60; true', folder);
  // The worker enters through a link outside the workspace, yet has to be reported under the real
  // path `workspace/deep`.
  const worker = spawn('sleep', ['60'], { cwd: join(folder, 'link'), detached: true, stdio: 'ignore' });
  children.push(worker);
  const { pid = 0 } = worker;
  await expect(assertWorkspaceProcessesStopped(workspace, PYTHON)).rejects.toMatchObject({
    code: 'process_stop_unconfirmed',
    status: 409,
    inventory: {
      directory: workspace,
      processes: [{ pid, cwd: join(workspace, 'deep'), observation: { state: 'running' } }],
    },
  });
  // The refusal signals nobody, so the worker is still running and must be stopped before the
  // workspace counts as free.
  await stopRecordedProcess(identityOf(pid), PYTHON);
  await expect(assertWorkspaceProcessesStopped(workspace, PYTHON)).resolves.toEqual({
    directory: workspace,
    processes: [],
  });
});

test('the inventory on macOS reads the output of its tool and accepts no incomplete answer', () => {
  const tool = join(folder, 'lsof');
  // Asking for the macOS operations by name lets this run on other systems too, with the tool's
  // fixed path swapped for the fake one.
  const { workspaceScript } = hostOperations('darwin').processInspection;
  const script = workspaceScript.replace('/usr/sbin/lsof', tool);
  const take = () =>
    execFileSync(PYTHON, ['-c', script, '1'], { encoding: 'utf8', stdio: ['ignore', 'pipe', 'ignore'] });
  // Fields end with a zero byte and begin with a letter: `p` for the process id, `c` for the
  // command, `f` for the descriptor and `n` for the path. Process 97 has no path and must be
  // listed with null rather than dropped.
  writeFileSync(tool, `#!/bin/sh\nprintf 'p412\\0czsh\\0\\nfcwd\\0n/Users/me/a b\\0\\np97\\0cx\\0\\nfcwd\\0\\n'\n`);
  chmodSync(tool, 0o755);
  expect(JSON.parse(take())).toEqual({
    processes: [
      { pid: 412, cwd: '/Users/me/a b' },
      { pid: 97, cwd: null },
    ],
  });
  // The fake tool exits with success and names a process, but also complains. A partial list could
  // make an occupied workspace look free, so the script has to fail.
  writeFileSync(tool, `#!/bin/sh\necho 'p1'; echo 'no permission' >&2\n`);
  expect(take).toThrow();
});

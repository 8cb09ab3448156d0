import { mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { processExited } from '../../node/process-existence.ts';
import { temporaryFolder } from '../../tests/support/temporary-folder.ts';
import { registerManagedRuntimeProcess } from './managed-process.ts';
import { ProcessRunner, type RunOptions } from './process-runner.ts';
import { PythonRunner } from './python-runner.ts';

const BASH = { command: 'bash', args: ['-c'] };
const LIMITS = { timeoutMs: 30_000, maxBuffer: 1_000 };
/** Neither the shell nor its child ends when asked to. Their ids are in the file `ids`. */
const STUBBORN = `trap '' TERM; sleep 60 & echo $$ $! > ids; while :; do sleep 60; done`;

let folder: string;
beforeEach(() => {
  folder = temporaryFolder();
});
afterEach(() => registerManagedRuntimeProcess(() => undefined));

function stubbornIds(): Promise<number[]> {
  return vi.waitFor(() => {
    const ids = readFileSync(join(folder, 'ids'), 'utf8').trim().split(' ').map(Number);
    expect(ids).toHaveLength(2);
    return ids;
  }, 40_000);
}

test('a cancelled program that ignores the request to end is gone, together with what it started', async () => {
  const runner = new ProcessRunner();
  const cancel = new AbortController();
  const run = runner.run(BASH, [STUBBORN], { ...LIMITS, cwd: folder, signal: cancel.signal });
  const ids = await stubbornIds();
  cancel.abort();
  await expect(run).rejects.toThrow('Analysis cancelled');
  await expect.poll(() => ids.map(processExited)).toEqual([true, true]);
  expect(runner.activeCount).toBe(0);
  await expect(runner.run(BASH, ['echo'], { ...LIMITS, signal: cancel.signal })).rejects.toThrow('Analysis cancelled');
});

test.each<{ script: string; options?: Partial<RunOptions>; failure: object }>([
  { script: 'echo " why " >&2; exit 3', failure: { message: 'why', stderr: ' why \n' } },
  { script: 'exit 3', failure: { message: 'Analysis process exited (3)' } },
  { script: 'kill -KILL $$', failure: { message: 'Analysis process exited (SIGKILL)' } },
  {
    script: 'echo why >&2; exit 3',
    options: { errorMessage: (stderr, error) => `${stderr.trim()}: ${error.message}` },
    failure: { message: 'why: Analysis process exited (3)' },
  },
  { script: 'head -c 1001 /dev/zero >&2', failure: { message: 'Analysis output exceeds the buffer limit' } },
  { script: 'sleep 60', options: { timeoutMs: 50 }, failure: { message: 'Analysis timed out' } },
  { script: '', options: { cwd: '/dev/null' }, failure: { message: 'spawn ENOTDIR' } },
  { script: 'x'.repeat(3_000_000), failure: { message: 'spawn E2BIG' } },
  { script: '', options: { cwd: '/nowhere' }, failure: { message: 'spawn bash ENOENT' } },
])('"$failure.message" ends a run and its record', async ({ script, options, failure }) => {
  const runner = new ProcessRunner();
  const record: string[] = [];
  registerManagedRuntimeProcess(() => ({
    started: async () => void record.push('started'),
    stopped: () => record.push('stopped'),
  }));
  await expect(runner.run(BASH, [script], { ...LIMITS, ...options })).rejects.toMatchObject(failure);
  expect(record.at(-1)).toBe('stopped');
  expect(runner.activeCount).toBe(0);
});

test("a program that can't be recorded is stopped, and a stop that wasn't saved doesn't count as success", async () => {
  const runner = new ProcessRunner();
  const refuse = () => {
    throw new Error('record refused');
  };
  registerManagedRuntimeProcess(() => ({ started: async () => refuse(), stopped: () => undefined }));
  await expect(runner.run(BASH, ['sleep 60'], LIMITS)).rejects.toThrow('record refused');
  registerManagedRuntimeProcess(() => ({ started: async () => undefined, stopped: refuse }));
  await expect(runner.run(BASH, ['true'], LIMITS)).rejects.toMatchObject({ code: 'process_stop_unconfirmed' });
});

test("at most four programs of all runners run at the same time, without the host's credentials", async () => {
  vi.stubEnv('BRELK_PASS', 'hunter2');
  const runners = [new ProcessRunner(), new ProcessRunner()] as const;
  const python = new PythonRunner({ command: 'python3', args: [] });
  const script = join(folder, 'script.py');
  writeFileSync(
    script,
    `import os, sys; print(sys.argv[1], os.environ.get('BRELK_PASS'), os.environ['PYTHONUTF8'], 'ü')`,
  );
  const runs = [0, 1, 0, 1].map((index) => runners[index === 0 ? 0 : 1].run(BASH, ['sleep 60'], LIMITS));
  const outcomes = Promise.allSettled(runs);
  await expect(python.run(script, ['a'])).rejects.toMatchObject({
    status: 503,
    message: 'Host process capacity reached',
  });
  await Promise.all(runners.map((runner) => runner.terminateAll()));
  expect((await outcomes).every(({ status }) => status === 'rejected')).toBe(true);
  const { stdout } = await python.run(script, ['a'], { env: { PYTHONUTF8: '0' } });
  expect(stdout.trim()).toBe('a None 1 ü');
  vi.unstubAllEnvs();
});

test("a script finds its own Python libraries, whatever the user's other programs need", async () => {
  const script = join(folder, 'script.py');
  writeFileSync(script, 'import json; print(json.dumps("own"))');
  const foreign = join(folder, 'foreign');
  mkdirSync(foreign);
  writeFileSync(join(foreign, 'json.py'), '');
  for (const name of ['PYTHONPATH', 'PYTHONHOME']) vi.stubEnv(name, foreign);
  const { stdout } = await new PythonRunner({ command: 'python3', args: [] }).run(script, []);
  expect(stdout.trim()).toBe('"own"');
  vi.unstubAllEnvs();
});

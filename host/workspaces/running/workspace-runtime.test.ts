/*
 * Runs the runtime gate against real folders, real `sleep` processes and real record files,
 * because its promises concern what survives a crash. A typical test takes a lease, breaks
 * something (kills a host, rewrites or removes a record, makes a commit fail), and then checks
 * which error code refuses the directory and what opens it again. The helpers read `root` and
 * `gate` when they are called, so they work only after `beforeEach` has run. Leases held by this
 * process sit in one map shared by all gates, whereas a crashed host is known here only by its
 * record and its lock.
 */
import { type ChildProcess, spawn } from 'node:child_process';
import { randomUUID } from 'node:crypto';
import { mkdirSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { readJsonObject, writeJsonAtomic } from '../../../node/json-storage.ts';
import { processExited } from '../../../node/process-existence.ts';
import { startSourceProgram } from '../../../tests/support/source-program.ts';
import { temporaryFolder } from '../../../tests/support/temporary-folder.ts';
import { whileHeldForDeletion } from './held-directories.ts';
import { managedRuntimeProcess } from './runtime-lease.ts';
import { runtimeKey } from './runtime-record.ts';
import { WorkspaceRuntimeGate } from './workspace-runtime.ts';

const workspaceId = `ws_${randomUUID()}`;
const conversationId = `conv_${randomUUID()}`;

let root: string;
let gate: WorkspaceRuntimeGate;
let children: ChildProcess[];
beforeEach(() => {
  root = temporaryFolder();
  // `w` lies around `w/a`, and `w/a/inside` lies in it. `w/ab` only shares the first letters of
  // its path, so it must not count as overlapping.
  for (const folder of ['w/a/inside', 'w/ab', 'w/b']) mkdirSync(join(root, folder), { recursive: true });
  gate = new WorkspaceRuntimeGate('python3', join(root, 'logs'), join(root, 'guards'));
  children = [];
});
afterEach(() => {
  for (const child of children) child.kill('SIGKILL');
});

const at = (folder: string) => join(root, folder);
/**
 * This matches the gate's own file name only while `at(folder)` is already the real path, since
 * the gate resolves links before it derives the key.
 */
const recordOf = (folder: string) => join(root, 'guards', `${runtimeKey(at(folder))}.json`);
const take = (folder: string) => gate.take(at(folder), workspaceId, conversationId);
/**
 * With no message given, the empty default is contained in every message, so only the code is
 * compared.
 */
const refusal = (code: string, message = '') =>
  expect.objectContaining({ code, message: expect.stringContaining(message) });

/** A host that was killed while its agent, a `sleep`, is still running. */
async function crashedHost(folder: string) {
  // Needs a process of its own: a lease taken here would be in this process's map and would be
  // refused for a different reason. The agent is detached so that it outlives the host, and the
  // interval keeps the host alive until it is killed.
  const host = startSourceProgram(
    `const { WorkspaceRuntimeGate } = await load('host/workspaces/running/workspace-runtime.ts');
    const { spawn } = await import('node:child_process');
    const [, directory, guards, workspaceId, conversationId] = process.argv;
    const lease = new WorkspaceRuntimeGate('python3', directory, guards).take(directory, workspaceId, conversationId);
    const intent = lease.processIntent('pi');
    const agent = spawn('sleep', ['600'], { detached: true, stdio: 'ignore' });
    await intent.started(agent);
    lease.running();
    say({ generation: lease.generation, agent: agent.pid });
    setInterval(() => {}, 1000);`,
    { args: [at(folder), join(root, 'guards'), workspaceId, conversationId] },
  );
  const said = (await host.heard()) as { generation: string; agent: number };
  return { ...said, host };
}

test('after a host was killed, a directory stays closed until everything recorded there is proved to be gone', async () => {
  const { host, generation, agent } = await crashedHost('w/a');
  for (const folder of ['w', 'w/a/inside']) expect(() => take(folder)).toThrow(refusal('workspace_busy', at('w/a')));
  // The overlap check skips the record of the requested directory itself. The refusal comes from
  // the lock that the live host holds, hence another code than for `w`.
  expect(() => take('w/a')).toThrow(refusal('writer_busy', 'Another Orbanquel Agent'));
  take('w/ab').finish();
  // Recovery takes the lock before it looks at the generation or any process, so a living host is
  // never touched.
  await expect(gate.recover(at('w/a'), generation, 'stop-owned')).rejects.toEqual(refusal('writer_busy'));

  await host.kill();
  // The lock is free now, but the record still says `running`. The error carries the generation
  // that a recovery has to name.
  expect(() => take('w/a')).toThrow(expect.objectContaining({ code: 'process_stop_unconfirmed', generation }));
  expect(gate.diagnostics(at('w/a'))).toMatchObject({
    generation,
    phase: 'running',
    hostObservation: { state: 'exited' },
    processes: [{ kind: 'pi', pid: agent, observation: { state: 'running' } }],
  });
  await expect(gate.recover(at('w/a'), generation, 'recheck')).rejects.toEqual(
    refusal('process_stop_unconfirmed', 'still running'),
  );
  expect(processExited(agent)).toBe(false);
  // The generation is compared before any process is signalled, so a request based on outdated
  // diagnostics can't end anything.
  await expect(gate.recover(at('w/a'), randomUUID(), 'stop-owned')).rejects.toEqual(
    refusal('workspace_revision_conflict'),
  );
  expect(await gate.recover(at('w/a'), generation, 'stop-owned')).toMatchObject({ generation, phase: 'stopped' });
  expect(processExited(agent)).toBe(true);

  const lease = take('w/a');
  expect(lease.generation).not.toBe(generation);
  lease.finish();
  // By now, the folder may be another workspace.
  gate.takeMaintenance(at('w/a'), `ws_${randomUUID()}`).finish();
});

/** What a host leaves if it dies while `process` is being recorded: only the record, without a lease. */
async function abandonedRecord(folder: string, process: ChildProcess) {
  const lease = take(folder);
  const intent = lease.processIntent('pi');
  await intent.started(process);
  // Copied while the entry is still `running` and has its identity. The process must then be
  // marked as stopped, or `finish` would refuse.
  const { host, processes, ...record } = structuredClone(lease.record);
  intent.stopped();
  lease.finish();
  const [entry] = processes;
  if (!entry?.identity) throw new Error('The process was not recorded.');
  // The host's pid is this test process's own. It counts as exited because no active lease has
  // this generation any more.
  return { ...record, host: { ...host, startedAt: 'earlier' }, processes: [{ ...entry, identity: entry.identity }] };
}

type AbandonedRecord = Awaited<ReturnType<typeof abandonedRecord>>;

// The third value is the expected refusal; without it, recovery succeeds and the process still
// survives. A different start time means that the pid now belongs to another process. A different
// boot id skips the check of every process. A living pid without an identity proves nothing either
// way, so recovery refuses even with `stop-owned`.
test.each<[string, (record: AbandonedRecord) => object, string?]>([
  [
    'only has the id of the recorded one',
    ({ processes: [entry] }) => ({
      processes: [{ ...entry, identity: { ...entry?.identity, startedAt: 'earlier' } }],
    }),
  ],
  [
    'was started after a reboot',
    ({ host, processes: [entry] }) => ({
      host: { ...host, bootId: 'b'.repeat(64) },
      processes: [{ ...entry, state: 'starting', identity: null }],
    }),
  ],
  [
    'may be the recorded one',
    ({ processes: [entry] }) => ({ processes: [{ ...entry, state: 'starting', identity: null }] }),
    'interrupted before its identity',
  ],
])('a recovery never signals a process that %s', async (_, change, refused) => {
  const stranger = spawn('sleep', ['600']);
  children.push(stranger);
  const record = await abandonedRecord('w/b', stranger);
  // Replaces the `stopped` record that `finish` left, for which recovery would return at once
  // without checking anything.
  writeJsonAtomic(recordOf('w/b'), { ...record, phase: 'running', ...change(record) });

  const recovery = gate.recover(at('w/b'), record.generation, 'stop-owned');
  if (refused) await expect(recovery).rejects.toEqual(refusal('process_stop_unconfirmed', refused));
  else expect(await recovery).toMatchObject({ phase: 'stopped' });
  expect(processExited(stranger.pid ?? 0)).toBe(false);
});

test('if a host died in the middle of a start, the directory opens once nobody is working there', async () => {
  const worker = spawn('sleep', ['600'], { cwd: at('w/b') });
  children.push(worker);
  const { processes, ...record } = await abandonedRecord('w/b', worker);
  // Without a pid, the only evidence left is whether any process works in the directory, which is
  // why the worker's `cwd` matters.
  const unrecorded = processes.map((entry) => ({ ...entry, state: 'starting', pid: null, identity: null }));
  writeJsonAtomic(recordOf('w/b'), { ...record, phase: 'running', processes: unrecorded });
  const recover = () => gate.recover(at('w/b'), record.generation, 'recheck');
  await expect(recover()).rejects.toEqual(refusal('process_stop_unconfirmed', 'interrupted before its identity'));
  // Listens before the kill, so that the exit can't be missed.
  const exited = new Promise((done) => worker.once('exit', done));
  worker.kill('SIGKILL');
  await exited;
  expect(await recover()).toMatchObject({ phase: 'stopped' });
});

test('work that fails while a directory is held keeps it closed', async () => {
  const lease = gate.takeDeletion(at('w/b'), workspaceId);
  await expect(lease.finishWithCommit(() => Promise.reject(new Error('disk')))).rejects.toThrow('disk');
  expect(() => take('w/b')).toThrow(refusal('workspace_busy', 'Another conversation'));
  // Looking up the entry also records it as `starting`, and that is what makes the next `finish`
  // fail. The parent folder gets none, because only the exact directory counts.
  const intent = managedRuntimeProcess(at('w/b'));
  expect(managedRuntimeProcess(at('w'))).toBeUndefined();
  expect(() => lease.finish()).toThrow(refusal('process_stop_unconfirmed'));
  intent?.stopped();
  expect(await lease.finishWithCommit(() => 'done')).toBe('done');
  expect(() => lease.running()).toThrow(refusal('writer_busy'));
  expect(gate.diagnostics(at('w/b'))).toMatchObject({ phase: 'stopped' });
  const next = take('w/b');
  lease.finish();
  next.running();
  next.finish();
});

test('a directory opens again once the end of its last use can be recorded', async () => {
  const record = recordOf('w/b');
  let recorded = {};
  const use = whileHeldForDeletion(gate, { directory: at('w/b'), workspaceId }, async () => {
    recorded = readJsonObject(record);
    // A folder in the record's place makes writing the end fail, although the work itself
    // succeeds.
    rmSync(record);
    mkdirSync(record);
    return 'done';
  });
  expect(await use).toBe('done');
  expect(() => take('w/b')).toThrow(refusal('workspace_busy'));
  rmSync(record, { recursive: true });
  writeFileSync(record, JSON.stringify(recorded));
  // Every acquisition first retries overdue leases. Taking `w` therefore ends the one on `w/b`
  // before overlaps are checked.
  take('w').finish();
  take('w/b').finish();
});

test.each<[string, (guards: string, record: string) => void, isOpen?: boolean]>([
  ['a file manager’s own file', (guards) => writeFileSync(join(guards, '.DS_Store'), ''), true],
  ['an empty record', (_, record) => writeFileSync(record, '')],
  ['a backup alone', (_, record) => rmSync(record)],
  ['a record of another directory', (guards, record) => renameSync(record, join(guards, `${'a'.repeat(64)}.json`))],
  ['a record with an unknown member', (_, record) => writeJsonAtomic(record, { ...readJsonObject(record), other: 1 })],
])('%s closes at most its own directory, until nobody works there', async (_, damage, isOpen = false) => {
  // Leaves a stopped record for the damage to act on. Opening `w` afterwards shows that an
  // unreadable or misnamed record is ignored for other directories.
  take('w/b').finish();
  damage(join(root, 'guards'), recordOf('w/b'));
  take('w').finish();
  if (!isOpen) {
    expect(() => take('w/b')).toThrow(refusal('process_stop_unconfirmed'));
    const worker = spawn('sleep', ['600'], { cwd: at('w/b') });
    const exited = new Promise((done) => worker.once('exit', done));
    // For a damaged record, diagnostics report the generation `lost`, and recovery accepts exactly
    // that. It then removes the record and its backup, provided that nobody works in the
    // directory.
    const recover = () => gate.recover(at('w/b'), gate.diagnostics(at('w/b')).generation ?? '', 'recheck');
    await expect(recover()).rejects.toEqual(refusal('process_stop_unconfirmed', at('w/b')));
    worker.kill('SIGKILL');
    await exited;
    await recover();
  }
  take('w/b').finish();
});

test('a directory whose record was damaged or taken away during its use can still be closed', () => {
  const lease = take('w/b');
  writeFileSync(recordOf('w/b'), '');
  lease.running();
  rmSync(recordOf('w/b'));
  lease.finish();
  take('w/b').finish();
});

test('a directory that a sleeping host has lost opens again in the same host', async () => {
  const lease = take('w/b');
  lease.running();
  lease.abandon();
  lease.finish();
  take('w').finish();
  // The recorded host is this very process and still alive, but without an active lease of that
  // generation it counts as exited.
  await gate.recover(at('w/b'), lease.generation, 'recheck');
  take('w/b').finish();
});

test('what a killed host did inside a workspace doesn’t close the workspace once it is over', async () => {
  const { host, agent } = await crashedHost('w/a');
  await host.kill();
  expect(() => take('w')).toThrow(refusal('workspace_busy'));
  process.kill(agent, 'SIGKILL');
  await expect.poll(() => processExited(agent)).toBe(true);
  // No recovery was needed: the overlap check itself sees that the host and the agent are gone. It
  // writes nothing to the record of `w/a`.
  take('w').finish();
});

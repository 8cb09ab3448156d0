import { execFile, execFileSync } from 'node:child_process';
import { createHash } from 'node:crypto';
import { realpathSync } from 'node:fs';
import { setTimeout as delay } from 'node:timers/promises';
import { asInteger, asPositiveInteger, asRecord, type JsonRecord } from '../../contracts/common.ts';
import { childEnvironment } from '../util/child-environment.ts';
import { Failure, failureCode } from '../util/failure.ts';
import { hostPlatform } from '../util/host-platform.ts';
import { isWithin, toPosixPath } from '../util/path.ts';
import { processExited } from '../util/process-existence.ts';
import { FORCE_AFTER_MS, signalProcessTree } from '../util/process-tree.ts';
import { pythonInterpreter, SCRIPT_TEXT } from './python-interpreter.ts';

/**
 * What the operating system confirms about processes that a record names. A process id alone proves nothing, since ids
 * are used again; that a process is gone is concluded only from the system's own answer, and every doubt is "unknown".
 */

export interface ProcessIdentity {
  pid: number;
  /** As the system reports it; only compared. */
  startedAt: string;
  /** Of the executable's path, not of its content. */
  executableSha256: string;
  bootId: string;
}

export type ProcessObservation =
  | { state: 'running'; identity: ProcessIdentity; parentPid: number; groupId: number | null }
  | { state: 'exited' }
  /** Another process has the recorded id now. */
  | { state: 'replaced' }
  | { state: 'unknown'; reason: string };

export interface WorkspaceProcessInventory {
  directory: string;
  processes: { pid: number; cwd: string; observation: ProcessObservation }[];
}

const PROBE = { timeout: 5_000, maxBuffer: 16 * 1024 };
const INVENTORY = { timeout: 20_000, maxBuffer: 4 * 1024 * 1024 };
const STOP_LIMIT_MS = 5_500;
const STOP_POLL_MS = 50;
const BOOT_TEXT_LIMIT = 1_000;

const { processInspection } = hostPlatform;

let bootId: string | undefined;

/** The digest of what the system calls this boot; a failure is not kept, the next call asks again. */
export function currentBootId(): string {
  if (bootId === undefined) {
    const text = probe(processInspection.bootCommand, processInspection.bootArgs, childEnvironment()).trim();
    if (!text || text.length > BOOT_TEXT_LIMIT) throw new Failure('System boot identity could not be verified.');
    bootId = sha256(text);
  }
  return bootId;
}

/** Observes a process; blocks for as long as the system's answer takes. */
export function inspectProcess(pid: number, pythonCommand: string): ProcessObservation {
  if (asPositiveInteger(pid) === undefined) return { state: 'unknown', reason: 'Invalid recorded PID.' };
  if (processExited(pid)) return { state: 'exited' };
  try {
    const answer = asRecord(JSON.parse(askIdentity(pid, pythonCommand)));
    return answer?.state === 'exited' ? { state: 'exited' } : observation(pid, answer);
  } catch (error) {
    if (processExited(pid)) return { state: 'exited' };
    const code = failureCode(error) ?? asRecord(error)?.status;
    const reason = code
      ? `Native process identity is unavailable (${code}).`
      : 'Native process identity could not be validated.';
    return { state: 'unknown', reason };
  }
}

function askIdentity(pid: number, pythonCommand: string): string {
  const { pythonScript, command = '', args = [] } = processInspection;
  if (pythonScript) {
    return probe(interpreter(pythonCommand), [...SCRIPT_TEXT, pythonScript, String(pid)], scriptEnvironment());
  }
  const words = args.map((word) => word.replaceAll('{pid}', String(pid)));
  return probe(command, words, scriptEnvironment());
}

function observation(pid: number, answer: JsonRecord | undefined): ProcessObservation {
  const { startedAt, command } = answer ?? {};
  const parentPid = asInteger(answer?.parentPid);
  const isComplete = answer?.state === 'running' && Number(answer.pid) === pid && parentPid !== undefined;
  if (!isComplete || typeof startedAt !== 'string' || !startedAt || typeof command !== 'string' || !command) {
    throw new Error('The system told less than an identity.');
  }
  return {
    state: 'running',
    identity: { pid, startedAt, executableSha256: sha256(command), bootId: currentBootId() },
    parentPid,
    groupId: asInteger(answer.groupId) ?? null,
  };
}

/** Observes whether a recorded process, and no other, still runs. */
export function inspectRecordedProcess(identity: ProcessIdentity, pythonCommand: string): ProcessObservation {
  try {
    if (identity.bootId !== currentBootId()) return { state: 'exited' };
  } catch (error) {
    return { state: 'unknown', reason: (error instanceof Error && error.message) || 'Boot identity unavailable.' };
  }
  const observed = inspectProcess(identity.pid, pythonCommand);
  if (observed.state !== 'running') return observed;
  if (observed.identity.startedAt !== identity.startedAt) return { state: 'replaced' };
  if (observed.identity.executableSha256 !== identity.executableSha256) {
    return { state: 'unknown', reason: 'Recorded process changed its executable; identity cannot be confirmed.' };
  }
  return observed;
}

/** Stops a recorded process at its user's wish; one that merely has its id is never signalled. */
export async function stopRecordedProcess(identity: ProcessIdentity, pythonCommand: string): Promise<void> {
  const startedAt = performance.now();
  let sent: 'SIGTERM' | 'SIGKILL' | undefined;
  let isLeader = false;
  for (let elapsed = 0; elapsed < STOP_LIMIT_MS; elapsed = performance.now() - startedAt) {
    const observed = inspectRecordedProcess(identity, pythonCommand);
    if (observed.state === 'unknown') throw stopUnconfirmed(observed.reason, 503);
    if (observed.state !== 'running') {
      // What it had started may have outlived the first signal; its group keeps the id for them.
      if (isLeader && observed.state === 'exited') signalProcessTree({ pid: identity.pid }, 'SIGKILL');
      return;
    }
    const next = sent === undefined ? 'SIGTERM' : 'SIGKILL';
    if (sent === undefined || (sent === 'SIGTERM' && elapsed >= FORCE_AFTER_MS)) {
      isLeader = hostPlatform.tree === 'taskkill' || observed.groupId === identity.pid;
      if (isLeader) signalProcessTree({ pid: identity.pid }, next);
      else signalAlone(identity.pid, next);
      sent = next;
    }
    await delay(STOP_POLL_MS);
  }
  throw stopUnconfirmed('Recorded process stop could not be confirmed.', 503);
}

function signalAlone(pid: number, signal: 'SIGTERM' | 'SIGKILL'): void {
  try {
    process.kill(pid, signal);
  } catch (error) {
    if (failureCode(error) !== 'ESRCH') throw stopUnconfirmed('Recorded process could not be signalled.', 503, error);
  }
}

/** The user's processes whose working directory lies in a workspace, whoever started them; without this host. */
export async function workspaceProcessInventory(
  workspace: string,
  pythonCommand: string,
): Promise<WorkspaceProcessInventory> {
  const directory = realpathSync(workspace);
  const processes: WorkspaceProcessInventory['processes'] = [];
  for (const { pid, cwd } of parseInventory(await askInventory(pythonCommand))) {
    const place = pid === process.pid || cwd === null ? undefined : realPath(cwd);
    if (place === undefined || !isWithin(directory, place)) continue;
    const observed = inspectProcess(pid, pythonCommand);
    if (observed.state !== 'exited') processes.push({ pid, cwd: toPosixPath(place), observation: observed });
  }
  return { directory: toPosixPath(directory), processes };
}

/** Refuses while anybody works in the workspace. Nothing is signalled: to be found there makes no process ours. */
export async function assertWorkspaceProcessesStopped(
  workspace: string,
  pythonCommand: string,
): Promise<WorkspaceProcessInventory> {
  const inventory = await workspaceProcessInventory(workspace, pythonCommand);
  if (inventory.processes.length === 0) return inventory;
  throw new Failure(
    'Legacy workspace processes are running or their cwd is unconfirmed. Close them manually and retry; inspection does not grant ownership to stop them.',
    { code: 'process_stop_unconfirmed', status: 409, inventory },
  );
}

function askInventory(pythonCommand: string): Promise<string> {
  const args = [...SCRIPT_TEXT, processInspection.workspaceScript, String(process.pid)];
  const options = { ...INVENTORY, encoding: 'utf8' as const, env: scriptEnvironment(), windowsHide: true };
  return new Promise((done, fail) => {
    const child = execFile(interpreter(pythonCommand), args, options, (error, output) => {
      if (error) fail(stopUnconfirmed('Workspace process inventory is unavailable.', 409, error));
      else done(output);
    });
    child.stdin?.end();
  });
}

function parseInventory(output: string): { pid: number; cwd: string | null }[] {
  try {
    const entries = asRecord(JSON.parse(output))?.processes;
    if (!Array.isArray(entries)) throw new Error('The answer holds no list of processes.');
    return entries.map((entry) => {
      const pid = asPositiveInteger(asRecord(entry)?.pid);
      const cwd = asRecord(entry)?.cwd;
      if (pid === undefined || !(cwd === null || (typeof cwd === 'string' && cwd))) {
        throw new Error('An entry names no process or no directory.');
      }
      return { pid, cwd };
    });
  } catch (error) {
    throw stopUnconfirmed('Workspace process inventory is incomplete.', 409, error);
  }
}

function realPath(path: string): string | undefined {
  try {
    return realpathSync(path);
  } catch {
    return undefined;
  }
}

function probe(command: string, args: readonly string[], env: NodeJS.ProcessEnv): string {
  const stdio: ['ignore', 'pipe', 'ignore'] = ['ignore', 'pipe', 'ignore'];
  return execFileSync(command, args, { ...PROBE, encoding: 'utf8', env, stdio, windowsHide: true });
}

function interpreter(pythonCommand: string): string {
  return pythonInterpreter(pythonCommand) ?? pythonCommand;
}

/** The answers must not change with the user's language. */
function scriptEnvironment(): NodeJS.ProcessEnv {
  return childEnvironment({ LC_ALL: 'C', LANG: 'C' });
}

function sha256(text: string): string {
  return createHash('sha256').update(text).digest('hex');
}

function stopUnconfirmed(message: string, status: number, cause?: unknown): Failure {
  return new Failure(message, { code: 'process_stop_unconfirmed', status, cause });
}

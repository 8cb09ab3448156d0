import { execFile, execFileSync } from 'node:child_process';
import { realpathSync } from 'node:fs';
import { setTimeout as delay } from 'node:timers/promises';
import { promisify } from 'node:util';
import { asInteger, asPositiveInteger, asRecord } from '../../contracts/common.ts';
import { childEnvironment } from '../../node/child-environment.ts';
import { askDrives } from '../../node/drives.ts';
import { Failure, failureCode } from '../../node/failure.ts';
import { hostPlatform } from '../../node/host-platform.ts';
import { isWithin, toPosixPath } from '../../node/path.ts';
import { processExited, SYSTEM_ANSWER_MS } from '../../node/process-existence.ts';
import { FORCE_AFTER_MS, signalProcessTree } from '../../node/process-tree.ts';
import { programPath } from '../../node/search-path.ts';
import { sha256 } from '../../node/sha256.ts';
import { realPath } from '../util/location.ts';
import { pythonInterpreter, SCRIPT_TEXT } from './python-interpreter.ts';

/**
 * What the operating system confirms about recorded processes. A process id alone proves nothing, because ids are
 * reused. A process counts as gone only if the system itself says so, and in any doubt its state is "unknown".
 */

export interface ProcessIdentity {
  pid: number;
  /** In the system's own form. It is only ever compared. */
  startedAt: string;
  /** The digest of the executable's path, not of its content. */
  executableSha256: string;
  bootId: string;
}

export type ProcessObservation =
  | { state: 'running'; identity: ProcessIdentity; parentPid: number; groupId: number | null }
  | { state: 'exited' }
  /** The recorded id now belongs to another process. */
  | { state: 'replaced' }
  | { state: 'unknown'; reason: string };

export interface WorkspaceProcessInventory {
  directory: string;
  processes: { pid: number; cwd: string; observation: ProcessObservation }[];
}

const { processInspection } = hostPlatform;

const PROBE = { timeout: SYSTEM_ANSWER_MS, maxBuffer: 16 * 1024 };
const INVENTORY = { timeout: 20_000, maxBuffer: 4 * 1024 * 1024 };
const STOP_LIMIT_MS = 5_500;
const STOP_POLL_MS = 50;
const BOOT_TEXT_LIMIT = 1_000;

let bootId: string | undefined;

/**
 * Returns the digest of the system's own name for this boot. A failure isn't remembered, so the next call asks again.
 */
export function currentBootId(): string {
  const { bootCommand, bootArgs } = processInspection;
  bootId ??= bootIdentity(probe(bootCommand, bootArgs, childEnvironment()));
  return bootId;
}

function bootIdentity(answer: string): string {
  const text = answer.trim();
  if (!text || text.length > BOOT_TEXT_LIMIT) throw new Failure('System boot identity could not be verified.');
  return sha256(text);
}

/** Observes a process. This blocks until the system has answered. */
export function inspectProcess(pid: number, pythonCommand: string): ProcessObservation {
  const known = withoutAsking(pid);
  if (known) return known;
  try {
    return observation(pid, probe(...identityQuestion(pid, pythonCommand), scriptEnvironment()));
  } catch (error) {
    return unconfirmed(pid, error);
  }
}

/**
 * Like `inspectProcess`, but serves others meanwhile: the system may take half a second to answer, and each new process
 * is observed.
 */
export async function observeProcess(pid: number, pythonCommand: string): Promise<ProcessObservation> {
  const known = withoutAsking(pid);
  if (known) return known;
  try {
    const { bootCommand, bootArgs } = processInspection;
    bootId ??= bootIdentity(await probeAside(bootCommand, bootArgs, childEnvironment()));
    return observation(pid, await probeAside(...identityQuestion(pid, pythonCommand), scriptEnvironment()));
  } catch (error) {
    return unconfirmed(pid, error);
  }
}

function withoutAsking(pid: number): ProcessObservation | undefined {
  if (asPositiveInteger(pid) === undefined) return { state: 'unknown', reason: 'Invalid recorded PID.' };
  return processExited(pid) ? { state: 'exited' } : undefined;
}

function identityQuestion(pid: number, pythonCommand: string): [command: string, args: string[]] {
  const { pythonScript, command = '', args = [] } = processInspection;
  if (pythonScript) return [interpreter(pythonCommand), [...SCRIPT_TEXT, pythonScript, String(pid)]];
  return [command, args.map((word) => word.replaceAll('{pid}', String(pid)))];
}

function unconfirmed(pid: number, error: unknown): ProcessObservation {
  if (processExited(pid)) return { state: 'exited' };
  const { code, status } = asRecord(error) ?? {};
  const answer = code ?? status;
  const reason = answer
    ? `Native process identity is unavailable (${answer}).`
    : 'Native process identity could not be validated.';
  return { state: 'unknown', reason };
}

function observation(pid: number, text: string): ProcessObservation {
  const answer = asRecord(JSON.parse(text));
  if (answer?.state === 'exited') return { state: 'exited' };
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

/** Checks whether exactly the recorded process is still running. */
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

/** Stops a recorded process at the user's request. A process that merely has the same id is never signalled. */
export async function stopRecordedProcess(identity: ProcessIdentity, pythonCommand: string): Promise<void> {
  const startedAt = performance.now();
  let sent: 'SIGTERM' | 'SIGKILL' | undefined;
  let isLeader = false;
  for (let elapsed = 0; elapsed < STOP_LIMIT_MS; elapsed = performance.now() - startedAt) {
    const observed = inspectRecordedProcess(identity, pythonCommand);
    if (observed.state === 'unknown') throw stopUnconfirmed(observed.reason, 503);
    if (observed.state !== 'running') {
      // Processes that it had started may have survived the first signal. Their group still has the same id.
      if (isLeader && hostPlatform.tree === 'process-group' && observed.state === 'exited')
        signalProcessTree({ pid: identity.pid }, 'SIGKILL');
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

/**
 * Returns the user's processes whose working directory is in a workspace, whoever started them. This host isn't
 * included.
 */
export async function workspaceProcessInventory(
  workspace: string,
  pythonCommand: string,
): Promise<WorkspaceProcessInventory> {
  const directory = realpathSync(workspace);
  const processes: WorkspaceProcessInventory['processes'] = [];
  const found = parseInventory(await askInventory(pythonCommand));
  // Linux reports real paths. Looking at a folder of somebody else's program may take forever, because its drive hangs.
  const isLinux = process.platform === 'linux';
  if (!isLinux) await askDrives(new Set(found.flatMap(({ cwd }) => cwd ?? [])));
  for (const { pid, cwd } of found) {
    const isElsewhere = isLinux && cwd !== null && !isWithin(directory, cwd);
    const place = pid === process.pid || cwd === null || isElsewhere ? undefined : realPath(cwd);
    if (place === undefined || !isWithin(directory, place)) continue;
    const observed = await observeProcess(pid, pythonCommand);
    if (observed.state !== 'exited') processes.push({ pid, cwd: toPosixPath(place), observation: observed });
  }
  return { directory: toPosixPath(directory), processes };
}

/**
 * Throws if anybody is working in the workspace. Nothing is signalled, because being there doesn't make a process ours.
 */
export async function assertWorkspaceProcessesStopped(
  workspace: string,
  pythonCommand: string,
): Promise<WorkspaceProcessInventory> {
  const inventory = await workspaceProcessInventory(workspace, pythonCommand);
  if (inventory.processes.length === 0) return inventory;
  throw new Failure(
    'Programs are still working in this folder, for example a terminal or an editor. Close them and try again.',
    { code: 'process_stop_unconfirmed', status: 409, inventory },
  );
}

async function askInventory(pythonCommand: string): Promise<string> {
  const args = [...SCRIPT_TEXT, processInspection.workspaceScript, String(process.pid)];
  try {
    return await probeAside(interpreter(pythonCommand), args, scriptEnvironment(), INVENTORY);
  } catch (error) {
    throw stopUnconfirmed('Workspace process inventory is unavailable.', 409, error);
  }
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

function probe(command: string, args: readonly string[], env: NodeJS.ProcessEnv): string {
  const stdio: ['ignore', 'pipe', 'ignore'] = ['ignore', 'pipe', 'ignore'];
  return execFileSync(programPath(command), args, { ...PROBE, encoding: 'utf8', env, stdio, windowsHide: true });
}

async function probeAside(
  command: string,
  args: readonly string[],
  env: NodeJS.ProcessEnv,
  limits = PROBE,
): Promise<string> {
  const answer = promisify(execFile)(programPath(command), args, {
    ...limits,
    encoding: 'utf8',
    env,
    windowsHide: true,
  });
  // Some interpreters would wait for more input.
  answer.child.stdin?.end();
  return (await answer).stdout;
}

function interpreter(pythonCommand: string): string {
  return pythonInterpreter(pythonCommand) ?? pythonCommand;
}

/** The answers must not depend on the user's language. */
function scriptEnvironment(): NodeJS.ProcessEnv {
  return childEnvironment({ LC_ALL: 'C', LANG: 'C' });
}

function stopUnconfirmed(message: string, status: number, cause?: unknown): Failure {
  return new Failure(message, { code: 'process_stop_unconfirmed', status, cause });
}

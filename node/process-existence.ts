import { execFileSync } from 'node:child_process';
import { readFileSync, readlinkSync } from 'node:fs';
import { asRecord } from '../contracts/common.ts';
import { childEnvironment } from './child-environment.ts';
import { failureCode } from './failure.ts';
import { type HostProfile, hostPlatform } from './host-platform.ts';
import { readProcessStatus } from './process-status.ts';
import { programPath } from './search-path.ts';

/**
 * How long the system may take to report on a process. On a slow disk, the first PowerShell after a boot takes several
 * seconds to start.
 */
export const SYSTEM_ANSWER_MS = hostPlatform.processInspection.command ? 15_000 : 5_000;

/** The system and the program itself record the time of the same start at different moments. */
const START_TOLERANCE_MS = 10_000;
/** Linux reports times in these units to every program, whatever its kernel uses. */
const TICKS_PER_SECOND = 100;

/** The program that reports on a process. On systems without one, nothing is asked. */
type SystemQuestion = Pick<HostProfile['processInspection'], 'command' | 'args'>;

let bootId: string | undefined;
/** Asking is slow, and the answer for a given start never changes. */
const successors = new Map<string, boolean>();

/**
 * Returns a text that stays the same while the system is up and differs after every boot, or nothing if the system
 * provides none. Windows only knows the time of its start, which shifts when the clock is set.
 */
export function systemBootId(): string | undefined {
  bootId ??= readBootId();
  return bootId;
}

function readBootId(): string | undefined {
  try {
    if (process.platform === 'linux')
      return readFileSync('/proc/sys/kernel/random/boot_id', 'utf8').trim() || undefined;
    if (process.platform !== 'darwin') return undefined;
    const output = execFileSync('/usr/sbin/sysctl', ['-n', 'kern.bootsessionuuid'], {
      encoding: 'utf8',
      stdio: ['ignore', 'pipe', 'ignore'],
      timeout: 5_000,
    });
    return output.trim() || undefined;
  } catch {
    // Without a boot id, as on Windows, only the process id decides.
    return undefined;
  }
}

/**
 * Whether the system itself says that there is no such process. In any doubt, such as a refused permission, the process
 * counts as alive. On Linux, signals also reach what isn't a process any more: one that its parent hasn't collected yet,
 * and a thread of another program that got the same id.
 */
export function processExited(pid: number): boolean {
  try {
    process.kill(pid, 0);
  } catch (error) {
    return failureCode(error) === 'ESRCH';
  }
  return showsProcesses() && isRemainder(pid);
}

/**
 * Returns when the process started, as the system counts it. Unlike the time, this doesn't depend on the clock. Other
 * systems than Linux don't tell.
 */
export function processStart(pid: number | 'self'): string | undefined {
  if (!showsProcesses()) return undefined;
  try {
    return String(readProcessStatus(pid).startedAt);
  } catch {
    return undefined;
  }
}

let isShown: boolean | undefined;

/** In some containers, `/proc` describes the processes outside, whose ids mean nothing here. */
function showsProcesses(): boolean {
  isShown ??= process.platform === 'linux' && linkTarget('/proc/self') === String(process.pid);
  return isShown;
}

/** Returns the set of processes to which this one belongs. In each set, the system counts the ids separately. */
export function processNamespace(): string | undefined {
  return process.platform === 'linux' ? linkTarget('/proc/self/ns/pid') : undefined;
}

function linkTarget(path: string): string | undefined {
  try {
    return readlinkSync(path);
  } catch {
    return undefined;
  }
}

/**
 * Whether the id of a process that started at `startedAt` now belongs to a later one. This compares times of the clock,
 * so it is only for processes of which nothing better is known. In any doubt the answer is no.
 */
export function hasSuccessor(
  pid: number,
  startedAt: number,
  { command, args = [] }: SystemQuestion = hostPlatform.processInspection,
): boolean {
  if (command === undefined) return clockStart(pid) > startedAt + START_TOLERANCE_MS;
  const key = `${pid} ${startedAt}`;
  const known = successors.get(key);
  if (known !== undefined) return known;
  const start = startOf(pid, command, args);
  const isLater = start > startedAt + START_TOLERANCE_MS;
  // If the system gave no answer, the next call asks again.
  if (!Number.isNaN(start)) successors.set(key, isLater);
  return isLater;
}

function startOf(pid: number, command: string, args: readonly string[]): number {
  try {
    const question = args.map((word) => word.replaceAll('{pid}', String(pid)));
    const answer = execFileSync(programPath(command), question, {
      encoding: 'utf8',
      env: childEnvironment(),
      stdio: ['ignore', 'pipe', 'ignore'],
      timeout: SYSTEM_ANSWER_MS,
      windowsHide: true,
    });
    return Date.parse(String(asRecord(JSON.parse(answer))?.startedAt));
  } catch {
    return Number.NaN;
  }
}

/** Returns when a process on Linux started, by the present clock. */
function clockStart(pid: number): number {
  const ticks = Number(processStart(pid));
  try {
    const [, booted] = /^btime (\d+)$/m.exec(readFileSync('/proc/stat', 'latin1')) ?? [];
    return (Number(booted) + ticks / TICKS_PER_SECOND) * 1_000;
  } catch {
    return Number.NaN;
  }
}

function isRemainder(pid: number): boolean {
  try {
    const status = readFileSync(`/proc/${pid}/status`, 'latin1');
    const [, process] = /^Tgid:\s*(\d+)$/m.exec(status) ?? [];
    return /^State:\s*[ZX]/m.test(status) || (process !== undefined && Number(process) !== pid);
  } catch (error) {
    return failureCode(error) === 'ESRCH';
  }
}

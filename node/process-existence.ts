import { execFileSync } from 'node:child_process';
import { readFileSync } from 'node:fs';
import { asRecord } from '../contracts/common.ts';
import { childEnvironment } from './child-environment.ts';
import { failureCode } from './failure.ts';
import { type HostProfile, hostPlatform } from './host-platform.ts';

/**
 * How long the system may take to report on a process. On a slow disk, the first PowerShell after a boot takes several
 * seconds to start.
 */
export const SYSTEM_ANSWER_MS = hostPlatform.processInspection.command ? 15_000 : 5_000;

/** The system and the program itself record the time of the same start at different moments. */
const START_TOLERANCE_MS = 10_000;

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
 * counts as alive. On Linux, a process that has ended but wasn't yet collected by its parent counts as exited, although
 * signals still reach it.
 */
export function processExited(pid: number): boolean {
  try {
    process.kill(pid, 0);
  } catch (error) {
    return failureCode(error) === 'ESRCH';
  }
  return process.platform === 'linux' && isUncollected(pid);
}

/**
 * Whether the id of a process that started at `startedAt` now belongs to a later one. Only Windows is asked: it reuses
 * ids at once and has no boot id by which to recognise old ones. In any doubt the answer is no.
 */
export function hasSuccessor(
  pid: number,
  startedAt: number,
  { command, args = [] }: SystemQuestion = hostPlatform.processInspection,
): boolean {
  if (command === undefined) return false;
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
    const answer = execFileSync(command, question, {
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

function isUncollected(pid: number): boolean {
  try {
    const status = readFileSync(`/proc/${pid}/stat`, 'latin1');
    // The state follows the program's name, which is in parentheses and may itself contain any character.
    return /^ [ZX] /.test(status.slice(status.lastIndexOf(')') + 1));
  } catch (error) {
    return failureCode(error) === 'ESRCH';
  }
}

import { execFileSync } from 'node:child_process';
import { readFileSync } from 'node:fs';
import { asRecord } from '../contracts/common.ts';
import { childEnvironment } from './child-environment.ts';
import { failureCode } from './failure.ts';
import { type HostProfile, hostPlatform } from './host-platform.ts';

/**
 * How long the system may take to tell about a process. On a slow disk, the first PowerShell after a boot takes several
 * seconds to begin.
 */
export const SYSTEM_ANSWER_MS = hostPlatform.processInspection.command ? 15_000 : 5_000;

/** The system and this program note the time of one start at two moments. */
const START_TOLERANCE_MS = 10_000;

/** The program that tells about a process; systems without one are not asked. */
type SystemQuestion = Pick<HostProfile['processInspection'], 'command' | 'args'>;

let bootId: string | undefined;
/** Asking takes long, and the answer for one start never changes. */
const successors = new Map<string, boolean>();

/**
 * A text that stays the same while the system is up and differs after every boot; nothing where the system has none or
 * doesn't tell it. Windows only knows the time of its start, which moves when the clock is set.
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
    // Without a boot identity only the process id decides, as on Windows.
    return undefined;
  }
}

/**
 * Whether the system itself answers that no such process exists. Every doubt, a refused permission included, counts as
 * alive. A Linux process that has ended but was not yet collected by its parent has exited, though signals reach it.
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
 * Whether the id of a program that began at `startedAt` belongs to a later one by now. Only Windows is asked, which gives ids
 * away again at once and has no boot identity to tell old ones by. Every doubt counts as no.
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
  // Who got no answer asks again the next time.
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
    // The name before the state is in parentheses and may itself hold any character.
    return /^ [ZX] /.test(status.slice(status.lastIndexOf(')') + 1));
  } catch (error) {
    return failureCode(error) === 'ESRCH';
  }
}

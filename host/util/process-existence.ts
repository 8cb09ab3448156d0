import { execFileSync } from 'node:child_process';
import { readFileSync } from 'node:fs';
import { failureCode } from './failure.ts';

let bootId: string | undefined;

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

function isUncollected(pid: number): boolean {
  try {
    const status = readFileSync(`/proc/${pid}/stat`, 'latin1');
    // The name before the state is in parentheses and may itself hold any character.
    return /^ [ZX] /.test(status.slice(status.lastIndexOf(')') + 1));
  } catch (error) {
    return failureCode(error) === 'ESRCH';
  }
}

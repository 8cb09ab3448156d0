import { execFileSync } from 'node:child_process';
import { readdirSync, readFileSync } from 'node:fs';

export interface LivingProcess {
  pid: number;
  parentPid: number;
  groupId: number;
  /** A program keeps the session of whoever started it, unless it asks for one of its own. */
  sessionId: number;
  /** The program with its arguments, as far as the system tells. */
  words: readonly string[];
}

/**
 * Returns the processes of the given sessions. One that has ended doesn't count, even if nobody collects it, which is
 * usual in containers. Windows has no such sessions.
 */
export function processesIn(sessions: Iterable<number>): LivingProcess[] {
  const wanted = new Set(sessions);
  if (wanted.size === 0 || process.platform === 'win32') return [];
  return process.platform === 'linux' ? fromProc(wanted) : fromPs(wanted);
}

function fromProc(sessions: ReadonlySet<number>): LivingProcess[] {
  return readdirSync('/proc').flatMap((name) => {
    if (!/^\d+$/.test(name)) return [];
    try {
      const status = readFileSync(`/proc/${name}/stat`, 'latin1');
      // The program's name is in parentheses and may itself contain any character.
      const [state = '', ...numbers] = status.slice(status.lastIndexOf(')') + 2).split(' ');
      const [parentPid = 0, groupId = 0, sessionId = 0] = numbers.map(Number);
      if (/[ZX]/.test(state) || !sessions.has(sessionId)) return [];
      const words = readFileSync(`/proc/${name}/cmdline`, 'utf8').split('\0').slice(0, -1);
      return { pid: Number(name), parentPid, groupId, sessionId, words };
    } catch {
      return []; // It has just ended.
    }
  });
}

/** This system doesn't tell the sessions, but nearly every program also stays in the group of whoever started it. */
function fromPs(sessions: ReadonlySet<number>): LivingProcess[] {
  const list = execFileSync('/bin/ps', ['-axww', '-o', 'pid=,ppid=,pgid=,stat=,command='], {
    encoding: 'utf8',
    maxBuffer: 64 * 1024 * 1024,
    stdio: ['ignore', 'pipe', 'ignore'],
  });
  return list.split('\n').flatMap((line) => {
    const [, pid, parentPid, group, state = '', command = ''] =
      /^\s*(\d+)\s+(\d+)\s+(\d+)\s+(\S+)\s(.*)$/.exec(line) ?? [];
    const groupId = Number(group);
    if (state.startsWith('Z') || !sessions.has(groupId)) return [];
    return { pid: Number(pid), parentPid: Number(parentPid), groupId, sessionId: groupId, words: command.split(' ') };
  });
}

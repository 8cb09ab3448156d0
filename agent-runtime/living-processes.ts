import { execFileSync } from 'node:child_process';
import { readdirSync, readFileSync } from 'node:fs';
import { basename } from 'node:path';
import { readProcessStatus } from '../node/process-status.ts';

export interface LivingProcess {
  pid: number;
  parentPid: number;
  groupId: number;
  /** The number of the shell from which it comes. */
  shell: number;
  /** Whether it has taken a session of its own, or has it from a program that did. */
  hasLeft: boolean;
  /** The program with its arguments, as far as the system tells. */
  words: readonly string[];
}

/** What a program on Linux needs to open a window: a screen and a library. */
const SCREEN = /(?:^|\0)(?:WAYLAND_)?DISPLAY=[^\0]/;
const WINDOW_LIBRARY = /\/lib(?:X11|xcb|wayland-client)\.so/;

/**
 * Returns the processes that come from numbered shells: those in their sessions, and those elsewhere whose environment
 * has `mark` with the shell's number. One that has ended doesn't count, even if nobody collects it, which is usual in
 * containers. On Windows, nothing is found.
 */
export function findProcesses(sessions: ReadonlyMap<number, number>, mark: string): LivingProcess[] {
  if (sessions.size === 0 || process.platform === 'win32') return [];
  return process.platform === 'linux' ? fromProc(sessions, mark) : fromPs(sessions);
}

function fromProc(sessions: ReadonlyMap<number, number>, mark: string): LivingProcess[] {
  const { startedAt: begin } = readProcessStatus('self');
  /** The shells whose command has opened an editor or a browser, which has helpers in further sessions. */
  const openers = new Set<number>();
  const found = readdirSync('/proc').flatMap((name) => {
    if (!/^\d+$/.test(name)) return [];
    const read = (file: string) => readFileSync(`/proc/${name}/${file}`, 'latin1');
    try {
      const { state, parentPid, groupId, sessionId, startedAt } = readProcessStatus(Number(name));
      // Most processes are older than this one, and nothing more has to be read of them.
      if (/[ZX]/.test(state) || startedAt < begin) return [];
      const hasLeft = !sessions.has(sessionId);
      const environment = hasLeft ? read('environ') : '';
      const shell = sessions.get(sessionId) ?? markedNumber(environment, mark);
      if (shell === undefined) return [];
      const words = readFileSync(`/proc/${name}/cmdline`, 'utf8').split('\0').slice(0, -1);
      const hasWindow = SCREEN.test(environment) && WINDOW_LIBRARY.test(read('maps'));
      if (hasWindow || (hasLeft && words.some(isOpener))) openers.add(shell);
      return { pid: Number(name), parentPid, groupId, shell, hasLeft, words };
    } catch {
      return []; // It has just ended, or it belongs to somebody else.
    }
  });
  return found.filter(({ shell, hasLeft }) => !(hasLeft && openers.has(shell)));
}

function markedNumber(environment: string, mark: string): number | undefined {
  const variable = environment.split('\0').find((candidate) => candidate.startsWith(mark));
  return variable === undefined ? undefined : Number(variable.slice(mark.length));
}

function isOpener(word: string): boolean {
  return basename(word) === 'xdg-open';
}

/** This system tells neither, but nearly every program also stays in the group of whoever started it. */
function fromPs(sessions: ReadonlyMap<number, number>): LivingProcess[] {
  const list = execFileSync('/bin/ps', ['-axww', '-o', 'pid=,ppid=,pgid=,stat=,command='], {
    encoding: 'utf8',
    maxBuffer: 64 * 1024 * 1024,
    stdio: ['ignore', 'pipe', 'ignore'],
  });
  return list.split('\n').flatMap((line) => {
    const [, pid, parentPid, group, state = '', command = ''] =
      /^\s*(\d+)\s+(\d+)\s+(\d+)\s+(\S+)\s(.*)$/.exec(line) ?? [];
    const groupId = Number(group);
    const shell = sessions.get(groupId);
    if (state.startsWith('Z') || shell === undefined) return [];
    const ids = { pid: Number(pid), parentPid: Number(parentPid), groupId };
    return { ...ids, shell, hasLeft: false, words: command.split(' ') };
  });
}

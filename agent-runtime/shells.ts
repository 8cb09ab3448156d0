import { type ChildProcess, spawn } from 'node:child_process';
import { basename, join, sep } from 'node:path';
import { type LivingProcess, processesIn } from './living-processes.ts';

/**
 * The commands that the agent runs, each by a shell with a session of its own. Whatever a command starts belongs to
 * that session, also in the background, and may outlive the command but never this process: `stopAllShells` ends it,
 * and if this process is killed, a watcher does so. Only a program that takes a session of its own (`setsid`) has left
 * the agent's hands. That is how an agent opens something for its user.
 */

const KILL_AFTER_MS = 1_000;
const LAST_CHANCE_MS = 300;
const CHECK_INTERVAL_MS = 2_000;
/** After this time, a shell that starts a program in the background has turned into that program. */
const START_MS = 200;
const LONGEST_NAME = 200;
/** With one stream for both outputs, their lines stay in order. */
const JOIN_OUTPUTS = 'exec 2>&1; ';

const isWindows = process.platform === 'win32';
/** By the id of the shell's process, which is also that of its session. */
const shells = new Map<number, { child: ChildProcess; command: string }>();
/** The first program that each shell in the background was seen to run, by the ids of their processes. */
const firstPrograms = new Map<number, number>();
let checks: NodeJS.Timeout | undefined;
let announced = '[]';
let announce: (commands: string[]) => void = () => {};

/**
 * Each line that the watcher reads lists all current sessions. Its input ends together with this process, however that
 * happens. In the system's files, a program's session is the fourth field after its name.
 */
const WATCHER_SCRIPT = `
while read -r line; do sessions=$line; done
for session in $sessions; do kill -9 -"$session"; done
for file in /proc/[0-9]*/stat; do
  read -r status < "$file" || continue
  set -- "\${status%% *}" \${status##*) }
  case " $sessions " in *" $5 "*) kill -9 "$1";; esac
done`;
let watcher: ChildProcess | undefined;

export function startShell(bash: string, command: string, options: { cwd: string; env: NodeJS.ProcessEnv }) {
  const child = spawn(bash, ['-c', JOIN_OUTPUTS + command], {
    ...options,
    stdio: ['ignore', 'pipe', 'pipe'],
    detached: !isWindows,
    windowsHide: true,
  });
  const { pid } = child;
  if (pid === undefined) return child;
  shells.set(pid, { child, command });
  child.once('exit', () => {
    // On Windows, the id of an ended process doesn't lead to the processes it left behind, and may soon belong to a
    // stranger.
    if (isWindows) shells.delete(pid);
    check();
    setTimeout(check, START_MS).unref();
  });
  tellWatcher();
  checks ??= setInterval(check, CHECK_INTERVAL_MS).unref();
  return child;
}

/** Ends the shell with everything that it started, by force if necessary. It may be called more than once. */
export function stopShell({ pid }: ChildProcess): void {
  if (pid === undefined || !shells.has(pid)) return;
  signal([pid], 'SIGTERM');
  setTimeout(() => shells.has(pid) && signal([pid], 'SIGKILL'), KILL_AFTER_MS).unref();
}

/** Resolves when nothing that the agent started is still running, except what it opened for its user. */
export async function stopAllShells(): Promise<void> {
  // The host keeps the last list, so that it can tell the user what has ended.
  announce = () => {};
  const sessions = [...shells.keys()];
  if (isWindows) {
    // Wait for these commands, because they would end together with this process.
    await Promise.all(sessions.map(killTree));
    return;
  }
  signal(sessions, 'SIGTERM');
  const deadline = Date.now() + LAST_CHANCE_MS;
  while (Date.now() < deadline && processesIn(sessions).length > 0) {
    await new Promise((resolve) => setTimeout(resolve, 10));
  }
  signal(sessions, 'SIGKILL');
}

/** Returns all that the agent has started and that is running now, in the words by which its user knows it. */
export function runningCommands(): string[] {
  return commandsOf([...shells.keys()]);
}

/** Returns what is still running although the command that started it has ended. */
function backgroundCommands(): string[] {
  const ended = [...shells].filter(([, { child }]) => child.exitCode !== null || child.signalCode !== null);
  return commandsOf(ended.map(([pid]) => pid));
}

function commandsOf(sessions: readonly number[]): string[] {
  const running = processesIn(sessions);
  const isRunning = (pid: number) => running.some((process) => process.pid === pid);
  const first = running.filter(({ parentPid }) => !isRunning(parentPid));
  return first.map((process) => nameOf(process, running)).filter(Boolean);
}

/** Calls `listener` whenever there is a change in what runs in the background. */
export function onBackgroundChange(listener: typeof announce): void {
  announce = listener;
}

function nameOf({ pid, sessionId, words }: LivingProcess, running: readonly LivingProcess[]): string {
  const [program = '', ...parameters] = words;
  if (!parameters.join(' ').startsWith(`-c ${JOIN_OUTPUTS}`)) {
    return shortened([basename(program), ...parameters].join(' ').replaceAll(process.cwd() + sep, ''));
  }
  // This is a part of the agent's own shell, such as "cd runs && simulate &". If it runs several programs in turn, none
  // of them stands for the whole.
  const child = running.find(({ parentPid }) => parentPid === pid);
  if (child && !firstPrograms.has(pid)) firstPrograms.set(pid, child.pid);
  if (child && firstPrograms.get(pid) === child.pid) return nameOf(child, running);
  return shortened(shells.get(sessionId)?.command ?? '');
}

function shortened(name: string): string {
  const line = name.replace(/\s+/g, ' ').trim();
  return line.length > LONGEST_NAME ? `${line.slice(0, LONGEST_NAME)}…` : line;
}

function check(): void {
  // The system reuses the ids of sessions, so those that have ended are forgotten soon.
  const running = processesIn(shells.keys());
  const isOver = (id: number) => !running.some(({ sessionId }) => sessionId === id);
  const ended = isWindows ? [] : [...shells.keys()].filter(isOver);
  for (const pid of ended) shells.delete(pid);
  if (ended.length > 0) tellWatcher();
  const gone = [...firstPrograms.keys()].filter((id) => !running.some(({ pid }) => pid === id));
  for (const pid of gone) firstPrograms.delete(pid);
  if (shells.size === 0) {
    clearInterval(checks);
    checks = undefined;
  }
  const commands = backgroundCommands();
  if (JSON.stringify(commands) === announced) return;
  announced = JSON.stringify(commands);
  announce(commands);
}

function tellWatcher(): void {
  // On Windows, whoever kills this process kills its whole tree.
  if (isWindows) return;
  if (!watcher || watcher.exitCode !== null || watcher.signalCode !== null) watcher = startWatcher();
  watcher.stdin?.write(`${[...shells.keys()].join(' ')}\n`);
}

/** The watcher has a group of its own. Otherwise it would be killed together with this process. */
function startWatcher(): ChildProcess {
  const shell = spawn('/bin/sh', ['-c', WATCHER_SCRIPT], {
    cwd: '/',
    env: {},
    detached: true,
    stdio: ['pipe', 'ignore', 'ignore'],
  });
  shell.on('error', (error) => console.error('Commands are not watched:', error.message));
  shell.stdin.on('error', () => {});
  shell.unref();
  return shell;
}

function signal(sessions: readonly number[], name: 'SIGTERM' | 'SIGKILL'): void {
  // Console programs on Windows can't be asked to end.
  if (isWindows) {
    for (const pid of sessions) void killTree(pid);
    return;
  }
  // Some programs, such as "timeout", take a group of their own within the session.
  for (const group of new Set(processesIn(sessions).map(({ groupId }) => groupId))) {
    try {
      process.kill(-group, name);
    } catch {
      // It has just ended.
    }
  }
}

function killTree(pid: number): Promise<void> {
  // With the bare name, a "taskkill" in the workspace would be run instead.
  const taskkill = join(process.env.SystemRoot ?? 'C:\\Windows', 'System32', 'taskkill.exe');
  return new Promise((resolve) => {
    const killer = spawn(taskkill, ['/pid', String(pid), '/T', '/F'], { stdio: 'ignore', windowsHide: true });
    killer.once('error', () => resolve()).once('exit', () => resolve());
  });
}

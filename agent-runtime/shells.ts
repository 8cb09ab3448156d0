import { type ChildProcess, spawn } from 'node:child_process';
import { mkdtempSync, writeFileSync } from 'node:fs';
import type { Socket } from 'node:net';
import { tmpdir } from 'node:os';
import { basename, delimiter, join, sep } from 'node:path';
import { shortened } from '../contracts/shortened.ts';
import { onSearchPath, programPath } from '../node/search-path.ts';
import { findProcesses, type LivingProcess } from './living-processes.ts';

/**
 * The commands that the agent runs, each by a shell with a session of its own. Whatever a command starts may outlive the
 * command but never this process: `stopAllShells` ends it, and if this process is killed, a watcher does so.
 *
 * What a command opens for the user is the user's, and stays. That is whatever `xdg-open` opens, and any program with a
 * window that has taken a session of its own, as editors and browsers do.
 */

const KILL_AFTER_MS = 1_000;
const LAST_CHANCE_MS = 300;
const CHECK_INTERVAL_MS = 2_000;
/** A program that is just being started has the name of another, or can't be found at all. */
const START_MS = 500;
const LONGEST_NAME = 200;
/** With one stream for both outputs, their lines stay in order. */
const JOIN_OUTPUTS = 'exec 2>&1; ';

const isWindows = process.platform === 'win32';
/**
 * Followed by the shell's number. Programs pass their environment on to whatever they start, so this also leads to those
 * in a session of their own.
 */
const MARK = { name: 'ORBANQUEL_COMMAND', value: `${process.pid}.${Date.now()}.` };
const MARK_TEXT = `${MARK.name}=${MARK.value}`;
/** The folder of our own `xdg-open`, and what leads the commands to it. */
let opener: { folder: string; variables: NodeJS.ProcessEnv } | undefined;

interface Shell {
  child: ChildProcess;
  /** The id of its process, which is also that of its session. */
  pid: number;
  command: string;
  /** Whether everything that it left behind has had the time to turn into what it is. */
  isSettled: boolean;
}

/** By their numbers. A shell stays here for as long as anything that comes from it is running. */
const shells = new Map<number, Shell>();
let count = 0;
/** The first program that each shell in the background was seen to run, by the ids of their processes. */
const firstPrograms = new Map<number, number>();
let checks: NodeJS.Timeout | undefined;
let announced = '[]';
let announce: (commands: string[]) => void = () => {};

/**
 * Each line that the watcher reads lists all current sessions. Its input ends together with this process, however that
 * happens. In the system's files, a program's session is the fourth field after its name. What belongs to a window stays:
 * if a terminal's shell or a browser's helper ended, the user would lose what is open there.
 */
const WATCHER_SCRIPT = `
mark=$1
opener=$2
while read -r line; do sessions=$line; done
for session in $sessions; do kill -9 -"$session"; done
for file in /proc/[0-9]*/stat; do
  read -r status < "$file" || continue
  set -- "\${status%% *}" \${status##*) }
  case " $sessions " in *" $5 "*) kill -9 "$1";; esac
done
marked=$(grep -ls "$mark" /proc/[0-9]*/environ)
number() { tr '\\0' '\\n' < "$1" | sed -n "s/^$mark//p"; }
opened=' '
for file in $marked; do
  grep -qs DISPLAY=. "$file" || continue
  grep -Eqs '/lib(X11|xcb|wayland-client)[.]so' "\${file%environ}maps" && opened="$opened$(number "$file") "
done
for file in $marked; do
  process=\${file%/environ}
  case "$opened" in *" $(number "$file") "*) ;; *) kill -9 "\${process#/proc/}";; esac
done
rm -rf "$opener"`;
let watcher: ChildProcess | undefined;

export function startShell(bash: string, command: string, { cwd, env }: { cwd: string; env: NodeJS.ProcessEnv }) {
  count += 1;
  const number = count;
  opener ??= provideOpener(env);
  const child = spawn(bash, ['-c', JOIN_OUTPUTS + command], {
    cwd,
    env: { ...env, ...opener.variables, [MARK.name]: MARK.value + number },
    stdio: ['ignore', 'pipe', 'pipe'],
    detached: !isWindows,
    windowsHide: true,
  });
  const { pid } = child;
  if (pid === undefined) return child;
  // Without a terminal, some editors wait at their outputs for what their user types. Git opens one for many commands.
  // On Windows this would also end what we read.
  if (!isWindows) for (const output of [child.stdout, child.stderr]) (output as Socket).end();
  const shell = { child, pid, command, isSettled: false };
  shells.set(number, shell);
  child.once('exit', () => {
    // On Windows, the id of an ended process doesn't lead to the processes it left behind, and may soon belong to a
    // stranger.
    if (isWindows) shells.delete(number);
    check();
    setTimeout(() => {
      shell.isSettled = true;
      check();
    }, START_MS).unref();
  });
  tellWatcher();
  checks ??= setInterval(check, CHECK_INTERVAL_MS).unref();
  return child;
}

/**
 * Agents forget how to open something so that it stays, and the scripts that they write never knew. So their commands
 * find an `xdg-open` that lets go of what it opens.
 */
function provideOpener({ PATH = '' }: NodeJS.ProcessEnv): NonNullable<typeof opener> {
  const program = process.platform === 'linux' ? onSearchPath('xdg-open') : undefined;
  if (program === undefined) return { folder: '', variables: {} };
  const command = `env -u ${MARK.name} setsid -f '${program}' "$@"`;
  // A login shell sets the search path anew, but every Bash knows the function, also in a terminal that stays open when
  // the folder is gone.
  const known = { 'BASH_FUNC_xdg-open%%': `() { ${command}; }` };
  try {
    const folder = mkdtempSync(join(tmpdir(), 'orbanquel-opener-'));
    writeFileSync(join(folder, 'xdg-open'), `#!/bin/sh\nexec ${command}\n`, { mode: 0o755 });
    return { folder, variables: { ...known, PATH: folder + delimiter + PATH } };
  } catch {
    // The disk may be full, which mustn't keep the agent from making room.
    return { folder: '', variables: known };
  }
}

/** Ends the shell with everything that comes from it, by force if necessary. It may be called more than once. */
export function stopShell(child: ChildProcess): void {
  const stopped = [...shells].filter(([, shell]) => shell.child === child).map(([number]) => number);
  signal(stopped, 'SIGTERM');
  setTimeout(() => signal(stopped, 'SIGKILL'), KILL_AFTER_MS).unref();
}

/** Resolves when nothing that the agent started is still running, except what it opened for its user. */
export async function stopAllShells(): Promise<void> {
  // The host keeps the last list, so that it can tell the user what has ended.
  announce = () => {};
  const all = [...shells.keys()];
  if (isWindows) {
    // Wait for these commands, because they would end together with this process.
    await Promise.all([...shells.values()].map(({ pid }) => killTree(pid)));
    return;
  }
  signal(all, 'SIGTERM');
  const deadline = Date.now() + LAST_CHANCE_MS;
  while (Date.now() < deadline && livingProcesses().length > 0) {
    await new Promise((resolve) => setTimeout(resolve, 10));
  }
  signal(all, 'SIGKILL');
}

/** Returns all that the agent has started and that is running now, in the words by which its user knows it. */
export function runningCommands(): string[] {
  return namesOf(livingProcesses());
}

function livingProcesses(): LivingProcess[] {
  return findProcesses(new Map([...shells].map(([number, { pid }]) => [pid, number])), MARK_TEXT);
}

function namesOf(running: readonly LivingProcess[]): string[] {
  const isRunning = (pid: number) => running.some((process) => process.pid === pid);
  const first = running.filter(({ parentPid }) => !isRunning(parentPid));
  return first.map((process) => nameOf(process, running)).filter(Boolean);
}

/** Calls `listener` whenever there is a change in what runs in the background. */
export function onBackgroundChange(listener: typeof announce): void {
  announce = listener;
}

function nameOf({ pid, shell, words }: LivingProcess, running: readonly LivingProcess[]): string {
  const [program = '', ...parameters] = words;
  if (!parameters.join(' ').startsWith(`-c ${JOIN_OUTPUTS}`)) {
    return inOneLine([basename(program), ...parameters].join(' ').replaceAll(process.cwd() + sep, ''));
  }
  // This is a part of the agent's own shell, such as "cd runs && simulate &". If it runs several programs in turn, none
  // of them stands for the whole.
  const child = running.find(({ parentPid }) => parentPid === pid);
  if (child && !firstPrograms.has(pid)) firstPrograms.set(pid, child.pid);
  if (child && firstPrograms.get(pid) === child.pid) return nameOf(child, running);
  return inOneLine(shells.get(shell)?.command ?? '');
}

function inOneLine(name: string): string {
  return shortened(name.replace(/\s+/g, ' ').trim(), LONGEST_NAME);
}

function check(): void {
  const running = livingProcesses();
  // The system reuses the ids of sessions, so those that have ended are forgotten soon.
  const isAlive = (number: number) => running.some(({ shell }) => shell === number);
  const ended = [...shells].filter(([number, { isSettled }]) => isSettled && !isAlive(number));
  for (const [number] of ended) shells.delete(number);
  if (ended.length > 0) tellWatcher();
  const gone = [...firstPrograms.keys()].filter((id) => !running.some(({ pid }) => pid === id));
  for (const pid of gone) firstPrograms.delete(pid);
  if (shells.size === 0) {
    clearInterval(checks);
    checks = undefined;
  }
  const commands = namesOf(running.filter(isInBackground));
  if (JSON.stringify(commands) === announced) return;
  announced = JSON.stringify(commands);
  announce(commands);
}

/** Whether the command that started it has ended. */
function isInBackground({ shell }: LivingProcess): boolean {
  const { exitCode = null, signalCode = null } = shells.get(shell)?.child ?? {};
  return exitCode !== null || signalCode !== null;
}

function tellWatcher(): void {
  // On Windows, whoever kills this process kills its whole tree.
  if (isWindows) return;
  if (!watcher || watcher.exitCode !== null || watcher.signalCode !== null) watcher = startWatcher();
  watcher.stdin?.write(`${[...shells.values()].map(({ pid }) => pid).join(' ')}\n`);
}

/** The watcher has a group of its own. Otherwise it would be killed together with this process. */
function startWatcher(): ChildProcess {
  const shell = spawn('/bin/sh', ['-c', WATCHER_SCRIPT, 'watcher', MARK_TEXT, opener?.folder ?? ''], {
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

function signal(numbers: readonly number[], name: 'SIGTERM' | 'SIGKILL'): void {
  // Console programs on Windows can't be asked to end.
  if (isWindows) for (const number of numbers) void killTree(shells.get(number)?.pid);
  const stopped = livingProcesses().filter(({ shell }) => numbers.includes(shell));
  // Some programs, such as "timeout", take a group of their own within the session. Beyond it, a group may also contain
  // what is the user's.
  for (const target of new Set(stopped.map(({ pid, groupId, hasLeft }) => (hasLeft ? pid : -groupId)))) {
    try {
      process.kill(target, name);
    } catch {
      // It has just ended.
    }
  }
}

function killTree(pid: number | undefined): Promise<void> {
  if (pid === undefined) return Promise.resolve();
  // With the bare name, a "taskkill" in the workspace would be run instead.
  const taskkill = programPath('taskkill');
  return new Promise((resolve) => {
    const killer = spawn(taskkill, ['/pid', String(pid), '/T', '/F'], { stdio: 'ignore', windowsHide: true });
    killer.once('error', () => resolve()).once('exit', () => resolve());
  });
}

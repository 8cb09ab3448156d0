import { type ChildProcess, spawn } from 'node:child_process';
import { join } from 'node:path';

/**
 * The commands that the agent runs, each in a process group of its own together with everything it starts. Background
 * processes may outlive their command, but never this process: `stopAllGroups` ends every group, and if this process is
 * killed, a watcher does so.
 */

const KILL_AFTER_MS = 1_000;
const LAST_CHANCE_MS = 300;
const CHECK_INTERVAL_MS = 5_000;

const isWindows = process.platform === 'win32';
const groups = new Set<number>();
let isChecking = false;

/**
 * Each line that the watcher reads lists all current groups. Its input ends together with this process, however that
 * happens.
 */
const WATCHER_SCRIPT = 'while read -r line; do groups=$line; done; for group in $groups; do kill -9 -"$group"; done';
let watcher: ChildProcess | undefined;

export function startGroup(command: string, parameters: string[], options: { cwd: string; env: NodeJS.ProcessEnv }) {
  const child = spawn(command, parameters, {
    ...options,
    stdio: ['ignore', 'pipe', 'pipe'],
    detached: !isWindows,
    windowsHide: true,
  });
  const { pid } = child;
  if (pid !== undefined) {
    groups.add(pid);
    // On Windows, the id of an ended process doesn't lead to the processes it left behind, and may soon belong to a
    // stranger.
    if (isWindows) child.once('exit', () => groups.delete(pid));
  }
  tellWatcher();
  // The system reuses the ids of groups, so groups that have ended are forgotten soon.
  if (!isChecking) setInterval(forgetEnded, CHECK_INTERVAL_MS).unref();
  isChecking = true;
  return child;
}

/** Ends the group, by force if necessary. It may be called more than once. */
export function stopGroup(child: ChildProcess): void {
  const { pid } = child;
  if (pid === undefined || !groups.has(pid)) return;
  signalGroup(pid, 'SIGTERM');
  setTimeout(() => {
    if (groups.has(pid)) signalGroup(pid, 'SIGKILL');
  }, KILL_AFTER_MS).unref();
}

/** Resolves when nothing that the agent started is still running. */
export async function stopAllGroups(): Promise<void> {
  if (isWindows) {
    // Wait for these commands, because they would end together with this process.
    await Promise.all([...groups].map(killTree));
    return;
  }
  for (const pid of groups) signalGroup(pid, 'SIGTERM');
  const deadline = Date.now() + LAST_CHANCE_MS;
  while (Date.now() < deadline && [...groups].some(isRunning)) {
    await new Promise((resolve) => setTimeout(resolve, 10));
  }
  for (const pid of groups) signalGroup(pid, 'SIGKILL');
}

function forgetEnded(): void {
  const ended = [...groups].filter((pid) => !isRunning(pid));
  for (const pid of ended) groups.delete(pid);
  if (ended.length > 0) tellWatcher();
}

function tellWatcher(): void {
  // On Windows, whoever kills this process kills its whole tree.
  if (isWindows) return;
  if (!watcher || watcher.exitCode !== null || watcher.signalCode !== null) watcher = startWatcher();
  watcher.stdin?.write(`${[...groups].join(' ')}\n`);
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

function isRunning(pid: number): boolean {
  try {
    process.kill(isWindows ? pid : -pid, 0);
    return true;
  } catch {
    return false;
  }
}

function signalGroup(pid: number, signal: 'SIGTERM' | 'SIGKILL'): void {
  // Console programs on Windows can't be asked to end.
  if (isWindows) return void killTree(pid);
  try {
    process.kill(-pid, signal);
  } catch {
    groups.delete(pid);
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

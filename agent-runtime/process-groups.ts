import { type ChildProcess, spawn } from 'node:child_process';
import { join } from 'node:path';

/**
 * The commands of the agent, each with everything that it starts in a group of its own. What a command leaves running in
 * the background goes on after the command, but never longer than this process: `stopAllGroups` ends every group, and a
 * watcher does when this process is killed.
 */

const KILL_AFTER_MS = 1_000;
const LAST_CHANCE_MS = 300;
const CHECK_INTERVAL_MS = 5_000;

const isWindows = process.platform === 'win32';
const groups = new Set<number>();
let isChecking = false;

/** Each line names all groups of now. The system ends the input together with this process, however that one dies. */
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
    // There the id of a process that has ended leads to nothing it left behind, and soon to a stranger.
    if (isWindows) child.once('exit', () => groups.delete(pid));
  }
  tellWatcher();
  // Ids of groups are used again one day, so a group that has ended is soon forgotten.
  if (!isChecking) setInterval(forgetEnded, CHECK_INTERVAL_MS).unref();
  isChecking = true;
  return child;
}

/** Ends the group, by force when it does not end by itself. Calling it again does no harm. */
export function stopGroup(child: ChildProcess): void {
  const { pid } = child;
  if (pid === undefined || !groups.has(pid)) return;
  signalGroup(pid, 'SIGTERM');
  setTimeout(() => {
    if (groups.has(pid)) signalGroup(pid, 'SIGKILL');
  }, KILL_AFTER_MS).unref();
}

/** Completes when nothing that the agent started runs any more. */
export async function stopAllGroups(): Promise<void> {
  if (isWindows) {
    // The commands that end them would themselves end with this process.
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
  // There, whoever kills this process takes its whole tree.
  if (isWindows) return;
  if (!watcher || watcher.exitCode !== null || watcher.signalCode !== null) watcher = startWatcher();
  watcher.stdin?.write(`${[...groups].join(' ')}\n`);
}

/** In a group of its own, or it would be killed together with this process. */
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
  // Console programs there know no request to end.
  if (isWindows) return void killTree(pid);
  try {
    process.kill(-pid, signal);
  } catch {
    groups.delete(pid);
  }
}

function killTree(pid: number): Promise<void> {
  // By its bare name the workspace's own "taskkill" would be run.
  const taskkill = join(process.env.SystemRoot ?? 'C:\\Windows', 'System32', 'taskkill.exe');
  return new Promise((resolve) => {
    const killer = spawn(taskkill, ['/pid', String(pid), '/T', '/F'], { stdio: 'ignore', windowsHide: true });
    killer.once('error', () => resolve()).once('exit', () => resolve());
  });
}

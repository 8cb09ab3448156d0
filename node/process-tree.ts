import { type ChildProcess, spawn } from 'node:child_process';
import { childEnvironment } from './child-environment.ts';
import { Failure } from './failure.ts';
import { hostPlatform } from './host-platform.ts';
import { programPath } from './search-path.ts';

/**
 * The limits for stopping any process: the time it has to end by itself, and the time within which its end must be
 * confirmed.
 */
export const FORCE_AFTER_MS = 1_500;
export const STOP_LIMIT_MS = 5_000;

/** A child process, or a recorded process whose identity was just confirmed. */
export interface ProcessTreeRoot {
  readonly pid?: number | undefined;
  /** Set for a child that has exited or was ended by a signal. */
  readonly exitCode?: number | null;
  readonly signalCode?: string | null;
  /**
   * Signals this process alone, for when it leads no group. A child's own method never signals another process that got
   * the same id.
   */
  kill?(signal: 'SIGTERM' | 'SIGKILL'): boolean;
}

/** Signals a process that leads its own group, together with all its descendants. It never fails. */
export function signalProcessTree(root: ProcessTreeRoot, signal: 'SIGTERM' | 'SIGKILL'): void {
  const { pid } = root;
  if (pid === undefined) return;
  if (hostPlatform.tree === 'taskkill') {
    // Once the process has ended, the command would find nothing, and the id may already belong to another process.
    if ((root.exitCode ?? root.signalCode ?? null) === null) signalThroughCommand(pid, signal);
    return;
  }
  try {
    process.kill(-pid, signal);
  } catch {
    try {
      root.kill?.(signal);
    } catch {
      // The process is gone, and whoever waits for its end will see that.
    }
  }
}

function signalThroughCommand(pid: number, signal: 'SIGTERM' | 'SIGKILL'): void {
  const { treeCommand = '', treeArgs = [], treeForceArg = '' } = hostPlatform;
  const args = [
    ...treeArgs.slice(0, 1),
    String(pid),
    ...treeArgs.slice(1),
    ...(signal === 'SIGKILL' ? [treeForceArg] : []),
  ];
  const command = spawn(programPath(treeCommand), args, {
    stdio: 'ignore',
    windowsHide: true,
    env: childEnvironment(),
  });
  command.on('error', () => undefined);
  command.unref();
}

/** Stops a child process and its descendants. The promise resolves once the child has exited. */
export function terminateProcessTree(child: ChildProcess): Promise<void> {
  if (child.pid === undefined || child.exitCode !== null || child.signalCode !== null) return Promise.resolve();
  return new Promise((done, fail) => {
    const force = setTimeout(() => signalProcessTree(child, 'SIGKILL'), FORCE_AFTER_MS);
    const limit = setTimeout(() => {
      child.off('exit', onExit);
      fail(new Failure('Process exit was not confirmed', { code: 'process_stop_unconfirmed', status: 503 }));
    }, STOP_LIMIT_MS);
    const onExit = () => {
      clearTimeout(force);
      clearTimeout(limit);
      signalProcessTree(child, 'SIGKILL');
      done();
    };
    child.once('exit', onExit);
    signalProcessTree(child, 'SIGTERM');
  });
}

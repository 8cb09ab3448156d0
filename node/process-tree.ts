import { type ChildProcess, spawn } from 'node:child_process';
import { childEnvironment } from './child-environment.ts';
import { Failure } from './failure.ts';
import { hostPlatform } from './host-platform.ts';

/** What a stop of any process allows it: time to end by itself, and the time until its end must be confirmed. */
export const FORCE_AFTER_MS = 1_500;
export const STOP_LIMIT_MS = 5_000;

/** A child, or a recorded process whose identity was just confirmed. */
export interface ProcessTreeRoot {
  readonly pid?: number | undefined;
  /** Of a child, once it has ended by itself or by a signal. */
  readonly exitCode?: number | null;
  readonly signalCode?: string | null;
  /** Signals the process alone, for when it leads no group; a child's own leaves a successor with its id alone. */
  kill?(signal: 'SIGTERM' | 'SIGKILL'): boolean;
}

/** Signals a process that leads its own group, with all its descendants. It never fails. */
export function signalProcessTree(root: ProcessTreeRoot, signal: 'SIGTERM' | 'SIGKILL'): void {
  const { pid } = root;
  if (pid === undefined) return;
  if (hostPlatform.tree === 'taskkill') {
    // Of a process that has ended the command finds nothing, and its id may be another one's by now.
    if ((root.exitCode ?? root.signalCode ?? null) === null) signalThroughCommand(pid, signal);
    return;
  }
  try {
    process.kill(-pid, signal);
  } catch {
    try {
      root.kill?.(signal);
    } catch {
      // It is gone, and whoever waits for its end sees that.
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
  const command = spawn(treeCommand, args, { stdio: 'ignore', windowsHide: true, env: childEnvironment() });
  command.on('error', () => undefined);
  command.unref();
}

/** Stops a child with its descendants; done once the child has exited. */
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

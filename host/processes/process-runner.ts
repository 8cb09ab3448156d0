import { type ChildProcessByStdio, spawn } from 'node:child_process';
import type { Readable } from 'node:stream';
import { childEnvironment } from '../../node/child-environment.ts';
import { Failure, failureCode } from '../../node/failure.ts';
import { hostPlatform } from '../../node/host-platform.ts';
import { FORCE_AFTER_MS, STOP_LIMIT_MS, signalProcessTree } from '../../node/process-tree.ts';
import type { ResolvedExecutable } from '../../node/resolved-executable.ts';
import { programPath } from '../../node/search-path.ts';
import { managedRuntimeProcess, type RuntimeProcessIntent } from './managed-process.ts';

export interface RunOptions {
  cwd?: string | undefined;
  /** Added to the host's own environment. */
  env?: NodeJS.ProcessEnv | undefined;
  timeoutMs: number;
  /** The maximum number of bytes for each of the two output streams. */
  maxBuffer: number;
  signal?: AbortSignal | undefined;
  /** Returns the message for the user after a failed run. If it returns an empty text, the runner uses its own. */
  errorMessage?: ((stderr: string, error: Error) => string | undefined) | undefined;
}

export interface RunResult {
  stdout: string;
  stderr: string;
}

type Child = ChildProcessByStdio<null, Readable, Readable>;

const HOST_CAPACITY = 4;

/** The children of all runners that haven't closed yet. If a stop can't be confirmed, the child keeps its place. */
const hostChildren = new Set<Child>();

/**
 * Runs external programs until they end. Only a few run at a time in the whole host, each with limits for its time and
 * output, and stopping one stops everything that it started. If a program runs in a workspace that this host holds, it
 * is recorded there.
 */
export class ProcessRunner {
  private readonly runs = new Map<Child, { stop(reason: unknown): void; completion: Promise<RunResult> }>();

  get activeCount(): number {
    return this.runs.size;
  }

  async run(executable: ResolvedExecutable, args: readonly string[], options: RunOptions): Promise<RunResult> {
    if (hostChildren.size >= HOST_CAPACITY) throw new Failure('Host process capacity reached', { status: 503 });
    if (options.signal?.aborted) throw cancelled();
    const intent = managedRuntimeProcess(options.cwd);
    const child = start(executable, args, options, intent);
    const run = new BoundedRun(child, options);
    const completion = Promise.race([
      run.unconfirmed,
      run.closed.then(() => {
        this.runs.delete(child);
        hostChildren.delete(child);
        recordStop(intent);
        return run.result();
      }),
    ]);
    hostChildren.add(child);
    this.runs.set(child, { stop: (reason) => run.stop(reason), completion });
    // The program is already working while it is being recorded.
    intent?.started(child).catch((error) => run.stop(error));
    return completion;
  }

  /** Stops everything that this runner has started. Throws if the end of any of it can't be confirmed. */
  async terminateAll(): Promise<void> {
    const running = [...this.runs.values()];
    for (const { stop } of running) stop(cancelled());
    for (const outcome of await Promise.allSettled(running.map(({ completion }) => completion))) {
      if (outcome.status === 'rejected' && failureCode(outcome.reason) === 'process_stop_unconfirmed') {
        throw outcome.reason;
      }
    }
  }
}

function start(
  { command, args: prefix }: ResolvedExecutable,
  args: readonly string[],
  { cwd, env }: RunOptions,
  intent: RuntimeProcessIntent | undefined,
): Child {
  try {
    return spawn(programPath(command), [...prefix, ...args], {
      cwd,
      env: childEnvironment(env),
      stdio: ['ignore', 'pipe', 'pipe'],
      detached: hostPlatform.detached,
      windowsHide: true,
    });
  } catch (error) {
    // The arguments are too long, or there is no such working directory. Nothing is running, so nothing may stay
    // recorded.
    recordStop(intent);
    throw error;
  }
}

function recordStop(intent: RuntimeProcessIntent | undefined): void {
  try {
    intent?.stopped();
  } catch (cause) {
    throw unconfirmed('Process exited but its runtime stop record could not be saved.', cause);
  }
}

/**
 * One child process with its limits. The first reason for stopping it is the outcome, even if it then ends
 * successfully.
 */
class BoundedRun {
  /** Resolves when the child has exited and its output is complete. */
  readonly closed: Promise<void>;
  /** Never resolves. Rejects if a stopped child doesn't end. */
  readonly unconfirmed: Promise<never>;

  private readonly child: Child;
  private readonly options: RunOptions;
  private readonly stdout: Buffer[] = [];
  private readonly stderr: Buffer[] = [];
  private readonly timers: NodeJS.Timeout[] = [];
  private stopped: { reason: unknown } | undefined;
  private startError: Error | undefined;
  private giveUp: (error: Error) => void = () => undefined;

  constructor(child: Child, options: RunOptions) {
    this.child = child;
    this.options = options;
    this.unconfirmed = new Promise((_, fail) => {
      this.giveUp = fail;
    });
    const cancel = () => this.stop(cancelled());
    options.signal?.addEventListener('abort', cancel, { once: true });
    this.after(options.timeoutMs, () => this.stop(new Failure('Analysis timed out')));
    this.closed = new Promise<void>((done) => {
      child.once('close', () => done());
      child.on('error', (error) => {
        if (child.pid !== undefined) return;
        this.startError = error;
        // After some failed starts, there is no `close` event.
        done();
      });
    }).finally(() => {
      for (const timer of this.timers) clearTimeout(timer);
      options.signal?.removeEventListener('abort', cancel);
    });
    child.once('exit', () => {
      // Descendants that survived the signals would keep the output open.
      if (this.stopped) signalProcessTree(child, 'SIGKILL');
    });
    this.capture(child.stdout, this.stdout);
    this.capture(child.stderr, this.stderr);
  }

  stop(reason: unknown): void {
    if (this.stopped) return;
    this.stopped = { reason };
    signalProcessTree(this.child, 'SIGTERM');
    this.after(FORCE_AFTER_MS, () => signalProcessTree(this.child, 'SIGKILL'));
    this.after(STOP_LIMIT_MS, () => this.giveUp(unconfirmed('Analysis process exit was not confirmed')));
  }

  result(): RunResult {
    if (this.stopped) throw this.stopped.reason;
    const stdout = Buffer.concat(this.stdout).toString('utf8');
    const stderr = Buffer.concat(this.stderr).toString('utf8');
    const { exitCode, signalCode } = this.child;
    if (!this.startError && exitCode === 0) return { stdout, stderr };
    signalProcessTree(this.child, 'SIGKILL');
    const error = this.startError ?? new Error(`Analysis process exited (${signalCode ?? exitCode})`);
    const message = this.options.errorMessage?.(stderr, error) || stderr.trim() || error.message;
    throw new Failure(message, { stderr, cause: error });
  }

  private after(milliseconds: number, action: () => void): void {
    this.timers.push(setTimeout(action, milliseconds));
  }

  /** If a start fails for lack of file handles, the child has no streams. */
  private capture(stream: Readable | undefined, chunks: Buffer[]): void {
    let size = 0;
    stream?.on('data', (chunk: Buffer) => {
      if (this.stopped) return;
      size += chunk.length;
      if (size > this.options.maxBuffer) this.stop(new Failure('Analysis output exceeds the buffer limit'));
      else chunks.push(chunk);
    });
  }
}

function cancelled(): Failure {
  return new Failure('Analysis cancelled');
}

function unconfirmed(message: string, cause?: unknown): Failure {
  return new Failure(message, { code: 'process_stop_unconfirmed', status: 503, cause });
}

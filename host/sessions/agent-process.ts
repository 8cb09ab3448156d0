import type { ChildProcess, spawn } from 'node:child_process';
import { setTimeout as delay } from 'node:timers/promises';
import { boundedDiagnostics } from '../../contracts/diagnostics.ts';
import { logHostError, logHostEvent } from '../../node/diagnostic-log.ts';
import { Failure } from '../../node/failure.ts';
import { hostPlatform } from '../../node/host-platform.ts';
import { STOP_LIMIT_MS, signalProcessTree, terminateProcessTree } from '../../node/process-tree.ts';
import type { RuntimeProcessIntent } from '../processes/managed-process.ts';
import { LineBuffer } from './line-buffer.ts';
import type { PiLaunch } from './session-launch.ts';

const START_GRACE_MS = 100;
/** What still holds the streams when the process has ended is cut off after this time. */
const LAST_WORDS_MS = 500;
const MAXIMUM_LINE_BYTES = 16 * 1024 * 1024;
const MAXIMUM_ERROR_BYTES = 32 * 1024;

export interface AgentProcessOptions {
  sessionId: string;
  command: string;
  launch: PiLaunch;
  cwd: string;
  spawn: typeof spawn;
  /** Stands in the workspace's runtime record before there is a process. */
  intent: RuntimeProcessIntent;
  /** Whether an end of the process is wanted. */
  isStopping(): boolean;
  onLine(line: string): void;
  /** One line grew beyond all bounds and was dropped. */
  onEndlessLine(): void;
  /** Comes once, after the last line. */
  onExit(exit: AgentExit): void;
}

export interface AgentExit {
  /** The signal or the status that ended it. */
  status: string;
  error: Error | undefined;
}

/** The agent's process with its three streams: lines in, lines out, and a record in the workspace for as long as it may live. */
export class AgentProcess {
  readonly child: ChildProcess;
  private readonly options: AgentProcessOptions;
  private startError: Error | undefined;
  private readonly ended: Promise<AgentExit>;
  private readonly output = new LineBuffer(MAXIMUM_LINE_BYTES);
  private readonly errors = new LineBuffer(MAXIMUM_ERROR_BYTES);
  private readonly diagnose = boundedDiagnostics();

  constructor(options: AgentProcessOptions) {
    this.options = options;
    this.child = this.start();
    const { sessionId, cwd } = options;
    logHostEvent('info', 'pi_started', { sessionId, childPid: this.child.pid, cwd });
    this.ended = this.listen();
  }

  private start(): ChildProcess {
    const { spawn, command, launch, cwd, intent } = this.options;
    try {
      const { detached } = hostPlatform;
      return spawn(command, launch.args, { cwd, env: launch.env, stdio: 'pipe', detached, windowsHide: true });
    } catch (error) {
      // Parameters that are too long are refused at once; no process will ever answer for the record.
      intent.stopped();
      throw error;
    }
  }

  private listen(): Promise<AgentExit> {
    const { child } = this;
    const { stdin, stdout, stderr } = child;
    // The exit tells what became of the process. Without a listener a broken stream would end the host.
    for (const stream of [stdin, stdout, stderr]) stream?.on('error', () => {});
    stdout?.on('data', (chunk: Buffer) => this.readOutput(chunk));
    stderr?.on('data', (chunk: Buffer) => this.readErrors(chunk));
    child.on('error', (error) => {
      // A signal that could not be sent, for example.
      if (this.isRunning) logHostError('pi_process_error', error, { sessionId: this.options.sessionId });
      else this.startError = error;
    });
    child.on('exit', () => this.endGroup());
    return new Promise((resolve) => {
      // Comes after the last line, and also for a process that could not be started.
      child.on('close', (code, signal) => resolve(this.handleEnd(code, signal)));
    });
  }

  private get isRunning(): boolean {
    const { pid, exitCode, signalCode } = this.child;
    return pid !== undefined && exitCode === null && signalCode === null;
  }

  /** Returns once the process is recorded and has lived for a moment: whoever can't start at all has ended by then. */
  async establish(): Promise<void> {
    await this.options.intent.started(this.child);
    await delay(START_GRACE_MS);
    if (this.isRunning) return;
    const { error, status } = await this.ended;
    throw error ?? new Failure(`Pi RPC process exited during startup (${status})`);
  }

  /** What the process left behind in its group would go on working in the workspace, and keep its streams open. */
  private endGroup(): void {
    if (hostPlatform.detached) signalProcessTree(this.child, 'SIGKILL');
    const { stdout, stderr } = this.child;
    const timer = setTimeout(() => {
      stdout?.destroy();
      stderr?.destroy();
    }, LAST_WORDS_MS);
    this.child.once('close', () => clearTimeout(timer));
  }

  private readOutput(chunk: Buffer): void {
    // A process that says much at once would otherwise keep the host from everybody else.
    const { stdout } = this.child;
    stdout?.pause();
    setImmediate(() => stdout?.resume());
    const lines = this.output.add(chunk);
    if (lines) for (const line of lines) this.options.onLine(line);
    else this.options.onEndlessLine();
  }

  private readErrors(chunk: Buffer): void {
    const { sessionId } = this.options;
    this.diagnose('pi_stderr', { sessionId, bytes: chunk.length });
    const lines = this.errors.add(chunk);
    if (lines) for (const line of lines) this.logError(line);
    else logHostEvent('warn', 'pi_stderr_truncated', { sessionId, bytes: chunk.length });
  }

  private logError(message: string): void {
    if (message.trim() !== '') logHostEvent('warn', 'pi_stderr', { sessionId: this.options.sessionId, message });
  }

  private handleEnd(code: number | null, signal: string | null): AgentExit {
    const { sessionId, intent, isStopping, onExit } = this.options;
    const exit = { status: String(signal ?? code), error: this.startError };
    this.logError(this.errors.take());
    const isFailure = exit.error !== undefined || (!isStopping() && code !== 0);
    logHostEvent(isFailure ? 'error' : 'info', 'pi_exited', {
      sessionId,
      exitCode: code,
      signal,
      message: exit.error?.message,
    });
    try {
      intent.stopped();
    } catch (cause) {
      logHostError('pi_stop_record_failed', cause, { sessionId });
    }
    onExit(exit);
    return exit;
  }

  /** Returns when the process has ended and the record says so. */
  async stop(): Promise<void> {
    this.endInput();
    await terminateProcessTree(this.child);
    await this.ended;
    this.options.intent.stopped();
  }

  /** Asks the process to end and never forces it: an agent that is still at work keeps it. */
  async stopUnforced(): Promise<void> {
    this.endInput();
    if (this.isRunning) signalProcessTree(this.child, 'SIGTERM');
    const exit = await Promise.race([this.ended, delay(STOP_LIMIT_MS, undefined, { ref: false })]);
    if (!exit) throw new Failure('Pi did not stop for update');
  }

  /** On Windows no signal asks a process to end, so it would always be killed; an agent ends with its input as well. */
  private endInput(): void {
    if (hostPlatform.tree === 'taskkill') this.child.stdin?.end();
  }
}

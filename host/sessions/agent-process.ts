import type { ChildProcess, spawn } from 'node:child_process';
import { setTimeout as delay } from 'node:timers/promises';
import { boundedDiagnostics } from '../../contracts/diagnostics.ts';
import type { RuntimeProcessIntent } from '../processes/managed-process.ts';
import { STOP_LIMIT_MS, signalProcessTree, terminateProcessTree } from '../processes/process-tree.ts';
import { logHostError, logHostEvent } from '../util/diagnostic-log.ts';
import { Failure } from '../util/failure.ts';
import { hostPlatform } from '../util/host-platform.ts';
import { LineBuffer } from './line-buffer.ts';
import type { PiLaunch } from './session-launch.ts';

const START_GRACE_MS = 100;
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
  /** Comes once, also for a process that could not be started. */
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
  private exit: AgentExit | undefined;
  private readonly output = new LineBuffer(MAXIMUM_LINE_BYTES);
  private readonly errors = new LineBuffer(MAXIMUM_ERROR_BYTES);
  private readonly diagnose = boundedDiagnostics();

  constructor(options: AgentProcessOptions) {
    this.options = options;
    this.child = this.start();
    const { sessionId, cwd } = options;
    logHostEvent('info', 'pi_started', { sessionId, childPid: this.child.pid, cwd });
    this.listen();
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

  private listen(): void {
    const { stdin, stdout, stderr } = this.child;
    // The exit tells what became of the process. Without a listener a broken stream would end the host.
    for (const stream of [stdin, stdout, stderr]) stream?.on('error', () => {});
    stdout?.on('data', (chunk: Buffer) => this.readOutput(chunk));
    stderr?.on('data', (chunk: Buffer) => this.readErrors(chunk));
    this.child.on('error', (error) => this.handleExit(null, null, error));
    this.child.on('exit', (code, signal) => this.handleExit(code, signal));
  }

  /** Returns once the process is recorded and has lived for a moment: whoever can't start at all has ended by then. */
  async establish(): Promise<void> {
    this.options.intent.started(this.child);
    await delay(START_GRACE_MS);
    if (this.exit) throw this.exit.error ?? new Failure(`Pi RPC process exited during startup (${this.exit.status})`);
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

  private handleExit(code: number | null, signal: string | null, error?: Error): void {
    if (this.exit) return;
    const { sessionId, intent, isStopping, onExit } = this.options;
    const { pid, exitCode, signalCode } = this.child;
    if (error && pid !== undefined && exitCode === null && signalCode === null) {
      // A signal that could not be sent, for example.
      logHostError('pi_process_error', error, { sessionId });
      return;
    }
    this.exit = { status: String(signal ?? code), error };
    // What it left behind in its group would go on working in the workspace.
    if (hostPlatform.detached) signalProcessTree(this.child, 'SIGKILL');
    this.logError(this.errors.take());
    const isFailure = error !== undefined || (!isStopping() && code !== 0);
    logHostEvent(isFailure ? 'error' : 'info', 'pi_exited', {
      sessionId,
      exitCode: code,
      signal,
      message: error?.message,
    });
    try {
      intent.stopped();
    } catch (cause) {
      logHostError('pi_stop_record_failed', cause, { sessionId });
    }
    onExit(this.exit);
  }

  /** Returns when the process has ended and the record says so. */
  async stop(): Promise<void> {
    await terminateProcessTree(this.child);
    this.options.intent.stopped();
  }

  /** Asks the process to end and never forces it: an agent that is still at work keeps it. */
  async stopUnforced(): Promise<void> {
    if (this.exit) return;
    await new Promise<void>((resolve, reject) => {
      const onExit = () => {
        clearTimeout(timer);
        resolve();
      };
      const timer = setTimeout(() => {
        this.child.off('exit', onExit);
        reject(new Failure('Pi did not stop for update'));
      }, STOP_LIMIT_MS);
      this.child.once('exit', onExit);
      signalProcessTree(this.child, 'SIGTERM');
    });
  }
}

import type { ChildProcess, spawn } from 'node:child_process';
import { setTimeout as delay } from 'node:timers/promises';
import { boundedDiagnostics } from '../../contracts/diagnostics.ts';
import { logHostError, logHostEvent } from '../../node/diagnostic-log.ts';
import { Failure } from '../../node/failure.ts';
import { hostPlatform } from '../../node/host-platform.ts';
import { STOP_LIMIT_MS, signalProcessTree, terminateProcessTree } from '../../node/process-tree.ts';
import { programPath } from '../../node/search-path.ts';
import type { RuntimeProcessIntent } from '../processes/managed-process.ts';
import { LineBuffer } from './line-buffer.ts';
import type { PiLaunch } from './session-launch.ts';

const START_GRACE_MS = 100;
/** When the process has ended, other processes may still hold its streams. They are closed after this time. */
const LAST_WORDS_MS = 500;
const MAXIMUM_LINE_BYTES = 16 * 1024 * 1024;
const MAXIMUM_ERROR_BYTES = 32 * 1024;

export interface AgentProcessOptions {
  sessionId: string;
  command: string;
  launch: PiLaunch;
  cwd: string;
  spawn: typeof spawn;
  /** The entry in the workspace's runtime record, which is made before the process is started. */
  intent: RuntimeProcessIntent;
  /** Whether the process is supposed to end. */
  isStopping(): boolean;
  onLine(line: string): void;
  /** Called when a line exceeded the limit and was dropped. */
  onEndlessLine(): void;
  /** Called once, after the last line. */
  onExit(exit: AgentExit): void;
}

export interface AgentExit {
  /** The signal or the exit status with which it ended. */
  status: string;
  error: Error | undefined;
}

/**
 * The agent's process with its three streams. Lines go in and out, and the workspace keeps a record for as long as the
 * process may be alive.
 */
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
      return spawn(programPath(command), launch.args, {
        cwd,
        env: launch.env,
        stdio: 'pipe',
        detached,
        windowsHide: true,
      });
    } catch (error) {
      // Arguments that are too long are refused at once. There is no process, so its record must go.
      intent.stopped();
      throw error;
    }
  }

  private listen(): Promise<AgentExit> {
    const { child } = this;
    const { stdin, stdout, stderr } = child;
    // The exit explains what happened to the process. Without a listener, a broken stream would end the host.
    for (const stream of [stdin, stdout, stderr]) stream?.on('error', () => {});
    const { firstCommand } = this.options.launch;
    if (firstCommand) stdin?.write(`${JSON.stringify(firstCommand)}\n`);
    stdout?.on('data', (chunk: Buffer) => this.readOutput(chunk));
    stderr?.on('data', (chunk: Buffer) => this.readErrors(chunk));
    child.on('error', (error) => {
      // This happens, for example, if a signal can't be sent.
      if (this.isRunning) logHostError('pi_process_error', error, { sessionId: this.options.sessionId });
      else this.startError = error;
    });
    child.on('exit', () => this.endGroup());
    return new Promise((resolve) => {
      // Unlike `exit`, this event comes after the last line, and also for a process that couldn't be started.
      child.on('close', (code, signal) => resolve(this.handleEnd(code, signal)));
    });
  }

  private get isRunning(): boolean {
    const { pid, exitCode, signalCode } = this.child;
    return pid !== undefined && exitCode === null && signalCode === null;
  }

  /**
   * Returns when the process is recorded and has been alive for a moment. A process that can't start at all has ended
   * by then.
   */
  async establish(): Promise<void> {
    await this.options.intent.started(this.child);
    await delay(START_GRACE_MS);
    if (this.isRunning) return;
    const { error, status } = await this.ended;
    throw error ?? new Failure(`Pi RPC process exited during startup (${status})`);
  }

  /**
   * Ends the processes left in the agent's group. They would continue to work in the workspace and keep the streams
   * open.
   */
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
    // A process that writes a lot at once would otherwise keep the host from serving others.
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

  /** Returns when the process has ended and this is recorded. */
  async stop(): Promise<void> {
    this.endInput();
    await terminateProcessTree(this.child);
    await this.ended;
    this.options.intent.stopped();
  }

  /** Asks the process to end, but never forces it, so an agent that is still working keeps its process. */
  async stopUnforced(): Promise<void> {
    this.endInput();
    if (this.isRunning) signalProcessTree(this.child, 'SIGTERM');
    const exit = await Promise.race([this.ended, delay(STOP_LIMIT_MS, undefined, { ref: false })]);
    if (!exit) throw new Failure('Pi did not stop for update');
  }

  /**
   * On Windows, no signal can ask a process to end; it would simply be killed. But an agent also ends when its input
   * does.
   */
  private endInput(): void {
    if (hostPlatform.tree === 'taskkill') this.child.stdin?.end();
  }
}

import { type ChildProcess, spawn } from 'node:child_process';
import { randomUUID } from 'node:crypto';
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import { asRecord, type JsonRecord } from '../contracts/common.ts';
import type { ModuleTrustRequest } from '../contracts/module-trust.ts';
import type { RunningWork } from '../contracts/running-work.ts';
import { createDiagnosticLogger, type DiagnosticLogger } from '../node/diagnostic-log.ts';
import { Failure, messageOf } from '../node/failure.ts';
import { hostPlatform } from '../node/host-platform.ts';
import { signalProcessTree } from '../node/process-tree.ts';
import {
  resolveFfmpegExecutables,
  resolvePythonExecutable,
  SHIPPED_PI_ENTRY,
  validateRuntimeManifest,
} from '../node/runtime-resolver.ts';
import { checkHealth, readyAddress } from './host-health.ts';
import { recordOutput } from './host-output.ts';
import type { DesktopPaths } from './paths.ts';
import type { Login } from './platform/platform.ts';

const STARTUP_TIMEOUT_MS = 15_000;
const SHUTDOWN_TIMEOUT_MS = 5_000;
const UPDATE_PREPARATION_TIMEOUT_MS = 15_000;
/** The host itself waits five seconds for its agents. */
const RUNNING_WORK_TIMEOUT_MS = 8_000;
const MAXIMUM_HTML_BYTES = 50 * 1024 * 1024;

/** How the host, or Node.js itself, prints the error that ends it. */
const FATAL_ERROR = /^(?:\[Brelk\] Failed to start|\w*(?:Error|Failure)): (.+)/;

export interface SupervisorOptions {
  paths: DesktopPaths;
  /** The login that the host will require. */
  login: Login;
  /** Called when the host had started and ends without having been asked to. */
  onUnexpectedExit(message: string): void;
  confirmModuleTrust(request: ModuleTrustRequest): Promise<boolean>;
  renderPdf(title: string, html: string): Promise<Uint8Array>;
}

/**
 * The shell's one Agent Host. The supervisor starts it, answers its requests and stops it. No host outlives the shell:
 * it is asked to stop and killed if it doesn't, and if the shell itself is killed, the host stops by itself.
 */
export class AgentHostSupervisor {
  private readonly options: SupervisorOptions;
  private readonly logFile: string;
  private readonly log: DiagnosticLogger;
  private child: ChildProcess | undefined;
  private isStopping = false;

  constructor(options: SupervisorOptions) {
    this.options = options;
    this.logFile = join(options.paths.logsDir, 'agent-host.log');
    this.log = createDiagnosticLogger(this.logFile);
  }

  /** Starts the host and returns its address once it is healthy. If that fails, nothing of the host is left running. */
  async start(): Promise<string> {
    if (this.child) throw new Error('Agent Host is already running');
    const { paths, login } = this.options;
    const { agentHostEntrypoint } = paths;
    if (!existsSync(agentHostEntrypoint)) throw new Error(`Agent Host entrypoint is missing: ${agentHostEntrypoint}`);
    this.isStopping = false;
    this.log('info', 'host_starting');
    const child = spawn(process.execPath, [agentHostEntrypoint, '--desktop', '--parent-pid', String(process.pid)], {
      env: {
        ...process.env,
        ...hostVariables(paths),
        BRELK_USER: login.username,
        BRELK_PASS: login.password,
      },
      stdio: ['ignore', 'pipe', 'pipe', 'ipc'],
      detached: hostPlatform.detached,
      windowsHide: true,
    });
    this.child = child;
    child.on('message', (message) => this.answer(child, asRecord(message) ?? {}));
    try {
      const address = await this.healthyAddress(child);
      child.once('exit', (code, signal) => {
        if (!this.isStopping) this.options.onUnexpectedExit(`Agent Host exited (${signal ?? code})`);
      });
      return address;
    } catch (error) {
      this.log('error', 'host_start_failed', { message: messageOf(error), stack: (error as Error).stack });
      await this.stop();
      throw error;
    }
  }

  /** Resolves once the host has ended, or was killed because it didn't. */
  async stop(): Promise<void> {
    const { child } = this;
    if (!child) return;
    this.isStopping = true;
    await new Promise<void>((resolve) => {
      const force = setTimeout(() => {
        signalProcessTree(child, 'SIGKILL');
        resolve();
      }, SHUTDOWN_TIMEOUT_MS);
      child.once('exit', () => {
        clearTimeout(force);
        resolve();
      });
      send(child, { type: 'orbanquel-agent-host-stop' }).catch(() => signalProcessTree(child, 'SIGKILL'));
    });
    // The exit event of a killed host comes a moment later.
    if (this.child === child) this.child = undefined;
  }

  /** Returns what would end together with the host. Nothing is known to run in a host that doesn't answer. */
  async runningWork(): Promise<readonly RunningWork[]> {
    const { child } = this;
    if (!child || this.isStopping) return [];
    const id = randomUUID();
    const listeners = new AbortController();
    const answer = new Promise<readonly RunningWork[]>((resolve) => {
      const listen = (message: unknown) => {
        const { type, id: answered, work } = asRecord(message) ?? {};
        if (type === 'orbanquel-running-work' && answered === id) resolve(workIn(work));
      };
      child.on('message', listen).once('exit', () => resolve([]));
      listeners.signal.addEventListener('abort', () => child.off('message', listen));
    });
    try {
      await send(child, { type: 'orbanquel-running-work', id });
      return await Promise.race([answer, delay(RUNNING_WORK_TIMEOUT_MS, [], { signal: listeners.signal })]);
    } catch {
      return [];
    } finally {
      listeners.abort();
    }
  }

  /**
   * Resolves once the host has confirmed that no work was interrupted, and has ended. If the host refuses, it keeps
   * running, and the failure names the work. With `stopCurrent`, the user has agreed that it ends.
   */
  async stopForUpdate(stopCurrent = false): Promise<void> {
    const { child } = this;
    if (!child) throw new Error('Agent Host is unavailable');
    this.isStopping = true;
    const id = randomUUID();
    try {
      await stoppedForUpdate(child, id, stopCurrent);
    } catch (error) {
      if (this.child === child) {
        this.isStopping = false;
        send(child, { type: 'orbanquel-update-cancel', id }).catch(() => {}); // The host is ending anyway.
      }
      throw error;
    }
  }

  /** Returns the new address, or nothing if the host never stopped. */
  async recoverAfterUpdate(): Promise<string | undefined> {
    return this.child ? undefined : this.start();
  }

  private healthyAddress(child: ChildProcess): Promise<string> {
    const { log } = this;
    return new Promise((resolve, reject) => {
      /** The error that ended the host, in readable form. */
      let reason = '';
      const timer = setTimeout(() => reject(new Error('Agent Host startup timed out')), STARTUP_TIMEOUT_MS);
      child.on('error', (error) => {
        // The process never ran, so there will be no exit event.
        if (child.pid === undefined) this.child = undefined;
        reject(error);
      });
      child.once('exit', (exitCode, signal) => {
        log(this.isStopping ? 'info' : 'error', 'host_exited', { exitCode, signal });
        if (this.child === child) this.child = undefined;
      });
      // Unlike `exit`, this event comes only after all output was read.
      child.once('close', (exitCode, signal) => {
        clearTimeout(timer);
        const lines = [`Agent Host exited (${signal ?? exitCode})`, reason, `Log: ${this.logFile}`];
        reject(new Error(lines.filter(Boolean).join('\n')));
      });
      if (!child.stdout || !child.stderr) return;
      recordOutput(child.stderr, { log, level: 'warn', event: 'host_stderr' }, (line) => {
        reason ||= FATAL_ERROR.exec(line)?.[1] ?? '';
      });
      recordOutput(child.stdout, { log, level: 'info', event: 'host_stdout' }, (line) => {
        const address = readyAddress(line);
        if (!address) return;
        checkHealth(address)
          .then(() => resolve(address))
          .catch((error) => reject(new Error(`Agent Host health check failed: ${messageOf(error)}`)))
          .finally(() => clearTimeout(timer));
      });
    });
  }

  private async answer(child: ChildProcess, { type, id, ...message }: JsonRecord): Promise<void> {
    if (typeof id !== 'string' || id === '') return;
    let answer: JsonRecord | undefined;
    if (type === 'orbanquel-module-trust-request') {
      const request = trustRequest(message.request);
      if (!request) return;
      const accepted = await this.options.confirmModuleTrust(request).catch(() => false);
      // A host that is stopping no longer needs the answer.
      if (this.child !== child || this.isStopping) return;
      answer = { type: 'orbanquel-module-trust-response', accepted };
    } else if (type === 'orbanquel-pdf-request') {
      answer = { type: 'orbanquel-pdf-response', ...(await this.print(message)) };
    }
    if (answer) await send(child, { ...answer, id }).catch(() => {}); // The host is gone and no longer waits.
  }

  private async print({ title, html }: JsonRecord): Promise<JsonRecord> {
    try {
      if (typeof title !== 'string' || typeof html !== 'string' || Buffer.byteLength(html) > MAXIMUM_HTML_BYTES) {
        throw new Error('Desktop PDF request is unavailable or too large');
      }
      const pdf = await this.options.renderPdf(title, html);
      return { ok: true, data: Buffer.from(pdf).toString('base64') };
    } catch (error) {
      return { ok: false, error: messageOf(error) };
    }
  }
}

/**
 * Returns the variables by which the host finds its runtimes. Those of a packaged build are verified first; a
 * development tree has no manifest to verify.
 */
function hostVariables({ appRoot, resourcesDir, userDataDir, runtimeManifest }: DesktopPaths) {
  const variables = {
    BRELK_DESKTOP: '1',
    BRELK_APP_ROOT: appRoot,
    BRELK_RESOURCES_DIR: resourcesDir,
    BRELK_USER_DATA_DIR: userDataDir,
    PYTHONDONTWRITEBYTECODE: '1',
  };
  if (runtimeManifest) {
    validateRuntimeManifest(resourcesDir);
    return variables;
  }
  const development = { appRoot, resourcesDir, isDesktop: false };
  const { ffmpeg, ffprobe } = resolveFfmpegExecutables(development);
  return {
    ...variables,
    BRELK_PI_ENTRYPOINT: join(appRoot, SHIPPED_PI_ENTRY),
    BRELK_PYTHON_COMMAND: resolvePythonExecutable(development).command,
    BRELK_FFMPEG_COMMAND: ffmpeg.command,
    BRELK_FFPROBE_COMMAND: ffprobe.command,
  };
}

/** The confirmation and the exit come in either order. Only both together mean that everything was saved. */
async function stoppedForUpdate(child: ChildProcess, id: string, stopCurrent: boolean): Promise<void> {
  const listeners = new AbortController();
  let timer: NodeJS.Timeout | undefined;
  const on = (event: string, listener: (...values: unknown[]) => void) => {
    child.on(event, listener);
    listeners.signal.addEventListener('abort', () => child.off(event, listener));
  };
  const isConfirmed = new Promise<void>((resolve, reject) => {
    on('message', (message) => {
      const { type, id: answered, ok, code, work } = asRecord(message) ?? {};
      if (type !== 'orbanquel-update-stopped' || answered !== id) return;
      if (ok === true) resolve();
      else reject(new Failure('Host refused update preparation', { code: String(code), work: workIn(work) }));
    });
  });
  const hasEnded = new Promise<void>((resolve, reject) => {
    on('exit', (code) => (code === 0 ? resolve() : reject(new Error('Host did not exit cleanly'))));
  });
  const isLate = new Promise<never>((_, reject) => {
    const late = new Error('Host update preparation timed out');
    timer = setTimeout(() => reject(late), UPDATE_PREPARATION_TIMEOUT_MS);
  });
  try {
    const isAsked = send(child, { type: 'orbanquel-update-stop', id, stopCurrent });
    await Promise.race([isLate, Promise.all([isAsked, isConfirmed, hasEnded])]);
  } finally {
    clearTimeout(timer);
    listeners.abort();
  }
}

function workIn(value: unknown): readonly RunningWork[] {
  return Array.isArray(value) ? value : [];
}

function send(child: ChildProcess, message: JsonRecord): Promise<void> {
  return new Promise((resolve, reject) => {
    // Without a callback, writing to a pipe that has just closed raises an error that nobody can catch.
    if (child.connected) child.send(message, (error) => (error ? reject(error) : resolve()));
    else reject(new Error('The message channel to the Agent Host is closed'));
  });
}

function trustRequest(value: unknown): ModuleTrustRequest | undefined {
  const request = asRecord(value);
  const texts = [request?.id, request?.version, request?.name, request?.packageRoot];
  const lists = [request?.entrypoints, request?.dependencies];
  const isComplete = texts.every((text) => typeof text === 'string') && lists.every(Array.isArray);
  return isComplete ? (value as ModuleTrustRequest) : undefined;
}

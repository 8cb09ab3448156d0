import { type ChildProcessByStdio, spawn } from 'node:child_process';
import { randomBytes } from 'node:crypto';
import { once } from 'node:events';
import { dirname, join } from 'node:path';
import { createInterface } from 'node:readline';
import type { Readable } from 'node:stream';
import { setTimeout as delay } from 'node:timers/promises';
import { WebSocket } from 'ws';
import { type JsonRecord, parseJsonRecord } from '../contracts/common.ts';
import {
  AGENT_HOST_PROTOCOL_VERSION,
  compatibleHostHealth,
  dataHolder,
  HOST_PROTOCOL_HEADER,
} from '../contracts/host-protocol.ts';
import type { RpcCommand, RpcResponse } from '../contracts/rpc.ts';
import type { MigrationStatus } from '../contracts/workspace-migration.ts';
import { resolveAppPaths } from '../node/app-paths.ts';
import { messageOf } from '../node/failure.ts';
import { CliError, EXIT } from './cli-error.ts';
import { inTerminalLanguage } from './terminal-language.ts';

/**
 * The private Agent Host of one run. Only this client knows its password, and the host ends with the client, however
 * the client ends. Its answers have the types of the contracts, because both belong to the same installation.
 */

const USER_NAME = 'orbanquel-cli';
const START_TIMEOUT_MS = 15_000;
const HEALTH_TIMEOUT_MS = 15_000;
const READINESS_POLL_MS = 100;
/** How much of the host's standard error is kept for the message that says why it didn't start. */
const KEPT_ERROR_OUTPUT = 20_000;

/** This file runs from `dist/cli`, two levels below the application's root. */
export const APPLICATION_ROOT = dirname(dirname(import.meta.dirname));

type HostProcess = ChildProcessByStdio<null, Readable, Readable>;

export interface CliHost {
  process: HostProcess;
  baseUrl: string;
  authorization: string;
  /** Aborted by an interrupt. From then on the host gets no more requests. */
  cancelled: AbortController;
  conversationId: string | undefined;
  socket: WebSocket | undefined;
  /** Whether the user knows that another host is using the data. */
  isWaiting: boolean;
}

export async function startHost(): Promise<CliHost> {
  const password = randomBytes(24).toString('base64url');
  const { userDataDir, piAgentDir } = resolveAppPaths();
  const parameters = ['--host', '127.0.0.1', '--port', '0', '--parent-pid', String(process.pid), '--ready-json'];
  const child = spawn(process.execPath, [join(APPLICATION_ROOT, 'bin', 'brelk'), ...parameters], {
    cwd: APPLICATION_ROOT,
    env: {
      ...process.env,
      BRELK_APP_ROOT: APPLICATION_ROOT,
      BRELK_RESOURCES_DIR: APPLICATION_ROOT,
      BRELK_USER_DATA_DIR: userDataDir,
      PI_CODING_AGENT_DIR: piAgentDir,
      BRELK_USER: USER_NAME,
      BRELK_PASS: password,
    },
    stdio: ['ignore', 'pipe', 'pipe'],
    // Ctrl-C reaches the whole process group of the terminal, and Windows ends all other children together with their
    // parent. The host must outlive both to stop its agent in order.
    detached: true,
    windowsHide: true,
  });
  try {
    return {
      process: child,
      baseUrl: `http://127.0.0.1:${await readPort(child)}`,
      authorization: `Basic ${Buffer.from(`${USER_NAME}:${password}`).toString('base64')}`,
      cancelled: new AbortController(),
      conversationId: undefined,
      socket: undefined,
      isWaiting: false,
    };
  } catch (error) {
    endProcess(child);
    throw error;
  }
}

/**
 * Reads the port from the host's ready line. Whatever else the host prints is read and dropped, so that the host never
 * blocks on a full pipe.
 */
function readPort(child: HostProcess): Promise<number> {
  return new Promise((resolve, reject) => {
    let errorOutput = '';
    child.stderr.setEncoding('utf8').on('data', (text: string) => {
      errorOutput = (errorOutput + text).slice(-KEPT_ERROR_OUTPUT);
    });
    const fail = (message: string) => {
      const reason = errorOutput.trim();
      reject(new CliError(reason ? `${message}: ${reason}` : message, EXIT.host));
    };
    setTimeout(() => fail('Agent Host startup timed out'), START_TIMEOUT_MS).unref();
    child.on('error', (error) => reject(new CliError(`Cannot start Agent Host: ${error.message}`, EXIT.host)));
    child.on('close', (code) => fail(`Agent Host exited during startup (${code})`));
    createInterface({ input: child.stdout }).on('line', (line) => {
      const { type, port } = parseJsonRecord(line) ?? {};
      if (type === 'orbanquel-agent-host-ready') resolve(Number(port));
    });
  });
}

/** Sends JSON as soon as the host's data is ready for use, and returns the body of the answer. */
export async function jsonRequest<Answer>(
  host: CliHost,
  path: string,
  { method = 'GET', body }: { method?: string; body?: unknown } = {},
): Promise<Answer> {
  await dataIsReady(host);
  const { ok, status, answer } = await send(host, path, {
    method,
    headers: { 'Content-Type': 'application/json', [HOST_PROTOCOL_HEADER]: String(AGENT_HOST_PROTOCOL_VERSION) },
    ...(body !== undefined && { body: JSON.stringify(body) }),
  });
  if (ok) return answer as Answer;
  const { error, report, itemId } = answer;
  const lines = [
    error || `HTTP ${status} ${path}`,
    report && `Report: ${report}`,
    itemId && `Migration item: ${itemId}`,
  ];
  throw new CliError(lines.filter(Boolean).join('\n'), status === 401 ? EXIT.host : EXIT.failed);
}

/** Returns the data of a command's answer. */
export async function rpc<Data>(host: CliHost, command: RpcCommand): Promise<Data> {
  const { success, error, data } = await jsonRequest<RpcResponse>(host, '/api/rpc', { method: 'POST', body: command });
  if (!success) throw new CliError(error || `Command failed: ${command.type}`);
  return (data ?? {}) as Data;
}

/** The connection on which all events arrive. If it was lost since the last prompt, a new one is opened. */
export async function openSocket(host: CliHost): Promise<WebSocket> {
  if (host.socket?.readyState === WebSocket.OPEN) return host.socket;
  const headers = { Authorization: host.authorization };
  const socket = new WebSocket(`${host.baseUrl.replace('http', 'ws')}/ws`, { headers });
  await once(socket, 'open');
  // Nobody listens between two prompts. The next prompt finds out that the connection is closed.
  socket.on('error', () => {});
  socket.send(JSON.stringify({ type: 'hello', protocolVersion: AGENT_HOST_PROTOCOL_VERSION }));
  await once(socket, 'message');
  host.socket = socket;
  return socket;
}

/** Returns the programs that the agent had left running and that have ended now. */
export async function stopHost(host: CliHost): Promise<readonly string[]> {
  host.socket?.close();
  let endedCommands: readonly string[] | undefined;
  if (host.conversationId) {
    const path = `/api/conversations/${host.conversationId}/close`;
    const request = { method: 'POST', body: { stopCurrent: true } };
    // If this request fails, the agent still stops together with the host.
    const answer = jsonRequest<{ endedCommands?: readonly string[] }>(host, path, request).catch(() => undefined);
    endedCommands = (await answer)?.endedCommands;
  }
  endProcess(host.process);
  return endedCommands ?? [];
}

async function dataIsReady(host: CliHost): Promise<void> {
  for (;;) {
    const { ok, answer } = await send(host, '/api/health', { signal: AbortSignal.timeout(HEALTH_TIMEOUT_MS) });
    if (!ok || !compatibleHostHealth(answer)) {
      throw new CliError('Agent Host is incompatible. Upgrade or restart it.', EXIT.host);
    }
    const { dataState, migration } = answer as { dataState: string; migration?: Partial<MigrationStatus> };
    const { machine, isElsewhere } = dataHolder(migration) ?? {};
    if (isElsewhere) {
      // It may have ended without a trace, which is certain only after a while.
      if (!host.isWaiting) tellWaiting(machine ?? '');
      host.isWaiting = true;
    } else if (dataState === 'blocked' && migration?.code === 'writer_busy') {
      throw new CliError(
        'The workbench, or another run in a terminal, is using your data. Close it first, or go on there.',
        EXIT.host,
      );
    }
    if (dataState === 'blocked' && !isElsewhere) {
      const reason = migration?.message || 'Open migration diagnostics.';
      const report = migration?.report || '/api/migration';
      throw new CliError(`Agent Host storage is blocked. ${reason} Report: ${report}`, EXIT.host);
    }
    if (hasEnded(host.process)) throw cancellation();
    if (dataState === 'ready') return;
    await delay(READINESS_POLL_MS);
  }
}

function tellWaiting(machine: string): void {
  const text = `Waiting for Orbanquel Agent on ${machine}, which is using your data.`;
  process.stderr.write(`${inTerminalLanguage(text, process.stderr)}\n`);
}

async function send(
  host: CliHost,
  path: string,
  {
    signal,
    headers,
    ...init
  }: { method?: string; headers?: Record<string, string>; body?: string; signal?: AbortSignal },
): Promise<{ ok: boolean; status: number; answer: JsonRecord }> {
  const cancelled = host.cancelled.signal;
  try {
    const response = await fetch(`${host.baseUrl}${path}`, {
      ...init,
      headers: { Authorization: host.authorization, ...headers },
      signal: signal ? AbortSignal.any([cancelled, signal]) : cancelled,
    });
    return { ok: response.ok, status: response.status, answer: parseJsonRecord(await response.text()) ?? {} };
  } catch (error) {
    if (cancelled.aborted) throw cancellation();
    // `fetch` only says that it failed; the reason is in the cause.
    throw new CliError(`Agent Host connection failed: ${messageOf((error as Error).cause ?? error)}`);
  }
}

function cancellation(): CliError {
  return new CliError('Agent Host initialization was cancelled.', EXIT.interrupted);
}

function hasEnded({ exitCode, signalCode }: HostProcess): boolean {
  return exitCode !== null || signalCode !== null;
}

/** The client waits for the host to stop, so that the next run finds the data free. */
function endProcess(child: HostProcess): void {
  if (hasEnded(child)) return;
  if (process.platform !== 'win32') {
    child.kill('SIGTERM');
    return;
  }
  // On Windows a signal ends a process at once and leaves its agents behind. Instead, the host stops in order when it
  // notices that its parent has gone.
  child.stdout.destroy();
  child.stderr.destroy();
  child.unref();
}

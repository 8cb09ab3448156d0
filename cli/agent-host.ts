import { type ChildProcessByStdio, spawn } from 'node:child_process';
import { randomBytes } from 'node:crypto';
import { once } from 'node:events';
import { dirname, join } from 'node:path';
import { createInterface } from 'node:readline';
import type { Readable } from 'node:stream';
import { setTimeout as delay } from 'node:timers/promises';
import { WebSocket } from 'ws';
import { type JsonRecord, parseJsonRecord } from '../contracts/common.ts';
import { AGENT_HOST_PROTOCOL_VERSION, compatibleHostHealth, HOST_PROTOCOL_HEADER } from '../contracts/host-protocol.ts';
import type { RpcCommand, RpcResponse } from '../contracts/rpc.ts';
import type { MigrationStatus } from '../contracts/workspace-migration.ts';
import { resolveAppPaths } from '../node/app-paths.ts';
import { messageOf } from '../node/failure.ts';
import { CliError, EXIT } from './cli-error.ts';

/**
 * The private Agent Host of one run: only this client knows its password, and it ends with the client, however that ends.
 * Its answers have the types of the contracts, because it belongs to the same installation.
 */

const USER_NAME = 'orbanquel-cli';
const START_TIMEOUT_MS = 15_000;
const HEALTH_TIMEOUT_MS = 15_000;
const READINESS_POLL_MS = 100;
/** Of the host's standard error, for the message when it does not start. */
const KEPT_ERROR_OUTPUT = 20_000;

/** Above the build's folder, which holds the client's own. */
export const APPLICATION_ROOT = dirname(dirname(import.meta.dirname));

type HostProcess = ChildProcessByStdio<null, Readable, Readable>;

export interface CliHost {
  process: HostProcess;
  baseUrl: string;
  authorization: string;
  /** Aborted by an interrupt: from then on nothing is asked of the host any more. */
  cancelled: AbortController;
  conversationId: string | undefined;
  socket: WebSocket | undefined;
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
    // Ctrl-C reaches the whole process group of the terminal, and Windows ends all other children together with their parent:
    // the host must live on to stop its agent in order.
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
    };
  } catch (error) {
    endProcess(child);
    throw error;
  }
}

/** The port of the host's ready line. What else the host prints is read on and dropped, so that it never waits for us. */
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

/** Sends JSON as soon as the host's data may be used, and gives the answer's body. */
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

/** Gives the data of a command's answer. */
export async function rpc<Data>(host: CliHost, command: RpcCommand): Promise<Data> {
  const { success, error, data } = await jsonRequest<RpcResponse>(host, '/api/rpc', { method: 'POST', body: command });
  if (!success) throw new CliError(error || `Command failed: ${command.type}`);
  return (data ?? {}) as Data;
}

/** The connection on which every event arrives from now on. One that was lost since the last prompt is replaced. */
export async function openSocket(host: CliHost): Promise<WebSocket> {
  if (host.socket?.readyState === WebSocket.OPEN) return host.socket;
  const headers = { Authorization: host.authorization };
  const socket = new WebSocket(`${host.baseUrl.replace('http', 'ws')}/ws`, { headers });
  await once(socket, 'open');
  // Between two prompts nobody listens; the next one finds the connection closed.
  socket.on('error', () => {});
  socket.send(JSON.stringify({ type: 'hello', protocolVersion: AGENT_HOST_PROTOCOL_VERSION }));
  await once(socket, 'message');
  host.socket = socket;
  return socket;
}

export async function stopHost(host: CliHost): Promise<void> {
  host.socket?.close();
  if (host.conversationId) {
    const path = `/api/conversations/${host.conversationId}/close`;
    // The host's own end stops the agent too.
    await jsonRequest(host, path, { method: 'POST', body: { stopCurrent: true } }).catch(() => {});
  }
  endProcess(host.process);
}

async function dataIsReady(host: CliHost): Promise<void> {
  for (;;) {
    const { ok, answer } = await send(host, '/api/health', { signal: AbortSignal.timeout(HEALTH_TIMEOUT_MS) });
    if (!ok || !compatibleHostHealth(answer)) {
      throw new CliError('Agent Host is incompatible. Upgrade or restart it.', EXIT.host);
    }
    const { dataState, migration } = answer as { dataState: string; migration?: Partial<MigrationStatus> };
    if (dataState === 'blocked' && migration?.code === 'writer_busy') {
      throw new CliError(
        'The workbench, or another run in a terminal, is using your data. Close it first, or go on there.',
        EXIT.host,
      );
    }
    if (dataState === 'blocked') {
      const reason = migration?.message || 'Open migration diagnostics.';
      const report = migration?.report || '/api/migration';
      throw new CliError(`Agent Host storage is blocked. ${reason} Report: ${report}`, EXIT.host);
    }
    if (hasEnded(host.process)) throw cancellation();
    if (dataState === 'ready') return;
    await delay(READINESS_POLL_MS);
  }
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
    // Only the cause of a failed request says what is wrong.
    throw new CliError(`Agent Host connection failed: ${messageOf((error as Error).cause ?? error)}`);
  }
}

function cancellation(): CliError {
  return new CliError('Agent Host initialization was cancelled.', EXIT.interrupted);
}

function hasEnded({ exitCode, signalCode }: HostProcess): boolean {
  return exitCode !== null || signalCode !== null;
}

/** This process lives on until the host has stopped, so that the next run finds the data free. */
function endProcess(child: HostProcess): void {
  if (hasEnded(child)) return;
  if (process.platform !== 'win32') {
    child.kill('SIGTERM');
    return;
  }
  // There a signal ends a process at once, with its agents left behind. The host stops in order when it misses its parent.
  child.stdout.destroy();
  child.stderr.destroy();
  child.unref();
}

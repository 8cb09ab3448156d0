import { type ClientRequest, request } from 'node:http';
import { type JsonRecord, parseJsonRecord } from '../../contracts/common.ts';

/** The failure of a call to the Agent Host, with the codes by which the workbench and the agent decide. */
export interface HostFailure {
  code: string;
  message: string;
  phase: string;
  /** Whether anything has changed: "not_started", "not_committed" or "unknown". */
  commit: string;
  operationId?: string;
  /** The member of the input that was refused. */
  field?: string;
}

export type HostAnswer = { ok: true; body: JsonRecord } | { ok: false; failure: HostFailure };

/** With these codes, the host refuses a call before it reaches its service. */
const REFUSED_AT_THE_DOOR = ['update_preparing', 'system_not_ready'];

/** How to reach a service of the host, and the codes for calls without a confirmed end. */
export interface HostService {
  /** The beginning of the names of the environment variables with the service's address and credentials. */
  environmentPrefix: string;
  /** The code if the connection was lost, so that the work may or may not have been done. */
  unknownCode: string;
  /** The code if the user stopped the run. */
  cancelledCode: string;
}

/**
 * Calls a tool route of the host and waits as long as the host does, which may be half an hour for a user's answer.
 * That rules out `fetch`, which gives up after five minutes. Closing the connection tells the host that the call was
 * stopped.
 */
export async function callHost(
  service: HostService,
  route: string,
  input: JsonRecord,
  signal: AbortSignal,
): Promise<HostAnswer> {
  const { environmentPrefix, unknownCode, cancelledCode } = service;
  const variable = (name: string) => process.env[`${environmentPrefix}_${name}`] ?? '';
  const endpoint = variable('ENDPOINT');
  if (!endpoint) return unavailable('This tool works only in a conversation of the workbench.');
  // The credentials come last, so that nothing the model writes can replace them.
  const body = JSON.stringify({ ...input, sessionId: variable('SESSION_ID'), token: variable('TOKEN') });
  let hasConnected = false;
  try {
    const { status, text } = await post(`${endpoint}/api/internal/${route}`, body, signal, (call) => {
      call.on('socket', (socket) => socket.once('connect', () => (hasConnected = true)));
    });
    return answer(status, text, route);
  } catch {
    const commit = hasConnected ? 'unknown' : 'not_started';
    if (signal.aborted) return failure(cancelledCode, 'Cancelled by the user.', commit);
    if (!hasConnected) return unavailable('The Agent Host cannot be reached.');
    return failure(unknownCode, 'The connection to the Agent Host was lost before it answered.', commit);
  }
}

function post(
  url: string,
  body: string,
  signal: AbortSignal,
  watch: (call: ClientRequest) => void,
): Promise<{ status: number; text: string }> {
  return new Promise((resolve, reject) => {
    const headers = { 'content-type': 'application/json', 'content-length': Buffer.byteLength(body) };
    // Each call opens its own connection, because the host might close a reused one at the very moment of the call.
    const call = request(url, { method: 'POST', headers, agent: false, signal }, (response) => {
      const chunks: Buffer[] = [];
      response.on('data', (chunk: Buffer) => chunks.push(chunk));
      response.on('error', reject);
      response.on('end', () => {
        if (response.complete) {
          resolve({ status: response.statusCode ?? 0, text: Buffer.concat(chunks).toString('utf8') });
        } else reject(new Error('The answer broke off'));
      });
    });
    call.on('error', reject);
    watch(call);
    call.end(body);
  });
}

function answer(status: number, text: string, route: string): HostAnswer {
  const body = parseJsonRecord(text);
  if (status >= 200 && status < 300 && body) return { ok: true, body };
  if (status === 404 && body?.code === undefined) return unavailable(`This build does not offer "${route}".`);
  const member = (name: string, otherwise: string) => (typeof body?.[name] === 'string' ? body[name] : otherwise);
  const { operationId, field } = body ?? {};
  const code = member('code', 'host_refused');
  const hasNotRun = (status >= 400 && status < 500) || REFUSED_AT_THE_DOOR.includes(code);
  const commit = member('commit', hasNotRun ? 'not_started' : 'unknown');
  const message = member('error', `The Agent Host answered with status ${status}.`);
  return {
    ok: false,
    failure: {
      code,
      message: status === 503 && commit === 'not_started' ? `${message}\nNothing has run. Try again later.` : message,
      phase: member('phase', 'host'),
      commit,
      ...(typeof operationId === 'string' && { operationId }),
      ...(typeof field === 'string' && { field }),
    },
  };
}

function unavailable(message: string): HostAnswer {
  return failure('service_unavailable', message, 'not_started');
}

function failure(code: string, message: string, commit: string): HostAnswer {
  return { ok: false, failure: { code, message, phase: 'host', commit } };
}

import { request as httpRequest, type IncomingMessage, STATUS_CODES } from 'node:http';
import { request as httpsRequest } from 'node:https';
import { asRecord, type JsonRecord } from '../../contracts/common.ts';
import { failureCode } from '../../host/util/failure.ts';
import { ModelFailure } from './model-failure.ts';

/**
 * Posts a JSON body and gives the records of the server's event stream, one by one. Nothing here gives up on a slow
 * server: a local model may read a long conversation for many minutes before its first word. A connection that has died
 * is found by the system's own probes.
 */

const PROBE_AFTER_MS = 30_000;
const LONGEST_ERROR_BODY = 64 * 1024;
const LONGEST_ERROR_TEXT = 2_000;
const END = '[DONE]';

export interface EventStreamRequest {
  url: string;
  /** Beside those of every request; one of them carries the key. */
  headers: Record<string, string>;
  apiKey: string | undefined;
  body: JsonRecord;
  signal: AbortSignal;
}

export async function* postForEvents(request: EventStreamRequest): AsyncGenerator<JsonRecord> {
  let response: IncomingMessage | undefined;
  let isComplete = false;
  try {
    response = await post(request);
    const status = response.statusCode ?? 0;
    if (status < 200 || status > 299) throw await refusal(response);
    for await (const data of eventData(response)) {
      isComplete = data === END;
      if (isComplete) return;
      yield parseEvent(data);
    }
  } catch (error) {
    throw withoutKey(error, request.apiKey);
  } finally {
    // Read to its end, the connection serves the next request too.
    if (isComplete) response?.resume();
    else response?.destroy();
  }
}

function post(options: EventStreamRequest): Promise<IncomingMessage> {
  const { url, body, signal } = options;
  // Half a character, where a long text was cut, is refused by many servers, and would be again with every request.
  const text = Buffer.from(
    JSON.stringify(body, (_key, value) => (typeof value === 'string' ? value.toWellFormed() : value)),
  );
  const headers = {
    accept: 'text/event-stream',
    'content-type': 'application/json',
    'content-length': text.length,
    ...options.headers,
  };
  return new Promise((resolve, reject) => {
    const send = url.startsWith('https:') ? httpsRequest : httpRequest;
    const request = send(url, { method: 'POST', headers, signal }, resolve);
    request.setSocketKeepAlive(true, PROBE_AFTER_MS);
    request.on('error', (error) => {
      // The server had just closed the connection that was kept from the request before.
      if (request.reusedSocket && failureCode(error) === 'ECONNRESET') resolve(post(options));
      else reject(error);
    });
    request.end(text);
  });
}

/** How most servers want their key. */
export function bearer(apiKey: string | undefined): Record<string, string> {
  return apiKey === undefined ? {} : { authorization: `Bearer ${apiKey}` };
}

/** The `data` of each event. */
async function* eventData(response: IncomingMessage): AsyncGenerator<string> {
  const decoder = new TextDecoder();
  let held = '';
  for await (const chunk of response.iterator({ destroyOnReturn: false })) {
    held += decoder.decode(chunk as Buffer, { stream: true });
    const lines = held.split('\n');
    held = lines.pop() ?? '';
    for (const line of lines) {
      if (line.startsWith('data:')) yield line.slice('data:'.length).trim();
    }
  }
  if (held.startsWith('data:')) yield held.slice('data:'.length).trim();
}

function parseEvent(data: string): JsonRecord {
  let event: JsonRecord | undefined;
  try {
    event = asRecord(JSON.parse(data));
  } catch (cause) {
    throw new ModelFailure(`The model server sent an event that is no JSON: ${data.slice(0, 200)}`, { cause });
  }
  const error = event?.error ?? (event?.type === 'error' ? event : undefined);
  if (error !== undefined && error !== null) throw streamFailure(error);
  return event ?? {};
}

/** A failure that the server tells in the middle of its answer; some name it by a number and some by a word. */
export function streamFailure(error: unknown): ModelFailure {
  const { code, type, status } = asRecord(error) ?? {};
  const kinds = [code, type, status].filter((kind) => kind !== undefined && kind !== null && kind !== 'error');
  const text = errorText({ error }) ?? JSON.stringify(error);
  const isPassing = /overloaded|rate.?limit|server.?error|api_error|unavailable|timeout/i.test(kinds.join(' '));
  return new ModelFailure(kinds.length === 0 ? text : `${kinds[0]}: ${text}`, {
    isTemporary: isPassing || isTemporaryStatus(Number(code)),
  });
}

async function refusal(response: IncomingMessage): Promise<ModelFailure> {
  const status = response.statusCode ?? 0;
  const body = await startOfBody(response);
  let detail: string | undefined;
  try {
    detail = errorText(asRecord(JSON.parse(body)));
  } catch {
    // Proxies answer with pages of their own.
    detail = body.trimStart().startsWith('<') ? undefined : body.trim();
  }
  const reason = response.statusMessage || STATUS_CODES[status];
  const text = [`HTTP ${status}${reason ? ` ${reason}` : ''}`, detail?.slice(0, LONGEST_ERROR_TEXT)];
  return new ModelFailure(text.filter(Boolean).join(': '), {
    status,
    isTemporary: isTemporaryStatus(status),
    retryAfterMs: retryAfter(response.headers['retry-after']),
  });
}

async function startOfBody(response: IncomingMessage): Promise<string> {
  let body = '';
  try {
    for await (const chunk of response) {
      body += String(chunk);
      if (body.length > LONGEST_ERROR_BODY) break;
    }
  } catch {
    // The status alone says enough.
  }
  return body;
}

function errorText(body: JsonRecord | undefined): string | undefined {
  const error = asRecord(body?.error);
  return [error?.message, body?.error, body?.message, body?.detail].find(
    (value): value is string => typeof value === 'string' && value !== '',
  );
}

function isTemporaryStatus(status: number): boolean {
  return status === 408 || status === 429 || (status >= 500 && status <= 599);
}

/** Either seconds or a date. */
function retryAfter(header: string | undefined): number | undefined {
  if (header === undefined) return undefined;
  const seconds = Number(header);
  const delay = Number.isNaN(seconds) ? Date.parse(header) - Date.now() : seconds * 1_000;
  return Number.isNaN(delay) ? undefined : Math.max(0, delay);
}

/** Servers may repeat the key that they refuse, and the message goes to the history and to every client. */
function withoutKey(error: unknown, apiKey: string | undefined): ModelFailure {
  const failure = error instanceof ModelFailure ? error : networkFailure(error);
  if (apiKey !== undefined && apiKey !== '') failure.message = failure.message.replaceAll(apiKey, '***');
  return failure;
}

function networkFailure(error: unknown): ModelFailure {
  // A name with several addresses gives one error for each, and no text of its own.
  const cause = error instanceof AggregateError ? error.errors[0] : error;
  const message = cause instanceof Error && cause.message !== '' ? cause.message : String(cause);
  // An address or a key that can't be sent at all will not work later either.
  return new ModelFailure(`Network error: ${message}`, { isTemporary: !(cause instanceof TypeError), cause });
}

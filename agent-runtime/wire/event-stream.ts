import { request as httpRequest, type IncomingMessage, STATUS_CODES } from 'node:http';
import { request as httpsRequest } from 'node:https';
import { asRecord, type JsonRecord, parseJsonRecord } from '../../contracts/common.ts';
import { failureCode } from '../../node/failure.ts';
import { ModelFailure } from './model-failure.ts';

/**
 * Posts a JSON body and yields the records of the server's event stream one by one. There is no time limit here,
 * because a local model may read a long conversation for many minutes before its first word. The system's own probes
 * detect a dead connection.
 */

const PROBE_AFTER_MS = 30_000;
const LONGEST_ERROR_BODY = 64 * 1024;
const LONGEST_ERROR_TEXT = 2_000;
/**
 * For servers that need no key, people often enter a single letter. Removing it from messages would damage other words.
 */
const SHORTEST_REAL_KEY = 8;
const END = '[DONE]';
/** How long the rest of an answer may take to arrive before its connection is closed. */
const LONGEST_REST_MS = 1_000;

export interface EventStreamRequest {
  url: string;
  /** Headers in addition to those of every request. One of them carries the key. */
  headers: Record<string, string>;
  apiKey: string | undefined;
  body: JsonRecord;
  signal: AbortSignal;
}

export async function* postForEvents(request: EventStreamRequest): AsyncGenerator<JsonRecord> {
  let response: IncomingMessage | undefined;
  let hasFailed = false;
  try {
    response = await post(request);
    const status = response.statusCode ?? 0;
    if (status < 200 || status > 299) throw await refusal(response);
    for await (const data of eventData(response)) {
      if (data === END) return;
      yield parseEvent(data);
    }
  } catch (error) {
    hasFailed = true;
    throw withoutKey(error, request.apiKey);
  } finally {
    if (hasFailed) response?.destroy();
    else if (response) readRest(response);
  }
}

/**
 * Reads the response to its end, so that the connection can serve the next request too. The reader of the events
 * doesn't wait for this.
 */
function readRest(response: IncomingMessage): void {
  if (response.readableEnded) return;
  const timer = setTimeout(() => response.destroy(), LONGEST_REST_MS);
  response.on('error', () => {});
  response.once('close', () => clearTimeout(timer)).resume();
}

function post(options: EventStreamRequest): Promise<IncomingMessage> {
  const { url, body, signal } = options;
  // Cutting a long text can leave half a character. Many servers refuse that, and would do so with every later request.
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
      // The connection was kept from the previous request, and the server had just closed it.
      if (request.reusedSocket && failureCode(error) === 'ECONNRESET') resolve(post(options));
      else reject(error);
    });
    request.end(text);
  });
}

/** Returns the header in which most servers expect their key. */
export function bearer(apiKey: string | undefined): Record<string, string> {
  return apiKey === undefined ? {} : { authorization: `Bearer ${apiKey}` };
}

/** Yields the `data` of each event. A body without any events isn't an answer and says what is wrong. */
async function* eventData(response: IncomingMessage): AsyncGenerator<string> {
  const decoder = new TextDecoder();
  let held = '';
  let otherText: string | undefined = '';
  for await (const chunk of response.iterator({ destroyOnReturn: false })) {
    held += decoder.decode(chunk as Buffer, { stream: true });
    const lines = held.split('\n');
    held = lines.pop() ?? '';
    for (const line of lines) {
      if (line.startsWith('data:')) {
        otherText = undefined;
        yield line.slice('data:'.length).trim();
      } else if (otherText !== undefined && otherText.length < LONGEST_ERROR_BODY) {
        otherText += `${line}\n`;
      }
    }
  }
  if (held.startsWith('data:')) yield held.slice('data:'.length).trim();
  else if (otherText !== undefined) throw noEvents(otherText + held);
}

function noEvents(text: string): ModelFailure {
  const body = text.trim();
  const lines = body.split('\n');
  // The server only sent signs of life and then closed the connection.
  if (body !== '' && lines.every((line) => /^(?::|event:|id:|retry:|\s*$)/.test(line))) return ModelFailure.cutOff();
  const answer = parseJsonRecord(body);
  if (answer) return streamFailure(answer.error ?? answer);
  if (body !== '' && !body.startsWith('<')) return streamFailure(body);
  return new ModelFailure(
    `The address answers with ${body === '' ? 'nothing' : 'a web page'} where a model's answer should be. Check the base URL: it may need "/v1" at its end`,
  );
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

/** Turns an error that the server sends instead of an answer, or in the middle of one, into a failure. */
export function streamFailure(error: unknown): ModelFailure {
  const kinds = kindsOf(error);
  const text = (errorText({ error }) ?? JSON.stringify(error)).slice(0, LONGEST_ERROR_TEXT);
  const isPassing = /overloaded|rate.?limit|server.?error|api_error|unavailable|timeout/i.test(kinds.join(' '));
  const isRefused = /invalid|image/i.test(kinds.join(' '));
  const status = kinds.map(Number).find((kind) => kind >= 400 && kind <= 599) ?? (isRefused ? 400 : undefined);
  return new ModelFailure(kinds.length === 0 ? text : `${kinds[0]}: ${text}`, {
    status,
    isTemporary: (isPassing || isTemporaryStatus(status)) && !isUsedUp(kinds),
  });
}

/** Some servers identify an error by a number, others by a word. */
function kindsOf(error: unknown): unknown[] {
  const { code, type, status } = asRecord(error) ?? {};
  return [code, type, status].filter((kind) => kind !== undefined && kind !== null && kind !== 'error');
}

/** Servers use the same status for too many requests and for an account without credit. */
function isUsedUp(kinds: readonly unknown[]): boolean {
  return /insufficient_(quota|balance|credit)|exceeded_current_quota|billing/i.test(kinds.join(' '));
}

async function refusal(response: IncomingMessage): Promise<ModelFailure> {
  const status = response.statusCode ?? 0;
  const text = await startOfBody(response);
  const body = parseJsonRecord(text);
  // Proxies answer with HTML pages of their own.
  const detail = body ? errorText(body) : text.trimStart().startsWith('<') ? undefined : text.trim();
  const reason = response.statusMessage || STATUS_CODES[status];
  const parts = [`HTTP ${status}${reason ? ` ${reason}` : ''}`, detail?.slice(0, LONGEST_ERROR_TEXT)];
  return new ModelFailure(parts.filter(Boolean).join(': '), {
    status,
    isTemporary: isTemporaryStatus(status) && !isUsedUp(kindsOf(body?.error)),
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
  return [error?.message, error?.msg, body?.error, body?.message, body?.msg, body?.detail].find(
    (value): value is string => typeof value === 'string' && value !== '',
  );
}

function isTemporaryStatus(status = 0): boolean {
  return status === 408 || status === 429 || (status >= 500 && status <= 599);
}

/** The header contains either seconds or a date. */
function retryAfter(header: string | undefined): number | undefined {
  if (header === undefined) return undefined;
  const seconds = Number(header);
  const delay = Number.isNaN(seconds) ? Date.parse(header) - Date.now() : seconds * 1_000;
  return Number.isNaN(delay) ? undefined : Math.max(0, delay);
}

/** Servers may quote the key that they refuse, and the message goes to the history and to every client. */
function withoutKey(error: unknown, apiKey: string | undefined): ModelFailure {
  const failure = error instanceof ModelFailure ? error : networkFailure(error);
  if (apiKey === undefined || apiKey === '') return failure;
  const literal = apiKey.replace(/\W/g, '\\$&');
  const pattern = apiKey.length < SHORTEST_REAL_KEY ? `(?<!\\w)${literal}(?!\\w)` : literal;
  failure.message = failure.message.replace(new RegExp(pattern, 'g'), '***');
  return failure;
}

function networkFailure(error: unknown): ModelFailure {
  // If a host name has several addresses, there is one error for each, and the error around them has no text.
  const cause = error instanceof AggregateError ? error.errors[0] : error;
  const message = cause instanceof Error && cause.message !== '' ? cause.message : String(cause);
  // If the address or the key is malformed, trying again won't help.
  return new ModelFailure(`Network error: ${message}`, { isTemporary: !(cause instanceof TypeError), cause });
}

import { request as httpRequest, type IncomingMessage, STATUS_CODES } from 'node:http';
import { request as httpsRequest } from 'node:https';
import { asRecord, type JsonRecord, parseJsonRecord } from '../../contracts/common.ts';
import { failureCode } from '../../node/failure.ts';
import { networkReason, unpacked } from '../../node/http-text.ts';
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
/** What `postForEvents` yields last if the server itself says that the stream is complete. */
export const STREAM_END: JsonRecord = {};
/** The members with which the four protocols send an answer in one piece. */
const ANSWER_MEMBERS = ['choices', 'output', 'content', 'candidates'];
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
      if (data === END) {
        yield STREAM_END;
        return;
      }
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
  // Cutting a long text can leave half a character, and the output of a tool can have zeros in it. Many servers refuse
  // that, and would do so with every later request.
  const text = Buffer.from(
    JSON.stringify(body, (_key, value) =>
      typeof value === 'string' ? value.toWellFormed().replaceAll('\0', '\ufffd') : value,
    ),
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

/**
 * Yields the `data` of each event. A server that doesn't stream sends its complete answer as one JSON text. Any other
 * body without events says what is wrong.
 */
async function* eventData(response: IncomingMessage): AsyncGenerator<string> {
  const decoder = new TextDecoder();
  let held = '';
  let otherText: string | undefined = '';
  const body = await unpacked(response);
  for await (const chunk of body.iterator({ destroyOnReturn: false })) {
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
  if (held.startsWith('data:')) {
    const rest = held.slice('data:'.length).trim();
    // Some proxies end the stream in an orderly way when the server behind them is gone.
    if (rest !== END && parseJson(rest) === undefined) throw ModelFailure.cutOff();
    yield rest;
  } else if (otherText !== undefined) yield* wholeAnswer(otherText + held);
}

function* wholeAnswer(text: string): Generator<string> {
  const body = parseJson(text);
  const answers = (Array.isArray(body) ? body : [body]).map(asRecord);
  const isAnswer = (answer: JsonRecord | undefined) =>
    !answer?.error && ANSWER_MEMBERS.some((name) => Array.isArray(answer?.[name]));
  if (!answers.every(isAnswer) || answers.length === 0) throw noEvents(text);
  yield* answers.map((answer) => JSON.stringify(answer));
}

function noEvents(text: string): ModelFailure {
  const body = text.trim();
  const lines = body.split('\n');
  // The server only sent signs of life and then closed the connection.
  if (body !== '' && lines.every((line) => /^(?::|event:|id:|retry:|\s*$)/.test(line))) return ModelFailure.cutOff();
  const answer = parseJsonRecord(body);
  if (answer) return streamFailure(answer.error ?? answer.base_resp ?? answer);
  if (body !== '' && !body.startsWith('<')) return streamFailure(body);
  return new ModelFailure(
    body === ''
      ? 'The address answers, but says nothing. Check the base URL, which may need "/v1" at its end'
      : 'The address answers with a web page. Check the network and the base URL, which may need "/v1" at its end',
  );
}

function parseEvent(data: string): JsonRecord {
  let event: JsonRecord | undefined;
  try {
    event = asRecord(JSON.parse(data));
  } catch (cause) {
    throw new ModelFailure(`The model server sent an event that is no JSON: ${data.slice(0, 200)}`, { cause });
  }
  const { base_resp: state } = event ?? {};
  const isError = event?.type === 'error' || isPlainError(event);
  // Some servers add an empty error to every event.
  const error = event?.error || (isError ? event : asRecord(state)?.status_code ? state : undefined);
  if (error) throw streamFailure(error);
  return event ?? {};
}

/** Some servers send nothing but a code and a text. Others add both to every event, with the code 0. */
function isPlainError(event: JsonRecord | undefined): boolean {
  const isAnswer = event?.type !== undefined || ANSWER_MEMBERS.some((name) => event?.[name] !== undefined);
  const code = String(event?.code ?? event?.error_code ?? 0);
  return !isAnswer && !['0', '200', ''].includes(code) && errorText(event) !== undefined;
}

/** Turns an error that the server sends instead of an answer, or in the middle of one, into a failure. */
export function streamFailure(error: unknown): ModelFailure {
  const kinds = kindsOf(error);
  const text = (errorText(error) ?? JSON.stringify(error)).slice(0, LONGEST_ERROR_TEXT);
  const isPassing =
    /overloaded|rate.?limit|server.?error|api_error|unavailable|timeout/i.test(kinds.join(' ')) ||
    /try again later|稍后.{0,3}试/i.test(text);
  const isRefused = /invalid|image/i.test(kinds.join(' '));
  const status = kinds.map(Number).find((kind) => kind >= 400 && kind <= 599) ?? (isRefused ? 400 : undefined);
  return new ModelFailure(kinds.length === 0 ? text : `${kinds[0]}: ${text}`, {
    status,
    isTemporary: isPassing || isTemporaryStatus(status),
    retryAfterMs: toldDelay(text),
    words: [...kinds, text].join(' '),
  });
}

/** Some servers identify an error by a number, others by a word. */
function kindsOf(error: unknown): unknown[] {
  const { code, type, status, status_code, innererror } = asRecord(error) ?? {};
  return [code, type, status, status_code, asRecord(innererror)?.code].filter(
    (kind) => kind !== undefined && kind !== null && kind !== 'error',
  );
}

/** Firewalls in front of a service also refuse texts, for example the commands of an agent. */
const FIREWALL_PAGE = /^\s*<.*(submitting a certain word or phrase|安全威胁.{0,20}阻断)/s;

async function refusal(response: IncomingMessage): Promise<ModelFailure> {
  const status = response.statusCode ?? 0;
  const { location } = response.headers;
  if (location !== undefined && status < 400) {
    return new ModelFailure(`The address leads to ${location}. Check the network and the base URL.`, { status });
  }
  const text = await startOfBody(response);
  const body = parseJson(text);
  // Proxies answer with HTML pages of their own.
  const detail = asRecord(body) || Array.isArray(body) ? errorText(body) : text.trimStart().startsWith('<') ? '' : text;
  const kinds = [...kindsOf(asRecord(body)?.error), ...kindsOf(body)];
  const reason = response.statusMessage || STATUS_CODES[status];
  const words = detail?.trim().slice(0, LONGEST_ERROR_TEXT) ?? '';
  const parts = [`HTTP ${status}${reason ? ` ${reason}` : ''}`, words];
  return new ModelFailure(parts.filter(Boolean).join(': '), {
    status,
    isTemporary: isTemporaryStatus(status),
    retryAfterMs: retryAfter(response.headers['retry-after']) ?? toldDelay(words),
    words: [...kinds, words].join(' '),
    refused: FIREWALL_PAGE.test(text) ? 'content' : undefined,
  });
}

async function startOfBody(response: IncomingMessage): Promise<string> {
  let body = '';
  try {
    for await (const chunk of await unpacked(response)) {
      body += String(chunk);
      if (body.length > LONGEST_ERROR_BODY) break;
    }
  } catch {
    // The status alone says enough.
  }
  return body;
}

const TEXT_MEMBERS = ['error', 'message', 'msg', 'detail', 'errors', 'error_msg', 'status_msg', 'base_resp'];

/** Finds the server's words, which may be in members of many names and in lists. */
function errorText(error: unknown): string | undefined {
  if (typeof error === 'string') return error || undefined;
  if (Array.isArray(error)) return error.flatMap((item) => errorText(item) ?? []).join('; ') || undefined;
  const record = asRecord(error);
  if (!record) return undefined;
  const text = TEXT_MEMBERS.map((name) => errorText(record[name])).find(Boolean);
  const place = Array.isArray(record.loc) ? `${record.loc.join('.')}: ` : '';
  // A service that only passes requests on quotes the one that refused.
  const { raw } = asRecord(record.metadata) ?? {};
  const quoted = typeof raw === 'string' ? `: ${errorText(parseJson(raw)) ?? raw}` : '';
  return text && place + text + quoted;
}

function parseJson(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    return undefined;
  }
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

const UNITS: Record<string, number> = { ms: 1, s: 1_000, m: 60_000, h: 3_600_000, 秒: 1_000, 分: 60_000 };

/** Some servers say only in words when to try again, such as "in 1m2.5s" or "20 秒后重试". */
function toldDelay(text: string): number | undefined {
  const [, english, chinese] =
    /(?:retry|try again)\D{0,30}((?:\d[\d.]* ?(?:ms|[smh])[a-z]* ?)+)|((?:\d[\d.]* ?[秒分]钟? ?)+)[^,.，。]{0,6}[重再]试/i.exec(
      text,
    ) ?? [];
  const parts = [...(english ?? chinese ?? '').matchAll(/([\d.]+) ?(ms|[smh秒分])/gi)];
  const delay = parts.reduce((sum, [, count, unit = '']) => sum + Number(count) * (UNITS[unit.toLowerCase()] ?? 0), 0);
  return delay > 0 ? delay : undefined;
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
  // If the address or the key is malformed, trying again won't help.
  return new ModelFailure(`Network error: ${networkReason(error)}`, {
    isTemporary: !(error instanceof TypeError),
    cause: error,
  });
}

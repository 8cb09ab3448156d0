import { once } from 'node:events';
import { createServer, type IncomingMessage, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { setTimeout as delay } from 'node:timers/promises';

/**
 * A model server for tests and for trying things out by hand: it speaks the chat-completions stream and plays a script.
 *
 *     const server = await startModelServer([{ toolCalls: [{ name: 'bash', arguments: { command: 'ls' } }] }, { text: 'Done.' }]);
 *     // models.json: { providers: { test: { baseUrl: server.baseUrl, api: 'openai-completions', apiKey: 'any', models: [{ id: 'm' }] } } }
 *     await server.close();
 */

export interface ScriptedAnswer {
  reasoning?: string;
  text?: string;
  /**
   * Arguments given as a text are sent unchanged, whether or not they are valid JSON. Calls without an id become
   * "call_0", "call_1" and so on.
   */
  toolCalls?: { id?: string; name: string; arguments?: object | string }[];
  /** Sent unchanged after everything else, to imitate the habits of particular servers. */
  deltas?: object[];
  /** Sent instead of everything else, for other wire protocols. "DONE" is the end of the stream in so many words. */
  events?: (object | 'DONE')[];
  /**
   * The length of the pieces into which the stream is split, and their speed. By default, everything is sent at once.
   */
  pieceLength?: number;
  piecesPerSecond?: number;
  /** After this number of pieces, the rest waits for `hurry`. */
  heldAfter?: number;
  finishReason?: string;
  /** The numbers of prompt and completion tokens. Without them, the server reports none. */
  usage?: [number, number];
  /** Closes the connection instead of ending the answer. */
  isCut?: boolean;
  /** Repeats the text until the client disconnects. */
  isEndless?: boolean;
  /** Refuses the request with this status instead. */
  status?: number;
  error?: string;
  /** The complete body of the refusal, in place of `error`. */
  body?: object;
  retryAfter?: number;
}

export interface ChatRequest {
  /** Relative to "/v1". */
  path: string;
  model: string;
  messages: { role: string; content: unknown; [member: string]: unknown }[];
  tools?: { function: { name: string } }[];
  [member: string]: unknown;
}

/** Either the answers in order, or a function that returns the answer to a request. */
export type Script = ScriptedAnswer[] | ((request: ChatRequest) => ScriptedAnswer);

export interface ModelServer {
  /** Ends with "/v1". */
  baseUrl: string;
  /** All chat requests so far. */
  requests: ChatRequest[];
  /** Replaces the rest of the script. */
  play(script: Script): void;
  /** Sends the rest of the current answer at once. */
  hurry(): void;
  close(): Promise<void>;
}

export async function startModelServer(
  script: Script,
  { port = 0, apiKey, models = ['scripted'] }: { port?: number; apiKey?: string; models?: (string | object)[] } = {},
): Promise<ModelServer> {
  const requests: ChatRequest[] = [];
  let current = script;
  let pacing = new AbortController();
  const answer = async (request: IncomingMessage, response: ServerResponse) => {
    const { authorization, 'x-api-key': key = authorization, 'x-goog-api-key': sent = key ?? 'none' } = request.headers;
    const path = request.url?.replace(/^\/v1/, '') ?? '';
    if (apiKey !== undefined && sent !== apiKey && sent !== `Bearer ${apiKey}`) {
      refuse(response, { status: 401, error: `Incorrect API key provided: ${sent}` });
    } else if (request.method === 'POST') {
      const body = { ...((await readJson(request)) as ChatRequest), path };
      requests.push(body);
      const next = (typeof current === 'function' ? current(body) : current.shift()) ?? { text: 'The script is over.' };
      pacing = new AbortController();
      if (next.events) playEvents(next.events, response);
      else await play(next, body.model, response, pacing.signal);
    } else if (path.startsWith('/models')) {
      sendJson(response, 200, {
        object: 'list',
        data: models.map((model) => (typeof model === 'object' ? model : { id: model, object: 'model' })),
      });
    } else {
      refuse(response, { status: 404, error: `No such route: ${request.url}` });
    }
  };
  const server = createServer((request, response) => {
    answer(request, response).catch((error) => response.destroy(error));
  });
  await new Promise<void>((resolve) => server.listen(port, '127.0.0.1', resolve));
  return {
    baseUrl: `http://127.0.0.1:${(server.address() as AddressInfo).port}/v1`,
    requests,
    play: (next) => {
      current = next;
    },
    hurry: () => pacing.abort(),
    close: () =>
      new Promise((resolve) => {
        server.close(() => resolve());
        server.closeAllConnections();
      }),
  };
}

function playEvents(events: readonly (object | 'DONE')[], response: ServerResponse): void {
  response.writeHead(200, { 'content-type': 'text/event-stream' });
  response.end(events.map((event) => `data: ${event === 'DONE' ? '[DONE]' : JSON.stringify(event)}\n\n`).join(''));
}

async function play(
  answer: ScriptedAnswer,
  model: string,
  response: ServerResponse,
  pacing: AbortSignal,
): Promise<void> {
  if (answer.status !== undefined) {
    refuse(response, answer);
    return;
  }
  response.writeHead(200, { 'content-type': 'text/event-stream' });
  const send = (members: object) =>
    response.write(
      `data: ${JSON.stringify({ id: 'chatcmpl-0', object: 'chat.completion.chunk', model, ...members })}\n\n`,
    );
  const sendDelta = (delta: object) => send({ choices: [{ index: 0, delta, finish_reason: null }] });

  const startedAt = performance.now();
  let sent = 0;
  const deltas = answer.isEndless ? repeat(deltasOf(answer)) : deltasOf(answer);
  for (const delta of deltas) {
    if (sent === answer.heldAfter && !pacing.aborted) await once(pacing, 'abort');
    const ahead =
      (sent / (answer.piecesPerSecond ?? Number.POSITIVE_INFINITY)) * 1_000 - (performance.now() - startedAt);
    if (ahead > 0) await delay(ahead, undefined, { signal: pacing }).catch(() => {});
    if (response.destroyed) return;
    sendDelta(delta);
    sent += 1;
  }
  if (answer.isCut) {
    // Everything written before still arrives.
    await new Promise((resolve) => response.write(': cut\n\n', resolve));
    response.destroy();
    return;
  }
  const finishReason = answer.finishReason ?? (answer.toolCalls ? 'tool_calls' : 'stop');
  send({ choices: [{ index: 0, delta: {}, finish_reason: finishReason }] });
  if (answer.usage) {
    const [prompt, completion] = answer.usage;
    send({ choices: [], usage: { prompt_tokens: prompt, completion_tokens: completion } });
  }
  response.end('data: [DONE]\n\n');
}

function* deltasOf(answer: ScriptedAnswer): Generator<object> {
  const { reasoning = '', text = '', toolCalls = [], deltas = [], pieceLength = 16 } = answer;
  for (const piece of piecesOf(reasoning, pieceLength)) yield { reasoning_content: piece };
  for (const piece of piecesOf(text, pieceLength)) yield { content: piece };
  for (const [index, call] of toolCalls.entries()) {
    const { id = `call_${index}`, name } = call;
    yield { tool_calls: [{ index, id, type: 'function', function: { name, arguments: '' } }] };
    const argumentText = typeof call.arguments === 'string' ? call.arguments : JSON.stringify(call.arguments ?? {});
    for (const piece of piecesOf(argumentText, pieceLength)) {
      yield { tool_calls: [{ index, function: { arguments: piece } }] };
    }
  }
  yield* deltas;
}

function* repeat(deltas: Iterable<object>): Generator<object> {
  const all = [...deltas];
  for (;;) yield* all;
}

function* piecesOf(text: string, length: number): Generator<string> {
  for (let start = 0; start < text.length; start += length) yield text.slice(start, start + length);
}

function refuse(
  response: ServerResponse,
  { status = 500, error = 'The script says no', body = { error: { message: error } }, retryAfter }: ScriptedAnswer,
): void {
  if (retryAfter !== undefined) response.setHeader('retry-after', retryAfter);
  sendJson(response, status, body);
}

function sendJson(response: ServerResponse, status: number, body: object): void {
  response.writeHead(status, { 'content-type': 'application/json' }).end(JSON.stringify(body));
}

async function readJson(request: IncomingMessage): Promise<unknown> {
  const chunks: Buffer[] = [];
  for await (const chunk of request) chunks.push(chunk as Buffer);
  return JSON.parse(Buffer.concat(chunks).toString('utf8'));
}

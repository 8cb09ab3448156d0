import { asRecord, type JsonRecord } from '../../contracts/common.ts';
import { type AppError, appError } from '../../contracts/errors.ts';
import type { RpcResponse } from '../../contracts/rpc.ts';
import { decodeText } from '../../contracts/text-encoding.ts';
import { failureText } from '../i18n/failure-text.ts';

/** Requests to the host. Every failure reaches the caller as an `AppError`, and nothing is retried automatically. */

export interface RequestOptions {
  readonly method?: string;
  /** Sent as JSON, unless it is form data. */
  readonly body?: unknown;
  readonly signal?: AbortSignal;
  readonly headers?: Readonly<Record<string, string>>;
}

export type HostFetch = (path: string, options?: RequestOptions) => Promise<Response>;

interface RequestContext {
  readonly category: AppError['category'];
  /** The conversation that the request concerns. */
  readonly sessionId?: string;
}

export interface RpcContext {
  readonly http: HostFetch;
  liveSessionId(conversationId: string): string | null;
}

/** The host itself answers these when the conversation has no running agent. */
const SESSIONLESS_COMMANDS = ['get_available_models', 'refresh_models'];

/** Returns the host's answer, or null if it isn't JSON. */
export async function requestJson<Answer>(
  http: HostFetch,
  path: string,
  options: RequestOptions,
  context: RequestContext,
): Promise<Answer> {
  const { response, text } = await request(http, path, options, context);
  const body = jsonIn(text);
  const answer = asRecord(body);
  const { sessionId, category } = context;
  if (!response.ok) {
    const { status } = response;
    const details = ['report', 'itemId', 'conversationId', 'work'].flatMap((key) =>
      answer?.[key] === undefined ? [] : [[key, answer[key]]],
    );
    throw appError({
      code: typeof answer?.code === 'string' && answer.code ? answer.code : 'http_error',
      category,
      message: String(answer?.error ?? `HTTP ${status}`),
      sessionId,
      retryable: status >= 500,
      diagnostics: { status, path, ...Object.fromEntries(details) },
    });
  }
  if (typeof answer?.error === 'string' && !('success' in answer)) {
    const { error: message } = answer;
    throw appError({ code: 'api_error', category, message, sessionId, retryable: false, diagnostics: { path } });
  }
  return body as Answer;
}

/** Returns the text of a cited file. `stale` means that the file has changed since it was cited. */
export async function fetchCitationResourceText(
  http: HostFetch,
  url: string,
  context: RequestContext,
): Promise<{ content: string; stale: boolean }> {
  const { response, text: content } = await request(http, url, {}, context, async (answer) => {
    const bytes = new Uint8Array(await answer.arrayBuffer());
    return decodeText(bytes) ?? new TextDecoder().decode(bytes);
  });
  const { status, headers } = response;
  if (!response.ok) {
    throw appError({
      code: headers.get('X-Citation-Error') || 'http_error',
      category: context.category,
      message: `HTTP ${status}`,
      sessionId: context.sessionId,
      retryable: status >= 500,
      diagnostics: { status, path: url },
    });
  }
  return { content, stale: headers.get('X-Citation-Resource-Stale') === '1' };
}

/** Sends a command to the agent that currently runs for its conversation. */
export async function sendRpcCommand(
  { http, liveSessionId }: RpcContext,
  { sessionId, ...command }: JsonRecord & { type: string; sessionId?: string },
): Promise<RpcResponse> {
  const boundSession = sessionId && liveSessionId(sessionId);
  if (sessionId && !boundSession && !SESSIONLESS_COMMANDS.includes(command.type)) {
    const message = '请先激活此会话。';
    throw appError({ code: 'conversation_not_active', category: 'session', message, sessionId, retryable: false });
  }
  const body = boundSession ? { ...command, sessionId: boundSession } : command;
  const context = { category: 'session', sessionId } as const;
  const response = await requestJson<RpcResponse | null>(http, '/api/rpc', { method: 'POST', body }, context);
  // Without a reply, something other than the host has answered, such as a proxy's login page.
  if (response && response.success !== false) return response;
  const message = String(response?.error ?? 'RPC command failed');
  const isUnknown = response?.delivery === 'unknown' || message.startsWith('RPC command timed out:');
  throw appError({
    ...context,
    code: isUnknown ? 'delivery_unknown' : 'rpc_command_failed',
    message,
    retryable: false,
    diagnostics: { command: command.type },
  });
}

export function isAppError(cause: unknown): cause is AppError {
  const error = asRecord(cause);
  return typeof error?.code === 'string' && typeof error.category === 'string';
}

/** Reads the whole answer here, because one that breaks off says as little about what happened as no answer. */
async function request(
  http: HostFetch,
  path: string,
  options: RequestOptions,
  { sessionId }: RequestContext,
  read = (response: Response) => response.text(),
): Promise<{ response: Response; text: string }> {
  try {
    const response = await http(path, options);
    return { response, text: await read(response) };
  } catch (cause) {
    if (isAppError(cause)) throw cause;
    throw appError({
      code: 'http_network_error',
      category: 'transport',
      message: failureText(cause),
      sessionId,
      retryable: true,
      diagnostics: { path },
    });
  }
}

function jsonIn(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    return null;
  }
}

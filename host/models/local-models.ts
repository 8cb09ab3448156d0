import { asRecord } from '../../contracts/common.ts';
import { Failure } from '../../node/failure.ts';
import { getText, type TextAnswer } from '../../node/http-text.ts';
import { assertApiKey } from './api-key.ts';

/** Finds the models of a server that speaks the common chat-completions protocol, usually on the user's own machine. */

const TIMEOUT_MS = 5_000;
/** A longer text is no list of models. */
const MAXIMUM_BYTES = 4 * 1024 * 1024;

export interface LocalModelConnection {
  /** Without trailing slashes. */
  baseUrl: string;
  apiKey?: string;
}

export interface LocalModels {
  baseUrl: string;
  /** The context window is the one that the user has given the model before. */
  models: { id: string; name: string; contextWindow?: number }[];
}

/** Returns the address in its normal form, or throws with a text for the user. */
export function localModelConnection(input: { baseUrl: string; apiKey?: string }): LocalModelConnection {
  const address = input.baseUrl.trim();
  if (!URL.canParse(address)) throw new Failure('本地服务地址无效');
  const url = new URL(address);
  const isPlain = !url.username && !url.password && !/[?#]/.test(address);
  if (!/^https?:$/.test(url.protocol) || !isPlain) {
    throw new Failure('本地服务地址必须使用 HTTP 或 HTTPS，且不能包含凭据、查询参数或片段');
  }
  url.pathname = url.pathname.replace(/\/+$/, '') || '/v1';
  const apiKey = input.apiKey?.trim() ?? '';
  assertApiKey(apiKey);
  return { baseUrl: url.href.replace(/\/+$/, ''), ...(apiKey ? { apiKey } : {}) };
}

export async function discoverLocalModels(input: { baseUrl: string; apiKey?: string }): Promise<LocalModels> {
  const { baseUrl, apiKey } = localModelConnection(input);
  const { status, text } = await requestModelList(baseUrl, apiKey);
  if (status === 401 || status === 403) throw new Failure('本地模型服务需要鉴权，请填写有效的 API Key');
  if (status < 200 || status > 299) {
    throw new Failure(`获取模型列表失败（HTTP ${status}），请检查兼容接口地址是否包含 /v1`);
  }
  const { data } = asRecord(parseJson(text)) ?? {};
  if (!Array.isArray(data)) throw new Failure('本地模型服务未返回兼容的模型列表');
  const models = new Map<string, { id: string; name: string }>();
  for (const entry of data) {
    const { id, name } = asRecord(entry) ?? {};
    if (!isName(id) || /[\0-\x1f]/.test(id) || models.has(id)) continue;
    models.set(id, { id, name: isName(name) ? name : id });
  }
  return { baseUrl, models: [...models.values()] };
}

async function requestModelList(baseUrl: string, apiKey = ''): Promise<TextAnswer> {
  const headers: Record<string, string> = apiKey ? { Authorization: `Bearer ${apiKey}` } : {};
  const signal = AbortSignal.timeout(TIMEOUT_MS);
  const answer = await getText(`${baseUrl}/models`, { headers, signal, maximumBytes: MAXIMUM_BYTES }).catch(() => {});
  if (!answer || isRedirect(answer)) throw new Failure('无法连接本地模型服务，请确认服务已启动且地址可访问');
  return answer;
}

function isRedirect({ status }: TextAnswer): boolean {
  return status >= 300 && status <= 399;
}

function parseJson(text: string): unknown {
  try {
    return JSON.parse(text);
  } catch {
    throw new Failure('本地模型服务未返回有效的模型列表');
  }
}

function isName(value: unknown): value is string {
  return typeof value === 'string' && value.trim() !== '' && value.length <= 200;
}

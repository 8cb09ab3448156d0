import { join } from 'node:path';
import { asFiniteNumber, asRecord, isFilledText, type JsonRecord } from '../../contracts/common.ts';
import type { ModelReference } from '../../contracts/model.ts';
import { present } from '../../contracts/parser-kit.ts';
import { Failure } from '../../node/failure.ts';
import { mutateJson, readJsonObject, writeJsonAtomic } from '../../node/json-storage.ts';
import { sha256 } from '../../node/sha256.ts';
import { assertApiKey, MAXIMUM_API_KEY_LENGTH } from './api-key.ts';
import { type LocalModels, localModelConnection } from './local-models.ts';
import type { PiModels } from './pi-models.ts';

/** The wire protocols that a custom provider can use. */
export const PI_MODEL_APIS = [
  'openai-completions',
  'openai-responses',
  'anthropic-messages',
  'google-generative-ai',
] as const;

/** Takes the place of a key for servers that need none. */
const KEYLESS = 'dummy-credential';
const PROVIDER_ID = /^[a-z0-9][a-z0-9._-]{0,79}$/;

/** The user's input. Absent members count as empty. */
export interface PiModelInput {
  provider?: string;
  modelId?: string;
  api?: string;
  baseUrl?: string;
  apiKey?: string;
  name?: string;
  /** Numbers, or texts that contain numbers. */
  contextWindow?: unknown;
  maxTokens?: unknown;
  reasoning?: boolean;
  images?: unknown;
}

interface AddedModel {
  provider: string;
  modelId: string;
  api: string;
  baseUrl: string;
  apiKey: string;
  changes: JsonRecord;
}

type Credentials = Pick<
  PiModels,
  'connectPiModelProvider' | 'ensurePiModelProviderConfigured' | 'removePiModelProviderCredential'
>;

/**
 * Edits the user's own providers and models in `models.json`, which the agent runtime reads. Everything else in the
 * file stays. Keys are stored by the model library and never written to this file.
 */
export class PiModelConfig {
  private readonly file: string;
  private readonly credentials: Credentials;

  constructor(agentDirectory: string, credentials: Credentials) {
    this.file = join(agentDirectory, 'models.json');
    this.credentials = credentials;
  }

  readModelsConfig(): { path: string; config: JsonRecord; providers: JsonRecord } {
    const config = readJsonObject(this.file, { providers: {} });
    const providers = asRecord(config.providers ?? {});
    if (!providers) throw new Failure('Invalid model providers');
    for (const value of Object.values(providers)) {
      const entry = asRecord(value);
      if (!entry) throw new Failure('Corrupt model provider configuration', { status: 409 });
      const { models = [] } = entry;
      if (!Array.isArray(models) || !models.every((model) => isFilledText(asRecord(model)?.id))) {
        throw new Failure('Corrupt model definitions', { status: 409 });
      }
    }
    return { path: this.file, config, providers };
  }

  async addPiModel(input: PiModelInput): Promise<ModelReference> {
    const model = addedModel(input);
    return mutateJson(this.file, async () => {
      this.define(model, {});
      await this.connect(model);
      return referenceTo(model);
    });
  }

  /** Adds a model of a server that is identified only by its address. */
  async addLocalPiModel(input: PiModelInput): Promise<ModelReference> {
    const { baseUrl, apiKey = '' } = localModelConnection({ ...input, baseUrl: input.baseUrl ?? '' });
    const provider = localProvider(baseUrl);
    const model = addedModel({ ...input, provider, baseUrl, apiKey, api: 'openai-completions' });
    return mutateJson(this.file, async () => {
      const name = `Local · ${new URL(baseUrl).host}`;
      this.define(model, { name, apiKey: apiKey ? undefined : KEYLESS });
      if (!apiKey) await this.credentials.removePiModelProviderCredential(provider);
      await this.connect(model);
      return referenceTo(model);
    });
  }

  /** Returns the models of a local server, each with the context window that the user has given it. */
  withWindows({ baseUrl, models }: LocalModels): LocalModels {
    const known = modelsOf(asRecord(this.readModelsConfig().providers[localProvider(baseUrl)]) ?? {});
    const windowOf = (model: string) => asFiniteNumber(known.find(({ id }) => id === model)?.contextWindow);
    return {
      baseUrl,
      models: models.map((model) => ({ ...model, ...present({ contextWindow: windowOf(model.id) }) })),
    };
  }

  /** Changes one of the user's models, or overrides parts of a model that the provider already has. */
  async updatePiModel(input: PiModelInput): Promise<ModelReference> {
    const model = { provider: providerId(input.provider), modelId: input.modelId?.trim() ?? '' };
    if (!model.provider || !isModelId(model.modelId)) throw new Failure('模型标识无效');
    const emptied = (['contextWindow', 'maxTokens'] as const).filter((name) => input[name] === null);
    const changes = { ...modelChanges(input), ...Object.fromEntries(emptied.map((name) => [name, undefined])) };
    return mutateJson(this.file, () => {
      const { modelId } = model;
      this.edit(model.provider, (entry = {}) => {
        const models = modelsOf(entry);
        if (models.some(({ id }) => id === modelId)) {
          return { ...entry, models: models.map((known) => (known.id === modelId ? { ...known, ...changes } : known)) };
        }
        const overrides = asRecord(entry.modelOverrides) ?? {};
        const known = Object.hasOwn(overrides, modelId) ? asRecord(overrides[modelId]) : undefined;
        return { ...entry, modelOverrides: { ...overrides, [modelId]: { ...known, ...changes } } };
      });
      return referenceTo(model);
    });
  }

  async deletePiModel(provider: string, modelId: string): Promise<void> {
    const id = modelId.trim();
    await mutateJson(this.file, () =>
      this.edit(providerId(provider), (entry) => {
        if (!entry) throw new Failure('模型供应商不存在');
        const { models: _models, modelOverrides, ...others } = entry;
        const models = modelsOf(entry).filter((model) => model.id !== id);
        const { [id]: _override, ...overrides } = asRecord(modelOverrides) ?? {};
        const isKnown = models.length < modelsOf(entry).length || Object.hasOwn(asRecord(modelOverrides) ?? {}, id);
        if (!isKnown) throw new Failure('模型不存在或不可删除');
        return {
          ...others,
          ...(models.length > 0 ? { models } : {}),
          ...(Object.keys(overrides).length > 0 ? { modelOverrides: overrides } : {}),
        };
      }),
    );
  }

  /** Removes the provider with its models and its stored key. */
  async deletePiModelProvider(provider: string): Promise<void> {
    const id = providerId(provider);
    await mutateJson(this.file, async () => {
      if (!Object.hasOwn(this.readModelsConfig().providers, id)) throw new Failure('自定义模型供应商不存在');
      await this.credentials.removePiModelProviderCredential(id);
      this.edit(id, () => undefined);
    });
  }

  private define({ provider, modelId, baseUrl, api, changes }: AddedModel, local: JsonRecord): void {
    this.edit(provider, (entry = {}) => {
      const models = modelsOf(entry);
      const known = models.find(({ id }) => id === modelId);
      const others = models.filter(({ id }) => id !== modelId);
      return { ...entry, baseUrl, api, ...local, models: [...others, { ...known, id: modelId, ...changes }] };
    });
  }

  private async connect({ provider, apiKey }: AddedModel): Promise<void> {
    if (apiKey) await this.credentials.connectPiModelProvider(provider, apiKey);
    else await this.credentials.ensurePiModelProviderConfigured(provider);
  }

  /** `change` returns the provider's new entry, or nothing to remove it. */
  private edit(provider: string, change: (entry: JsonRecord | undefined) => JsonRecord | undefined): void {
    const { config, providers } = this.readModelsConfig();
    const entry = Object.hasOwn(providers, provider) ? asRecord(providers[provider]) : undefined;
    writeJsonAtomic(this.file, { ...config, providers: { ...providers, [provider]: change(entry) } });
  }
}

function localProvider(baseUrl: string): string {
  return `local-${sha256(baseUrl).slice(0, 12)}`;
}

function addedModel(input: PiModelInput): AddedModel {
  const provider = providerId(input.provider);
  if (!PROVIDER_ID.test(provider)) {
    throw new Failure('Provider ID 只能包含小写字母、数字、点、下划线和连字符');
  }
  const modelId = input.modelId?.trim() ?? '';
  if (!isModelId(modelId)) throw new Failure('Model ID 无效');
  const api = PI_MODEL_APIS.find((name) => name === input.api);
  if (!api) throw new Failure('不支持的 Pi API 类型');
  const baseUrl = input.baseUrl?.trim().replace(/\/+$/, '') ?? '';
  // No request is ever sent to an address that contains a password, and the address itself is visible to others.
  if (!URL.canParse(baseUrl) || new URL(baseUrl).username || new URL(baseUrl).password) {
    throw new Failure('API Base URL 无效');
  }
  if (!/^https?:$/.test(new URL(baseUrl).protocol)) throw new Failure('API Base URL 必须使用 HTTP 或 HTTPS');
  const apiKey = input.apiKey?.trim() ?? '';
  if (apiKey.length > MAXIMUM_API_KEY_LENGTH) throw new Failure('API Key 过长');
  assertApiKey(apiKey);
  return { provider, modelId, api, baseUrl, apiKey, changes: modelChanges(input) };
}

function modelChanges(input: PiModelInput): JsonRecord {
  const name = input.name?.trim() ?? '';
  if (name.length > 200) throw new Failure('显示名称过长');
  const contextWindow = numberOf(input.contextWindow);
  if (contextWindow !== undefined && !(Number.isInteger(contextWindow) && contextWindow > 0)) {
    throw new Failure('上下文窗口必须是正整数');
  }
  const maxTokens = numberOf(input.maxTokens);
  const isCount = maxTokens === undefined || (Number.isSafeInteger(maxTokens) && maxTokens > 0);
  if (!isCount || (maxTokens ?? 0) > (contextWindow ?? Number.POSITIVE_INFINITY)) {
    throw new Failure('最大输出必须是正整数且不能超过上下文窗口');
  }
  return {
    ...present({ name: name || undefined, contextWindow, maxTokens }),
    reasoning: input.reasoning === true,
    input: input.images === true ? ['text', 'image'] : ['text'],
  };
}

function numberOf(value: unknown): number | undefined {
  return value === undefined || value === null ? undefined : Number(value);
}

function providerId(provider = ''): string {
  return provider.trim().toLowerCase();
}

function isModelId(id: string): boolean {
  return id !== '' && id.length <= 200 && !/[\0-\x1f]/.test(id);
}

function modelsOf(entry: JsonRecord): JsonRecord[] {
  return Array.isArray(entry.models) ? entry.models.map(asRecord).filter((model) => model !== undefined) : [];
}

function referenceTo({ provider, modelId }: { provider: string; modelId: string }): ModelReference {
  return { provider, modelId, reference: `${provider}/${modelId}` };
}

import { dirname, join } from 'node:path';
import { asPositiveInteger, asRecord, asString, type JsonRecord, parseJsonRecord } from '../contracts/common.ts';
import type {
  LoginInteraction,
  ModelProvider,
  ModelRecord,
  ModelRefresh,
  ModelRuntime as ModelRuntimeContract,
  ProviderAuthStatus,
} from '../contracts/model-library.ts';
import { present } from '../contracts/parser-kit.ts';
import { getText, networkReason } from '../node/http-text.ts';
import { readJsonObject, replaceFileAtomic } from '../node/json-storage.ts';
import { type CatalogueFiles, ModelCatalogue, type Provider, readFetchedModels } from './model-catalogue.ts';
import { wireProtocol } from './wire/wire-protocols.ts';

const LONGEST_NAME = 200;
/** In bytes. */
const LONGEST_LIST = 16 * 1024 * 1024;

/**
 * The model library that the host loads. Keys are written to `auth.json` and nowhere else, not even to a backup,
 * because a key that was removed must be gone.
 */
export class ModelRuntime implements ModelRuntimeContract {
  private readonly files: CatalogueFiles;
  private readonly catalogue: ModelCatalogue;
  private error: string | undefined;

  static async create(options: { authPath: string; modelsPath: string }): Promise<ModelRuntime> {
    const runtime = new ModelRuntime({
      auth: options.authPath,
      models: options.modelsPath,
      fetched: join(dirname(options.modelsPath), 'fetched-models.json'),
    });
    await runtime.reloadConfig();
    return runtime;
  }

  private constructor(files: CatalogueFiles) {
    this.files = files;
    this.catalogue = new ModelCatalogue(files);
  }

  async reloadConfig(): Promise<void> {
    try {
      this.catalogue.reload();
      this.error = undefined;
    } catch (error) {
      this.error = networkReason(error);
    }
  }

  getError(): string | undefined {
    return this.error;
  }

  getProviders(): ModelProvider[] {
    return this.catalogue.providers.map(describe);
  }

  getProvider(providerId: string): ModelProvider | undefined {
    const provider = this.catalogue.provider(providerId);
    return provider && describe(provider);
  }

  getProviderAuthStatus(providerId: string): ProviderAuthStatus {
    const provider = this.catalogue.provider(providerId);
    return provider ? this.catalogue.authStatus(provider) : { configured: false };
  }

  getModels(providerId: string): ModelRecord[] {
    return this.catalogue.provider(providerId)?.models ?? [];
  }

  getAvailable(): ModelRecord[] {
    return this.catalogue.available().map(({ record }) => record);
  }

  listCredentials(): { providerId: string }[] {
    return this.catalogue.storedCredentials.map((providerId) => ({ providerId }));
  }

  async refresh({ allowNetwork, signal }: { allowNetwork: boolean; signal?: AbortSignal }): Promise<ModelRefresh> {
    const errors = new Map<string, Error>();
    const lists: Record<string, JsonRecord[]> = {};
    const asked = this.catalogue.providers.filter(
      (provider) => allowNetwork && provider.builtin && this.catalogue.authStatus(provider).configured,
    );
    await Promise.all(
      asked.map(async (provider) => {
        try {
          const key = this.catalogue.key(provider);
          lists[provider.id] = await fetchModels(provider, key, signal ?? new AbortController().signal);
        } catch (error) {
          if (!signal?.aborted) errors.set(provider.id, new Error(networkReason(error)));
        }
      }),
    );
    if (Object.keys(lists).length > 0) {
      const fetched = { ...readFetchedModels(this.files), ...lists };
      replaceFileAtomic(this.files.fetched, `${JSON.stringify(fetched, null, 2)}\n`);
    }
    await this.reloadConfig();
    return { errors, aborted: signal?.aborted ?? false };
  }

  async login(providerId: string, _method: 'api_key', interaction: LoginInteraction): Promise<void> {
    const provider = this.catalogue.provider(providerId);
    if (!provider) throw new Error(`Unknown provider: ${providerId}`);
    const key = (await interaction.prompt({ type: 'secret', message: `API key for ${provider.name}` })).trim();
    if (key === '') throw new Error('The API key is empty');
    this.changeCredentials((credentials) => ({ ...credentials, [providerId]: { type: 'api_key', key } }));
  }

  async logout(providerId: string): Promise<void> {
    this.changeCredentials(({ [providerId]: _removed, ...others }) => others);
  }

  private changeCredentials(change: (credentials: Record<string, unknown>) => Record<string, unknown>): void {
    const credentials = change(readJsonObject(this.files.auth));
    replaceFileAtomic(this.files.auth, `${JSON.stringify(credentials, null, 2)}\n`);
    this.catalogue.reload();
  }
}

function describe(provider: Provider): ModelProvider {
  return { id: provider.id, name: provider.name, auth: { apiKey: { login: true } } };
}

async function fetchModels(
  { api, builtin, baseUrl }: Provider,
  key: string | undefined,
  signal: AbortSignal,
): Promise<JsonRecord[]> {
  const protocol = wireProtocol(api);
  if (!protocol) throw new Error(`Unknown wire protocol: ${api}`);
  const { status, reason, text } = await getText(protocol.modelList(baseUrl), {
    headers: protocol.headers(key),
    signal,
    maximumBytes: LONGEST_LIST,
  });
  if (status < 200 || status > 299) throw new Error(`HTTP ${status} ${reason}`);
  const body = parseJsonRecord(text);
  const list = body?.data ?? body?.models;
  const models = (Array.isArray(list) ? list : []).flatMap((item) => {
    const model = listedModel(asRecord(item) ?? {});
    return builtin?.isChatModel(model.id) ? model : [];
  });
  if (models.length === 0) throw new Error('The provider named no model');
  return models.sort((one, other) => (one.id < other.id ? -1 : 1));
}

/** Reads what a provider says about a model. Each provider uses names of its own. */
function listedModel(model: JsonRecord): JsonRecord & { id: string } {
  const capabilities = asRecord(model.capabilities);
  const isSupported = (capability: unknown) => asRecord(capability)?.supported;
  const thinking = asRecord(capabilities?.thinking);
  const kinds = asRecord(thinking?.types);
  const reasoning = isSupported(thinking) ?? model.thinking;
  return {
    id: String(model.id ?? model.name).replace(/^models\//, ''),
    ...present({
      name: asString(model.display_name ?? model.displayName, LONGEST_NAME),
      contextWindow: asPositiveInteger(model.max_input_tokens ?? model.inputTokenLimit),
      maxTokens: asPositiveInteger(model.max_tokens ?? model.outputTokenLimit),
      reasoning: typeof reasoning === 'boolean' ? reasoning : undefined,
      input: isSupported(capabilities?.image_input) === false ? ['text'] : undefined,
      thinkingKinds: kinds && Object.keys(kinds).filter((kind) => isSupported(kinds[kind]) === true),
    }),
  };
}

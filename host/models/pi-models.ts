/*
 * Lists providers and models, refreshes the model catalogue, and stores or removes API keys, with
 * the runtime reached through `use`. Methods that change something call `assertHostWriter` first;
 * the two lists and the check for a configured provider don't. Provider ids from callers are
 * trimmed and looked up with `knownProvider`, so an unknown one ends in a failure before a login
 * or logout starts. Summaries are built anew for each call from the runtime and models.json. The
 * only changing state kept here is the refresh in progress.
 */
import { join } from 'node:path';
import { asRecord, type JsonRecord } from '../../contracts/common.ts';
import type { AvailableModel, ProviderSummary, RefreshedModels } from '../../contracts/model.ts';
import type { ModelProvider, ModelRuntime } from '../../contracts/model-library.ts';
import { present } from '../../contracts/parser-kit.ts';
import { Failure } from '../../node/failure.ts';
import { readJsonObject } from '../../node/json-storage.ts';
import { assertHostWriter } from '../../node/write-lease.ts';
import { assertApiKey, MAXIMUM_API_KEY_LENGTH } from './api-key.ts';
import type { PiModelRuntime } from './pi-model-runtime.ts';

/**
 * The providers share this limit, because one signal is passed for the whole refresh.
 */
const REFRESH_TIMEOUT_MS = 15_000;

/**
 * The providers and models from which a user can choose, and their keys. A key can be stored but never read back.
 * Failures have messages for the user.
 */
export class PiModels {
  private readonly agentDirectory: string;
  private readonly runtime: PiModelRuntime;
  /**
   * Set while a refresh runs and undefined otherwise, so its presence alone decides whether a new
   * one starts.
   */
  private refreshing: Promise<RefreshedModels> | undefined;

  constructor(agentDirectory: string, runtime: PiModelRuntime) {
    this.agentDirectory = agentDirectory;
    this.runtime = runtime;
  }

  listPiModelProviders(): Promise<ProviderSummary[]> {
    return this.runtime.use((runtime) => {
      // `summarize` looks the provider up again, so the name used for sorting is already replaced
      // by the id where it was empty.
      const summaries = runtime.getProviders().map(({ id }) => this.summarize(runtime, id));
      return summaries.sort((first, second) => first.name.localeCompare(second.name));
    });
  }

  listAvailablePiModels(): Promise<AvailableModel[]> {
    return this.runtime.use(availableModels);
  }

  /** Asks the providers for their models. Callers that come meanwhile get the same answer. */
  async refreshPiModels(): Promise<RefreshedModels> {
    assertHostWriter(this.agentDirectory);
    // Two calls at the same time share one promise, since `??=` starts a refresh only if none is
    // running. `finally` clears the field after a failure too, so a later call tries again and
    // doesn't get the old error.
    this.refreshing ??= this.refresh().finally(() => {
      this.refreshing = undefined;
    });
    return this.refreshing;
  }

  /** Nobody who needs the models waits for this, because a provider may take long to answer, or never do. */
  private async refresh(): Promise<RefreshedModels> {
    // The callback hands out the runtime itself, so the network call below runs after `use` has
    // returned and not inside it.
    const library = await this.runtime.use((runtime) => runtime);
    const signal = AbortSignal.timeout(REFRESH_TIMEOUT_MS);
    const { errors, aborted } = await library.refresh({ allowNetwork: true, force: true, signal });
    // Errors that the library reports per provider don't reject the refresh but become part of its
    // result. A timeout adds an entry without a provider: two failed providers and a timeout give
    // three entries.
    const failures = [
      ...[...errors].map(([provider, { message }]) => ({ provider, message })),
      ...(aborted ? [{ message: '模型目录刷新超时，请重试；已有模型仍可使用。' }] : []),
    ];
    // The models are read after the refresh, and they are returned even if some providers failed.
    return this.runtime.use((runtime) => ({ models: availableModels(runtime), errors: failures }));
  }

  async connectPiModelProvider(providerId: string, apiKey: string): Promise<ProviderSummary> {
    assertHostWriter(this.agentDirectory);
    const id = providerId.trim();
    // Trimming comes before the checks, so a key made of blanks counts as empty.
    const key = apiKey.trim();
    if (!id) throw new Failure('请选择模型供应商');
    if (!key || key.length > MAXIMUM_API_KEY_LENGTH) throw new Failure('API Key 不能为空');
    assertApiKey(key);
    return this.runtime.use(async (runtime) => {
      const { name, auth } = knownProvider(runtime, id);
      // A provider that offers only OAuth, for example, has no `login` for API keys and is refused
      // before the login starts.
      if (!auth.apiKey?.login) throw new Failure(`供应商 ${name} 不支持在工作台中使用 API Key 接入`);
      // The login asks its questions through `prompt`, and the key can answer just one of them. A
      // second question, or one that isn't for a text or a secret, would need something the user
      // hasn't given, so it ends the login with a failure.
      let isAnswered = false;
      await runtime.login(id, 'api_key', {
        prompt({ type }) {
          if (isAnswered || (type !== 'secret' && type !== 'text')) {
            throw new Failure(`供应商 ${name} 需要额外的交互式配置，请暂时使用 Pi 终端 /login`);
          }
          isAnswered = true;
          return key;
        },
        notify() {},
      });
      return this.summarize(runtime, id);
    });
  }

  async disconnectPiModelProvider(providerId: string): Promise<void> {
    assertHostWriter(this.agentDirectory);
    const id = providerId.trim();
    if (!id) throw new Failure('模型供应商不能为空');
    await this.runtime.use(async (runtime) => {
      const { name } = knownProvider(runtime, id);
      // A provider can be configured without a stored credential, and then a logout has nothing to
      // remove. The user gets a message here, whereas `removePiModelProviderCredential` passes
      // over the same case silently.
      if (!hasStoredCredential(runtime, id)) {
        throw new Failure(`供应商 ${name} 使用环境变量或模型配置接入，无法在工作台中移除`);
      }
      await runtime.logout(id);
    });
  }

  /**
   * Resolves without a value if the provider is configured, by whatever means, and throws
   * otherwise. It changes nothing.
   */
  async ensurePiModelProviderConfigured(providerId: string): Promise<void> {
    const id = providerId.trim();
    await this.runtime.use((runtime) => {
      const { name } = knownProvider(runtime, id);
      if (!runtime.getProviderAuthStatus(id).configured) {
        throw new Failure(`供应商 ${name} 尚未接入，请先填写 API Key`);
      }
    });
  }

  /**
   * Can be repeated: without a stored credential it does nothing. An unknown provider still causes
   * a failure.
   */
  async removePiModelProviderCredential(providerId: string): Promise<void> {
    assertHostWriter(this.agentDirectory);
    const id = providerId.trim();
    await this.runtime.use(async (runtime) => {
      knownProvider(runtime, id);
      if (hasStoredCredential(runtime, id)) await runtime.logout(id);
    });
  }

  /**
   * Joins the provider, its authentication status and its entry in models.json. `connected` and
   * `credentialStored` can differ: a key from an environment variable gives true and false.
   */
  private summarize(runtime: ModelRuntime, id: string): ProviderSummary {
    const { name, auth } = knownProvider(runtime, id);
    const { configured, label, source } = runtime.getProviderAuthStatus(id);
    const { baseUrl, api, models } = this.configuredProvider(id);
    return {
      id,
      name,
      connected: configured,
      credentialStored: hasStoredCredential(runtime, id),
      // Changing the names and limits of known models doesn't make their provider the user's own.
      custom: baseUrl !== undefined || models !== undefined,
      ...present({ baseUrl: textOf(baseUrl), api: textOf(api) }),
      authMethods: [...(auth.apiKey?.login ? ['api_key' as const] : []), ...(auth.oauth ? ['oauth' as const] : [])],
      ...present({ authSource: label || source }),
      modelCount: runtime.getModels(id).length,
    };
  }

  private configuredProvider(id: string): JsonRecord {
    const providers = asRecord(readJsonObject(join(this.agentDirectory, 'models.json')).providers) ?? {};
    // `Object.hasOwn` keeps an id such as "constructor" from finding a member that each object
    // inherits. An entry that is missing or isn't an object gives an empty record.
    return (Object.hasOwn(providers, id) && asRecord(providers[id])) || {};
  }
}

function availableModels(runtime: ModelRuntime): AvailableModel[] {
  return runtime.getAvailable().map(({ provider, id, name, contextWindow, maxTokens, reasoning, input }) => ({
    provider,
    id,
    name,
    contextWindow,
    ...present({ maxOutput: maxTokens }),
    thinking: reasoning,
    images: input.includes('image'),
  }));
}

function knownProvider(runtime: ModelRuntime, id: string): ModelProvider {
  const provider = runtime.getProvider(id);
  if (!provider) throw new Failure(`未知模型供应商：${id}`);
  // `||` replaces an empty name as well as a missing one. The result is a copy, so the provider in
  // the runtime keeps its own name.
  return { ...provider, name: provider.name || id };
}

function hasStoredCredential(runtime: ModelRuntime, id: string): boolean {
  return runtime.listCredentials().some(({ providerId }) => providerId === id);
}

/**
 * Values in models.json can have any type, and one that isn't a string counts as absent.
 */
function textOf(value: unknown): string | undefined {
  return typeof value === 'string' ? value : undefined;
}

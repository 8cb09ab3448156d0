import { join } from 'node:path';
import { asPositiveInteger, asRecord, type JsonRecord } from '../contracts/common.ts';
import type { ModelRecord, ProviderAuthStatus, ThinkingLevel } from '../contracts/model-library.ts';
import { present } from '../contracts/parser-kit.ts';
import { readJsonObject } from '../node/json-storage.ts';
import { BUILTIN_PROVIDERS, type BuiltinProvider } from './builtin-providers.ts';
import type { WireProtocol } from './wire/protocol.ts';
import { wireProtocol } from './wire/wire-protocols.ts';

/**
 * All providers and models of an agent directory with their keys. They come from three files: `auth.json` has the
 * stored keys, `models.json` the user's own providers and changes, and the third lists the models that the built-in
 * providers offered when last asked. Nothing here writes them. `reload` reads them again, and changes nothing if that
 * fails.
 */

export interface CatalogueFiles {
  auth: string;
  models: string;
  fetched: string;
}

export interface Provider {
  id: string;
  name: string;
  api: string;
  baseUrl: string;
  models: ModelRecord[];
  builtin: BuiltinProvider | undefined;
  /** A key that is written in `models.json`. */
  configuredKey: string | undefined;
}

/** A model with everything that a request needs. */
export interface UsableModel {
  record: ModelRecord;
  apiKey: string | undefined;
  protocol: WireProtocol;
}

const DEFAULT_CONTEXT_WINDOW = 128_000;
const SHORTEST_OUTPUT_LIMIT = 1_000;

export function catalogueFiles(agentDirectory: string): CatalogueFiles {
  return {
    auth: join(agentDirectory, 'auth.json'),
    models: join(agentDirectory, 'models.json'),
    fetched: join(agentDirectory, 'fetched-models.json'),
  };
}

/**
 * Reads the models that each built-in provider listed when it was last asked, with what it said about them. Earlier
 * versions stored only the ids. The file can be fetched again at any time.
 */
export function readFetchedModels(files: CatalogueFiles): JsonRecord {
  try {
    return readJsonObject(files.fetched);
  } catch {
    return {};
  }
}

export class ModelCatalogue {
  private readonly files: CatalogueFiles;
  private providersById = new Map<string, Provider>();
  private storedKeys = new Map<string, string>();

  constructor(files: CatalogueFiles) {
    this.files = files;
  }

  reload(): void {
    const auth = readJsonObject(this.files.auth);
    const entries = readJsonObject(this.files.models).providers ?? {};
    const configured = asRecord(entries);
    if (!configured) throw new Error(`"providers" must be an object: ${this.files.models}`);
    const fetched = readFetchedModels(this.files);

    this.storedKeys = new Map(
      Object.entries(auth).flatMap(([id, credential]) => {
        const key = asRecord(credential)?.key;
        return typeof key === 'string' && key !== '' ? [[id, key]] : [];
      }),
    );
    const builtins = BUILTIN_PROVIDERS.map((builtin) => fromBuiltin(builtin, fetched[builtin.id]));
    this.providersById = new Map(builtins.map((provider) => [provider.id, provider]));
    for (const [id, entry] of Object.entries(configured)) {
      const members = asRecord(entry);
      if (members) this.providersById.set(id, configure(id, members, this.providersById.get(id)));
    }
  }

  get providers(): Provider[] {
    return [...this.providersById.values()];
  }

  provider(id: string): Provider | undefined {
    return this.providersById.get(id);
  }

  get storedCredentials(): string[] {
    return [...this.storedKeys.keys()];
  }

  authStatus(provider: Provider): ProviderAuthStatus {
    if (this.storedKeys.has(provider.id)) return { configured: true, source: 'stored' };
    if (provider.configuredKey !== undefined)
      return { configured: true, source: 'configuration', label: 'models.json' };
    const variable = provider.builtin?.keyVariable;
    if (variable !== undefined && process.env[variable]) {
      return { configured: true, source: 'environment', label: variable };
    }
    return { configured: false };
  }

  key(provider: Provider): string | undefined {
    const variable = provider.builtin?.keyVariable;
    return (
      this.storedKeys.get(provider.id) ??
      provider.configuredKey ??
      (variable === undefined ? undefined : process.env[variable] || undefined)
    );
  }

  /** The models that are ready to use. */
  available(): UsableModel[] {
    return this.providers
      .filter((provider) => this.authStatus(provider).configured && provider.baseUrl !== '')
      .flatMap((provider) => {
        const protocol = wireProtocol(provider.api);
        return protocol ? provider.models.map((record) => ({ record, protocol, apiKey: this.key(provider) })) : [];
      });
  }

  find(providerId: string, modelId: string): UsableModel | undefined {
    return this.available().find(({ record }) => record.provider === providerId && record.id === modelId);
  }
}

/** Returns the levels of thinking that a model offers, lowest first. */
export function thinkingLevelsOf({ record, protocol }: UsableModel): ThinkingLevel[] {
  return record.reasoning ? ['off', ...protocol.thinkingLevels] : ['off'];
}

/**
 * Returns the limit to set for the next answer. `room` is what the request leaves of the window, in tokens: some
 * servers refuse a request if the longest possible answer wouldn't fit into it.
 */
export function outputLimitOf({ record, protocol }: UsableModel, room: number): number | undefined {
  const limit = record.maxTokens ?? protocol.assumedOutputLimit;
  const left = Math.max(SHORTEST_OUTPUT_LIMIT, room - SHORTEST_OUTPUT_LIMIT);
  return limit === undefined ? undefined : Math.min(limit, left);
}

function fromBuiltin(builtin: BuiltinProvider, fetched: unknown): Provider {
  const known = new Map(builtin.models.map((model) => [model.id, model]));
  const named = Array.isArray(fetched) ? fetched.flatMap(fetchedModel) : [...known.values()];
  // If the user hasn't chosen a model, the first one is used, so the newest come first.
  const order = [...known.keys()].reverse();
  named.sort((one, other) => order.indexOf(other.id) - order.indexOf(one.id));
  const provider = { id: builtin.id, name: builtin.name, api: builtin.api, baseUrl: builtin.baseUrl };
  return {
    ...provider,
    builtin,
    configuredKey: undefined,
    models: named.map((model) =>
      describe(provider, { ...builtin.abilities(model.id), ...known.get(model.id), ...model }),
    ),
  };
}

function fetchedModel(entry: unknown): (JsonRecord & { id: string })[] {
  const model = typeof entry === 'string' ? { id: entry } : asRecord(entry);
  const id = textOf(model?.id);
  return id === undefined ? [] : [{ ...model, id }];
}

/** Applies the user's settings for a provider on top of the built-in provider with the same id, if there is one. */
function configure(id: string, entry: JsonRecord, base: Provider | undefined): Provider {
  const baseUrl = textOf(entry.baseUrl)?.replace(/\/+$/, '') ?? base?.baseUrl ?? '';
  const isElsewhere = baseUrl !== base?.baseUrl;
  const provider = {
    id,
    name: textOf(entry.name) ?? base?.name ?? id,
    api:
      textOf(entry.api) ?? (isElsewhere ? base?.builtin?.apiElsewhere : undefined) ?? base?.api ?? 'openai-completions',
    baseUrl,
  };
  const overrides = asRecord(entry.modelOverrides) ?? {};
  const definitions = (Array.isArray(entry.models) ? entry.models : []).flatMap((item) => {
    const definition = asRecord(item);
    const modelId = textOf(definition?.id);
    return modelId === undefined ? [] : [{ ...definition, id: modelId }];
  });
  const ownIds = new Set(definitions.map((definition) => definition.id));
  const inherited = (base?.models ?? [])
    .filter((record) => !ownIds.has(record.id))
    .map((record) => ({
      ...record,
      lowestThinking: isElsewhere ? undefined : record.lowestThinking,
      ...(Object.hasOwn(overrides, record.id) ? asRecord(overrides[record.id]) : undefined),
      id: record.id,
    }));
  return {
    ...provider,
    builtin: base?.builtin,
    configuredKey: textOf(entry.apiKey),
    models: [...inherited, ...definitions].map((definition) => describe(provider, definition)),
  };
}

function describe(
  provider: { id: string; api: string; baseUrl: string },
  definition: JsonRecord & { id: string },
): ModelRecord {
  return {
    provider: provider.id,
    id: definition.id,
    name: textOf(definition.name) ?? definition.id,
    api: provider.api,
    baseUrl: provider.baseUrl,
    contextWindow: asPositiveInteger(definition.contextWindow) ?? DEFAULT_CONTEXT_WINDOW,
    reasoning: definition.reasoning === true,
    input: textsOf(definition.input) ?? ['text'],
    ...present({
      maxTokens: asPositiveInteger(definition.maxTokens),
      thinkingKinds: textsOf(definition.thinkingKinds),
      lowestThinking: textOf(definition.lowestThinking),
    }),
  };
}

function textsOf(value: unknown): string[] | undefined {
  return Array.isArray(value) ? value.filter((item) => typeof item === 'string') : undefined;
}

function textOf(value: unknown): string | undefined {
  return typeof value === 'string' && value !== '' ? value : undefined;
}

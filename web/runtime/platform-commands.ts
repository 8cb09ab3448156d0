/*
 * Turns method calls into named commands to the host and unpacks the answers. A call goes through
 * `data`, which yields the whole data of the answer, or through `member`, which picks one field of
 * it; two reads use an HTTP address through `requestAnswer` instead. Nothing is stored between
 * calls, so the shared `context` is the only link among the methods. A few reads replace missing
 * data with an empty default, while failures are not caught here and reach the caller.
 */
import type { JsonRecord } from '../../contracts/common.ts';
import type { AvailableModel, ModelReference, ProviderSummary, RefreshedModels } from '../../contracts/model.ts';
import type { ModuleArchiveInspection, PlatformOverview, SessionOptions } from '../../contracts/platform-overview.ts';
import type { SelectedModule } from '../../contracts/session-profile.ts';
import { conversationUrl } from './addresses.ts';
import { type CommandContext, commandData, requestAnswer } from './command-context.ts';

/** Commands to the host as a whole, for its models, modules, folders and login. */
export interface PlatformCommands {
  getAvailableModels(conversationId?: string): Promise<AvailableModel[]>;
  refreshModels(conversationId?: string): Promise<RefreshedModels>;
  getSessionOptions(): Promise<SessionOptions>;
  getModelProviders(): Promise<ProviderSummary[]>;
  connectModelProvider(provider: string, apiKey: string): Promise<ProviderSummary>;
  disconnectModelProvider(provider: string): Promise<void>;
  addModel(fields: JsonRecord): Promise<ModelReference>;
  discoverLocalModels(input: { readonly baseUrl: string; readonly apiKey?: string }): Promise<DiscoveredModels>;
  addLocalModel(input: JsonRecord): Promise<ModelReference>;
  updateModel(input: JsonRecord): Promise<ModelReference>;
  deleteModel(provider: string, modelId: string): Promise<void>;
  deleteModelProvider(provider: string): Promise<void>;
  /** With a conversation, the overview follows that conversation's own plan. */
  getOverview(conversationId?: string): Promise<PlatformOverview>;
  openLogsDirectory(): Promise<void>;
  openModuleDirectory(moduleId: string): Promise<void>;
  /**
   * Like the other calls that change modules, this returns the `overview` from the host's answer,
   * so the caller needs no second request to show the result.
   */
  installModule(sourcePath: string): Promise<PlatformOverview>;
  inspectModuleArchive(sourcePath: string): Promise<ModuleArchiveInspection>;
  installModuleArchive(importId: string, selections: readonly SelectedModule[]): Promise<PlatformOverview>;
  discardModuleArchive(importId: string): Promise<void>;
  uninstallModule(moduleId: string): Promise<PlatformOverview>;
  setModuleEnabled(moduleId: string, enabled: boolean): Promise<PlatformOverview>;
  migrateLegacyModules(): Promise<PlatformOverview>;
  getAuth(): Promise<{ readonly configured: boolean; readonly enabled: boolean }>;
  setAuth(enabled: boolean): Promise<{ readonly enabled: boolean }>;
}

export interface DiscoveredModels {
  readonly baseUrl: string;
  /** The context window is the one that the user has given the model before. */
  readonly models: readonly { readonly id: string; readonly name: string; readonly contextWindow?: number }[];
}

/**
 * Stands in when the answer to `get_platform_overview` has no data. Its blank paths and empty
 * lists let a view read every member without checking for null.
 */
const NO_OVERVIEW: PlatformOverview = {
  storage: { root: '', scenario: '', models: '', settings: '', modules: '', logs: '' },
  modules: [],
  errors: [],
};

export function createPlatformCommands(context: CommandContext): PlatformCommands {
  // The type argument is the caller's word for the shape of the data; nothing is checked here at
  // run time.
  const data = <Data>(type: string, fields?: JsonRecord) => commandData<Data>(context, type, fields);
  // Leaves `sessionId` out altogether when there is no id, and an empty id counts as none.
  const forConversation = (id?: string) => (id ? { sessionId: id } : {});

  /** Returns one member of the data in the answer to a command. */
  async function member<Value>(name: string, type: string, fields?: JsonRecord): Promise<Value> {
    // Without data, or without that field, the result is undefined, and the cast hides this. A
    // caller that wants a default therefore includes undefined in `Value` and adds `??`, as
    // `getAvailableModels` does.
    return (await data<JsonRecord | undefined>(type, fields))?.[name] as Value;
  }

  return {
    async getAvailableModels(id) {
      const models = await member<AvailableModel[] | undefined>('models', 'get_available_models', forConversation(id));
      return models ?? [];
    },
    refreshModels: (id) => data('refresh_models', forConversation(id)),
    getSessionOptions: () => requestAnswer(context, '/api/platform/session-options'),
    async getModelProviders() {
      return (await member<ProviderSummary[] | undefined>('providers', 'get_model_providers')) ?? [];
    },
    connectModelProvider: (provider, apiKey) => member('provider', 'connect_model_provider', { provider, apiKey }),
    disconnectModelProvider: (provider) => data('disconnect_model_provider', { provider }),
    addModel: (fields) => member('model', 'add_model', fields),
    discoverLocalModels: (input) => data('discover_local_models', input),
    addLocalModel: (input) => member('model', 'add_local_model', input),
    updateModel: (input) => member('model', 'update_model', input),
    deleteModel: (provider, modelId) => data('delete_model', { provider, modelId }),
    deleteModelProvider: (provider) => data('delete_model_provider', { provider }),
    async getOverview(conversationId) {
      // These are two different routes: the conversation's overview comes from its own address,
      // and only the general one is a command with `NO_OVERVIEW` to fall back on.
      if (conversationId) {
        return requestAnswer(context, `${conversationUrl(conversationId)}/overview`, { conversationId });
      }
      return (await data<PlatformOverview | undefined>('get_platform_overview')) ?? NO_OVERVIEW;
    },
    openLogsDirectory: () => data('open_logs_directory'),
    openModuleDirectory: (moduleId) => data('open_module_directory', { moduleId }),
    installModule: (sourcePath) => member('overview', 'install_module', { sourcePath }),
    inspectModuleArchive: (sourcePath) => member('inspection', 'inspect_module_archive', { sourcePath }),
    installModuleArchive: (importId, selections) =>
      member('overview', 'install_module_archive', { importId, selections }),
    discardModuleArchive: (importId) => data('discard_module_archive', { importId }),
    uninstallModule: (moduleId) => member('overview', 'uninstall_module', { moduleId }),
    setModuleEnabled: (moduleId, enabled) => member('overview', 'set_module_enabled', { moduleId, enabled }),
    migrateLegacyModules: () => member('overview', 'migrate_legacy_modules'),
    async getAuth() {
      return (await data<{ configured: boolean; enabled: boolean } | undefined>('get_auth')) ?? NO_LOGIN;
    },
    async setAuth(enabled) {
      // If the host confirms without data, the requested setting is taken as the result:
      // `setAuth(true)` then returns `{ enabled: true }`.
      return (await data<{ enabled: boolean } | undefined>('set_auth', { enabled })) ?? { enabled };
    },
  };
}

/**
 * This may stand below its use, because `getAuth` reads it when it is called and not while the
 * module loads.
 */
const NO_LOGIN = { configured: false, enabled: false };

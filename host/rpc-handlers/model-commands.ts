import { errorMessage } from '../http/answers.ts';
import type { discoverLocalModels } from '../models/local-models.ts';
import type { PiModelConfig } from '../models/pi-model-config.ts';
import type { PiModels } from '../models/pi-models.ts';
import { answering, type RpcHandlerTable } from './rpc-command.ts';

/** The commands for models, their providers and keys. Their failures are texts for the user. */

export interface ModelCommandServices {
  models: PiModels;
  config: PiModelConfig;
  discoverLocalModels: typeof discoverLocalModels;
  /** Brings a running conversation's agent into step with the models as they are now. */
  syncModels(sessionId: string): Promise<void>;
}

export function createModelRpcHandlers(services: ModelCommandServices): RpcHandlerTable {
  const { models, config, syncModels } = services;
  return {
    get_available_models: {
      // Without a catch: a damaged configuration is the host's failure and not this command's.
      handle: async (_, reply) => reply.success({ models: await models.listAvailablePiModels() }),
    },
    refresh_models: answering(async ({ sessionId }) => {
      const { models: available, errors } = await models.refreshPiModels();
      if (!sessionId) return { models: available, errors };
      try {
        await syncModels(sessionId);
        return { models: available, errors };
      } catch (error) {
        return { models: available, errors: [...errors, { message: errorMessage(error) }] };
      }
    }),
    get_model_providers: answering(async () => ({ providers: await models.listPiModelProviders() })),
    connect_model_provider: answering(async ({ provider = '', apiKey = '' }) => ({
      provider: await models.connectPiModelProvider(provider, apiKey),
    })),
    disconnect_model_provider: answering(({ provider = '' }) => models.disconnectPiModelProvider(provider)),
    add_model: answering(async (command) => ({ model: await config.addPiModel(command) })),
    discover_local_models: answering(({ baseUrl = '', apiKey = '' }) =>
      services.discoverLocalModels({ baseUrl, apiKey }),
    ),
    add_local_model: answering(async (command) => ({ model: await config.addLocalPiModel(command) })),
    update_model: answering(async (command) => ({ model: await config.updatePiModel(command) })),
    delete_model: answering(({ provider = '', modelId = '' }) => config.deletePiModel(provider, modelId)),
    delete_model_provider: answering(({ provider = '' }) => config.deletePiModelProvider(provider)),
  };
}

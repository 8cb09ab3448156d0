/*
 * Builds the table of handlers with which a client lists, adds, changes and removes models and
 * their providers. Nearly all are wrapped in `answering`, which makes a success of what they
 * return and a failure answer of what they throw, so they contain no error handling of their own.
 * Provider keys go to `models`, while entries for single models go to `config`. The table keeps no
 * state.
 */
import { errorMessage } from '../http/answers.ts';
import type { discoverLocalModels } from '../models/local-models.ts';
import type { PiModelConfig } from '../models/pi-model-config.ts';
import type { PiModels } from '../models/pi-models.ts';
import { answering, type RpcHandlerTable } from './rpc-command.ts';

/** The commands for models, their providers and keys. Their failures have messages for the user. */

export interface ModelCommandServices {
  models: PiModels;
  config: PiModelConfig;
  discoverLocalModels: typeof discoverLocalModels;
  /** Tells a running conversation's agent about the present models. */
  syncModels(sessionId: string): Promise<void>;
}

export function createModelRpcHandlers(services: ModelCommandServices): RpcHandlerTable {
  const { models, config, syncModels } = services;
  return {
    get_available_models: {
      // There is no catch here, because a damaged configuration is a failure of the host and not of this command.
      handle: async (_, reply) => reply.success({ models: await models.listAvailablePiModels() }),
    },
    refresh_models: answering(async ({ sessionId }) => {
      // The refresh can succeed and still return `errors`, so both travel together in each of the
      // answers below.
      const { models: available, errors } = await models.refreshPiModels();
      // Without a session there is no agent to tell, so the refreshed list is the whole answer.
      if (!sessionId) return { models: available, errors };
      try {
        await syncModels(sessionId);
        return { models: available, errors };
      } catch (error) {
        // A failed sync doesn't fail the command, because the list has been refreshed by then. Its
        // message joins the others: one refresh error and a closed session give two entries.
        return { models: available, errors: [...errors, { message: errorMessage(error) }] };
      }
    }),
    get_model_providers: answering(async () => ({ providers: await models.listPiModelProviders() })),
    connect_model_provider: answering(async ({ provider = '', apiKey = '' }) => ({
      provider: await models.connectPiModelProvider(provider, apiKey),
    })),
    disconnect_model_provider: answering(({ provider = '' }) => models.disconnectPiModelProvider(provider)),
    add_model: answering(async (command) => ({ model: await config.addPiModel(command) })),
    discover_local_models: answering(async ({ baseUrl = '', apiKey = '' }) =>
      config.withWindows(await services.discoverLocalModels({ baseUrl, apiKey })),
    ),
    add_local_model: answering(async (command) => ({ model: await config.addLocalPiModel(command) })),
    update_model: answering(async (command) => ({ model: await config.updatePiModel(command) })),
    delete_model: answering(({ provider = '', modelId = '' }) => config.deletePiModel(provider, modelId)),
    delete_model_provider: answering(({ provider = '' }) => config.deletePiModelProvider(provider)),
  };
}

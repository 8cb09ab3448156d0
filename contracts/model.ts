import { anyText, members } from './parser-kit.ts';

/** The available models, and how a running agent process learns that they have changed. */

/**
 * How the host tells a running agent process that models or credentials have changed: it runs the extension's command
 * with a token, and the command answers with a status that contains the receipt. The answer to the prompt itself proves
 * nothing, because it comes whatever happens to the command.
 */
export const RELOAD_MODELS_COMMAND = 'orbanquel_reload_models';
export const MODEL_SYNC_STATUS = 'orbanquel:model-sync';

export interface ModelSyncReceipt {
  /** The argument of the command that this receipt answers. */
  token: string;
  /** Present only if the reload failed. */
  error?: string;
}

const receipt = members({ token: anyText }, { error: anyText });

export function parseModelSyncReceipt(statusText: unknown): ModelSyncReceipt | undefined {
  try {
    return typeof statusText === 'string' ? receipt(JSON.parse(statusText)) : undefined;
  } catch {
    return undefined;
  }
}

/** A model that can be chosen now. */
export interface AvailableModel {
  provider: string;
  id: string;
  name: string;
  /** In tokens, like `maxOutput`. */
  contextWindow: number;
  /** Present only if the provider or the user has stated it. */
  maxOutput?: number | undefined;
  thinking: boolean;
  /** Whether the model can see pictures. */
  images: boolean;
}

/** A source of models. It never contains a credential, only where the credential comes from. */
export interface ProviderSummary {
  id: string;
  name: string;
  connected: boolean;
  /** Only stored credentials can be removed in the workbench. */
  credentialStored: boolean;
  /** Whether the user set this provider up and can therefore remove it. */
  custom: boolean;
  baseUrl?: string;
  api?: string;
  authMethods: ('api_key' | 'oauth')[];
  authSource?: string;
  modelCount: number;
}

export interface RefreshedModels {
  models: AvailableModel[];
  errors: { provider?: string; message: string }[];
}

/** Names a model that was added or changed. */
export interface ModelReference {
  provider: string;
  modelId: string;
  /** "provider/id". */
  reference: string;
}

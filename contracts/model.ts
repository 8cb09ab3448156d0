import { anyText, members } from './parser-kit.ts';

/** Which models there are, and how a running agent process learns that they have changed. */

/**
 * How the host tells a running agent process that models or credentials have changed: it runs the extension command with
 * a token, and the command answers with a status that carries the receipt. The answer to the prompt itself proves nothing,
 * since it comes whatever became of the command.
 */
export const RELOAD_MODELS_COMMAND = 'orbanquel_reload_models';
export const MODEL_SYNC_STATUS = 'orbanquel:model-sync';

export interface ModelSyncReceipt {
  /** The argument of the command that this answers. */
  token: string;
  /** Present only when the reload failed. */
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
  /** In tokens, as is `maxOutput`. */
  contextWindow: number;
  /** Only where somebody has stated it. */
  maxOutput?: number | undefined;
  thinking: boolean;
  /** Whether it sees pictures. */
  images: boolean;
}

/** Where models come from. It never holds a credential, only where that one comes from. */
export interface ProviderSummary {
  id: string;
  name: string;
  connected: boolean;
  /** Only a stored credential can be removed in the workbench. */
  credentialStored: boolean;
  /** Set up by the user, who can also remove it. */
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

import { anyText, members } from './parser-kit.ts';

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

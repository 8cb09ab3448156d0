import { asRecord } from '../../contracts/common.ts';

/** What model views offer to choose from, and how full a model's context is. */

export const THINKING_LEVELS = [
  { value: 'off', labelKey: 'model.thinking.off' },
  { value: 'minimal', labelKey: 'model.thinking.minimal' },
  { value: 'low', labelKey: 'model.thinking.low' },
  { value: 'medium', labelKey: 'model.thinking.medium' },
  { value: 'high', labelKey: 'model.thinking.high' },
  { value: 'xhigh', labelKey: 'model.thinking.xhigh' },
] as const;

/** Where the services listen when nobody has changed it. */
export const LOCAL_MODEL_SERVICE_URLS = {
  ollama: 'http://127.0.0.1:11434/v1',
  lmstudio: 'http://127.0.0.1:1234/v1',
  other: '',
} as const;

export interface ContextUsage {
  readonly used: number | null;
  readonly limit: number | null;
  readonly percent: number | null;
}

/** The share of the model's context that a conversation fills; null where it isn't known. */
export function contextUsageOf(session: { readonly contextUsage?: unknown; readonly model?: unknown }): ContextUsage {
  const usage = asRecord(session.contextUsage);
  const model = asRecord(session.model);
  const used = amount(usage?.tokens);
  const limit = amount(usage?.contextWindow) ?? amount(model?.contextWindow) ?? amount(model?.context);
  const share = used !== null && limit ? (used / limit) * 100 : null;
  return { used, limit, percent: amount(usage?.percent) ?? share };
}

function amount(value: unknown): number | null {
  const isWritten = typeof value === 'number' || (typeof value === 'string' && value.trim() !== '');
  const number = isWritten ? Number(value) : Number.NaN;
  return Number.isFinite(number) && number >= 0 ? number : null;
}

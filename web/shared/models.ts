import { asRecord } from '../../contracts/common.ts';
import { i18n } from '../i18n/i18n.ts';
import { formatTokensK, modelReference } from './conversation-labels.ts';

/** The models that views offer, and how much of a model's context is in use. */

export const THINKING_LEVELS = [
  { value: 'off', labelKey: 'model.thinking.off' },
  { value: 'minimal', labelKey: 'model.thinking.minimal' },
  { value: 'low', labelKey: 'model.thinking.low' },
  { value: 'medium', labelKey: 'model.thinking.medium' },
  { value: 'high', labelKey: 'model.thinking.high' },
  { value: 'xhigh', labelKey: 'model.thinking.xhigh' },
] as const;

export interface ModelOption {
  /** The model as "provider/id", or empty if the entry names none. */
  readonly reference: string;
  readonly label: string;
  readonly metadata: string;
}

/** Describes a model for a list: its name and, below it, its abilities. */
export function modelOptionLabel(model: unknown): ModelOption {
  const reference = modelReference(model);
  const record = asRecord(model);
  const name = typeof record?.name === 'string' ? record.name : '';
  const context = formatTokensK(record?.contextWindow ?? record?.context ?? record?.context_window);
  const metadata = [
    name && name !== reference && reference,
    context && i18n.t('model.contextWindow', { size: context }),
    record?.thinking && i18n.t('model.ability.thinking'),
    record?.images && i18n.t('model.ability.images'),
  ];
  return { reference, label: name || reference, metadata: metadata.filter(Boolean).join(' · ') };
}

/** The default addresses of these services. */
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

/** Returns how much of the model's context a conversation uses, or null where that isn't known. */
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

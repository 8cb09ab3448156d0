import { asRecord } from '../../contracts/common.ts';
import { i18n } from '../i18n/i18n.ts';

/** How views name a conversation and its model. */

interface NamedConversation {
  readonly sessionName?: string | null;
  readonly cwd?: string;
}

interface ModelledConversation {
  readonly modelLabel?: string;
  readonly modelSpec?: string;
  readonly model?: unknown;
}

export function sessionTitle({ sessionName, cwd = '' }: NamedConversation): string {
  return sessionName || taskNameFromPath(cwd);
}

export function taskNameFromPath(path: string): string {
  return path.split(/[/\\]/).filter(Boolean).at(-1) || path || i18n.t('sessions.task');
}

/** "provider/id" of a model, however it is written: as a text, or as a record of one of its several forms. */
export function modelReference(model: unknown): string {
  if (typeof model === 'string') return model;
  const record = asRecord(model);
  const id = String(record?.id || record?.model || record?.name || '');
  return id && record?.provider ? `${record.provider}/${id}` : id;
}

/** The bare name of a model, for narrow places: no provider, no vendor prefix, no date. */
export function shortModelLabel({ modelLabel, modelSpec, model }: ModelledConversation): string {
  const label = modelLabel || modelSpec || modelReference(model) || i18n.t('common.default');
  return label
    .slice(label.lastIndexOf('/') + 1)
    .replace(/^claude-/, '')
    .replace(/-\d{8}$/, '');
}

export function formatTokensK(count: unknown): string {
  return typeof count === 'number' && Number.isFinite(count) && count > 0 ? `${Math.round(count / 1000)}K` : '';
}

import { asRecord } from '../../contracts/common.ts';
import { i18n } from '../i18n/i18n.ts';

/** The names that views show for conversations and their models. */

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

/** Returns a model as "provider/id". It may be given as text or as one of several kinds of record. */
export function modelReference(model: unknown): string {
  if (typeof model === 'string') return model;
  const record = asRecord(model);
  const id = String(record?.id || record?.model || record?.name || '');
  return id && record?.provider ? `${record.provider}/${id}` : id;
}

/** Returns a model's name without provider, vendor prefix and date, for narrow places. */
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

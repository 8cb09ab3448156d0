import { asRecord, type JsonRecord } from '../../contracts/common.ts';
import type { ProviderSummary } from '../../contracts/model.ts';
import type { Locale, Translate } from '../i18n/i18n.ts';
import { formatTokensK } from '../shared/conversation-labels.ts';

/** A model of a connected provider, as the settings list it. */
export interface ModelRow {
  /** The model as the host sent it, unless that was only its name. */
  readonly raw?: JsonRecord;
  readonly provider: string;
  readonly modelId: string;
  readonly name: string;
  /** In thousands of tokens, or empty if it isn't known. */
  readonly context: string;
  readonly reasoning: boolean;
  readonly images: boolean;
}

export interface ProviderGroup {
  readonly id: string;
  readonly name: string;
  readonly summary?: ProviderSummary;
  readonly models: readonly ModelRow[];
}

export type AbilityFilter = 'all' | 'reasoning' | 'images';

export function normalizeModelEntry(entry: unknown, t: Translate): ModelRow {
  const raw = asRecord(entry);
  if (!raw) {
    const text = String(entry);
    const slash = text.indexOf('/');
    const modelId = slash > 0 ? text.slice(slash + 1) : text;
    const provider = slash > 0 ? text.slice(0, slash) : t('settings.model.unknownProvider');
    return { provider, modelId, name: modelId, context: '', reasoning: false, images: false };
  }
  const { provider, id, model, name, label, thinking, images } = raw;
  return {
    raw,
    provider: String(provider || t('settings.model.unknownProvider')),
    modelId: String(id || model || name || ''),
    name: String(name || label || id || model || t('settings.model.unnamed')),
    context: formatTokensK(contextWindowOf(raw)),
    reasoning: isSet(thinking),
    images: isSet(images),
  };
}

/** Earlier versions stored this number under other names. */
export function contextWindowOf({ contextWindow, context, context_window }: JsonRecord): unknown {
  return contextWindow ?? context ?? context_window;
}

export function isSet(flag: unknown): boolean {
  return flag === true || flag === 'true';
}

export function providerGroups(
  rows: readonly ModelRow[],
  summaries: readonly ProviderSummary[],
  language: Locale,
): ProviderGroup[] {
  // Keep providers that the user has set up even without models, because their keys can only be removed here.
  const ownProviders = summaries.filter(({ custom, credentialStored }) => custom || credentialStored);
  return [...new Set([...rows.map(({ provider }) => provider), ...ownProviders.map(({ id }) => id)])]
    .map((id) => {
      const summary = summaries.find((candidate) => candidate.id === id);
      const models = rows.filter(({ provider }) => provider === id);
      return { id, name: summary?.name || id, models, ...(summary && { summary }) };
    })
    .sort((one, other) => one.name.localeCompare(other.name, language));
}

/** Returns the groups with their matching models. If the provider's name matches, all its models do. */
export function matchingGroups(
  groups: readonly ProviderGroup[],
  search: string,
  ability: AbilityFilter,
): ProviderGroup[] {
  const wanted = search.trim().toLocaleLowerCase();
  return groups.flatMap((group) => {
    const isFound = (name = '') => `${group.name} ${group.id} ${name}`.toLocaleLowerCase().includes(wanted);
    const models = group.models.filter((model) => (ability === 'all' || model[ability]) && isFound(model.name));
    const isFoundItself = group.models.length === 0 && ability === 'all' && isFound();
    return models.length > 0 || isFoundItself ? [{ ...group, models }] : [];
  });
}

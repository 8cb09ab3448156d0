import { asRecord, type JsonRecord } from './common.ts';
import { THINKING_LEVELS, type ThinkingLevel } from './model-library.ts';

/**
 * The text that names a conversation's model wherever it is stored: "provider/id", optionally followed by a colon and
 * the thinking level. Ids may contain slashes and colons themselves.
 */

/** A model as the agent runtime reports it, or just the names from such a text. */
export interface ModelValue extends JsonRecord {
  /** Empty if it isn't known. */
  provider: string;
  id: string;
}

export interface ModelSpec {
  model: ModelValue | undefined;
  level: ThinkingLevel | undefined;
}

export function parseModelSpecToModel(spec: string): ModelSpec {
  const whole = spec.trim();
  const colon = whole.lastIndexOf(':');
  const level = colon < 0 ? undefined : parseThinkingLevel(whole.slice(colon + 1));
  return { model: normalizeModel(level === undefined ? whole : whole.slice(0, colon)), level };
}

/**
 * Returns the text for a chosen model. It includes the level unless that is "off", which is added only if the end of
 * the id would otherwise be read as a level.
 */
export function modelSpecOf({ provider, id }: ModelValue, level: string): string {
  const spec = `${provider}/${id}`;
  return level === 'off' && parseModelSpecToModel(spec).level === undefined ? spec : `${spec}:${level}`;
}

export function parseThinkingLevel(value: unknown): ThinkingLevel | undefined {
  const name = typeof value === 'string' ? value.toLowerCase() : undefined;
  return THINKING_LEVELS.find((level) => level === name);
}

export function normalizeModel(value: unknown): ModelValue | undefined {
  if (typeof value === 'string') {
    const name = value.trim();
    const slash = name.indexOf('/');
    const id = name.slice(slash + 1);
    return id === '' ? undefined : { provider: name.slice(0, Math.max(0, slash)), id };
  }
  const { provider, id } = asRecord(value) ?? {};
  if (typeof id !== 'string' || id === '') return undefined;
  return { ...asRecord(value), provider: typeof provider === 'string' ? provider : '', id };
}

/** Returns the name of a model as people should see it. */
export function modelLabel(model: unknown, fallback = ''): string {
  if (typeof model === 'string') return model;
  const { provider, id, name } = asRecord(model) ?? {};
  if (provider && id) return `${provider}/${id}`;
  return String(id || name || fallback);
}

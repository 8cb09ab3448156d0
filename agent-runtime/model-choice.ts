import { THINKING_LEVELS, type ThinkingLevel } from '../contracts/model-library.ts';

export interface ModelChoice {
  provider: string;
  id: string;
  level: ThinkingLevel | undefined;
}

/** Reads "provider/id:level". Ids may hold slashes and colons, so only a known level after the last colon is one. */
export function parseModelChoice(text: string): ModelChoice | undefined {
  const whole = text.trim();
  const colon = whole.lastIndexOf(':');
  const level = colon < 0 ? undefined : parseThinkingLevel(whole.slice(colon + 1));
  const name = level === undefined ? whole : whole.slice(0, colon);
  const slash = name.indexOf('/');
  const id = name.slice(slash + 1);
  return id === '' ? undefined : { provider: name.slice(0, Math.max(0, slash)), id, level };
}

export function parseThinkingLevel(value: unknown): ThinkingLevel | undefined {
  const name = typeof value === 'string' ? value.toLowerCase() : undefined;
  return THINKING_LEVELS.find((level) => level === name);
}

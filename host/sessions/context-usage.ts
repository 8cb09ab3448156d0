import { asFiniteNumber, type JsonRecord } from '../../contracts/common.ts';

/**
 * How full the agent's context is: `tokens` of `contextWindow`, with the percentage in `percent` and the token `usage`
 * of the last answer. Everything else that the agent reports stays in the record.
 */
export type ContextUsage = JsonRecord;

/** Takes over the report. If it doesn't know the number of tokens, the last estimate stays. */
export function mergeContextUsage(current: ContextUsage | undefined, reported: ContextUsage): ContextUsage {
  const { tokens, contextWindow } = reported;
  const known = current?.tokens;
  if (isCount(tokens) || !isWindow(contextWindow) || !isCount(known)) return reported;
  return { ...reported, tokens: known, percent: (known / contextWindow) * 100 };
}

export function withUsageTotals(current: ContextUsage | undefined, usage: unknown): ContextUsage {
  return { ...current, usage };
}

export function contextUsageAfterCompaction(
  current: ContextUsage | undefined,
  modelWindow: unknown,
  estimatedTokens: unknown,
): ContextUsage | undefined {
  const tokens = estimatedTokens === undefined ? undefined : Number(estimatedTokens);
  const contextWindow = Number(current?.contextWindow ?? modelWindow);
  if (!isCount(tokens) || !isWindow(contextWindow)) return current;
  return { ...current, tokens, contextWindow, percent: (tokens / contextWindow) * 100 };
}

function isCount(value: unknown): value is number {
  return (asFiniteNumber(value) ?? -1) >= 0;
}

function isWindow(value: unknown): value is number {
  return (asFiniteNumber(value) ?? 0) > 0;
}

/** Turns the loose error texts and event fields of an agent run into the few outcomes that every client shows alike. */

export type FailureClass =
  'authentication' | 'rate_limit' | 'context_limit' | 'invalid_request' | 'network' | 'provider';

/** How a run ended without success; a run that ended normally has no outcome. */
export type RunOutcome = { status: 'failed'; reason: FailureClass | 'output_limit' } | { status: 'cancelled' };

export interface RetryState {
  attempt: number;
  maxAttempts: number;
  delayMs: number;
  reason: FailureClass;
}

const MAX_ATTEMPTS = 100;
const MAX_DELAY_MS = 3_600_000;

/** The first matching rule decides: a text often names several causes at once. */
export function classifyFailure(error: unknown): FailureClass {
  const text = typeof error === 'string' ? error : '';
  if (/\b40[13]\b|unauthorized|authentication/i.test(text) || isFollowedOnItsLine(text, /invalid/i, /api.?key/i)) {
    return 'authentication';
  }
  if (/\b429\b|rate.?limit|too many requests/i.test(text)) return 'rate_limit';
  if (/too many tokens/i.test(text) || isFollowedOnItsLine(text, /context/i, /length|limit|window/i)) {
    return 'context_limit';
  }
  if (/\b400\b|invalid request|bad request/i.test(text)) return 'invalid_request';
  if (/network|fetch failed|econn|timeout|timed out/i.test(text)) return 'network';
  return 'provider';
}

/** Two searches a line instead of one pattern with a gap, whose time would grow with the square of a long text. */
function isFollowedOnItsLine(text: string, first: RegExp, later: RegExp): boolean {
  return text.split(/[\n\r\u2028\u2029]/).some((line) => {
    const match = first.exec(line);
    return match !== null && later.test(line.slice(match.index + match[0].length));
  });
}

export function messageOutcome(
  message: { role?: unknown; stopReason?: unknown; errorMessage?: unknown } | null | undefined,
): RunOutcome | undefined {
  if (message?.role !== 'assistant') return undefined;
  if (message.stopReason === 'length') return { status: 'failed', reason: 'output_limit' };
  if (message.stopReason === 'aborted') return { status: 'cancelled' };
  if (message.stopReason === 'error' || message.errorMessage) {
    return { status: 'failed', reason: classifyFailure(message.errorMessage) };
  }
  return undefined;
}

/** What the runtime's `auto_retry_end` event says of the run: nothing when the retry has succeeded. */
export function retryOutcome({
  success,
  finalError,
}: {
  success?: unknown;
  finalError?: unknown;
}): RunOutcome | undefined {
  if (success === true) return undefined;
  if (/cancelled/i.test(String(finalError))) return { status: 'cancelled' };
  return { status: 'failed', reason: classifyFailure(finalError) };
}

/** The state of an automatic retry, from the runtime's `auto_retry_start` event. */
export function retryState(event: {
  attempt?: unknown;
  maxAttempts?: unknown;
  delayMs?: unknown;
  errorMessage?: unknown;
}): RetryState {
  return {
    attempt: boundedCount(event.attempt, MAX_ATTEMPTS),
    maxAttempts: boundedCount(event.maxAttempts, MAX_ATTEMPTS),
    delayMs: boundedCount(event.delayMs, MAX_DELAY_MS),
    reason: classifyFailure(event.errorMessage),
  };
}

function boundedCount(value: unknown, maximum: number): number {
  return typeof value === 'number' && Number.isFinite(value) ? Math.max(0, Math.min(maximum, Math.floor(value))) : 0;
}

/**
 * Turns the varied error texts and event fields of an agent run into a few outcomes that every client shows in the same
 * way.
 */

export type FailureClass =
  | 'authentication'
  | 'rate_limit'
  | 'context_limit'
  | 'invalid_request'
  | 'network'
  | 'provider'
  /** A filter of the model's service refused a text. */
  | 'content'
  /** The model isn't in the memory of its server yet. */
  | 'loading'
  /** The account with the model's service is used up. */
  | 'credit'
  /** The service doesn't have the model. */
  | 'gone'
  /** The model can't call tools. */
  | 'tools';

/** How a run ended without success. A run that ended normally has no outcome. */
export type RunOutcome = { status: 'failed'; reason: FailureClass | 'output_limit' } | { status: 'cancelled' };

export interface RetryState {
  attempt: number;
  maxAttempts: number;
  delayMs: number;
  reason: FailureClass;
  /** What the provider said. */
  errorMessage?: string;
}

/**
 * A text of a conversation that the filter of a model's service refused, and that this model isn't sent any more. The
 * answer that became possible without it has a list of them as `leftOut`.
 */
export interface LeftOutText {
  /** "result" is that of a tool. "answer" includes what the agent passed to a tool, for example a report. */
  source: 'message' | 'result' | 'answer' | 'summary';
  /** The tool that gave or got the text. */
  tool?: string;
  /** The beginning of the text. Empty for a picture. */
  text: string;
}

/** The agent runtime puts these before what a service says, because only it knows what the service means. */
export const FAILURE_HEADINGS = {
  content: (words: string) => `Refused for its content: ${words}`,
  context_limit: (words: string) => `Too long for the model: ${words}`,
  loading: (words: string) => `The model is still loading: ${words}`,
  credit: (words: string) => `No credit left: ${words}`,
  gone: (words: string) => `No such model: ${words}`,
  tools: (words: string) => `The model cannot use tools: ${words}`,
};

const MAX_ATTEMPTS = 100;
const MAX_DELAY_MS = 3_600_000;

/** The first matching rule decides, because a text often mentions several causes. */
export function classifyFailure(error: unknown): FailureClass {
  const text = typeof error === 'string' ? error : '';
  for (const [reason, heading] of Object.entries(FAILURE_HEADINGS)) {
    if (text.startsWith(heading(''))) return reason as FailureClass;
  }
  if (
    /\b40[13]\b|unauthorized|authentication/i.test(text) ||
    isFollowedOnItsLine(text, /invalid/i, /api.?key/i) ||
    /api.?key (is )?(not valid|invalid)/i.test(text)
  ) {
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

/** Searches each line twice instead of using one pattern with a gap, which would take quadratic time on a long text. */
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

/** Returns the outcome of the run after the runtime's `auto_retry_end` event, or nothing if the retry succeeded. */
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

/** Returns the state of an automatic retry from the runtime's `auto_retry_start` event. */
export function retryState(event: {
  attempt?: unknown;
  maxAttempts?: unknown;
  delayMs?: unknown;
  errorMessage?: unknown;
}): RetryState {
  const { errorMessage } = event;
  return {
    attempt: boundedCount(event.attempt, MAX_ATTEMPTS),
    maxAttempts: boundedCount(event.maxAttempts, MAX_ATTEMPTS),
    delayMs: boundedCount(event.delayMs, MAX_DELAY_MS),
    reason: classifyFailure(errorMessage),
    ...(typeof errorMessage === 'string' && { errorMessage }),
  };
}

function boundedCount(value: unknown, maximum: number): number {
  return typeof value === 'number' && Number.isFinite(value) ? Math.max(0, Math.min(maximum, Math.floor(value))) : 0;
}

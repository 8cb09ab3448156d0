import { FAILURE_HEADINGS } from '../../contracts/run-feedback.ts';
import { type RefusalCause, refusalCause } from './refusal-cause.ts';

const LASTING: RefusalCause[] = ['content', 'length', 'credit', 'pictures', 'tools'];

/**
 * The reason why a model gave no complete answer. The message keeps the server's status and wording, because clients
 * classify failures by them.
 */
export class ModelFailure extends Error {
  /** Whether the same request may succeed a little later. */
  readonly isTemporary: boolean;
  /** How long the server asks us to wait. */
  readonly retryAfterMs: number | undefined;
  /** The HTTP status of the refusal, or the closest equivalent if the server refused inside its stream. */
  readonly status: number | undefined;
  /** What the server objects to, if that is known. */
  readonly refused: RefusalCause | undefined;

  constructor(
    message: string,
    options: {
      isTemporary?: boolean;
      retryAfterMs?: number | undefined;
      status?: number | undefined;
      /** What the server itself said, with its codes. */
      words?: string;
      refused?: RefusalCause | undefined;
      cause?: unknown;
    } = {},
  ) {
    const refused = options.refused ?? refusalCause(options.words ?? '', options.status);
    super(withHeading(message, refused), { cause: options.cause });
    this.name = 'ModelFailure';
    this.refused = refused;
    // Some servers report these as errors of their own or as too many requests.
    const isLasting = refused !== undefined && LASTING.includes(refused);
    this.isTemporary = !isLasting && (options.isTemporary ?? false);
    this.retryAfterMs = options.retryAfterMs;
    this.status = options.status;
  }

  /**
   * Returns the failure that the server's word for the end of an answer means, if any. Many servers have their own word
   * for a normal end.
   */
  static ofEnd(reason: string): ModelFailure | undefined {
    if (/filter|sensitive|refus|safety|moderat|guardrail|risk|prohibit|block|spii|recitation/i.test(reason)) {
      return new ModelFailure(`The service's filter ended the answer: ${reason}`, { refused: 'content' });
    }
    if (!/error|insufficient|malformed|unexpected|abort|cancel/i.test(reason)) return undefined;
    return new ModelFailure(`The server broke off the answer: ${reason}`, { isTemporary: true });
  }

  static cutOff(): ModelFailure {
    return new ModelFailure('Network error: the connection closed before the answer was complete', {
      isTemporary: true,
    });
  }
}

function withHeading(message: string, refused: RefusalCause | undefined): string {
  const { context_limit: length, ...others } = FAILURE_HEADINGS;
  const headings: Partial<Record<RefusalCause, (words: string) => string>> = { length, ...others };
  return (refused && headings[refused]?.(message)) ?? message;
}

const OVERFLOWS = [
  /context.{0,40}(length|limit|window|size|exceed)/i,
  /exceed.{0,40}context/i,
  /too many tokens/i,
  /(prompt|input) is too long/i,
  /token count.{0,40}exceed/i,
  /maximum prompt length/i,
  /reduce the length/i,
];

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

  constructor(
    message: string,
    options: {
      isTemporary?: boolean;
      retryAfterMs?: number | undefined;
      status?: number | undefined;
      cause?: unknown;
    } = {},
  ) {
    super(message, { cause: options.cause });
    this.name = 'ModelFailure';
    this.isTemporary = options.isTemporary ?? false;
    this.retryAfterMs = options.retryAfterMs;
    this.status = options.status;
  }

  static cutOff(): ModelFailure {
    return new ModelFailure('Network error: the connection closed before the answer was complete', {
      isTemporary: true,
    });
  }

  /**
   * Whether the conversation has grown too long for the model. Servers word this in many ways, and use similar words
   * when the limit of tokens a minute is reached.
   */
  get isContextOverflow(): boolean {
    return this.status !== 429 && OVERFLOWS.some((words) => words.test(this.message));
  }
}

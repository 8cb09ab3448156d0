/** Why a model gave no whole answer. The message keeps the server's status and wording: clients sort failures by it. */
export class ModelFailure extends Error {
  /** Whether the same request may succeed a little later. */
  readonly isTemporary: boolean;
  /** How long the server asks to wait. */
  readonly retryAfterMs: number | undefined;
  /** The HTTP status with which the server refused the request. */
  readonly status: number | undefined;

  constructor(
    message: string,
    options: { isTemporary?: boolean; retryAfterMs?: number | undefined; status?: number; cause?: unknown } = {},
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

  /** Whether the conversation has grown too long for the model. Servers word it in many ways. */
  get isContextOverflow(): boolean {
    return /context.{0,40}(length|limit|window|size|exceed)|exceed.{0,40}context|too many tokens|prompt is too long/i.test(
      this.message,
    );
  }
}

import { isAppError } from './host-request.ts';
import { retryDelay } from './retry-delay.ts';

interface ConversationRecoveryOptions {
  /** Returns the conversation in view. */
  active(): string | undefined;
  isConnected(): boolean;
  /** Loads the conversation as the host has it, and shows it. */
  load(conversationId: string): Promise<void>;
  /** Called when the first of several tries has failed. */
  failed(conversationId: string, cause: unknown): void;
}

/** Loads what the page may have missed of the conversation in view, and retries until that succeeds. */
export class ConversationRecovery {
  private readonly options: ConversationRecoveryOptions;
  private current: { readonly id: string } | undefined;
  private timer: ReturnType<typeof setTimeout> | undefined;

  constructor(options: ConversationRecoveryOptions) {
    this.options = options;
  }

  /** Whether parts of the conversation may still be missing. */
  isUnderWay(conversationId: string): boolean {
    return conversationId === this.current?.id && conversationId === this.options.active();
  }

  async start(failures = 0): Promise<void> {
    clearTimeout(this.timer);
    const id = this.options.active();
    if (!id) return;
    const mine = { id };
    this.current = mine;
    let isRepeated = false;
    try {
      await this.options.load(id);
    } catch (cause) {
      isRepeated = this.repeat(id, cause, failures);
    }
    if (!isRepeated && this.current === mine) this.current = undefined;
  }

  private repeat(id: string, cause: unknown, failures: number): boolean {
    const { active, isConnected, failed } = this.options;
    const error = isAppError(cause) ? cause : undefined;
    // The page hears when the host becomes ready, and starts a new recovery then.
    if (active() !== id || error?.code === 'host_data_not_ready') return false;
    if (failures === 0) failed(id, cause);
    if (!error?.retryable) return false;
    this.timer = setTimeout(
      () => {
        // A new connection starts its own recovery.
        if (isConnected() && active() === id) void this.start(failures + 1);
        else this.current = undefined;
      },
      retryDelay(failures + 1),
    );
    return true;
  }
}

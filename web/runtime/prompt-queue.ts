import type { QueuedPrompt } from './conversation-store.ts';

interface PromptQueueOptions {
  /** The conversations that have queued prompts. */
  waiting(): readonly string[];
  next(conversationId: string): QueuedPrompt | undefined;
  isBusy(conversationId: string): boolean;
  send(conversationId: string, prompt: QueuedPrompt): Promise<void>;
  sent(conversationId: string, prompt: QueuedPrompt): void;
  failed(conversationId: string, prompt: QueuedPrompt, cause: unknown): void;
}

/** A prompt that starts a run does so within this time. Some prompts are commands and start none. */
const RUN_START_MS = 1_000;

/**
 * Sends the prompts that were written while an agent was busy, in order and one for each run. If one fails, it stays
 * first and holds up the rest until the user sends it again or removes it.
 */
export class PromptQueue {
  private readonly options: PromptQueueOptions;
  private readonly sending = new Set<string>();
  /** How many runs have started in each conversation, and who waits for the next one. */
  private readonly runs = new Map<string, number>();
  private readonly awaitingRun = new Map<string, () => void>();

  constructor(options: PromptQueueOptions) {
    this.options = options;
  }

  isSending(conversationId: string): boolean {
    return this.sending.has(conversationId);
  }

  /** Call this whenever something has changed. */
  proceed(): void {
    for (const id of this.options.waiting()) if (!this.sending.has(id)) void this.drain(id);
  }

  runStarted(conversationId: string): void {
    this.runs.set(conversationId, this.startedRuns(conversationId) + 1);
    this.awaitingRun.get(conversationId)?.();
  }

  private async drain(id: string): Promise<void> {
    const { options } = this;
    this.sending.add(id);
    while (!options.isBusy(id)) {
      const prompt = options.next(id);
      if (!prompt || prompt.failure !== undefined) break;
      const runs = this.startedRuns(id);
      try {
        await options.send(id, prompt);
      } catch (cause) {
        options.failed(id, prompt, cause);
        continue;
      }
      options.sent(id, prompt);
      // The host answers over HTTP, but reports the start of the run over the socket, often later.
      if (this.startedRuns(id) === runs) await this.nextRun(id);
    }
    this.sending.delete(id);
  }

  private startedRuns(id: string): number {
    return this.runs.get(id) ?? 0;
  }

  private nextRun(id: string): Promise<void> {
    return new Promise((resolve) => {
      const go = () => {
        clearTimeout(timer);
        this.awaitingRun.delete(id);
        resolve();
      };
      const timer = setTimeout(go, RUN_START_MS);
      this.awaitingRun.set(id, go);
    });
  }
}

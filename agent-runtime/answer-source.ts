import { randomUUID } from 'node:crypto';
import { setTimeout as delay } from 'node:timers/promises';
import type { JsonRecord } from '../contracts/common.ts';
import { AnswerBuilder } from './answer-builder.ts';
import { planCompaction, summarise } from './compaction.ts';
import type { AssistantMessage, StopReason, Usage } from './messages.ts';
import type { UsableModel } from './model-catalogue.ts';
import type { Compaction } from './model-context.ts';
import { type RequestParts, RequestWriter } from './request-writer.ts';
import type { Answer, ToolRunner } from './tool-runner.ts';
import { ModelFailure } from './wire/model-failure.ts';

const MAX_RETRIES = 3;
const FIRST_RETRY_MS = 2_000;
const LONGEST_RETRY_MS = 60_000;
const COMPACT_AT_SHARE = 0.8;
/** How many times a request that is too long is shortened. */
const MAX_SHORTENINGS = 4;
/** A gateway may also answer this if it refuses bodies of this size, however much the model can read. */
const TOO_LARGE = 413;
const CONTENT_REFUSALS = [400, TOO_LARGE, 415, 422];

export interface AnswerParts extends RequestParts {
  tools: ToolRunner;
  announce: (event: JsonRecord) => void;
}

/**
 * Gets answers from the model. It tries again after temporary failures, shortens the context when it has grown too
 * long, and leaves out what the service refuses. Every answer that was announced is in the history, complete or not.
 */
export class AnswerSource {
  isCompacting = false;
  autoCompaction = true;
  private readonly parts: AnswerParts;
  private readonly requests: RequestWriter;
  /** The answer that is coming in, and the model that is giving it or gave the last one. */
  private answering: AnswerBuilder | undefined;
  private model: UsableModel | undefined;

  constructor(parts: AnswerParts) {
    this.parts = parts;
    this.requests = new RequestWriter(parts);
  }

  /** Throws if there is no model to ask, with the reason. */
  requireModel(): void {
    this.model = this.parts.models.require();
  }

  /** Gets one answer from the model, however many attempts it takes, and stores and announces it. */
  async answer(signal: AbortSignal): Promise<Answer> {
    await this.compactWhenFull(signal);
    this.requests.begin();
    let retries = 0;
    let shortenings = 0;
    let refusal: ModelFailure | undefined;
    let isRetrying = false;
    const endRetry = (outcome: { success: boolean; finalError?: string }) => {
      if (isRetrying) this.parts.announce({ type: 'auto_retry_end', ...outcome });
      isRetrying = false;
    };
    for (;;) {
      const model = this.nextModel();
      const builder = this.newAnswer(() => endRetry({ success: true }));
      const failure = await this.ask(model, builder, signal);
      if (!(failure instanceof ModelFailure)) return failure;
      if (signal.aborted) {
        endRetry({ success: false, finalError: 'Retry cancelled' });
        return this.storeAnswer(builder, 'aborted');
      }
      if (isContentRefused(failure) && !builder.isBegun) {
        refusal ??= failure;
        if (this.requests.leaveOutMore(model)) continue;
      }
      const canBeShorter = failure.isContextOverflow || failure.status === TOO_LARGE;
      if (canBeShorter && !builder.isBegun && shortenings < MAX_SHORTENINGS) {
        shortenings += 1;
        if (await this.shorten(model, failure, signal)) continue;
      }
      if (!failure.isTemporary || retries === MAX_RETRIES) {
        // The service's first refusal was about the complete request, so it says best what is wrong.
        const { message: errorMessage } = isContentRefused(failure) && refusal ? refusal : failure;
        endRetry({ success: false, finalError: errorMessage });
        return this.storeAnswer(builder, 'error', { errorMessage });
      }
      if (builder.isBegun) {
        const broken = this.storeAnswer(builder, 'error', { errorMessage: failure.message });
        await this.parts.tools.runAll(broken, signal);
      }
      isRetrying = true;
      retries += 1;
      await this.waitForRetry(retries, failure, signal);
    }
  }

  /** Makes a single attempt. It returns the failure if the model didn't finish its answer. */
  private async ask(model: UsableModel, builder: AnswerBuilder, signal: AbortSignal): Promise<Answer | ModelFailure> {
    this.answering = builder;
    try {
      const { request, askedWith } = this.requests.write(model, signal);
      if (askedWith !== undefined) builder.message.askedWith = askedWith;
      const { stopReason, usage } = await model.protocol.ask(request, builder);
      // This must happen before the answer is stored: after it, the parts left out would no longer count as refused.
      this.requests.keep(model);
      return this.storeAnswer(builder, stopReason, { usage });
    } catch (error) {
      if (error instanceof ModelFailure) return error;
      throw error;
    } finally {
      this.answering = undefined;
    }
  }

  private async waitForRetry(attempt: number, failure: ModelFailure, signal: AbortSignal): Promise<void> {
    const delayMs = Math.min(LONGEST_RETRY_MS, failure.retryAfterMs ?? FIRST_RETRY_MS * 2 ** (attempt - 1));
    const errorMessage = failure.message;
    this.parts.announce({ type: 'auto_retry_start', attempt, maxAttempts: MAX_RETRIES, delayMs, errorMessage });
    // An abort ends the wait, and the next attempt notices it.
    await delay(delayMs, undefined, { signal }).catch(() => {});
  }

  /** If the model disappears from the settings, the run that it began still ends with it. */
  private nextModel(): UsableModel {
    this.model = this.parts.models.model ?? this.model ?? this.parts.models.require();
    return this.model;
  }

  private newAnswer(begins: () => void = () => {}): AnswerBuilder {
    const { record } = this.nextModel();
    const message: AssistantMessage = {
      role: 'assistant',
      content: [],
      provider: record.provider,
      model: record.id,
      responseId: randomUUID(),
      timestamp: this.parts.history.nextMessageTime(),
    };
    const announce = (event: JsonRecord) => {
      if (event.type === 'message_start') begins();
      this.parts.announce(event);
    };
    return new AnswerBuilder(message, announce);
  }

  private storeAnswer(
    builder: AnswerBuilder,
    stopReason: StopReason,
    { usage, errorMessage }: { usage?: Usage | undefined; errorMessage?: string } = {},
  ): Answer {
    builder.begin();
    const faults = builder.finish();
    const { message } = builder;
    message.stopReason = stopReason;
    if (errorMessage !== undefined) message.errorMessage = errorMessage;
    if (usage !== undefined) message.usage = usage;
    this.parts.log.addAnswer(message);
    return { message, faults };
  }

  /** Marks a run as aborted if no answer was under way. */
  addAborted(): void {
    this.storeAnswer(this.newAnswer(), 'aborted');
  }

  /**
   * Stores the unfinished answer of a process that is ending. The error message tells it apart from one that the user
   * stopped.
   */
  storeUnfinished(): void {
    const errorMessage = 'The agent ended in the middle of this answer';
    if (this.answering?.isBegun) this.storeAnswer(this.answering, 'aborted', { errorMessage });
  }

  /** The size of the next request in tokens. */
  contextTokens(): number {
    return this.requests.tokens(this.parts.models.model ?? this.model);
  }

  private async compactWhenFull(signal: AbortSignal): Promise<void> {
    if (this.isFull() && this.autoCompaction && !signal.aborted) await this.tryToCompact(signal);
  }

  private isFull(): boolean {
    return this.contextTokens() >= this.requests.window(this.nextModel()) * COMPACT_AT_SHARE;
  }

  /**
   * Makes the context fit after a refusal. The window may be smaller than anybody has stated, or the text may have more
   * tokens than estimated.
   */
  private async shorten(
    model: UsableModel,
    { isContextOverflow }: ModelFailure,
    signal: AbortSignal,
  ): Promise<boolean> {
    const tokensBefore = this.contextTokens();
    const answerTokens = (isContextOverflow && this.requests.outputLimit(model)) || 0;
    this.requests.shrinkWindow(model, tokensBefore + answerTokens);
    // The request may only have been too long together with the answer it asked for, and that limit is lower now.
    if (!this.isFull()) return true;
    return (await this.tryToCompact(signal)) || this.contextTokens() < tokensBefore || signal.aborted;
  }

  /**
   * If the context can't be shortened, it is sent as it is, because the server's own answer says best what is wrong.
   */
  private async tryToCompact(signal: AbortSignal): Promise<boolean> {
    try {
      await this.compact(signal);
      return true;
    } catch (error) {
      console.error('Compaction failed:', error);
      return false;
    }
  }

  /** Replaces the older part of the context with a summary, or throws with the reason why it can't. */
  async compact(signal: AbortSignal): Promise<void> {
    const { history, announce } = this.parts;
    const plan = planCompaction(history.entries, this.requests.window(this.nextModel()));
    if (!plan) throw new Error('Nothing to compact');
    const tokensBefore = this.contextTokens();
    let result: { estimatedTokensAfter: number } | undefined;
    this.isCompacting = true;
    announce({ type: 'compaction_start' });
    try {
      const summary = await summarise(plan, this.nextModel(), signal);
      const compaction: Compaction = { summary, firstKeptId: plan.firstKeptId, tokensBefore };
      history.append('compaction', { ...compaction });
      result = { estimatedTokensAfter: this.contextTokens() };
    } finally {
      this.isCompacting = false;
      announce({ type: 'compaction_end', ...(result ? { result } : {}) });
    }
  }
}

/** Whether the service objects to something in the request itself. */
function isContentRefused(failure: ModelFailure): boolean {
  return !failure.isContextOverflow && CONTENT_REFUSALS.includes(failure.status ?? 0);
}

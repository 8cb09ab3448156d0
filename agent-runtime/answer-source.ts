import { randomUUID } from 'node:crypto';
import { setTimeout as delay } from 'node:timers/promises';
import type { JsonRecord } from '../contracts/common.ts';
import { AnswerBuilder } from './answer-builder.ts';
import { planCompaction, summarise } from './compaction.ts';
import type { History } from './history.ts';
import type { MessageLog } from './message-log.ts';
import type { AssistantMessage, StopReason, Usage } from './messages.ts';
import { outputLimitOf, type UsableModel } from './model-catalogue.ts';
import { type Compaction, contextMessages, contextTokens, estimateTokens } from './model-context.ts';
import type { ModelSelection } from './model-selection.ts';
import type { Answer, ToolRunner } from './tool-runner.ts';
import type { Toolbox } from './toolbox.ts';
import { ModelFailure } from './wire/model-failure.ts';
import type { ModelRequest } from './wire/protocol.ts';

const MAX_RETRIES = 3;
const FIRST_RETRY_MS = 2_000;
const LONGEST_RETRY_MS = 60_000;
const COMPACT_AT_SHARE = 0.8;

export interface AnswerParts {
  history: History;
  models: ModelSelection;
  toolbox: Toolbox;
  log: MessageLog;
  tools: ToolRunner;
  systemPrompt: () => string;
  announce: (event: JsonRecord) => void;
}

/**
 * Gets answers from the model: tries again after failures that pass, and makes the context shorter when it has grown too
 * long. An answer that was announced is in the history, whole or broken off.
 */
export class AnswerSource {
  isCompacting = false;
  autoCompaction = true;
  private readonly parts: AnswerParts;
  /** The answer that is coming in, and the model that gives it or gave the last one. */
  private answering: AnswerBuilder | undefined;
  private model: UsableModel | undefined;

  constructor(parts: AnswerParts) {
    this.parts = parts;
  }

  /** Throws with the reason when there is no model to ask. */
  requireModel(): void {
    this.model = this.parts.models.require();
  }

  /** One answer of the model, stored and announced, however many attempts it takes. */
  async answer(signal: AbortSignal): Promise<Answer> {
    let hasCompacted = await this.compactWhenFull(signal);
    let isRetrying = false;
    const endRetry = (outcome: { success: boolean; finalError?: string }) => {
      if (isRetrying) this.parts.announce({ type: 'auto_retry_end', ...outcome });
      isRetrying = false;
    };
    for (let attempt = 1; ; attempt += 1) {
      const model = this.nextModel();
      const builder = this.newAnswer(() => endRetry({ success: true }));
      const failure = await this.ask(model, builder, signal);
      if (!(failure instanceof ModelFailure)) return failure;
      if (signal.aborted) {
        endRetry({ success: false, finalError: 'Retry cancelled' });
        return this.storeAnswer(builder, 'aborted');
      }
      if (failure.isContextOverflow && !hasCompacted && !builder.isBegun) {
        hasCompacted = true;
        // The window may be smaller than anybody has said.
        const window = Math.min(model.record.contextWindow, this.contextTokens());
        if ((await this.tryToCompact(signal, window)) || signal.aborted) continue;
      }
      if (!failure.isTemporary || attempt > MAX_RETRIES) {
        endRetry({ success: false, finalError: failure.message });
        return this.storeAnswer(builder, 'error', { errorMessage: failure.message });
      }
      if (builder.isBegun) {
        const broken = this.storeAnswer(builder, 'error', { errorMessage: failure.message });
        await this.parts.tools.runAll(broken, signal);
      }
      isRetrying = true;
      await this.waitForRetry(attempt, failure, signal);
    }
  }

  /** A single attempt. Gives the failure when the model did not answer to the end. */
  private async ask(model: UsableModel, builder: AnswerBuilder, signal: AbortSignal): Promise<Answer | ModelFailure> {
    this.answering = builder;
    try {
      const { stopReason, usage } = await model.protocol.ask(this.request(model, signal), builder);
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
    // An abort ends the wait, and the next attempt finds it.
    await delay(delayMs, undefined, { signal }).catch(() => {});
  }

  /** A model that disappears from the settings still ends the run that it began. */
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

  /** Marks a run as aborted that was not in the middle of an answer. */
  addAborted(): void {
    this.storeAnswer(this.newAnswer(), 'aborted');
  }

  /** Stores what has come in of an answer, for a process that ends now. */
  storeUnfinished(): void {
    if (this.answering?.isBegun) this.storeAnswer(this.answering, 'aborted');
  }

  private request(model: UsableModel, signal: AbortSignal): ModelRequest {
    const seesPictures = model.record.input.includes('image');
    return {
      model: model.record,
      apiKey: model.apiKey,
      outputLimit: outputLimitOf(model, this.contextTokens()),
      thinkingLevel: this.parts.models.level,
      system: this.parts.systemPrompt(),
      messages: contextMessages(this.parts.history.entries, (part) => this.parts.log.pictureData(part), seesPictures),
      tools: this.activeTools(),
      signal,
    };
  }

  private activeTools(): ModelRequest['tools'] {
    return this.parts.toolbox
      .list()
      .filter((tool) => tool.active)
      .map(({ name, description, parameters }) => ({ name, description, parameters }));
  }

  /** How many tokens the next request would take. */
  contextTokens(): number {
    const overhead = estimateTokens(this.parts.systemPrompt() + JSON.stringify(this.activeTools()));
    return contextTokens(this.parts.history.entries, overhead);
  }

  private async compactWhenFull(signal: AbortSignal): Promise<boolean> {
    const window = this.nextModel().record.contextWindow;
    if (signal.aborted || !this.autoCompaction || this.contextTokens() < window * COMPACT_AT_SHARE) return false;
    return this.tryToCompact(signal, window);
  }

  /** A context that can't be made shorter is sent as it is: the server's own answer says best what is wrong. */
  private async tryToCompact(signal: AbortSignal, window: number): Promise<boolean> {
    try {
      await this.compact(signal, window);
      return true;
    } catch (error) {
      console.error('Compaction failed:', error);
      return false;
    }
  }

  /** Replaces the older part of the context by a summary, or throws with the reason why not. */
  async compact(signal: AbortSignal, window = this.nextModel().record.contextWindow): Promise<void> {
    const { history, announce } = this.parts;
    const plan = planCompaction(history.entries, window);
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

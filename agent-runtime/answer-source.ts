import { randomUUID } from 'node:crypto';
import type { JsonRecord } from '../contracts/common.ts';
import { AnswerBuilder } from './answer-builder.ts';
import { Attempts, NoAnswer } from './attempts.ts';
import { planCompaction, summarise } from './compaction.ts';
import { Concessions, TOO_LARGE } from './concessions.ts';
import { askModel, FullWindow } from './full-window.ts';
import { type AssistantMessage, entryMessage, type StopReason, type Usage } from './messages.ts';
import type { UsableModel } from './model-catalogue.ts';
import type { Compaction } from './model-context.ts';
import { withoutTexts } from './refused-texts.ts';
import { keyOf, type RequestParts, RequestWriter } from './request-writer.ts';
import type { Answer, ToolRunner } from './tool-runner.ts';
import { ModelFailure } from './wire/model-failure.ts';

const COMPACT_AT_SHARE = 0.8;
const NOTHING_TO_COMPACT = 'Nothing to compact';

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
  /** The number of rows before the current run. */
  private runStart = 0;

  constructor(parts: AnswerParts) {
    this.parts = parts;
    this.requests = new RequestWriter(parts, () => this.runStart);
  }

  /** Called before the first message of a run is stored. Throws if there is no model to ask, with the reason. */
  beginRun(): void {
    this.model = this.parts.models.require();
    this.runStart = this.parts.history.entries.length;
  }

  /** Gets one answer from the model, however many attempts it takes, and stores and announces it. */
  async answer(signal: AbortSignal): Promise<Answer> {
    await this.compactWhenFull(signal);
    const attempts = new Attempts(this.parts.announce, { isAfterResults: this.isAfterResults() });
    let asked: string | undefined;
    for (;;) {
      const model = this.nextModel();
      // The user may choose another model between two attempts. What one refused says nothing about the other.
      if (asked !== keyOf(model.record)) this.requests.begin();
      asked = keyOf(model.record);
      // If a filter only reads what is complete, the user would see the beginning of each attempt.
      const builder = this.newAnswer(() => attempts.end({ success: true }), attempts.isFilteredLate);
      const outcome = this.requests.isProbing
        ? await this.probe(model, attempts.isFilteredLate, signal)
        : await this.ask(model, builder, signal);
      if (outcome === 'accepted') continue;
      if (!(outcome instanceof ModelFailure)) return outcome;
      if (signal.aborted) {
        attempts.end({ success: false, finalError: 'Retry cancelled' });
        return this.storeAnswer(builder, 'aborted');
      }
      if (await this.canGoOn(model, builder, outcome, attempts, signal)) continue;
      this.requests.begin();
      const errorMessage = attempts.reason(outcome);
      attempts.end({ success: false, finalError: errorMessage });
      // After a silent end, what the user has written meanwhile can still be answered.
      return this.storeAnswer(builder, outcome instanceof NoAnswer ? 'stop' : 'error', { errorMessage });
    }
  }

  /** Prepares another attempt after a failure. Returns false if none would help. */
  private async canGoOn(
    model: UsableModel,
    builder: AnswerBuilder,
    failure: ModelFailure,
    attempts: Attempts,
    signal: AbortSignal,
  ): Promise<boolean> {
    const { isBegun } = builder;
    const storeBroken = async () => {
      if (!isBegun) return;
      await this.parts.tools.runAll(this.storeAnswer(builder, 'error', { errorMessage: failure.message }), signal);
    };
    if (attempts.canConcede(failure, isBegun) && this.requests.concede(model, failure)) {
      attempts.conceded(failure, isBegun);
      await storeBroken();
      return true;
    }
    const isTooLong = failure.refused === 'length' || failure.status === TOO_LARGE;
    const canBeShorter = isTooLong && (!isBegun || failure instanceof FullWindow);
    if (canBeShorter && attempts.canShorten() && (await this.shorten(model, failure, signal))) {
      await storeBroken();
      return true;
    }
    if (!attempts.canRetry(failure)) return false;
    await storeBroken();
    await attempts.wait(failure, signal);
    return true;
  }

  /** Makes a single attempt. It returns the failure if the model didn't finish its answer. */
  private async ask(model: UsableModel, builder: AnswerBuilder, signal: AbortSignal): Promise<Answer | ModelFailure> {
    this.answering = builder;
    try {
      const { request, askedWith } = this.requests.write(model, signal);
      if (askedWith !== undefined) builder.message.askedWith = askedWith;
      const { stopReason, usage } = await askModel(model, request, builder);
      if (stopReason === 'stop' && builder.isEmpty) return new NoAnswer();
      // This must happen before the answer is stored: after it, the parts left out would no longer count as refused.
      const leftOut = this.requests.accept(model);
      if (leftOut.length > 0) builder.message.leftOut = leftOut;
      return this.storeAnswer(builder, stopReason, { usage });
    } catch (error) {
      if (error instanceof ModelFailure) return error;
      throw error;
    } finally {
      this.answering = undefined;
    }
  }

  /** Only finds out whether the service accepts a request. Unless it refuses late, its first words are enough. */
  private async probe(model: UsableModel, isWhole: boolean, signal: AbortSignal): Promise<'accepted' | ModelFailure> {
    const begun = new AbortController();
    // The reader must have left its current event, or the end of the request would end this process.
    const begin = () => {
      if (!isWhole) setImmediate(() => begun.abort());
    };
    try {
      const { request } = this.requests.write(model, AbortSignal.any([signal, begun.signal]));
      await model.protocol.ask(request, { text: begin, thinking: begin, toolCall: begin });
    } catch (error) {
      if (!(error instanceof ModelFailure)) throw error;
      if (signal.aborted || !begun.signal.aborted) return error;
    }
    this.requests.accept(model);
    return 'accepted';
  }

  private isAfterResults(): boolean {
    const last = this.parts.history.entries.findLast(({ type }) => type === 'message');
    return last !== undefined && entryMessage(last)?.role === 'toolResult';
  }

  /** If the model disappears from the settings, the run that it began still ends with it. */
  private nextModel(): UsableModel {
    this.model = this.parts.models.model ?? this.model ?? this.parts.models.require();
    return this.model;
  }

  private newAnswer(begins: () => void = () => {}, isHeld = false): AnswerBuilder {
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
    return new AnswerBuilder(message, announce, isHeld);
  }

  private storeAnswer(
    builder: AnswerBuilder,
    stopReason: StopReason,
    { usage, errorMessage }: { usage?: Usage | undefined; errorMessage?: string } = {},
  ): Answer {
    builder.release();
    const faults = builder.finish();
    const { message } = builder;
    message.stopReason = stopReason === 'tool_use' && faults.size > 0 && builder.isCut ? 'length' : stopReason;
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

  /** How many tokens of context the model has room for, as far as is known. */
  contextWindow(model: UsableModel): number {
    return this.requests.window(model);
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
  private async shorten(model: UsableModel, failure: ModelFailure, signal: AbortSignal): Promise<boolean> {
    const tokensBefore = this.contextTokens();
    const answerTokens = (failure.refused === 'length' && this.requests.outputLimit(model)) || 0;
    const isKnown = failure instanceof FullWindow;
    this.requests.shrinkWindow(model, isKnown ? failure.size : tokensBefore + answerTokens);
    // The request may only have been too long together with the answer it asked for, and that limit is lower now.
    if (!this.isFull()) return true;
    // A summary would only lose what was said.
    if (isKnown && !this.requests.hasRoom(model)) return false;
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
    const model = this.nextModel();
    if (!planCompaction(this.requests.entries(model), this.requests.sizes(model))) throw new Error(NOTHING_TO_COMPACT);
    const tokensBefore = this.contextTokens();
    let result: { estimatedTokensAfter: number } | undefined;
    this.isCompacting = true;
    announce({ type: 'compaction_start' });
    try {
      const compaction: Compaction = { ...(await this.summarise(signal)), tokensBefore };
      history.append('compaction', { ...compaction });
      result = { estimatedTokensAfter: this.contextTokens() };
    } finally {
      this.isCompacting = false;
      announce({ type: 'compaction_end', ...(result ? { result } : {}) });
    }
  }

  /** Leaves out the texts that the service refuses. */
  private async summarise(signal: AbortSignal): Promise<Pick<Compaction, 'summary' | 'firstKeptId'>> {
    const { history } = this.parts;
    const concessions = new Concessions(history, () => this.runStart);
    for (;;) {
      const model = this.nextModel();
      const { texts, hasInstructionsInside = false } = concessions.of(model.record);
      const entries = withoutTexts(history.entries, texts);
      const plan = planCompaction(entries, this.requests.sizes(model));
      if (!plan) throw new Error(NOTHING_TO_COMPACT);
      try {
        const summary = await summarise(plan, model, hasInstructionsInside, signal);
        if (concessions.accept(model.record)) return { summary, firstKeptId: plan.firstKeptId };
      } catch (error) {
        if (!(error instanceof ModelFailure)) throw error;
        const isFiltered = error.refused === 'content' && concessions.arrange(model.record, error, plan.replaced);
        if (!isFiltered && !concessions.cure(model.record, error)) throw error;
      }
    }
  }
}

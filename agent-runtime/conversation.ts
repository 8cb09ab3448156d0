import { randomUUID } from 'node:crypto';
import { setTimeout as delay, setImmediate } from 'node:timers/promises';
import type { JsonRecord } from '../contracts/common.ts';
import { AnswerBuilder, CallIds } from './answer-builder.ts';
import { planCompaction, summarise } from './compaction.ts';
import type { History } from './history.ts';
import { type AcceptedMessage, ClosedError, MessageLog } from './message-log.ts';
import { type AssistantMessage, messageOf, type StopReason, toolCallsOf, type Usage } from './messages.ts';
import type { UsableModel } from './model-catalogue.ts';
import { type Compaction, contextMessages, contextTokens, estimateTokens } from './model-context.ts';
import type { ModelSelection } from './model-selection.ts';
import { type Answer, ToolRunner } from './tool-runner.ts';
import type { Toolbox } from './toolbox.ts';
import { ModelFailure } from './wire/model-failure.ts';
import type { ModelRequest } from './wire/protocol.ts';

/**
 * The run loop: asks the model, runs the tools it calls, and asks again until there is nothing left to do.
 *
 * - Every accepted message comes back exactly once as a user message with the same text, whatever happens in between.
 * - Every message is in the history before the event that announces it.
 * - Every tool call gets a result, and every run ends with one `agent_settled`, at most 3 s after an abort.
 */

const MAX_RETRIES = 3;
const FIRST_RETRY_MS = 2_000;
const LONGEST_RETRY_MS = 60_000;
const COMPACT_AT_SHARE = 0.8;
/** The host gives up on the command after a minute. */
const COMMANDED_COMPACTION_MS = 50_000;
/** Answers in a row that may end at the output limit in the middle of a tool call. */
const MAX_CUT_ANSWERS = 3;

export interface ConversationParts {
  history: History;
  models: ModelSelection;
  toolbox: Toolbox;
  systemPrompt: () => string;
  announce: (event: JsonRecord) => void;
  /** Ends the dialogs that still wait for the user. */
  closeDialogs: () => void;
}

export class Conversation {
  isStreaming = false;
  isCompacting = false;
  autoCompaction = true;
  private readonly parts: ConversationParts;
  private readonly log: MessageLog;
  private readonly tools: ToolRunner;
  private readonly callIds: CallIds;
  private readonly queue = { steering: [] as AcceptedMessage[], followUp: [] as AcceptedMessage[] };
  /** Fires when the user stops what is going on. */
  private stopping = new AbortController();
  /** The answer that is coming in, and the model that gives it or gave the last one. */
  private answering: AnswerBuilder | undefined;
  private model: UsableModel | undefined;

  constructor(parts: ConversationParts) {
    const { history, toolbox, announce } = parts;
    this.parts = parts;
    this.log = new MessageLog(history, announce);
    this.tools = new ToolRunner(toolbox, this.log, announce, () => this.queue.steering.length > 0);
    this.callIds = new CallIds(this.answers().flatMap((message) => toolCallsOf(message).map((call) => call.id)));
    this.log.storeMissingResults();
  }

  /** How many accepted messages have not come back yet. */
  get pendingMessageCount(): number {
    return this.queue.steering.length + this.queue.followUp.length;
  }

  get contextUsage(): JsonRecord | undefined {
    const window = this.parts.models.record?.contextWindow;
    if (window === undefined) return undefined;
    const tokens = this.contextTokens();
    return { tokens, contextWindow: window, percent: (tokens / window) * 100 };
  }

  /** What all answers of the conversation have cost. */
  get tokenTotals(): Usage {
    const totals: Usage = { input: 0, cachedInput: 0, output: 0, total: 0 };
    for (const { usage } of this.answers()) {
      totals.input += usage?.input ?? 0;
      totals.cachedInput += usage?.cachedInput ?? 0;
      totals.output += usage?.output ?? 0;
      totals.total += usage?.total ?? 0;
    }
    return totals;
  }

  /**
   * Takes a message, or throws with the reason why not. An idle conversation begins a run with it; a busy one takes a
   * steering message after the tool call or answer that is under way, and a follow-up when the run would end.
   */
  accept(message: AcceptedMessage, kind: 'steering' | 'followUp'): void {
    if (this.isStreaming || this.isCompacting) {
      this.queue[kind].push(message);
      this.announceQueue();
    } else {
      this.startRun(message);
    }
  }

  /** Ends the run, the compaction or the wait that is under way. Messages in the queue come back unanswered. */
  abort(): void {
    this.stopping.abort();
    this.parts.closeDialogs();
  }

  /** Replaces the older part of the context by a summary, or throws with the reason why not. */
  async compact(): Promise<void> {
    if (this.isStreaming || this.isCompacting) throw new Error('The agent is working. Compact when it has finished.');
    const model = this.parts.models.require();
    this.stopping = new AbortController();
    const { signal } = this.stopping;
    const timeout = AbortSignal.timeout(COMMANDED_COMPACTION_MS);
    try {
      await this.summariseContext(model, AbortSignal.any([signal, timeout]));
    } catch (error) {
      if (signal.aborted) throw new Error('Compaction cancelled');
      throw timeout.aborted ? new Error('The model took too long for a summary (timeout)') : error;
    } finally {
      if (signal.aborted) this.returnQueue();
      else this.continueWithQueue();
    }
  }

  /**
   * Stores what is under way, for a process that ends now: the answer so far, a result for every tool call, and every
   * accepted message.
   */
  close(): void {
    if (this.answering?.isBegun) this.storeAnswer(this.answering, 'aborted');
    this.log.storeMissingResults();
    this.returnQueue();
    this.log.close();
    this.stopping.abort();
  }

  private startRun(message: AcceptedMessage): void {
    this.model = this.parts.models.require();
    const stored = this.log.store(this.log.userMessage(message));
    this.stopping = new AbortController();
    this.isStreaming = true;
    this.parts.announce({ type: 'agent_start' });
    this.parts.announce({ type: 'turn_start' });
    this.log.announceUser(stored);
    void this.run(this.stopping.signal);
  }

  private async run(signal: AbortSignal): Promise<void> {
    try {
      // The command that began the run is answered first.
      await setImmediate();
      await this.takeTurns(signal);
    } catch (error) {
      if (error instanceof ClosedError) return;
      this.reportError('The run broke off', error);
    }
    this.returnQueue();
    this.parts.announce({ type: 'turn_end' });
    this.parts.announce({ type: 'agent_end' });
    this.parts.closeDialogs();
    try {
      this.parts.history.flush();
    } catch (error) {
      this.reportError('The end of the history may be lost', error);
    }
    this.isStreaming = false;
    this.parts.announce({ type: 'agent_settled' });
  }

  private async takeTurns(signal: AbortSignal): Promise<void> {
    let cutAnswers = 0;
    for (;;) {
      const answer = await this.answer(signal);
      const { stopReason } = answer.message;
      await this.tools.runAll(answer, signal);
      if (signal.aborted) {
        // Without it the run would count as ended normally.
        if (stopReason !== 'aborted') this.storeAnswer(this.newAnswer(), 'aborted');
        return;
      }
      cutAnswers = stopReason === 'length' ? cutAnswers + 1 : 0;
      if (stopReason === 'error' || cutAnswers >= MAX_CUT_ANSWERS) return;

      const next = this.takeNext(toolCallsOf(answer.message).length > 0);
      if (!next) return;
      for (const message of next) this.log.addUser(this.log.userMessage(message));
      this.parts.announce({ type: 'turn_end' });
      this.parts.announce({ type: 'turn_start' });
    }
  }

  /** The messages that come before the next request; nothing when the run is over. */
  private takeNext(hasToolResults: boolean): AcceptedMessage[] | undefined {
    const next = this.queue.steering.splice(0);
    if (next.length === 0 && hasToolResults) return next;
    if (next.length === 0) next.push(...this.queue.followUp.splice(0, 1));
    if (next.length === 0) return undefined;
    this.announceQueue();
    return next;
  }

  /** One answer of the model, stored and announced, however many attempts it takes. */
  private async answer(signal: AbortSignal): Promise<Answer> {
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
        if ((await this.tryToSummarise(model, signal)) || signal.aborted) continue;
      }
      if (!failure.isTemporary || attempt > MAX_RETRIES) {
        endRetry({ success: false, finalError: failure.message });
        return this.storeAnswer(builder, 'error', { errorMessage: failure.message });
      }
      if (builder.isBegun) {
        const broken = this.storeAnswer(builder, 'error', { errorMessage: failure.message });
        await this.tools.runAll(broken, signal);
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
    return new AnswerBuilder(message, announce, (wanted) => this.callIds.claim(wanted));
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
    this.log.addAnswer(message);
    return { message, faults };
  }

  /** Gives every message of the queue back without asking the model. */
  private returnQueue(): void {
    const messages = [...this.queue.steering.splice(0), ...this.queue.followUp.splice(0)];
    if (messages.length === 0) return;
    for (const message of messages.map((accepted) => this.log.userMessage(accepted))) {
      try {
        this.log.store(message);
      } catch (error) {
        this.reportError('A message could not be saved', error);
      }
      // A message that never came back would keep the conversation busy for good.
      this.log.announceUser(message);
    }
    this.announceQueue();
  }

  private continueWithQueue(): void {
    const next = this.queue.steering.shift() ?? this.queue.followUp.shift();
    if (!next) return;
    this.announceQueue();
    try {
      this.startRun(next);
    } catch (error) {
      this.reportError('The message was not answered', error);
      this.queue.followUp.unshift(next);
      this.returnQueue();
    }
  }

  private announceQueue(): void {
    this.parts.announce({
      type: 'queue_update',
      steering: this.queue.steering.map(({ text }) => text),
      followUp: this.queue.followUp.map(({ text }) => text),
    });
  }

  private reportError(what: string, error: unknown): void {
    const reason = error instanceof Error ? error.message : String(error);
    this.parts.announce({ type: 'extension_error', error: `${what}: ${reason}` });
  }

  private answers(): AssistantMessage[] {
    return this.parts.history.entries.map(messageOf).filter((message) => message?.role === 'assistant');
  }

  private request(model: UsableModel, signal: AbortSignal): ModelRequest {
    const seesPictures = model.record.input.includes('image');
    return {
      model: model.record,
      apiKey: model.apiKey,
      outputLimit: model.outputLimit,
      thinkingLevel: this.parts.models.level,
      system: this.parts.systemPrompt(),
      messages: contextMessages(this.parts.history.entries, (part) => this.log.pictureData(part), seesPictures),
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

  private contextTokens(): number {
    const overhead = estimateTokens(this.parts.systemPrompt() + JSON.stringify(this.activeTools()));
    return contextTokens(this.parts.history.entries, overhead);
  }

  private async compactWhenFull(signal: AbortSignal): Promise<boolean> {
    const model = this.nextModel();
    if (signal.aborted || !this.autoCompaction) return false;
    if (this.contextTokens() < model.record.contextWindow * COMPACT_AT_SHARE) return false;
    await this.tryToSummarise(model, signal);
    return true;
  }

  /** A context that can't be made shorter is sent as it is: the server's own answer says best what is wrong. */
  private async tryToSummarise(model: UsableModel, signal: AbortSignal): Promise<boolean> {
    try {
      await this.summariseContext(model, signal);
      return true;
    } catch (error) {
      console.error('Compaction failed:', error);
      return false;
    }
  }

  private async summariseContext(model: UsableModel, signal: AbortSignal): Promise<void> {
    const { history, announce } = this.parts;
    const plan = planCompaction(history.entries, model.record.contextWindow);
    if (!plan) throw new Error('Nothing to compact');
    const tokensBefore = this.contextTokens();
    let result: { estimatedTokensAfter: number } | undefined;
    this.isCompacting = true;
    announce({ type: 'compaction_start' });
    try {
      const summary = await summarise(plan.transcript, model, signal);
      const compaction: Compaction = { summary, firstKeptId: plan.firstKeptId, tokensBefore };
      history.append('compaction', { ...compaction });
      result = { estimatedTokensAfter: this.contextTokens() };
    } finally {
      this.isCompacting = false;
      announce({ type: 'compaction_end', ...(result ? { result } : {}) });
    }
  }
}

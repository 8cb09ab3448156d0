import { setImmediate } from 'node:timers/promises';
import type { JsonRecord } from '../contracts/common.ts';
import { messageOf } from '../node/failure.ts';
import { AnswerSource } from './answer-source.ts';
import type { History } from './history.ts';
import { type AcceptedMessage, ClosedError, MessageLog } from './message-log.ts';
import { entryMessage, toolCallsOf, type Usage } from './messages.ts';
import type { ModelSelection } from './model-selection.ts';
import { ToolRunner } from './tool-runner.ts';
import type { Toolbox } from './toolbox.ts';

/**
 * The run loop: asks the model, runs the tools that it calls, and asks again until there is nothing left to do.
 *
 * - Every accepted message comes back exactly once as a user message with the same text, whatever happens in between.
 * - Every message is in the history before the event that announces it.
 * - Every tool call gets a result, and every run ends with one `agent_settled`, at most 3 s after an abort.
 */

/** The host gives up on this command after a minute. */
const COMMANDED_COMPACTION_MS = 50_000;
/** How many answers in a row may reach the output limit in the middle of a tool call. */
const MAX_CUT_ANSWERS = 3;

export interface ConversationParts {
  history: History;
  models: ModelSelection;
  toolbox: Toolbox;
  systemPrompt: () => string;
  announce: (event: JsonRecord) => void;
  /** Ends the dialogs that are still waiting for the user. */
  closeDialogs: () => void;
}

export class Conversation {
  isStreaming = false;
  private readonly parts: ConversationParts;
  private readonly log: MessageLog;
  private readonly tools: ToolRunner;
  private readonly answers: AnswerSource;
  private readonly queue = { steering: [] as AcceptedMessage[], followUp: [] as AcceptedMessage[] };
  /** Aborted when the user stops the current work. */
  private stopping = new AbortController();

  constructor(parts: ConversationParts) {
    const { history, toolbox, announce } = parts;
    this.parts = parts;
    this.log = new MessageLog(history, announce);
    this.tools = new ToolRunner(toolbox, this.log, announce, () => this.queue.steering.length > 0);
    this.log.storeMissingResults();
    this.answers = new AnswerSource({ ...parts, log: this.log, tools: this.tools });
  }

  get isCompacting(): boolean {
    return this.answers.isCompacting;
  }

  get autoCompaction(): boolean {
    return this.answers.autoCompaction;
  }

  set autoCompaction(isOn: boolean) {
    this.answers.autoCompaction = isOn;
  }

  /** How many accepted messages haven't come back yet. */
  get pendingMessageCount(): number {
    return this.queue.steering.length + this.queue.followUp.length;
  }

  get contextUsage(): JsonRecord | undefined {
    const { model } = this.parts.models;
    if (!model) return undefined;
    const tokens = this.answers.contextTokens();
    const contextWindow = this.answers.contextWindow(model);
    return { tokens, contextWindow, percent: (tokens / contextWindow) * 100 };
  }

  /** The tokens used by all answers of the conversation. */
  get tokenTotals(): Usage {
    const totals: Usage = { input: 0, cachedInput: 0, output: 0, total: 0 };
    for (const message of this.parts.history.entries.map(entryMessage)) {
      const usage = message?.role === 'assistant' ? message.usage : undefined;
      totals.input += usage?.input ?? 0;
      totals.cachedInput += usage?.cachedInput ?? 0;
      totals.output += usage?.output ?? 0;
      totals.total += usage?.total ?? 0;
    }
    return totals;
  }

  /**
   * Takes a message, or throws with the reason why it can't. An idle conversation starts a run with it. In a busy one,
   * a steering message is read after the current tool call or answer, and a follow-up when the run would otherwise end.
   */
  accept(message: AcceptedMessage, kind: 'steering' | 'followUp'): void {
    if (this.isStreaming || this.isCompacting) {
      this.queue[kind].push(message);
      this.announceQueue();
    } else {
      this.startRun(message);
    }
  }

  /** Aborts the current run, compaction or wait. Queued messages come back unanswered. */
  abort(): void {
    this.stopping.abort();
    this.parts.closeDialogs();
  }

  /** Replaces the older part of the context with a summary, or throws with the reason why it can't. */
  async compact(): Promise<void> {
    if (this.isStreaming || this.isCompacting) throw new Error('The agent is working. Compact when it has finished.');
    this.answers.beginRun();
    this.stopping = new AbortController();
    const { signal } = this.stopping;
    const timeout = AbortSignal.timeout(COMMANDED_COMPACTION_MS);
    try {
      await this.answers.compact(AbortSignal.any([signal, timeout]));
    } catch (error) {
      if (signal.aborted) throw new Error('Compaction cancelled');
      throw timeout.aborted ? new Error('The model took too long for a summary (timeout)') : error;
    } finally {
      if (signal.aborted) this.returnQueue();
      else this.continueWithQueue();
    }
  }

  /**
   * Stores all unfinished work of a process that is ending: the answer so far, a result for every tool call, and every
   * accepted message.
   */
  close(): void {
    this.answers.storeUnfinished();
    this.log.storeMissingResults();
    this.returnQueue();
    this.log.close();
    this.stopping.abort();
  }

  private startRun(message: AcceptedMessage): void {
    this.answers.beginRun();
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
      // The answer to the command that started the run goes out first.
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
      const answer = await this.answers.answer(signal);
      const { stopReason } = answer.message;
      await this.tools.runAll(answer, signal);
      if (signal.aborted) {
        // Without this, the run would seem to have ended normally.
        if (stopReason !== 'aborted') this.answers.addAborted();
        return;
      }
      const hasCalls = toolCallsOf(answer.message).length > 0;
      cutAnswers = stopReason === 'length' && hasCalls ? cutAnswers + 1 : 0;
      if (stopReason === 'error' || cutAnswers >= MAX_CUT_ANSWERS) return;

      const next = this.takeNext(hasCalls);
      if (!next) return;
      for (const message of next) this.log.addUser(this.log.userMessage(message));
      this.parts.announce({ type: 'turn_end' });
      this.parts.announce({ type: 'turn_start' });
    }
  }

  /** Returns the messages to add before the next request, or nothing if the run is over. */
  private takeNext(hasToolResults: boolean): AcceptedMessage[] | undefined {
    const next = this.queue.steering.splice(0);
    if (next.length === 0 && hasToolResults) return next;
    if (next.length === 0) next.push(...this.queue.followUp.splice(0, 1));
    if (next.length === 0) return undefined;
    this.announceQueue();
    return next;
  }

  /** Sends every queued message back without asking the model. */
  private returnQueue(): void {
    const messages = [...this.queue.steering.splice(0), ...this.queue.followUp.splice(0)];
    if (messages.length === 0) return;
    for (const message of messages.map((accepted) => this.log.userMessage(accepted))) {
      try {
        this.log.store(message);
      } catch (error) {
        this.reportError('A message could not be saved', error);
      }
      // If a message never came back, the host would take the conversation for busy for ever.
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
    const reason = messageOf(error);
    this.parts.announce({ type: 'extension_error', error: `${what}: ${reason}` });
  }
}

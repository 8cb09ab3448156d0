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
 * The run loop: asks the model, runs the tools it calls, and asks again until there is nothing left to do.
 *
 * - Every accepted message comes back exactly once as a user message with the same text, whatever happens in between.
 * - Every message is in the history before the event that announces it.
 * - Every tool call gets a result, and every run ends with one `agent_settled`, at most 3 s after an abort.
 */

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
  private readonly parts: ConversationParts;
  private readonly log: MessageLog;
  private readonly tools: ToolRunner;
  private readonly answers: AnswerSource;
  private readonly queue = { steering: [] as AcceptedMessage[], followUp: [] as AcceptedMessage[] };
  /** Fires when the user stops what is going on. */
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

  /** How many accepted messages have not come back yet. */
  get pendingMessageCount(): number {
    return this.queue.steering.length + this.queue.followUp.length;
  }

  get contextUsage(): JsonRecord | undefined {
    const window = this.parts.models.record?.contextWindow;
    if (window === undefined) return undefined;
    const tokens = this.answers.contextTokens();
    return { tokens, contextWindow: window, percent: (tokens / window) * 100 };
  }

  /** What all answers of the conversation have cost. */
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
    this.answers.requireModel();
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
   * Stores what is under way, for a process that ends now: the answer so far, a result for every tool call, and every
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
    this.answers.requireModel();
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
      const answer = await this.answers.answer(signal);
      const { stopReason } = answer.message;
      await this.tools.runAll(answer, signal);
      if (signal.aborted) {
        // Without it the run would count as ended normally.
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

  /** The messages that come before the next request; nothing when the run is over. */
  private takeNext(hasToolResults: boolean): AcceptedMessage[] | undefined {
    const next = this.queue.steering.splice(0);
    if (next.length === 0 && hasToolResults) return next;
    if (next.length === 0) next.push(...this.queue.followUp.splice(0, 1));
    if (next.length === 0) return undefined;
    this.announceQueue();
    return next;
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
    const reason = messageOf(error);
    this.parts.announce({ type: 'extension_error', error: `${what}: ${reason}` });
  }
}

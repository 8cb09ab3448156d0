/*
 * Pairs starting events with ending ones, so events must be applied in the order in which they
 * happen. A start leaves its time in a field or in the map; the matching end takes it out,
 * computes a duration and hands it to the store. An end without a known start gets no times.
 */
import { asRecord, isFilledText, type JsonRecord } from '../../contracts/common.ts';
import type { TimingMetricsStore } from './timing-metrics-store.ts';

/**
 * Adds times to the agent's events that only the host can measure: how long the model thought before the first visible
 * word of an answer, and how long each tool ran.
 */
export class SessionEventTiming {
  private readonly store: TimingMetricsStore;
  private answerStartedAt: number | undefined;
  private answerId: unknown;
  private thinkingMs: number | undefined;
  private readonly toolStarts = new Map<string, number>();

  constructor(store: TimingMetricsStore) {
    this.store = store;
  }

  /** Modifies the event itself. */
  apply(event: JsonRecord, now: number): void {
    const message = asRecord(event.message);
    const { type } = event;
    if (type === 'message_start' && message?.role === 'assistant') {
      // An answer is announced again if what was taken for its text were thoughts.
      const isAgain = message.responseId !== undefined && message.responseId === this.answerId;
      this.answerId = message.responseId;
      // Start at 1000, announced again at 1500, text at 3000: the start stays 1000 and thinking
      // counts as 2000 ms.
      if (!isAgain) this.answerStartedAt = now;
      this.thinkingMs = undefined;
      message.startedAt = this.answerStartedAt;
    }
    if (type === 'message_update' && asRecord(event.assistantMessageEvent)?.type === 'text_delta') {
      // Only the first piece of text sets the value. A clock that was set back gives 0, not a
      // negative time.
      if (this.answerStartedAt !== undefined) this.thinkingMs ??= Math.max(0, now - this.answerStartedAt);
    }
    if (type === 'tool_execution_start' && isFilledText(event.toolCallId)) {
      this.toolStarts.set(event.toolCallId, now);
      event.startedAt = now;
    }
    if (type === 'tool_execution_end' && isFilledText(event.toolCallId)) this.endTool(event, event.toolCallId, now);
    if (type === 'message_end' && message?.role === 'assistant') this.endAnswer(event, message, now);
    if (type === 'message_end' && message?.role === 'toolResult') event.message = this.store.enrichToolResult(message);
  }

  private endTool(event: JsonRecord, toolCallId: string, now: number): void {
    const startedAt = this.toolStarts.get(toolCallId);
    if (startedAt === undefined) return;
    // A repeated end for the same call then finds no start and records nothing.
    this.toolStarts.delete(toolCallId);
    const durationMs = Math.max(0, now - startedAt);
    Object.assign(event, { startedAt, endedAt: now, durationMs });
    this.store.recordTool(toolCallId, startedAt, now, durationMs);
  }

  private endAnswer(event: JsonRecord, message: JsonRecord, now: number): void {
    const startedAt = this.answerStartedAt;
    const thinkingMs = this.thinkingMs;
    this.answerStartedAt = undefined;
    this.thinkingMs = undefined;
    if (startedAt === undefined) return;
    // Without any text, the whole answer counts as thinking. With a start at 1000, text at 3500
    // and the end at 9000, the store gets 3500 as the end and 2500 as the duration.
    const durationMs = thinkingMs ?? Math.max(0, now - startedAt);
    event.message = this.store.recordThinking(message, startedAt, startedAt + durationMs, durationMs);
  }
}

import { asRecord, type JsonRecord } from '../../contracts/common.ts';
import { messageText } from '../../contracts/message-text.ts';
import type { LeftOutText } from '../../contracts/run-feedback.ts';

/** What a conversation's transcript consists of, and what people see of its messages. */

/** An entry of the history as the host sends it. Entries without a message record other events. */
export interface TranscriptEntry {
  readonly id?: string;
  readonly type?: string;
  readonly message?: TranscriptMessage;
  readonly [member: string]: unknown;
}

export interface TranscriptMessage {
  readonly role?: string;
  /** Either text or a list. Read it with `contentParts`. */
  readonly content?: unknown;
  /** In milliseconds. */
  readonly timestamp?: number;
  readonly attachmentIds?: readonly string[];
  readonly geoContextIds?: readonly string[];
  readonly canvasContextIds?: readonly string[];
  readonly responseId?: string;
  readonly stopReason?: string;
  readonly errorMessage?: string;
  readonly leftOut?: readonly LeftOutText[];
  /** The answer broke off. Only this page has seen it. */
  readonly isUnfinished?: boolean;
  readonly toolCallId?: string;
  readonly toolName?: string;
  readonly details?: unknown;
  readonly isError?: boolean;
  readonly startedAt?: number;
  readonly durationMs?: number;
  readonly [member: string]: unknown;
}

export interface ContentPart {
  readonly type?: string;
  readonly text?: string;
  readonly thinking?: string;
  readonly startedAt?: number;
  readonly durationMs?: number;
  /** These three belong to a tool call. */
  readonly id?: string;
  readonly name?: string;
  readonly arguments?: JsonRecord;
  readonly [member: string]: unknown;
}

type Message = TranscriptMessage | null | undefined;

export function contentParts(message: Message): ContentPart[] {
  const content = message?.content;
  return Array.isArray(content) ? content.filter((part) => asRecord(part) !== undefined) : [];
}

/** Returns what people see of a message: no reasoning, no tool calls, and nothing that the host added for the agent. */
export function visibleMessageText(message: Message): string {
  return messageText(message?.content);
}

/**
 * Whether the agent ended while writing the message, by itself or with the application. A message that the user stopped
 * has no error.
 */
export function wasInterrupted({ stopReason, errorMessage }: TranscriptMessage): boolean {
  return stopReason === 'aborted' && Boolean(errorMessage);
}

export function reasoningText(message: Message): string {
  return thoughts(message).filter(Boolean).join('\n');
}

/** How long the reasoning took, if the host has measured it. */
export function reasoningDurationMs(message: Message): number | undefined {
  const durations = contentParts(message).map((part) => (part.type === 'thinking' ? part.durationMs : undefined));
  const measured = durations.find((duration) => Number.isFinite(duration));
  return measured !== undefined && measured >= 0 ? measured : undefined;
}

/** Returns the text exactly as it was streamed, with nothing added between the pieces and nothing trimmed. */
export function streamedText(message: Message): string {
  if (typeof message?.content === 'string') return message.content;
  const texts = contentParts(message).map((part) => (part.type === 'text' ? part.text : ''));
  return texts.map((text) => text ?? '').join('');
}

export function streamedReasoning(message: Message): string {
  return thoughts(message).join('');
}

/** Entries with the same key are the same. An answer can arrive as an event, in the history, or both ways. */
export function conversationEntryKey(entry: TranscriptEntry): string {
  const { message, id } = entry;
  if (!message) return typeof id === 'string' && id !== '' ? `id:${id}` : `entry:${JSON.stringify(entry)}`;
  const { role = '', timestamp, responseId, toolCallId } = message;
  if (responseId) return `resp:${JSON.stringify([role, timestamp ?? visibleMessageText(message), responseId])}`;
  if (toolCallId) return `tool:${toolCallId}:${role}`;
  return `msg:${role}:${timestamp ?? ''}:${visibleMessageText(message)}`;
}

/** Returns the same list if it already contains the entry. */
export function appendEntryOnce(
  entries: readonly TranscriptEntry[],
  entry: TranscriptEntry,
): readonly TranscriptEntry[] {
  const key = conversationEntryKey(entry);
  const isKnown = entries.some((known) => canBeSame(known, entry) && conversationEntryKey(known) === key);
  return isKnown ? entries : [...entries, entry];
}

/** A cheap first check. Computing the keys of a long transcript would mean reading all its text again. */
function canBeSame({ message: one, id }: TranscriptEntry, { message: other, id: otherId }: TranscriptEntry): boolean {
  if (!one || !other) return !one && !other && id === otherId;
  if (one.role !== other.role || one.responseId !== other.responseId) return false;
  return one.toolCallId || other.toolCallId ? one.toolCallId === other.toolCallId : one.timestamp === other.timestamp;
}

function thoughts(message: Message): string[] {
  const parts = contentParts(message).filter(({ type }) => type === 'thinking');
  return parts.map(({ thinking, text }) => thinking || text || '');
}

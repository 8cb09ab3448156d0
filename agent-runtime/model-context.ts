import type { HistoryEntry, TextPart } from '../contracts/extension.ts';
import {
  type AssistantMessage,
  entryMessage,
  type Message,
  partsOf,
  type ToolCallPart,
  type ToolResultMessage,
  toolCallsOf,
} from './messages.ts';
import { shortenResults } from './shortened-results.ts';

/** Selects the part of a conversation's history that the model is sent, and measures it. */

/** A row that replaces everything before `firstKeptId` for the model. The replaced rows stay in the file. */
export interface Compaction {
  summary: string;
  firstKeptId: string;
  tokensBefore: number;
}

/** One message as it is sent to the model. */
export interface ContextRow {
  /** The message's row in the history. The result of an interrupted call has none. */
  id: string | undefined;
  message: Message;
  /** The tokens of the context up to the end of this message, if the server has counted them. */
  tokens: number | undefined;
}

/**
 * Returns the newest summary and the messages after it. Every tool call is directly followed by its result, and
 * messages that failed or are empty are left out. `resultRoom` limits the characters that the results of one answer
 * have together.
 */
export function contextRows(entries: readonly HistoryEntry[], resultRoom: number): ContextRow[] {
  const { compaction, kept } = sinceCompaction(entries);
  const results = new Map(entries.flatMap((entry) => resultRow(entry) ?? []));
  // Earlier counts don't apply, because the context was a different one before the summary.
  const compactedAt = kept.findLastIndex((entry) => entry.type === 'compaction');
  const rows = compaction ? [summaryRow(compaction)] : [];
  for (const [index, entry] of kept.entries()) {
    const message = entryMessage(entry);
    if (message?.role === 'user') {
      rows.push({ id: entry.id, message, tokens: undefined });
    } else if (message?.role === 'assistant' && message.stopReason !== 'error' && saysSomething(message)) {
      const tokens = (index > compactedAt && message.usage?.total) || undefined;
      rows.push({ id: entry.id, message, tokens });
      const calls = toolCallsOf(message);
      const found = calls.map((call) => results.get(call.id) ?? missingResult(call, message.timestamp));
      rows.push(...shortenResults(calls, found, resultRoom));
    }
  }
  return rows;
}

/** Returns the calls of the last answer that have no result yet. */
export function openToolCalls(entries: readonly HistoryEntry[]): ToolCallPart[] {
  const answer = entries.map(entryMessage).findLast((message) => message?.role === 'assistant');
  const results = new Map(entries.flatMap((entry) => resultRow(entry) ?? []));
  return answer ? toolCallsOf(answer).filter((call) => !results.has(call.id)) : [];
}

/** The text includes the id because some tools can say what became of a call. */
export function interruptedText({ id }: ToolCallPart): string {
  return `Interrupted, the result is unknown\ntoolCallId: ${id}`;
}

/** Some gateways only count what wasn't cached. No text has so few tokens compared with their estimate. */
const SMALLEST_COUNT_SHARE = 0.3;

/**
 * Returns the server's count for the last answer plus an estimate for what came after it. `overhead` is the estimate
 * for the prompt and the tools, which is needed only if no server has counted.
 */
export function contextTokens(rows: readonly ContextRow[], overhead: number): number {
  const counted = rows.findLastIndex(({ tokens }) => tokens !== undefined);
  const sum = (some: readonly ContextRow[], tokensOf: (message: Message) => number) =>
    some.reduce((total, { message }) => total + tokensOf(message), 0);
  const estimate = sum(rows.slice(0, counted + 1), wordTokens);
  const count = rows[counted]?.tokens ?? 0;
  const isCredible = count > 0 && count >= estimate * SMALLEST_COUNT_SHARE;
  return (isCredible ? count : overhead + estimate) + sum(rows.slice(counted + 1), messageTokens);
}

/** Four Latin letters make about one token; most other letters are one token each. */
export function estimateTokens(text: string): number {
  let others = 0;
  for (let index = 0; index < text.length; index += 1) if (text.charCodeAt(index) > 0x2ff) others += 1;
  return Math.ceil((text.length - others) / 4 + others);
}

/** The value for tables full of numbers, the densest text that agents read. */
export const CHARACTERS_A_TOKEN = 1.7;
const PICTURE_TOKENS = 1_200;

export function messageTokens(message: Message): number {
  return partsOf<{ type: string }>(message).reduce((sum, part) => {
    if (part.type === 'image') return sum + PICTURE_TOKENS;
    if ('thinking' in part) return sum + estimateTokens(String(part.thinking));
    if (!('text' in part)) return part.type === 'toolCall' ? sum + estimateTokens(JSON.stringify(part)) : sum;
    const tokens = estimateTokens(part.text);
    return (
      sum +
      (message.role === 'toolResult' ? Math.max(tokens, Math.ceil(part.text.length / CHARACTERS_A_TOKEN)) : tokens)
    );
  }, 4);
}

/** Leaves out pictures, which services count differently, and thinking, which few want back. */
function wordTokens(message: Message): number {
  const words = partsOf<{ type: string }>(message).map((part) =>
    'text' in part ? part.text : part.type === 'toolCall' ? JSON.stringify(part) : '',
  );
  return estimateTokens(words.join(''));
}

export function sinceCompaction(entries: readonly HistoryEntry[]): {
  compaction?: HistoryEntry & Compaction;
  kept: readonly HistoryEntry[];
} {
  const compaction = entries.findLast((entry) => entry.type === 'compaction') as
    | (HistoryEntry & Compaction)
    | undefined;
  const firstKept = entries.findIndex((entry) => entry.id === compaction?.firstKeptId);
  // Rows from other sources may have this type too.
  if (typeof compaction?.summary !== 'string' || firstKept < 0) return { kept: entries };
  return { compaction, kept: entries.slice(firstKept) };
}

/** Returns the result with the id of its call. */
function resultRow(entry: HistoryEntry): [string, ContextRow & { message: ToolResultMessage }][] | undefined {
  const message = entryMessage(entry);
  if (message?.role !== 'toolResult') return undefined;
  return [[message.toolCallId, { id: entry.id, message, tokens: undefined }]];
}

function missingResult(call: ToolCallPart, timestamp: number): ContextRow & { message: ToolResultMessage } {
  const content: TextPart[] = [{ type: 'text', text: interruptedText(call) }];
  return {
    id: undefined,
    message: { role: 'toolResult', toolCallId: call.id, toolName: call.name, content, isError: true, timestamp },
    tokens: undefined,
  };
}

function saysSomething(message: AssistantMessage): boolean {
  return message.content.some((part) => part.type === 'toolCall' || (part.type === 'text' && part.text.trim() !== ''));
}

export function summaryRow({ id, summary }: HistoryEntry & Compaction): ContextRow {
  const content = `Summary of the conversation so far:\n\n${summary}`;
  return { id, message: { role: 'user', content, timestamp: 0 }, tokens: undefined };
}

import type { HistoryEntry, ImagePart, TextPart } from '../contracts/extension.ts';
import {
  type AssistantMessage,
  entryMessage,
  type Message,
  partsOf,
  type ToolCallPart,
  type ToolResultMessage,
  toolCallsOf,
} from './messages.ts';

/** What the model is sent of a conversation's history. */

export const INTERRUPTED = 'Interrupted, the result is unknown';

/** Stands in the history in place of everything before `firstKeptId`, which stays in the file. */
export interface Compaction {
  summary: string;
  firstKeptId: string;
  tokensBefore: number;
}

/**
 * The messages of a request: the newest summary and what follows it, every tool call with its result right behind it,
 * and nothing that failed or says nothing. `pictureData` finds the data of pictures that are too large for the history.
 */
export function contextMessages(
  entries: readonly HistoryEntry[],
  pictureData: (part: ImagePart) => string | undefined,
  seesPictures: boolean,
): Message[] {
  const { summary, kept } = sinceCompaction(entries);
  const results = toolResults(entries);
  const messages: Message[] = summary === undefined ? [] : [summaryMessage(summary)];
  const withPictures = <Content extends string | (TextPart | ImagePart)[]>(content: Content): Content =>
    typeof content === 'string'
      ? content
      : (content.map((part) =>
          part.type === 'image' ? shownPicture(part, pictureData, seesPictures) : part,
        ) as Content);

  for (const message of kept.flatMap((entry) => entryMessage(entry) ?? [])) {
    if (message.role === 'user') {
      messages.push({ ...message, content: withPictures(message.content) });
    } else if (message.role === 'assistant' && message.stopReason !== 'error' && saysSomething(message)) {
      messages.push(message);
      for (const call of toolCallsOf(message)) {
        const result = results.get(call.id) ?? missingResult(call, message.timestamp);
        messages.push({ ...result, content: withPictures(result.content) });
      }
    }
  }
  return messages;
}

/** The calls of the last answer that have no result yet. */
export function openToolCalls(entries: readonly HistoryEntry[]): ToolCallPart[] {
  const answer = entries.map(entryMessage).findLast((message) => message?.role === 'assistant');
  const results = toolResults(entries);
  return answer ? toolCallsOf(answer).filter((call) => !results.has(call.id)) : [];
}

/**
 * How many tokens the context takes: what the server counted for the last answer, and an estimate for what came after
 * it. `overhead` is the estimate for the prompt and the tools, needed while no server has counted.
 */
export function contextTokens(entries: readonly HistoryEntry[], overhead: number): number {
  const { summary, kept } = sinceCompaction(entries);
  const compactedAt = entries.findLastIndex((entry) => entry.type === 'compaction');
  const counted = entries.findLastIndex((entry, index) => index > compactedAt && usageOf(entry) !== undefined);
  const last = entries[counted];
  if (last) {
    const later = entries.slice(counted + 1).reduce((sum, entry) => sum + entryTokens(entry), 0);
    return (usageOf(last)?.total ?? 0) + later;
  }
  return overhead + estimateTokens(summary ?? '') + kept.reduce((sum, entry) => sum + entryTokens(entry), 0);
}

/** Four Latin letters make about one token; most other letters make one each. */
export function estimateTokens(text: string): number {
  let others = 0;
  for (let index = 0; index < text.length; index += 1) if (text.charCodeAt(index) > 0x2ff) others += 1;
  return Math.ceil((text.length - others) / 4 + others);
}

const PICTURE_TOKENS = 1_200;

export function entryTokens(entry: HistoryEntry): number {
  const message = entryMessage(entry);
  if (!message) return 0;
  return partsOf<{ type: string }>(message).reduce((sum, part) => {
    if (part.type === 'image') return sum + PICTURE_TOKENS;
    if ('text' in part) return sum + estimateTokens(part.text);
    return part.type === 'toolCall' ? sum + estimateTokens(JSON.stringify(part)) : sum;
  }, 4);
}

export function sinceCompaction(entries: readonly HistoryEntry[]): { summary?: string; kept: readonly HistoryEntry[] } {
  const compaction = entries.findLast((entry) => entry.type === 'compaction') as
    | (HistoryEntry & Compaction)
    | undefined;
  const firstKept = entries.findIndex((entry) => entry.id === compaction?.firstKeptId);
  // Rows of another origin may carry this type too.
  if (typeof compaction?.summary !== 'string' || firstKept < 0) return { kept: entries };
  return { summary: compaction.summary, kept: entries.slice(firstKept) };
}

function usageOf(entry: HistoryEntry) {
  const message = entryMessage(entry);
  return message?.role === 'assistant' && message.stopReason !== 'error' && message.usage?.total
    ? message.usage
    : undefined;
}

function toolResults(entries: readonly HistoryEntry[]): Map<string, ToolResultMessage> {
  return new Map(
    entries.flatMap((entry) => {
      const message = entryMessage(entry);
      return message?.role === 'toolResult' ? [[message.toolCallId, message]] : [];
    }),
  );
}

function missingResult(call: ToolCallPart, timestamp: number): ToolResultMessage {
  const content: TextPart[] = [{ type: 'text', text: INTERRUPTED }];
  return { role: 'toolResult', toolCallId: call.id, toolName: call.name, content, isError: true, timestamp };
}

function saysSomething(message: AssistantMessage): boolean {
  return message.content.some((part) => part.type === 'toolCall' || (part.type === 'text' && part.text.trim() !== ''));
}

function shownPicture(
  part: ImagePart,
  pictureData: (part: ImagePart) => string | undefined,
  seesPictures: boolean,
): TextPart | ImagePart {
  if (!seesPictures) return { type: 'text', text: '[A picture; this model reads text only]' };
  const data = part.data ?? pictureData(part);
  if (data === undefined) return { type: 'text', text: '[A picture that is no longer at hand; read its file again]' };
  return { ...part, data };
}

function summaryMessage(summary: string): Message {
  return { role: 'user', content: `Summary of the conversation so far:\n\n${summary}`, timestamp: 0 };
}

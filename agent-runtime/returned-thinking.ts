import { createHash } from 'node:crypto';
import type { ModelRecord } from '../contracts/model-library.ts';
import { type AssistantMessage, type Message, toolCallsOf } from './messages.ts';
import type { ContextRow } from './model-context.ts';
import { answersToLastQuestion, isAnswerOf } from './wire/turns.ts';

/**
 * Leaves that thinking in the context that the model gets back: its own, behind which it called a tool. It stays where it
 * was sent for as long as it can, because a service reads a conversation anew from the first change on, and the user pays
 * for that.
 */

export interface ThinkingRules {
  model: ModelRecord;
  /** Whether only what the model has thought since the last question goes back: some servers refuse older thoughts. */
  isShort: boolean;
  forgottenRows: ReadonlySet<string | undefined>;
  /**
   * The prompt and the tools, for a model that takes its thinking back only behind exactly what it was asked with. Each of
   * its answers keeps a hash of that.
   */
  opening: string | undefined;
}

/** Gives also the hash for the next answer. */
export function returnThinking(
  rows: readonly ContextRow[],
  { model, isShort, forgottenRows, opening }: ThinkingRules,
): { rows: ContextRow[]; askedWith: string | undefined } {
  const recent = isShort ? answersToLastQuestion(rows.map(({ message }) => message)) : undefined;
  let askedWith = opening === undefined ? undefined : hash(opening);
  const kept = rows.map((row): ContextRow => {
    const { message } = row;
    const goesBack =
      message.role !== 'assistant' ||
      (isAnswerOf(model, message) &&
        toolCallsOf(message).length > 0 &&
        recent?.has(message) !== false &&
        !forgottenRows.has(row.id) &&
        (askedWith === undefined || message.askedWith === askedWith));
    const sent = goesBack ? message : withoutThinking(message);
    if (askedWith !== undefined) askedWith = hash(askedWith, sent);
    return { ...row, message: sent };
  });
  return { rows: kept, askedWith };
}

export function hasThinking({ content }: AssistantMessage): boolean {
  return content.some((part) => part.type === 'thinking' || (part.type === 'toolCall' && part.signature !== undefined));
}

function withoutThinking(message: AssistantMessage): AssistantMessage {
  if (!hasThinking(message)) return message;
  const content = message.content.flatMap((part) => {
    if (part.type !== 'toolCall') return part.type === 'thinking' ? [] : part;
    const { signature: _, ...call } = part;
    return call;
  });
  return { ...message, content };
}

function hash(before: string, message?: Message): string {
  const text = message ? JSON.stringify([message.role, message.content]) : '';
  return createHash('sha256').update(before).update(text).digest('hex').slice(0, 16);
}

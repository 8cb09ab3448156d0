import { createHash } from 'node:crypto';
import type { ModelRecord } from '../contracts/model-library.ts';
import { type AssistantMessage, type Message, toolCallsOf } from './messages.ts';
import type { ContextRow } from './model-context.ts';
import { answersToLastQuestion, isAnswerOf } from './wire/turns.ts';

/**
 * Decides which thinking the model gets back: its own, if it led to a tool call. Once sent, thinking stays in the
 * context as long as possible, because a service has to read everything after the first change again, and the user pays
 * for that.
 */

export interface ThinkingRules {
  model: ModelRecord;
  /** Whether only the thinking since the last question is returned, because some servers refuse older thinking. */
  isShort: boolean;
  forgottenRows: ReadonlySet<string | undefined>;
  /**
   * The prompt and the tools, if the model accepts its thinking only after exactly the same input. Each of its answers
   * stores a hash of that input.
   */
  opening: string | undefined;
}

/** Also returns the hash to store in the next answer. */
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

import type { HistoryEntry } from '../contracts/extension.ts';
import { AnswerBuilder } from './answer-builder.ts';
import { type AssistantMessage, entryMessage, type Message, partsOf } from './messages.ts';
import { outputLimitOf, type UsableModel } from './model-catalogue.ts';
import { type ContextRow, estimateTokens, messageTokens, sinceCompaction, summaryRow } from './model-context.ts';
import { ModelFailure } from './wire/model-failure.ts';
import type { ModelRequest } from './wire/protocol.ts';
import { withInstructionsInside } from './wire/turns.ts';

/** Decides which part of the conversation a summary replaces, and has the model write it. */

export interface CompactionPlan {
  /** In tokens, as far as it is known. */
  contextWindow: number;
  firstKeptId: string;
  /** The rows that the summary replaces. */
  replaced: ContextRow[];
  /** The text that the model is asked to summarise. */
  transcript: string;
  /**
   * The user's latest message, if the summary replaces it. It is kept word for word, so that a long task doesn't drift
   * from one summary to the next.
   */
  task: string | undefined;
}

/** The share of the window that recent rows may keep. */
const KEPT_SHARE = 0.2;
/** The share of the window that the transcript may take. */
const TRANSCRIPT_SHARE = 0.6;
/** If a transcript of this length is still too long, no shorter one will fit either. */
const SHORTEST_TRANSCRIPT = 2_000;
/** In characters for each token of the window. A longer summary would leave too little room for the work. */
const SUMMARY_SHARE = 0.3;
const SHORTEST_SUMMARY = 1_000;
const LONGEST_RESULT = 2_000;
const LONGEST_MESSAGE = 20_000;

/** Stands between the summary and the user's latest message. */
export const TASK_HEADING = "The user's latest message, word for word:";

const COMPACTION_PROMPT = `You write the memory of an agent whose conversation has grown too long. From the transcript, write what the agent needs to go on as if it still knew everything. Keep, in this order: what the user wants, with every instruction, preference and correction that still holds; what has been done and found, with exact figures, names, file paths, ids and citation markers; what was tried and did not work; what is under way and the next step. Leave out greetings and superseded attempts. Write in the language of the user. Answer with the summary alone.`;

/** Returns nothing if there is nothing before the part that is kept. */
export function planCompaction(entries: readonly HistoryEntry[], contextWindow: number): CompactionPlan | undefined {
  const { compaction, kept } = sinceCompaction(entries);
  const summary = compaction?.summary;
  const firstKept = firstKeptIndex(kept, contextWindow * KEPT_SHARE);
  const first = kept[firstKept];
  const rows = kept.slice(0, firstKept).flatMap((entry): ContextRow[] => {
    const message = entryMessage(entry);
    return message ? [{ id: entry.id, message, tokens: undefined }] : [];
  });
  if (!first || rows.length === 0) return undefined;

  const lines = [];
  let room = contextWindow * TRANSCRIPT_SHARE - estimateTokens(summary ?? '');
  for (const { message } of rows.toReversed()) {
    const line = transcriptLine(message);
    room -= estimateTokens(line);
    if (room < 0) break;
    lines.unshift(line);
  }
  if (summary !== undefined) lines.unshift(`Summary of what came before:\n${summary}`);
  const lastQuestion = entries.findLast((entry) => entryMessage(entry)?.role === 'user');
  const task = lastQuestion && !kept.includes(lastQuestion, firstKept) ? entryMessage(lastQuestion) : undefined;
  return {
    contextWindow,
    firstKeptId: first.id,
    replaced: compaction ? [summaryRow(compaction), ...rows] : rows,
    transcript: lines.join('\n\n'),
    task: task && shorten(textOf(task), Math.min(LONGEST_MESSAGE, contextWindow * KEPT_SHARE)),
  };
}

/**
 * Keeps as many of the newest rows as the budget allows. The kept part begins with a question or an answer, so that no
 * tool result loses its call. If the whole conversation would fit, only its last exchange is kept.
 */
function firstKeptIndex(entries: readonly HistoryEntry[], budget: number): number {
  const starts = entries.flatMap((entry, index) => {
    const role = entryMessage(entry)?.role;
    return role === 'user' || role === 'assistant' ? [index] : [];
  });
  const tokens = entries.map((entry) => {
    const message = entryMessage(entry);
    return message ? messageTokens(message) : 0;
  });
  let chosen = starts.pop() ?? 0;
  let size = tokens.slice(chosen).reduce((sum, count) => sum + count, 0);
  while (starts.length > 0) {
    const next = starts.pop() ?? 0;
    size += tokens.slice(next, chosen).reduce((sum, count) => sum + count, 0);
    if (size > budget) return chosen;
    chosen = next;
  }
  return entries.findLastIndex((entry) => entryMessage(entry)?.role === 'user');
}

export async function summarise(
  { contextWindow, transcript, task }: CompactionPlan,
  model: UsableModel,
  hasInstructionsInside: boolean,
  signal: AbortSignal,
): Promise<string> {
  let summary = '';
  for (let length = transcript.length; summary === ''; length /= 2) {
    try {
      summary = (
        await askForSummary(shorten(transcript, length), contextWindow, model, hasInstructionsInside, signal)
      ).trim();
      if (summary === '') throw new Error('The model gave no summary');
    } catch (error) {
      const isTooLong = error instanceof ModelFailure && error.refused === 'length';
      if (!isTooLong || length < SHORTEST_TRANSCRIPT) throw error;
    }
  }
  const short = shorten(summary, Math.max(SHORTEST_SUMMARY, contextWindow * SUMMARY_SHARE));
  return task === undefined ? short : `${short}\n\n${TASK_HEADING}\n\n${task}`;
}

async function askForSummary(
  transcript: string,
  contextWindow: number,
  model: UsableModel,
  hasInstructionsInside: boolean,
  signal: AbortSignal,
): Promise<string> {
  const request: ModelRequest = {
    model: model.record,
    apiKey: model.apiKey,
    outputLimit: outputLimitOf(model, contextWindow - estimateTokens(COMPACTION_PROMPT + transcript)),
    thinkingLevel: 'off',
    system: COMPACTION_PROMPT,
    messages: [{ role: 'user', content: transcript, timestamp: 0 }],
    tools: [],
    signal,
  };
  const { provider, id } = model.record;
  const answer: AssistantMessage = {
    role: 'assistant',
    content: [],
    provider,
    model: id,
    responseId: '',
    timestamp: 0,
  };
  // This tells the summary from thoughts, however they are sent.
  const builder = new AnswerBuilder(answer, () => {});
  await model.protocol.ask(hasInstructionsInside ? withInstructionsInside(request) : request, builder);
  builder.finish();
  return textOf(answer);
}

function transcriptLine(message: Message): string {
  if (message.role === 'toolResult')
    return `Result of ${message.toolName}: ${shorten(textOf(message), LONGEST_RESULT)}`;
  if (message.role === 'user') return `User: ${shorten(textOf(message), LONGEST_MESSAGE)}`;
  const calls = message.content.flatMap((part) =>
    part.type === 'toolCall' ? `Calls ${part.name}: ${shorten(JSON.stringify(part.arguments), LONGEST_RESULT)}` : [],
  );
  const text = textOf(message);
  return [...(text === '' ? [] : [`Agent: ${shorten(text, LONGEST_MESSAGE)}`]), ...calls].join('\n');
}

function textOf(message: Message): string {
  return partsOf<{ type: string }>(message)
    .flatMap((part) => ('text' in part ? part.text : []))
    .join('\n')
    .trim();
}

function shorten(text: string, maximum: number): string {
  return text.length <= maximum ? text : `${text.slice(0, maximum * 0.7)} […] ${text.slice(-maximum * 0.3)}`;
}

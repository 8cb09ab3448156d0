import type { HistoryEntry } from '../contracts/extension.ts';
import { AnswerBuilder } from './answer-builder.ts';
import { askModel } from './full-window.ts';
import { type AssistantMessage, entryMessage, type Message, partsOf, toolCallsOf } from './messages.ts';
import { outputLimitOf, type UsableModel } from './model-catalogue.ts';
import { type ContextRow, contextRows, contextTokens, messageTokens, sinceCompaction } from './model-context.ts';
import { longestFor } from './shortened-results.ts';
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
  /** The earlier summary, if it is among them. */
  earlier: string | undefined;
  /** How many characters the model can read of them. */
  transcriptRoom: number;
  /**
   * The user's latest message, if the summary replaces it. It is kept word for word, so that a long task doesn't drift
   * from one summary to the next.
   */
  task: string | undefined;
}

/** The share of the window that recent rows may keep. */
const KEPT_SHARE = 0.2;
/**
 * The share of the window that the transcript may take. With less, a long talk would lose the middle of every answer,
 * since a full context has nearly that much to summarise.
 */
const TRANSCRIPT_SHARE = 0.67;
/** The share of the transcript that calls and results always get, however much was said. */
const RESULTS_SHARE = 0.25;
/** The share of the transcript that the earlier summary may take. Another model may have written a longer one. */
const EARLIER_SHARE = 0.75;
/** In characters. If a transcript of this length is still too long, no shorter one will fit either. */
const SHORTEST_TRANSCRIPT = 2_000;
/** In tokens. No text that people and agents write has fewer for each character. */
const LOWEST_DENSITY = 0.2;
/** In characters for each token of the window. A longer summary would leave too little room for the work. */
const SUMMARY_SHARE = 0.3;
const SHORTEST_SUMMARY = 1_000;
const LONGEST_TASK = 20_000;

/** Stands between the summary and the user's latest message. */
export const TASK_HEADING = "The user's latest message, word for word:";

const COMPACTION_PROMPT = `You write the memory of an agent whose conversation has grown too long. From the transcript, which may begin with the memory so far, write what the agent needs to go on as if it still knew everything. Keep, in this order: what the user wants, with every instruction, preference and correction that still holds; what has been done and found, with exact figures, names, file paths, ids and citation markers; what was tried and did not work; what is under way and the next step. Of a text that was read only in part, say how far the agent got and where it goes on. Where "[… left out …]" stands, you do not see what was there: say that it has to be read again, and claim nothing about it. Leave out greetings and superseded attempts. Write in the language of the user. Answer with the summary alone.`;

export interface RequestSizes {
  /** In tokens, like the overhead of the instructions and tools. */
  contextWindow: number;
  overhead: number;
  /** The room for the results of one answer, in characters. The summary tells nothing that the agent was never sent. */
  resultRoom: number;
}

/** Returns nothing if there is nothing before the part that is kept. */
export function planCompaction(
  entries: readonly HistoryEntry[],
  { contextWindow, overhead, resultRoom }: RequestSizes,
): CompactionPlan | undefined {
  const earlier = sinceCompaction(entries).compaction?.summary;
  const rows = contextRows(entries, resultRoom);
  const begin = earlier === undefined ? 0 : 1;
  const firstKept = begin + firstKeptIndex(rows.slice(begin), contextWindow * KEPT_SHARE);
  const firstKeptId = rows[firstKept]?.id;
  if (firstKept <= begin || firstKeptId === undefined) return undefined;

  const lastQuestion = entries.findLast((entry) => entryMessage(entry)?.role === 'user');
  const isKept = rows.slice(firstKept).some(({ id }) => id === lastQuestion?.id);
  const task = lastQuestion && !isKept ? entryMessage(lastQuestion) : undefined;
  const density = (some: readonly ContextRow[]) =>
    (contextTokens(some, overhead) - overhead) / Math.max(1, sum(some.flatMap(linesOf).map(({ text }) => text.length)));
  // Results are estimated generously until a server has counted them.
  const counted = rows.slice(0, rows.findLastIndex(({ tokens }) => tokens !== undefined) + 1 || undefined);
  return {
    contextWindow,
    firstKeptId,
    replaced: rows.slice(0, firstKept),
    earlier,
    transcriptRoom:
      (contextWindow * TRANSCRIPT_SHARE) / Math.max(LOWEST_DENSITY, Math.min(density(rows), density(counted))),
    task: task && shorten(textOf(task), Math.min(LONGEST_TASK, contextWindow * KEPT_SHARE)),
  };
}

/**
 * Keeps as many of the newest rows as the budget allows. The kept part begins with a question or an answer, so that no
 * tool result loses its call. If the whole conversation would fit, only its last exchange is kept.
 */
function firstKeptIndex(rows: readonly ContextRow[], budget: number): number {
  const starts = rows.flatMap(({ message }, index) => (message.role === 'toolResult' ? [] : [index]));
  const tokens = rows.map(({ message }) => messageTokens(message));
  let chosen = starts.pop() ?? 0;
  let size = sum(tokens.slice(chosen));
  while (starts.length > 0) {
    const next = starts.pop() ?? 0;
    size += sum(tokens.slice(next, chosen));
    if (size > budget) return chosen;
    chosen = next;
  }
  return rows.findLastIndex(({ message }) => message.role === 'user');
}

/** If the model answers without a summary, a transcript of the same length takes its place. */
export async function summarise(
  { contextWindow, replaced, earlier, transcriptRoom, task }: CompactionPlan,
  model: UsableModel,
  hasInstructionsInside: boolean,
  signal: AbortSignal,
): Promise<string> {
  const longest = longestSummary(contextWindow);
  let summary: string | undefined;
  for (let room = transcriptRoom; summary === undefined; ) {
    const transcript = writeTranscript(replaced, earlier, room);
    try {
      const answer = await askForSummary(transcript, contextWindow, model, hasInstructionsInside, signal);
      summary = shorten(answer || writeTranscript(replaced, earlier, longest), longest);
    } catch (error) {
      const isTooLong = error instanceof ModelFailure && error.refused === 'length';
      if (!isTooLong || room < SHORTEST_TRANSCRIPT) throw error;
      room = Math.min(room, transcript.length) / 2;
    }
  }
  return task === undefined ? summary : `${summary}\n\n${TASK_HEADING}\n\n${task}`;
}

function longestSummary(contextWindow: number): number {
  return Math.max(SHORTEST_SUMMARY, Math.floor(contextWindow * SUMMARY_SHARE));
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
    outputLimit: outputLimitOf(model, contextWindow * (1 - TRANSCRIPT_SHARE)),
    thinkingLevel: 'off',
    system: `${COMPACTION_PROMPT} Write no more than ${longestSummary(contextWindow)} characters.`,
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
  await askModel(model, hasInstructionsInside ? withInstructionsInside(request) : request, builder);
  builder.finish();
  return textOf(answer);
}

/**
 * Writes down every message within the room, which is in characters. Short lines stay whole and long ones share the
 * room, of which what was said takes as much as it needs, before the calls and their results.
 */
function writeTranscript(rows: readonly ContextRow[], earlier: string | undefined, room: number): string {
  const memory = earlier === undefined ? [] : [shorten(earlier, room * EARLIER_SHARE)];
  const lines = rows.slice(memory.length).flatMap(linesOf);
  const lengths = (isSaid: boolean) => lines.flatMap((line) => (line.isSaid === isSaid ? line.text.length : []));
  const left = room - memory.join('').length;
  const longestSaid = longestFor(lengths(true), left - Math.min(sum(lengths(false)), left * RESULTS_SHARE));
  const said = sum(lengths(true).map((length) => Math.min(length, longestSaid)));
  const longestOther = longestFor(lengths(false), left - said);
  const written = lines.map(
    ({ name, text, isSaid }) => `${name}: ${shorten(text, isSaid ? longestSaid : longestOther)}`,
  );
  return [...memory, ...written].join('\n\n');
}

function linesOf({ message }: ContextRow): { name: string; text: string; isSaid: boolean }[] {
  const text = textOf(message);
  if (message.role === 'toolResult') return [{ name: `Result of ${message.toolName}`, text, isSaid: false }];
  if (message.role === 'user') return [{ name: 'User', text, isSaid: true }];
  const calls = toolCallsOf(message).map((call) => {
    return { name: `Calls ${call.name}`, text: JSON.stringify(call.arguments), isSaid: false };
  });
  return [...(text === '' ? [] : [{ name: 'Agent', text, isSaid: true }]), ...calls];
}

function sum(numbers: readonly number[]): number {
  return numbers.reduce((total, number) => total + number, 0);
}

function textOf(message: Message): string {
  return partsOf<{ type: string }>(message)
    .flatMap((part) => ('text' in part ? part.text : []))
    .join('\n')
    .trim();
}

function shorten(text: string, maximum: number): string {
  if (text.length <= maximum) return text;
  return `${text.slice(0, maximum * 0.7)} [… left out …] ${text.slice(text.length - maximum * 0.3)}`;
}

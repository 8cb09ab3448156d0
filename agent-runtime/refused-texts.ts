import type { HistoryEntry } from '../contracts/extension.ts';
import { messageText } from '../contracts/message-text.ts';
import type { LeftOutText } from '../contracts/run-feedback.ts';
import { shortened } from '../contracts/shortened.ts';
import { TASK_HEADING } from './compaction.ts';
import { entryMessage, type Message, partsOf, type ToolCallPart, toolCallsOf } from './messages.ts';

/**
 * Leaves single texts of a conversation out of what a model is sent, because the filter of its service would refuse
 * every later request with them.
 */

/** Stands in the place of a text. */
const LEFT_OUT = "[Left out: the model's service does not accept this text. Go on without it.]";
const LONGEST_EXCERPT = 120;

/** One text that can be left out by itself. */
export interface SingleText {
  /** The row, the place in it and, for the argument of a tool call, its name. */
  key: string;
  /** Whether these are the user's own words. */
  isUsers: boolean;
  /** What the user is told about it. */
  shown: LeftOutText;
}

/** Lists the texts of a row in their order. */
export function textsOf(entry: HistoryEntry): SingleText[] {
  if (entry.type === 'compaction') {
    const paragraphs = paragraphsOf(entry);
    const task = paragraphs.indexOf(TASK_HEADING);
    return paragraphs.map((text, index) => ({
      ...single([entry.id, index], { source: 'summary', text }),
      isUsers: task >= 0 && index >= task,
    }));
  }
  const message = entryMessage(entry);
  if (!message) return [];
  const source = message.role === 'toolResult' ? 'result' : message.role === 'user' ? 'message' : 'answer';
  const tool = message.role === 'toolResult' ? { tool: message.toolName } : {};
  // Other thinking doesn't go back to the model.
  const hasCalls = message.role === 'assistant' && toolCallsOf(message).length > 0;
  return contentOf(message).flatMap((part, index): SingleText[] => {
    if (part.type === 'toolCall') {
      return Object.entries(part.arguments)
        .filter(([, value]) => canBeRefused(value))
        .map(([name, value]) =>
          single([entry.id, index, name], {
            source,
            tool: part.name,
            text: typeof value === 'string' ? value : JSON.stringify(value),
          }),
        );
    }
    const text = part.type === 'text' ? part.text : part.type === 'thinking' && hasCalls ? part.thinking : '';
    return text.trim() === '' && part.type !== 'image' ? [] : [single([entry.id, index], { source, ...tool, text })];
  });
}

export function withoutTexts(entries: readonly HistoryEntry[], keys: readonly string[] = []): readonly HistoryEntry[] {
  if (keys.length === 0) return entries;
  const refused = new Set(keys);
  const rows = new Set(keys.map((key) => (JSON.parse(key) as unknown[])[0]));
  return entries.map((entry) => {
    if (!rows.has(entry.id)) return entry;
    const isRefused = (...place: (string | number)[]) => refused.has(JSON.stringify([entry.id, ...place]));
    if (entry.type === 'compaction') {
      const paragraphs = paragraphsOf(entry).map((text, index) => (isRefused(index) ? LEFT_OUT : text));
      return { ...entry, summary: paragraphs.join('\n\n') };
    }
    const message = entryMessage(entry);
    if (!message) return entry;
    const content = contentOf(message).flatMap((part, index) => {
      if (part.type === 'toolCall') return withoutArguments(part, (name) => isRefused(index, name));
      if (!isRefused(index)) return part;
      return part.type === 'thinking' ? [] : { type: 'text', text: LEFT_OUT };
    });
    return { ...entry, message: { ...message, content } };
  });
}

function withoutArguments(call: ToolCallPart, isRefused: (name: string) => boolean): ToolCallPart {
  const given = Object.entries(call.arguments).map(([name, value]) => [name, isRefused(name) ? LEFT_OUT : value]);
  return { ...call, arguments: Object.fromEntries(given) };
}

function canBeRefused(value: unknown): boolean {
  return typeof value === 'string' ? value.trim() !== '' : typeof value === 'object' && value !== null;
}

function single(place: (string | number)[], shown: LeftOutText): SingleText {
  return {
    key: JSON.stringify(place),
    isUsers: shown.source === 'message',
    shown: { ...shown, text: shortened(messageText(shown.text).trim(), LONGEST_EXCERPT) },
  };
}

function paragraphsOf({ summary }: HistoryEntry): string[] {
  return String(summary).split('\n\n');
}

function contentOf(message: Message) {
  return partsOf<Exclude<Message['content'], string>[number]>(message);
}

/** What to leave out next. If the service accepts a probe, that only tells where to look further. */
export interface TextTrial {
  texts: string[];
  isProbe: boolean;
}

/** The texts that a service may have refused, the newest first. */
export interface Suspects {
  /** Those that services of other models have refused. */
  known: string[];
  /** Those that this service hasn't accepted yet. */
  recent: string[];
  all: string[];
}

/** This many texts are tried one by one before several are left out at once. */
const MOST_SINGLES = 8;
/** After this many attempts to put texts back, all others stay out. Otherwise the user might wait for ever. */
const MOST_RETURNS = 60;

/**
 * Finds the few texts that a service refuses. The request that was refused is repeated first, because filters err. Then
 * one text after the other is left out, and only then several, of which as many as possible are put back. `next` takes
 * whether the service accepted the request without the texts. After one that is no probe, the search is over.
 */
export function* searchTexts({ known, recent, all }: Suspects): Generator<TextTrial, void, boolean> {
  const final = (texts: string[]): TextTrial => ({ texts, isProbe: false });
  const probe = (texts: string[]): TextTrial => ({ texts, isProbe: true });
  yield final([]);
  if (known.length === 1) yield final(known);
  let out = known.length > 1 && (yield probe(known)) ? known : [];
  if (out.length === 0) {
    for (const text of recent.slice(0, MOST_SINGLES)) yield final([text]);
    if (recent.length > 1 && (yield probe(recent))) out = recent;
    else if (all.length > recent.length && (yield probe(all))) out = all;
    else return;
  }
  const likely = out.filter((text) => known.includes(text));
  const suspects = [...halves(out.filter((text) => !known.includes(text))), ...likely.map((text) => [text])];
  // Users pay for every text in a request that is accepted, so each group is tried without the harmless ones. Only if a
  // service refuses some of them together do these come along.
  for (const isAlone of [true, false]) {
    let refused = out;
    const groups = [...suspects];
    for (let returns = 0; groups.length > 0 && returns < MOST_RETURNS; returns += 1) {
      const group = groups.shift() ?? [];
      const others = (isAlone ? out : refused).filter((text) => !group.includes(text));
      // Nothing is accepted if everything is back, as the first attempts have shown.
      const isHarmless = others.length > 0 && (yield probe(others));
      if (isHarmless) refused = refused.filter((text) => !group.includes(text));
      else if (group.length > 1) groups.unshift(...halves(group));
    }
    yield final(refused);
  }
}

function halves(texts: string[]): string[][] {
  const middle = Math.ceil(texts.length / 2);
  return [texts.slice(0, middle), texts.slice(middle)].filter(({ length }) => length > 0);
}

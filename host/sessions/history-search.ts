import { asRecord, parseJsonRecord } from '../../contracts/common.ts';
import { historyLines } from './history-reader.ts';

const MAXIMUM_MATCHES = 3;
const SURROUNDING = 60;
/**
 * Characters that the file may contain in another form: white space between two texts, characters that JSON escapes,
 * and the Greek letter whose lower-case form depends on its neighbours.
 */
const OTHERWISE_WRITTEN = /[\s"\\/\p{Cc}σς]+/u;
/** An escape sequence that may stand for a letter. */
const ESCAPED_LETTER = /\\u(?!00[01])/;

export interface HistoryMatch {
  role: string;
  snippet: string;
}

/** Returns the first messages that contain the text, in upper or lower case, or null if none does. */
export async function searchSessionFile(file: string, query: string): Promise<{ matches: HistoryMatch[] } | null> {
  const wanted = query.toLowerCase();
  const words = wanted.split(OTHERWISE_WRITTEN);
  const matches: HistoryMatch[] = [];
  for await (const line of historyLines(file)) {
    // Parsing takes many times as long as this check, and few lines contain the words.
    if (!mayHold(line, words)) continue;
    const { type, message } = parseJsonRecord(line) ?? {};
    if (type !== 'message') continue;
    const { role, content } = asRecord(message) ?? {};
    const text = searchedText(content);
    const position = text.toLowerCase().indexOf(wanted);
    if (position < 0) continue;
    const snippet = surroundings(text, position, wanted.length);
    matches.push({ role: typeof role === 'string' ? role : 'unknown', snippet });
    if (matches.length === MAXIMUM_MATCHES) break;
  }
  return matches.length > 0 ? { matches } : null;
}

function mayHold(line: string, words: readonly string[]): boolean {
  const text = line.toLowerCase();
  return words.every((word) => text.includes(word)) || ESCAPED_LETTER.test(line);
}

function searchedText(content: unknown): string {
  if (!Array.isArray(content)) return typeof content === 'string' ? content : '';
  const blocks = content.map(asRecord).filter((block) => block?.type === 'text');
  return blocks.map((block) => block?.text ?? '').join(' ');
}

function surroundings(text: string, position: number, length: number): string {
  const end = position + length + SURROUNDING;
  const snippet = text.slice(Math.max(0, position - SURROUNDING), end).replaceAll('\n', ' ');
  return `${position > 0 ? '…' : ''}${snippet}${end < text.length ? '…' : ''}`;
}

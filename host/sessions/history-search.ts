import { asRecord } from '../../contracts/common.ts';
import { streamHistory } from './history-reader.ts';

const MAXIMUM_MATCHES = 3;
const SURROUNDING = 60;

export interface HistoryMatch {
  role: string;
  snippet: string;
}

/** The first messages that hold the text, in any letter case; nothing when none does. */
export async function searchSessionFile(file: string, query: string): Promise<{ matches: HistoryMatch[] } | null> {
  const wanted = query.toLowerCase();
  const matches: HistoryMatch[] = [];
  for await (const { type, message } of streamHistory(file)) {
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

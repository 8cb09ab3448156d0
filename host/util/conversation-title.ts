import { asRecord, type JsonRecord } from '../../contracts/common.ts';
import { contentText } from '../../contracts/content-text.ts';

/** Names a conversation after what was said in it. */

const LEAD_IN = /^(?:ok|okay|so|actually|hey|please|can you|could you|i want to|i wanted to|i wanna|lets|let's) /i;
const SENTENCE_END = /[.!?](?=\s)/;
const MAXIMUM_TITLE = 60;
const GENERIC_NAMES = ['chat', 'new chat', 'untitled', 'untitled chat', 'session'];

export function isGenericSessionName(name: string): boolean {
  return GENERIC_NAMES.includes(name.trim().toLowerCase());
}

/** Returns a short title for a message, or nothing if the message contains no words. */
export function titleFromMessageContent(content: unknown): string | undefined {
  return titleOf(contentText(content));
}

function titleOf(text: string): string | undefined {
  const [line = ''] = text.replace(LEAD_IN, '').split('\n', 1);
  let title = line.trim();
  const end = title.search(SENTENCE_END);
  if (end > 10 && end < 80) title = title.slice(0, end);
  if (title.length > MAXIMUM_TITLE) {
    // The cut may be in the middle of a word, or of a character that consists of two units.
    title = `${title.slice(0, MAXIMUM_TITLE - 3).replace(/\s+\S*$|[\ud800-\udbff]$/, '')}…`;
  }
  return title ? title.charAt(0).toUpperCase() + title.slice(1) : undefined;
}

/**
 * Returns the name of a conversation from the current branch of its history: the last name that it was given, or else
 * its first words.
 */
export function deriveSessionName(
  entries: readonly JsonRecord[],
  isGeneric: (name: string) => boolean = isGenericSessionName,
): string | undefined {
  for (const { type, name, explicit } of entries.toReversed()) {
    if (type !== 'session_info' || typeof name !== 'string') continue;
    const given = name.trim();
    if (given && (explicit === true || !isGeneric(given))) return given;
  }
  for (const { type, message } of entries) {
    const { role, content } = asRecord(message) ?? {};
    const title = type === 'message' && role === 'user' ? titleFromMessageContent(content) : undefined;
    if (title) return title;
  }
  return undefined;
}

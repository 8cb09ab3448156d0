import { type JsonRecord, parseJsonRecord } from '../contracts/common.ts';

/**
 * Returns the members of a JSON object whose text is still arriving. A text value that is cut off counts with what is
 * there.
 */
export function parsePartialObject(text: string): JsonRecord {
  /** The longest part of the text that becomes valid JSON with closing brackets, and those brackets. */
  let end = 0;
  let closing = '';
  const open: string[] = [];
  let stringStart = -1;
  let isKey = false;
  let escapeStart = 0;
  let escapeEnd = 0;
  const markWhole = (position: number) => {
    end = position;
    closing = [...open].reverse().join('');
  };
  for (let position = 0; position < text.length; position += 1) {
    const character = text[position];
    if (stringStart >= 0) {
      if (character === '\\') {
        escapeStart = position;
        escapeEnd = position + (text[position + 1] === 'u' ? 6 : 2);
        position += 1;
      } else if (character === '"') {
        stringStart = -1;
        if (!isKey) markWhole(position + 1);
      }
    } else if (character === '"') {
      stringStart = position;
    } else if (character === '{' || character === '[') {
      open.push(character === '{' ? '}' : ']');
      isKey = character === '{';
      markWhole(position + 1);
    } else if (character === '}' || character === ']') {
      open.pop();
      markWhole(position + 1);
    } else if (character === ':') {
      isKey = false;
    } else if (character === ',') {
      // A value is only known to be complete when a comma follows: numbers and words could go on.
      markWhole(position);
      isKey = open.at(-1) === '}';
    }
  }
  if (stringStart >= 0 && !isKey) {
    const whole = parseJsonRecord(
      `${text.slice(0, escapeEnd > text.length ? escapeStart : undefined)}"${[...open].reverse().join('')}`,
    );
    if (whole) return whole;
  }
  return parseJsonRecord(text.slice(0, end) + closing) ?? {};
}

/**
 * A text value. One without an end goes on to the end of everything: if it were no match, each quote in it would be tried
 * as a beginning, which takes minutes in a long file that was cut off.
 */
const STRING = /"[^"\\]*(?:\\.?[^"\\]*)*"?/gs;
const STRING_OR_BRACE = new RegExp(`${STRING.source}|[{}]`, STRING.flags);

/** Whether a text ends before its JSON object does. */
export function isUnfinished(text: string): boolean {
  const rest = text.replace(STRING, '');
  return rest.split(/[{[]/).length > rest.split(/[}\]]/).length;
}

/**
 * Returns the JSON object in a text if there is only one. Some servers repeat the arguments of a call, put an empty
 * object before them, or leave marks of their model's format behind them.
 */
export function onlyObjectIn(text: string): JsonRecord | undefined {
  const found = new Set<string>();
  let depth = 0;
  let start = 0;
  for (const { 0: token, index } of text.matchAll(STRING_OR_BRACE)) {
    if (token === '{' && depth++ === 0) start = index;
    if (token === '}' && depth > 0 && --depth === 0) found.add(text.slice(start, index + 1));
  }
  found.delete('{}');
  const [only, ...others] = found;
  return depth === 0 && others.length === 0 ? parseJsonRecord(only) : undefined;
}

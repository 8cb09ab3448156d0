/** Reads the texts of a drawing, which contain codes for formatting and special characters. */

import { withLetters } from './text-encoding.ts';

const SIGNS: Record<string, string> = { d: '°', p: '±', c: '⌀', '%': '%', u: '', o: '', k: '' };
/** Codes after a caret. A space stands for the caret itself, and a letter for a control character. */
const CONTROLS: Record<string, string> = { ' ': '^', I: ' ', J: ' ', M: '' };

/** Replaces codes such as "%%d", and characters that are written as numbers or with a caret. */
export function plainText(text: string): string {
  const plain = text
    .replace(/\^([ IJM])/g, (_, control: string) => CONTROLS[control] ?? '')
    .replace(/%%(\d{3})/g, (_, number) => String.fromCharCode(Number(number)))
    .replace(/%%([a-z%])/gi, (all, sign: string) => SIGNS[sign.toLowerCase()] ?? all);
  // Long texts are stored in pieces, and some end within such a number.
  return withLetters(plain);
}

interface FormattedText {
  readonly lines: string[];
  /**
   * The formatting at the beginning, if it applies to the whole text. The height may be relative to the entity's own.
   */
  readonly height?: { readonly value: number; readonly isShare: boolean };
  readonly stretch?: number;
  readonly colorIndex?: number;
}

/** Removes formatting codes from a text. Formatting of only a part of it is lost. */
export function formattedText(text: string): FormattedText {
  let plain = '';
  let begin: { -readonly [Member in keyof Omit<FormattedText, 'lines'>]: FormattedText[Member] } = {};
  let depth = 0;
  let beginDepth = 0;
  /** The length of the text at the end of the group that contains the first codes. */
  let beginLength = Number.POSITIVE_INFINITY;
  for (let index = 0; index < text.length; index += 1) {
    const character = text[index];
    if (character === '{') {
      depth += 1;
      if (plain === '') beginDepth = depth;
      continue;
    }
    if (character === '}') {
      if (depth === beginDepth && beginLength > plain.length) beginLength = plain.length;
      depth -= 1;
      continue;
    }
    if (character !== '\\') {
      plain += character;
      continue;
    }
    index += 1;
    const code = text[index] ?? '';
    if ('\\{}'.includes(code)) plain += code;
    else if (code === 'P' || code === 'X' || code === 'N') plain += '\n';
    else if (code === '~') plain += '\u00a0';
    else if (code === 'U' || code === 'M') plain += `\\${code}`;
    else if ('LlOoKk'.includes(code)) continue;
    else {
      // The rest of the code ends with a semicolon. The parts of a stacked fraction are shown side by side.
      const end = text.indexOf(';', index);
      if (end < 0) break;
      const value = text.slice(index + 1, end);
      if (plain === '' && code === 'H') begin.height = { value: Number.parseFloat(value), isShare: /x$/i.test(value) };
      if (plain === '' && code === 'W') begin.stretch = Number.parseFloat(value);
      if (plain === '' && code === 'C') begin.colorIndex = Number.parseInt(value, 10);
      if (code === 'S') {
        const parts = text.slice(index + 1, end).split(/[#^/]/);
        plain += parts
          .map((part) => part.trim())
          .filter(Boolean)
          .join('/');
      }
      index = end;
    }
  }
  if (plain.trimEnd().length > beginLength) begin = {};
  return { ...begin, lines: plainText(plain.replaceAll('^J', '\n')).split('\n') };
}

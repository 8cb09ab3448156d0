/**
 * Takes secrets out of free text, wherever such text may end up in a file that a user sends to somebody. It works on
 * what programs print: headers, JSON (also JSON in a JSON text), addresses, assignments, and records as Node shows them.
 * The time grows with the length alone, since others choose the text.
 */

const REDACTED = '[REDACTED]';

/** The last word of a name tells a secret: `accessToken`, `DB_PASSWORD`, `set-cookie`. A "key" alone is one too. */
const SECRET_MEMBER = /(?:^key|token|api[_-]?key|authorization|cookie|password|secret)$/i;

/**
 * The "=" or ":" behind the name of a secret. Looking back from there, and not forward from every possible start of a
 * name, is what keeps the search short. In free text a bare "key" means too many harmless things and counts only in quotes.
 */
const SECRET_SEPARATOR =
  /[=:](?<=(?:(?:token|api[ _-]?key|(?<header>authorization|cookie)|password|secret)(?:\\*(?<quote>["']))?|["']key\\*(?<keyQuote>["']))\s*[=:])/gi;
const BEARER = /\bbearer\s+[\w.~+/=-]+/gi;
const PROVIDER_KEY = /\bsk-[\w-]+/g;

const BLANKS = /\s*/y;
const OPENING_QUOTE = /(\\*)(["'`])/y;
const PLAIN_VALUE = /[^\s"'&,;\\]*/y;
const LINE_END = /[\r\n]|$/g;

export function isSecretMember(name: string): boolean {
  return SECRET_MEMBER.test(name);
}

export function redactDiagnosticText(text: string): string {
  return redactPairs(text.replace(BEARER, `Bearer ${REDACTED}`)).replace(PROVIDER_KEY, REDACTED);
}

function redactPairs(text: string): string {
  let redacted = '';
  let position = 0;
  SECRET_SEPARATOR.lastIndex = 0;
  for (let match = SECRET_SEPARATOR.exec(text); match; match = SECRET_SEPARATOR.exec(text)) {
    const { header, quote, keyQuote } = match.groups ?? {};
    const [start, end] = secretValue(text, match.index, Boolean(header), Boolean(quote ?? keyQuote));
    if (end > start) {
      redacted += text.slice(position, start) + REDACTED;
      position = end;
      SECRET_SEPARATOR.lastIndex = end;
    }
  }
  return redacted + text.slice(position);
}

function secretValue(text: string, separator: number, isHeader: boolean, isNameQuoted: boolean): [number, number] {
  const start = separator + 1 + (matchAt(BLANKS, text, separator + 1)?.[0].length ?? 0);
  const opening = matchAt(OPENING_QUOTE, text, start);
  if (opening) {
    const [delimiter, escapes = '', quote = ''] = opening;
    const content = start + delimiter.length;
    // Beside a quoted name the value stays a quoted text, so that JSON stays JSON.
    return [isNameQuoted ? content : start, closingQuote(text, content, quote, escapes.length)];
  }
  if (!isHeader) return [start, start + (matchAt(PLAIN_VALUE, text, start)?.[0].length ?? 0)];
  // Credentials and cookies hold blanks, ";" and quotes of their own: only a quote before the name ends them early.
  LINE_END.lastIndex = start;
  const lineEnd = LINE_END.exec(text)?.index ?? text.length;
  const enclosing = /(["'])[\w-]*\s*$/.exec(text.slice(Math.max(0, separator - 80), separator))?.[1];
  const quoteEnd = enclosing ? text.slice(start, lineEnd).indexOf(enclosing) : -1;
  return [start, quoteEnd < 0 ? lineEnd : start + quoteEnd];
}

/**
 * Where a quoted text ends: before its closing quote, or with the text when that was cut off. In a text inside a text
 * the quotes themselves carry backslashes, and a quote of the content carries more of them.
 */
function closingQuote(text: string, start: number, quote: string, escapes: number): number {
  for (let index = text.indexOf(quote, start); index >= 0; index = text.indexOf(quote, index + 1)) {
    let before = index;
    while (before > start && text[before - 1] === '\\') before -= 1;
    const count = index - before;
    if (count < escapes) return before;
    if (count % (2 * (escapes + 1)) === escapes) return index - escapes;
  }
  return text.length;
}

function matchAt(pattern: RegExp, text: string, position: number): RegExpExecArray | null {
  pattern.lastIndex = position;
  return pattern.exec(text);
}

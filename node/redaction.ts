/**
 * Removes secrets from free text, because such text may end up in a file that a user sends to somebody. It handles what
 * programs print: headers, JSON (even JSON inside a JSON string), addresses, assignments, and objects as Node prints
 * them. The time it takes grows only linearly with the length, since others choose the text.
 */

const REDACTED = '[REDACTED]';

/**
 * The last word of a name shows that it holds a secret: `accessToken`, `DB_PASSWORD`, `set-cookie`. A name that is just
 * "key" counts too.
 */
const SECRET_MEMBER = /(?:^key|token|api[_-]?key|authorization|cookie|password|secret)$/i;

/**
 * The "=" or ":" after the name of a secret. The search stays fast because it looks back from there, not forward from
 * every possible start of a name. In free text a bare "key" is mostly harmless and counts only in quotes.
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
    // After a quoted name the value keeps its quotes, so that JSON remains valid.
    return [isNameQuoted ? content : start, closingQuote(text, content, quote, escapes.length)];
  }
  if (!isHeader) return [start, start + (matchAt(PLAIN_VALUE, text, start)?.[0].length ?? 0)];
  // Credentials and cookies contain spaces, ";" and quotes, so they extend to the end of the line. Only a quote that
  // opened before the name ends them earlier.
  LINE_END.lastIndex = start;
  const lineEnd = LINE_END.exec(text)?.index ?? text.length;
  const enclosing = /(["'])[\w-]*\s*$/.exec(text.slice(Math.max(0, separator - 80), separator))?.[1];
  const quoteEnd = enclosing ? text.slice(start, lineEnd).indexOf(enclosing) : -1;
  return [start, quoteEnd < 0 ? lineEnd : start + quoteEnd];
}

/**
 * Returns where a quoted text ends: at its closing quote, or at the end of a text that was cut off. In a string inside
 * a string the quotes themselves are escaped, and quotes that belong to the content have more backslashes.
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

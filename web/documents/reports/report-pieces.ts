import { FENCED_BLOCK } from '../../../contracts/citation-compiler.ts';

/** A part of a report that Markdown must not change. */
export interface ReportPiece {
  readonly kind: 'diagram' | 'display' | 'inline' | 'code';
  readonly content: string;
  /** The original text, which is shown where no element can be inserted. */
  readonly written: string;
}

/** "CO$_2$", "10$^3$" or "3$\times$4". No amount of money begins like this. */
const APPENDED = /\$([_^\\][^$\n]*)\$/u.source;
/** A dollar sign after a letter or before a digit belongs to an amount of money, and so do both in "$5到$ 6". */
const INLINE =
  /(?<![\p{Script=Latin}\p{Script=Greek}\p{Script=Cyrillic}\p{N}])\$(?!\s?\d[^$\n]*\$\s\d)([^$\n`]+)\$(?!\d)/u.source;
/** The other signs of TeX: `\[ … \]` or an environment on lines of their own, and `\( … \)`. */
const TEX =
  /(?<=^[ \t]*)(?:\\\[([\s\S]{1,4000}?)\\\]|(\\begin\{(?:align|equation|gather)\*?\}[\s\S]{1,4000}?\\end\{\w+\*?\}))(?=[ \t.,;，。；]*$)|\\\(([^\n]{1,1000}?)\\\)/u
    .source;
/** Fenced blocks, code spans, comments, escaped dollar signs and formulas. Whichever begins first counts. */
const PIECES = new RegExp(
  `(${FENCED_BLOCK.source})|${/`[^`\n]+`|<!--[\s\S]*?-->|\\\$|\$\$([\s\S]+?)\$\$/u.source}|${APPENDED}|${INLINE}|${TEX}`,
  'gmu',
);
const DIAGRAM = /^\s*`{3,}\s*mermaid\s*\n([\s\S]*?)`{3,}$/i;

/** Replaces the pieces of a report, and leaves out its comments. */
export function replacePieces(text: string, replace: (piece: ReportPiece) => string): string {
  let result = '';
  let end = 0;
  PIECES.lastIndex = 0;
  for (let found = PIECES.exec(text); found; found = PIECES.exec(text)) {
    const [written, block, dollars, appended, inline = appended, bracketed, display = dollars ?? bracketed, inText] =
      found;
    if (inline !== undefined && !isFormula(inline)) {
      // The second dollar sign may still begin a formula.
      PIECES.lastIndex = found.index + 1;
      continue;
    }
    result += text.slice(end, found.index);
    end = PIECES.lastIndex;
    const isQuoted = /^[ \t]*>[ \t>]*$/.test(text.slice(text.lastIndexOf('\n', found.index - 1) + 1, found.index));
    const unquoted = (piece: string) => (isQuoted ? piece.replace(/^[ \t]*(?:> ?)+/gm, '') : piece);
    if (block !== undefined) {
      const [, diagram] = DIAGRAM.exec(unquoted(block)) ?? [];
      result += replace(
        diagram === undefined
          ? { kind: 'code', content: unquoted(written), written }
          : { kind: 'diagram', content: diagram.trim(), written },
      );
    } else if (display !== undefined)
      result += replace({ kind: 'display', content: unquoted(display).trim(), written });
    else if (inline !== undefined) result += replace({ kind: 'inline', content: inline.trim(), written });
    else if (inText !== undefined) result += replace({ kind: 'inline', content: inText.trim(), written });
    else if (written === '\\$') result += '$';
    else if (!written.startsWith('<!--')) result += written;
  }
  return result + text.slice(end);
}

/** What stands between two amounts, as in "Cost ($) | Benefit ($m)", "$/h | $/km" or "$m | US$". */
const BETWEEN_AMOUNTS =
  /^[)\]}/,;:!?）】，。；：、！？]|[([/\\,;:–（【，。；：、！？为和是到与或的]$|^\d.*=$|^[^|]*\|$|^\|[^|]*$|(?<![A-Za-z])(?:US|HK|NT)$/;
/** Two words in a row, as in "$5 per year or 6$", or an amount and the next Chinese words, as in "票价$5，其中$". */
const WORDS = /\p{L}{2}[,;:]?\s+\(?\p{L}{2}|^\d[^=]*[，。；：、！？]\**\p{Script=Han}/u;

/** Whether the text between two dollar signs is a formula. */
function isFormula(text: string): boolean {
  const formula = text.trim();
  if (BETWEEN_AMOUNTS.test(formula) || !isBalanced(formula)) return false;
  // With blanks inside the signs, only an obvious formula counts.
  if (text !== formula && !/[=\\^_]/.test(text)) return false;
  return !WORDS.test(text.replace(/\\[a-z]+\s*(?:\{[^{}]*\})?/gi, '\\'));
}

/** Intervals such as "[0, 1)" mix brackets, so they only have to be closed. */
function isBalanced(formula: string): boolean {
  let open = 0;
  for (const bracket of formula.match(/[()[\]（）]/g) ?? []) {
    open += '([（'.includes(bracket) ? 1 : -1;
    if (open < 0) return false;
  }
  return open === 0;
}

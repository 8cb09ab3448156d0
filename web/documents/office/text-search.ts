/** Finds text as people read it, regardless of case, line breaks and the elements in between. */

interface Letter {
  readonly letter: string;
  readonly text: Text;
  readonly offset: number;
}

/** Chinese characters, slashes and dashes. Beside them, lines break without a space. */
const SPACELESS = /[\u2e80-\uffef/–-]/;

/** A quotation of "890 cars" doesn't mean "1,890 cars". */
const WITHIN_NUMBER = /\d[.,]?$/;

/** A quotation of a heading doesn't mean its line in the table of contents, where only the page follows. */
const PAGE = /^[ .…·]*\d+$/;

/** Ends with the number of a page, after dots or a tab, which the Word library draws as a space. */
export const CONTENTS_LINE = /[\t\u2003\u00a0.…·]\s*\d+$/;

/** Returns all matches in the blocks, each of which contains running text. */
export function findInBlocks(blocks: Iterable<Element>, query: string, isQuote = false): Range[] {
  const wanted = lettersOf([document.createTextNode(query)])
    .map(({ letter }) => letter)
    .join('');
  if (!wanted) return [];
  const ranges: Range[] = [];
  for (const block of blocks) {
    const letters = lettersOf(textsOf(block));
    const read = letters.map(({ letter }) => letter).join('');
    const isContentsLine = isQuote && CONTENTS_LINE.test(block.textContent);
    for (let at = read.indexOf(wanted); at >= 0; at = read.indexOf(wanted, at + wanted.length)) {
      if (isQuote && /^\d/.test(wanted) && WITHIN_NUMBER.test(read.slice(0, at))) continue;
      if (isContentsLine && at === 0 && PAGE.test(read.slice(wanted.length))) continue;
      const [first, last] = [letters[at], letters[at + wanted.length - 1]];
      if (!first || !last) break;
      const range = block.ownerDocument.createRange();
      range.setStart(first.text, first.offset);
      range.setEnd(last.text, Math.min(last.offset + 1, last.text.length));
      ranges.push(range);
    }
  }
  return ranges;
}

function textsOf(block: Element): Text[] {
  const walker = block.ownerDocument.createTreeWalker(block, NodeFilter.SHOW_TEXT | NodeFilter.SHOW_ELEMENT);
  const texts: Text[] = [];
  while (walker.nextNode()) {
    const { currentNode: node } = walker;
    if (node.nodeType === Node.TEXT_NODE) texts.push(node as Text);
    // A line break is a space. No match begins or ends there, so this text needn't be in the document.
    if (node.nodeName === 'BR') texts.push(document.createTextNode('\n'));
  }
  return texts;
}

/** Reduces all whitespace to single spaces, and drops it where lines break without one. */
function lettersOf(texts: readonly Text[]): Letter[] {
  const letters: Letter[] = [];
  let space: Letter | undefined;
  for (const text of texts) {
    // In drawings, each line is positioned separately, with no space between them in the text, so add one.
    if (text.parentElement?.hasAttribute('x')) space = { letter: ' ', text, offset: 0 };
    for (let offset = 0; offset < text.length; offset += 1) {
      const character = text.data[offset] ?? '';
      if (/\s/.test(character)) {
        space ??= { letter: ' ', text, offset };
        continue;
      }
      const former = letters.at(-1)?.letter;
      if (space && former && !SPACELESS.test(former) && !SPACELESS.test(character)) letters.push(space);
      space = undefined;
      // Some capitals become two letters in lower case.
      letters.push({ letter: character.toLowerCase().charAt(0), text, offset });
    }
  }
  return letters;
}

/** Parts a paragraph between two of its lines, where a page ends. */

export interface ParagraphPart {
  readonly top: number;
  readonly bottom: number;
  /** Nothing for what begins with the paragraph. */
  readonly start?: LineStart;
}

/** The text that a line begins in, and how high the line stands. */
export interface LineStart {
  readonly text: Text;
  readonly top: number;
}

/** Neither the first nor the last line of a paragraph stands alone on a page. */
const LINES_TOGETHER = 2;
/** Text runs past these, or they are no text. */
const UNPARTED = 'img, math, table, .is-beside, .is-between, [class*="drawing-"]';

/** The smallest parts of a paragraph that can stand on different pages, from its top to its bottom. */
export function partsOf(paragraph: Element): ParagraphPart[] {
  const { top, bottom } = paragraph.getBoundingClientRect();
  const lines = paragraph.tagName === 'P' && !paragraph.querySelector(UNPARTED) ? linesOf(paragraph) : [];
  const starts = lines.slice(LINES_TOGETHER, 1 - LINES_TOGETHER);
  const borders = starts.map(({ middle }, index) => (middle + (lines[index + 1]?.middle ?? middle)) / 2);
  return [undefined, ...starts].map((start, index) => ({
    top: borders[index - 1] ?? top,
    bottom: borders[index] ?? bottom,
    ...(start && { start }),
  }));
}

function linesOf(paragraph: Element): (LineStart & { readonly middle: number })[] {
  const lines: (LineStart & { readonly middle: number })[] = [];
  const range = paragraph.ownerDocument.createRange();
  const walker = paragraph.ownerDocument.createTreeWalker(paragraph, NodeFilter.SHOW_TEXT);
  let last = { left: Number.POSITIVE_INFINITY, bottom: Number.NEGATIVE_INFINITY };
  while (walker.nextNode()) {
    const text = walker.currentNode as Text;
    range.selectNodeContents(text);
    for (const box of range.getClientRects()) {
      const middle = (box.top + box.bottom) / 2;
      // Small raised letters stand higher too, but never further left.
      if (box.left <= last.left && box.bottom > last.bottom) lines.push({ text, top: box.top, middle });
      last = box;
    }
  }
  return lines;
}

/** Where in its text a line begins. */
export function offsetOf({ text, top }: LineStart): number {
  const range = text.ownerDocument.createRange();
  let [first, end] = [0, text.length];
  while (first < end) {
    const middle = (first + end) >> 1;
    range.setStart(text, middle);
    range.setEnd(text, middle + 1);
    if (range.getBoundingClientRect().top >= top - 1) end = middle;
    else first = middle + 1;
  }
  return first;
}

/** Gives what follows from a place in the paragraph on, as a paragraph behind it. */
export function partParagraph(paragraph: Element, text: Text, offset: number): Element {
  const range = paragraph.ownerDocument.createRange();
  range.selectNodeContents(paragraph);
  range.setStart(text, offset);
  const rest = paragraph.cloneNode(false) as Element;
  rest.append(range.extractContents());
  rest.classList.add('is-rest');
  // Its last line is none any more: it is as wide as the others.
  if (getComputedStyle(paragraph).textAlign === 'justify') paragraph.classList.add('is-parted');
  paragraph.after(rest);
  return rest;
}

import { extendMergedCells } from './parted-tables.ts';
import { HEADER_ROW } from './word-model.ts';

/** Splits paragraphs and table rows between two of their lines, where a page ends. */

export interface BlockPart {
  readonly top: number;
  readonly bottom: number;
  /** Where the part begins in the paragraph, or in each of the row's cells. Absent for the first part of a block. */
  readonly starts?: readonly (Start | undefined)[];
}

type PartStart = Pick<Required<BlockPart>, 'top' | 'starts'>;

/** Either a whole block, or the text in which a line begins, with the position of that line. */
interface Start {
  readonly node: Node;
  readonly top?: number;
}

/** The same, but with the index of the line's first letter. */
export interface Place {
  readonly node: Node;
  readonly offset?: number;
}

/** Keeps a single line of a paragraph from being left alone on a page. */
const LINES_TOGETHER = 2;
/** Paragraphs with these aren't split, because text flows around them or they aren't text. */
const WHOLE = 'img, math, table, .is-beside, .is-between, [class*="drawing-"]';
/** In pixels. Most rows are lower, and their lines needn't be measured. */
const LOWEST_PARTED_ROW = 64;
/** In pixels. The border that closes one part of a row and opens the next. */
const ROW_EDGE = 2;
/** In pixels. Lines in adjacent cells are rarely at exactly the same height. */
const TOLERANCE = 3;

/** Returns the smallest parts of a block that can be on different pages, from top to bottom. */
export function partsOf(block: Element): BlockPart[] {
  const { top, bottom } = block.getBoundingClientRect();
  let later: PartStart[] = [];
  let edge = 0;
  if (block.tagName === 'P' && !block.querySelector(WHOLE)) later = startsInParagraph(block);
  else if (block.tagName === 'TR' && bottom - top >= LOWEST_PARTED_ROW && !block.matches(`.${HEADER_ROW}`)) {
    later = startsInRow(block, bottom);
    edge = ROW_EDGE;
  }
  return [{ top }, ...later].map((part, index) => {
    const next = later[index];
    return { ...part, bottom: next ? next.top + edge : bottom };
  });
}

function startsInParagraph(paragraph: Element): PartStart[] {
  const lines = linesOf(paragraph);
  return lines.slice(LINES_TOGETHER, 1 - LINES_TOGETHER).map(({ node, top, middle }, index) => {
    const above = lines[index + LINES_TOGETHER - 1]?.middle ?? middle;
    return { top: (above + middle) / 2, starts: [{ node, top }] };
  });
}

function linesOf(paragraph: Element): { node: Text; top: number; middle: number }[] {
  const lines: { node: Text; top: number; middle: number }[] = [];
  const range = paragraph.ownerDocument.createRange();
  const walker = paragraph.ownerDocument.createTreeWalker(paragraph, NodeFilter.SHOW_TEXT);
  let last = { left: Number.POSITIVE_INFINITY, bottom: Number.NEGATIVE_INFINITY };
  while (walker.nextNode()) {
    const node = walker.currentNode as Text;
    range.selectNodeContents(node);
    for (const box of range.getClientRects()) {
      // The text after a superscript is also lower, but never further left.
      if (box.left <= last.left && box.bottom > last.bottom) {
        lines.push({ node, top: box.top, middle: (box.top + box.bottom) / 2 });
      }
      last = box;
    }
  }
  return lines;
}

/** Splits a row only where that cuts through no line of any cell. */
function startsInRow(row: Element, bottom: number): PartStart[] {
  const cells = [...row.children].map((cell) =>
    [...cell.children].flatMap((node) => partsOf(node).map((part) => ({ starts: [{ node }], ...part }))),
  );
  const longest = cells.reduce((one, other) => (other.length > one.length ? other : one), []);
  const isWhole = (part: BlockPart, border: number) =>
    part.top >= border - TOLERANCE || part.bottom <= border + TOLERANCE;
  return longest.slice(1).flatMap(({ top }) => {
    // A cell that spans several rows may contain more than fits into this one.
    if (top > bottom - TOLERANCE || !cells.flat().every((part) => isWhole(part, top))) return [];
    return [{ top, starts: cells.map((parts) => parts.find((part) => part.top >= top - TOLERANCE)?.starts[0]) }];
  });
}

/** Finds the first letter of a line. Call this before anything moves. */
export function startOf({ node, top }: Start): Place {
  if (top === undefined) return { node };
  const range = new Range();
  let [first, end] = [0, (node as Text).length];
  while (first < end) {
    const middle = (first + end) >> 1;
    range.setStart(node, middle);
    range.setEnd(node, middle + 1);
    if (range.getBoundingClientRect().top >= top - 1) end = middle;
    else first = middle + 1;
  }
  return { node, offset: first };
}

/** Moves everything from these places on into a new block of the same kind below this one, and returns it. */
export function partBlock(block: Element, places: readonly (Place | undefined)[]): Element {
  const isRow = block.tagName === 'TR';
  // The row's minimum height applies to both parts together.
  if (isRow) (block as HTMLElement).style.height = '';
  const rest = restOf(block, isRow ? undefined : places[0]);
  if (isRow) rest.append(...[...block.children].map((cell, index) => restOf(cell, places[index])));
  block.after(rest);
  if (isRow) extendMergedCells(block, rest);
  return rest;
}

function restOf(container: Element, place: Place | undefined): Element {
  const rest = container.cloneNode(false) as Element;
  if (!place) return rest;
  const { node, offset } = place;
  const paragraph = node.parentElement?.closest('p');
  const range = new Range();
  range.selectNodeContents(container);
  if (offset === undefined) range.setStartBefore(node);
  else range.setStart(node, offset);
  rest.append(range.extractContents());
  if (offset === undefined || !paragraph) return rest;
  (rest.tagName === 'P' ? rest : rest.querySelector('p'))?.classList.add('is-rest');
  // This is no longer the paragraph's last line, so it must be justified like the others.
  if (getComputedStyle(paragraph).textAlign === 'justify') paragraph.classList.add('is-parted');
  return rest;
}

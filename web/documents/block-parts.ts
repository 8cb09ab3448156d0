import { extendMergedCells } from './parted-tables.ts';
import { HEADER_ROW } from './word-model.ts';

/** Parts paragraphs and rows of tables between two of their lines, where a page ends. */

export interface BlockPart {
  readonly top: number;
  readonly bottom: number;
  /** Where it begins in the paragraph, or in each cell of the row that goes on. Nothing for the first part of a block. */
  readonly starts?: readonly (Start | undefined)[];
}

type PartStart = Pick<Required<BlockPart>, 'top' | 'starts'>;

/** A whole block; or a text in which a line begins, and how high that line stands. */
interface Start {
  readonly node: Node;
  readonly top?: number;
}

/** The same, with the place of the line's first letter. */
export interface Place {
  readonly node: Node;
  readonly offset?: number;
}

/** Neither the first nor the last line of a paragraph stands alone on a page. */
const LINES_TOGETHER = 2;
/** Text runs past these, or they are no text. */
const WHOLE = 'img, math, table, .is-beside, .is-between, [class*="drawing-"]';
/** In pixels. The lines of most rows needn't be looked at. */
const LOWEST_PARTED_ROW = 64;
/** In pixels: the lines that close one part of a row and open the next one. */
const ROW_EDGE = 2;
/** In pixels. Lines in cells side by side are seldom equally high to the last one. */
const TOLERANCE = 3;

/** The smallest parts of a block that can stand on different pages, from its top to its bottom. */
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
      // Small raised letters stand higher too, but never further left.
      if (box.left <= last.left && box.bottom > last.bottom) {
        lines.push({ node, top: box.top, middle: (box.top + box.bottom) / 2 });
      }
      last = box;
    }
  }
  return lines;
}

/** A row is parted where that cuts no line of any cell. */
function startsInRow(row: Element, bottom: number): PartStart[] {
  const cells = [...row.children].map((cell) =>
    [...cell.children].flatMap((node) => partsOf(node).map((part) => ({ starts: [{ node }], ...part }))),
  );
  const longest = cells.reduce((one, other) => (other.length > one.length ? other : one), []);
  const isWhole = (part: BlockPart, border: number) =>
    part.top >= border - TOLERANCE || part.bottom <= border + TOLERANCE;
  return longest.slice(1).flatMap(({ top }) => {
    // A cell that reaches over several rows may hold more than this one.
    if (top > bottom - TOLERANCE || !cells.flat().every((part) => isWhole(part, top))) return [];
    return [{ top, starts: cells.map((parts) => parts.find((part) => part.top >= top - TOLERANCE)?.starts[0]) }];
  });
}

/** To be asked for before anything moves. */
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

/** Puts what follows from these places on behind the block, and gives it as a block of the same kind. */
export function partBlock(block: Element, places: readonly (Place | undefined)[]): Element {
  const isRow = block.tagName === 'TR';
  // The least height of a row is that of both parts together.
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
  // Its last line is none any more: it is as wide as the others.
  if (getComputedStyle(paragraph).textAlign === 'justify') paragraph.classList.add('is-parted');
  return rest;
}

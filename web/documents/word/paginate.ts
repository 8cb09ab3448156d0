import type { Stretch } from './word-sections.ts';

/** Decides what goes on which page. Heights are in pixels. */

/** Something that stays together on a page: lines of a paragraph, a table row or a note. */
export interface Line {
  readonly top: number;
  readonly bottom: number;
  /** The height of the notes that it refers to, which must be on the same page. */
  readonly notes: number;
  /** The height of the header rows that are repeated above it if it begins a page. */
  readonly header: number;
  readonly isKeptWithNext: boolean;
}

export interface Flow extends Stretch {
  readonly lines: readonly Line[];
  readonly columns: number;
}

export interface Page {
  /** An index in the list of papers. */
  readonly paper: number;
  readonly parts: Part[];
}

/** The lines of a flow from `first` up to where its next part begins. */
interface Part {
  readonly flow: number;
  readonly first: number;
}

/** The space between the text and the notes. */
const ABOVE_NOTES = 16;

/** Distributes texts over pages. `rooms` is the height available for text on each paper. */
export function paginate(flows: readonly Flow[], rooms: readonly number[]): Page[] {
  const pages: Page[] = [];
  let room = 0;
  let isFresh = false;
  function open({ papers: { first, even, usual } }: Stretch, beginsSection: boolean): void {
    const isEven = pages.length % 2 === 1;
    const paper = beginsSection ? first : isEven ? even : usual;
    pages.push({ paper, parts: [] });
    room = rooms[paper] ?? 0;
    isFresh = true;
  }

  for (const [index, flow] of flows.entries()) {
    const { lines, columns } = flow;
    let first = 0;
    let height = 0;
    let column = { number: 1, top: 0 };
    const begin = (line: number) => {
      first = line;
      height = 0;
      column = { number: 1, top: lines[line]?.top ?? 0 };
      pages.at(-1)?.parts.push({ flow: index, first });
    };
    if (flow.beginsPage || pages.length === 0) open(flow, flow.beginsSection);
    begin(0);
    let notes = 0;
    for (let at = 0; at < lines.length; at += 1) {
      const [line, top] = [lines[at], lines[first]];
      if (!line || !top) break;
      notes += line.notes;
      const others = (first > 0 ? top.header : 0) + (notes && notes + ABOVE_NOTES);
      height = (line.bottom - top.top) / columns + others;
      // A line that doesn't fit leaves the end of its column empty.
      if (line.bottom - column.top + others > room + 1) column = { number: column.number + 1, top: line.top };
      // Something higher than a page gets a page of its own.
      if (column.number <= columns || (isFresh && at === first)) continue;
      let next = at;
      while (next > first && lines[next - 1]?.isKeptWithNext) next -= 1;
      if (next === first && isFresh) next = at;
      // If there was no room for even the first line, the page contains nothing of this text.
      if (next === first) pages.at(-1)?.parts.pop();
      open(flow, false);
      begin(next);
      notes = 0;
      at = next - 1;
    }
    room -= height;
    isFresh &&= lines.length === 0;
  }
  return pages;
}

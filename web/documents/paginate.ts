import type { Stretch } from './word-sections.ts';

/** Decides what stands on which page. Heights are in pixels. */

/** Some lines of a paragraph, a row of a table or a note: they stay together. */
export interface Line {
  readonly top: number;
  readonly bottom: number;
  /** The height of the notes that it refers to, which stand on the same page. */
  readonly notes: number;
  /** The height of the rows that stand above it once more when it begins a page. */
  readonly header: number;
  readonly isKeptWithNext: boolean;
}

export interface Flow extends Stretch {
  readonly lines: readonly Line[];
  readonly columns: number;
}

export interface Page {
  /** As a place in the list of papers. */
  readonly paper: number;
  readonly parts: Part[];
}

/** The lines of a flow from this one on, up to where its next part begins. */
interface Part {
  readonly flow: number;
  readonly first: number;
}

/** What parts the notes from the text. */
const ABOVE_NOTES = 16;

/** Lets texts flow through pages. `rooms` is how high the text can be on each paper. */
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
    const begin = (line: number) => {
      first = line;
      height = 0;
      pages.at(-1)?.parts.push({ flow: index, first });
    };
    if (flow.beginsPage || pages.length === 0) open(flow, flow.beginsSection);
    begin(0);
    let notes = 0;
    for (let at = 0; at < lines.length; at += 1) {
      const [line, top] = [lines[at], lines[first]];
      if (!line || !top) break;
      notes += line.notes;
      height = (line.bottom - top.top) / columns + (first > 0 ? top.header : 0) + (notes && notes + ABOVE_NOTES);
      // What is higher than a page has one of its own.
      if (height <= room + 1 || (isFresh && at === first)) continue;
      let next = at;
      while (next > first && lines[next - 1]?.isKeptWithNext) next -= 1;
      if (next === first && isFresh) next = at;
      // A page on which there was no room for the first line holds nothing of this text.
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

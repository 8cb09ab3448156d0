import { listNumber } from '../office/list-numbers.ts';
import { type BlockPart, partBlock, partsOf, startOf } from './block-parts.ts';
import { writePageNumbers } from './page-numbers.ts';
import { type Flow, type Line, type Page, paginate } from './paginate.ts';
import { continueMergedCells, keepColumns } from './parted-tables.ts';
import { drawPageBorders } from './word-borders.ts';
import { ENDNOTE, FOOTNOTE, HEADER_ROW, KEPT_TOGETHER, KEPT_WITH_NEXT, SECTION_END } from './word-model.ts';
import type { Layout, Stretch } from './word-sections.ts';

/** Assembles the pages of a Word document from what the library has drawn: papers, and texts that flow across them. */

/** The position of an article on its paper. */
interface Place {
  readonly left: number;
  readonly width: number;
  readonly height: number;
}

interface Text extends Flow, Place {
  readonly article: HTMLElement;
  /** The element to which each line belongs. */
  readonly elements: Element[];
  /** Where each line begins, unless it begins with its element. */
  readonly starts: readonly BlockPart['starts'][];
}

interface Paper extends Place {
  readonly section: HTMLElement;
}

type Notes = ReadonlyMap<Element, Element>;

export function assemblePages(
  sections: readonly HTMLElement[],
  { paperCount, borders, stretches }: Layout,
): HTMLElement[] {
  for (const section of sections) section.querySelector(`.${SECTION_END}`)?.remove();
  const notes: Notes = new Map(sections.flatMap(footnotesOf));
  numberNotes(notes, sections);
  const drawn = sections.flatMap((section) => {
    const article = section.querySelector<HTMLElement>(':scope > article');
    return article ? [{ section, article }] : [];
  });
  const sheets = drawn.slice(0, paperCount);
  for (const [index, { section, article }] of sheets.entries()) {
    article.style.flex = '1';
    if (borders[index]) drawPageBorders(section, borders[index]);
  }
  const articles = drawn.slice(paperCount).map(({ section, article }, index) => {
    // After the last stretch, the library puts the notes of the whole document.
    if (!stretches[index]) article.append(...section.querySelectorAll(':scope > ol'));
    const stretch = stretches[index] ?? { ...stretches.at(-1), beginsPage: false };
    return { ...(stretch as Stretch), article, columns: isolateColumn(article) };
  });

  // Measure everything before moving anything, because each move would lay out the whole document again.
  const papers = sheets.map(({ section, article }): Paper => ({ section, ...placeOf(article) }));
  const texts = articles.map((text): Text => ({ ...text, ...placeOf(text.article), ...linesOf(text.article, notes) }));
  const plan = paginate(
    texts,
    papers.map(({ height }) => height),
  );
  partBlocks(plan, texts);
  // Go backwards, so that each part takes what is left of its text from its first line on.
  const pages = plan.toReversed().flatMap((page) => assemble(page, papers, texts, notes));
  sections[0]?.before(...pages.toReversed());
  for (const section of sections) section.remove();
  growColumns(pages);
  const shown = plan.map(({ parts }) =>
    parts.flatMap(({ flow }) => (stretches[flow] ?? stretches.at(-1))?.numbering ?? []),
  );
  writePageNumbers(pages.toReversed(), shown);
  return pages.toReversed();
}

/**
 * Lets a page grow if less room is left for its columns than calculated, because text would run out of the last one.
 * Lines are a little higher at some scales, so this depends on the scale too.
 */
export function growColumns(pages: readonly HTMLElement[]): void {
  const filled = pages.flatMap((page) => [
    ...page.querySelectorAll<HTMLElement>(':scope > article[style*="column-fill"]'),
  ]);
  const overfull = filled.filter(({ scrollWidth, clientWidth }) => scrollWidth > clientWidth + 1);
  for (const { style } of overfull) Object.assign(style, { flex: '', minHeight: '', columnFill: '' });
}

function placeOf(article: HTMLElement): Place {
  const { left, width, height } = article.getBoundingClientRect();
  return { left: left - (article.parentElement?.getBoundingClientRect().left ?? 0), width, height };
}

/** Turns the columns into a single one, which is measured and split like any other text. Returns how many there are. */
function isolateColumn({ style }: HTMLElement): number {
  const columns = Number(style.columnCount) || 1;
  if (columns > 1) style.width = `calc((100% - ${style.columnGap || '0px'} * ${columns - 1}) / ${columns})`;
  style.columnCount = '';
  return columns;
}

/** Returns the footnote marks of a section, each with its note. */
function footnotesOf(section: HTMLElement): [Element, Element][] {
  const notes = section.querySelectorAll(':scope > ol > li');
  return [...section.querySelectorAll(`.${FOOTNOTE}`)].flatMap((mark, index) => {
    const note = notes[index];
    return note ? [[mark, note]] : [];
  });
}

/** Numbers the notes of the whole document, because the library starts again with every stretch. */
function numberNotes(notes: Notes, sections: readonly HTMLElement[]): void {
  for (const [index, [mark, note]] of [...notes].entries()) {
    write(mark, `${index + 1}`);
    note.setAttribute('value', `${index + 1}`);
  }
  const endnotes = sections.flatMap((section) => [...section.querySelectorAll(`.${ENDNOTE}`)]);
  for (const [index, mark] of endnotes.entries()) write(mark, listNumber(index + 1, 'lowerRoman'));
}

function write(mark: Element, number: string): void {
  const sign = mark.querySelector('sup');
  if (sign) sign.textContent = number;
}

/** Splits the paragraphs and rows in which a new page begins. */
function partBlocks(plan: readonly Page[], texts: readonly Text[]): void {
  const cuts = plan.flatMap(({ parts }) =>
    parts.flatMap(({ flow, first }) => {
      const { elements, starts } = texts[flow] ?? {};
      const places = starts?.[first]?.map((start) => start && startOf(start));
      return elements && places ? [{ elements, first, places }] : [];
    }),
  );
  const rows = plan.flatMap(({ parts }) => parts.map(({ flow, first }) => texts[flow]?.elements[first]));
  keepColumns(new Set(rows.flatMap((row) => row?.closest('table') ?? [])));
  // Go backwards, because an element may be longer than a page.
  for (const { elements, first, places } of cuts.toReversed()) {
    const element = elements[first];
    if (element) elements[first] = partBlock(element, places);
  }
}

function linesOf(article: HTMLElement, notes: Notes): Pick<Text, 'lines' | 'elements' | 'starts'> {
  const heightOf = (elements: readonly Element[]) =>
    elements.reduce((sum, element) => sum + element.getBoundingClientRect().height, 0);
  const lines: Line[] = [];
  const elements: Element[] = [];
  const starts: BlockPart['starts'][] = [];
  function add(element: Element, header = 0): void {
    const marks = notes.size > 0 ? [...element.querySelectorAll(`.${FOOTNOTE}`)] : [];
    const noted = marks.flatMap((mark) => {
      const note = notes.get(mark);
      return note ? [{ at: mark.getBoundingClientRect().bottom, height: heightOf([note]) }] : [];
    });
    const parts = partsOf(element);
    const [isWhole, staysWithNext] = [KEPT_TOGETHER, KEPT_WITH_NEXT].map((setting) => isKept(element, setting));
    for (const [index, { top, bottom, starts: own }] of parts.entries()) {
      const isLast = index === parts.length - 1;
      const marked = noted.filter(({ at }) => (index === 0 || at > top) && (isLast || at <= bottom));
      lines.push({
        top,
        bottom,
        notes: marked.reduce((sum, { height }) => sum + height, 0),
        header,
        isKeptWithNext: (isLast ? staysWithNext : isWhole) ?? false,
      });
      elements.push(element);
      starts.push(own);
    }
  }
  for (const child of article.children) {
    if (child.tagName === 'TABLE') {
      let header = headerOf(child);
      if (heightOf(header) > HIGHEST_HEADER) {
        for (const row of header) row.classList.remove(HEADER_ROW);
        header = [];
      }
      const height = heightOf(header);
      for (const row of rowsOf(child)) add(row, header.includes(row) ? 0 : height);
    } else if (child.tagName === 'OL') for (const note of child.children) add(note);
    else add(child);
  }
  // The space above the first line is part of the page, unlike the space above a line after a page break.
  const [first] = lines;
  if (first) lines[0] = { ...first, top: Math.min(first.top, article.getBoundingClientRect().top) };
  return { lines, elements, starts };
}

/** A row is kept on a page if this is set for all of its text. */
function isKept(element: Element, setting: string): boolean {
  if (element.tagName !== 'TR') return element.matches(`.${setting}`);
  return [...element.querySelectorAll('p')].every((paragraph) => paragraph.matches(`.${setting}`));
}

function notesIn(elements: readonly Element[], notes: Notes): Element[] {
  const marks = elements.flatMap((element) => [...element.querySelectorAll(`.${FOOTNOTE}`)]);
  return marks.flatMap((mark) => notes.get(mark) ?? []);
}

function rowsOf(table: Element): Element[] {
  return [...table.children].filter(({ tagName }) => tagName === 'TR');
}

/** In pixels. Higher header rows aren't repeated, because they would leave too little room for the others. */
const HIGHEST_HEADER = 400;

/** Returns the header rows of a table, which are repeated on each of its pages. */
function headerOf(table: Element): Element[] {
  const rows = rowsOf(table);
  const end = rows.findIndex((row) => !row.matches(`.${HEADER_ROW}`));
  return rows.slice(0, Math.max(0, end));
}

function assemble(
  { paper, parts }: Page,
  papers: readonly Paper[],
  texts: readonly Text[],
  notes: Notes,
): HTMLElement[] {
  const sheet = papers[paper];
  if (!sheet) return [];
  const articles = parts.toReversed().flatMap(({ flow, first }, index) => {
    const text = texts[flow];
    if (!text) return [];
    const part = partFrom(text, first);
    const { style } = part;
    style.width = '';
    if (text.columns > 1) {
      style.columnCount = `${text.columns}`;
      // Columns are equally long only if more text follows on the page.
      if (index === 0) Object.assign(style, { flex: '1 1 0', minHeight: '0', columnFill: 'auto' });
    }
    if (Math.abs(text.left - sheet.left) > 1) style.marginLeft = `${text.left - sheet.left}px`;
    return [part];
  });
  const page = sheet.section.cloneNode(true) as HTMLElement;
  const list = page.ownerDocument.createElement('ol');
  list.append(...notesIn(articles.toReversed(), notes));
  page.querySelector(':scope > article')?.replaceWith(...articles.toReversed(), ...(list.firstChild ? [list] : []));
  return [page];
}

/** Returns what is left of a text from a line on. */
function partFrom({ article, elements }: Text, line: number): HTMLElement {
  const first = elements[line];
  if (line === 0 || !first) return article;
  const part = article.cloneNode(false) as HTMLElement;
  part.classList.add('is-continued');
  const { parentElement: parent } = first;
  if (parent === article || !parent) part.append(...from(first));
  else if (!elements[line - 1] || elements[line - 1]?.parentElement !== parent) part.append(...from(parent));
  else {
    continueMergedCells(first);
    const rest = parent.cloneNode(false) as HTMLElement;
    const columns = parent.querySelector(':scope > colgroup');
    const header = parent.tagName === 'TABLE' ? headerOf(parent) : [];
    const repeated = header.includes(first) ? [] : header;
    rest.append(
      ...[...(columns ? [columns] : []), ...repeated].map((element) => element.cloneNode(true)),
      ...from(first),
    );
    part.append(rest, ...from(parent).slice(1));
  }
  return part;
}

/** Returns an element and its following siblings. */
function from(first: Element): Element[] {
  const siblings = [...(first.parentElement?.children ?? [])];
  return siblings.slice(siblings.indexOf(first));
}

import {
  type Body,
  type PageBorders,
  type PageMargins,
  type PageNumbering,
  type Piece,
  paragraphSetting,
  SECTION_END,
  type Section,
  type Style,
  type SurroundingReference,
} from './word-model.ts';

/**
 * Determines where pages begin, and which header and footer they have. The library would begin a page with every
 * section and draw the first header on all of them. So each kind of paper is passed to it as a section of its own, and
 * so is each stretch of text between two breaks. The pages are assembled afterwards.
 */

/** A stretch of text that continues where the previous one ends, or begins a new page. */
export interface Stretch {
  readonly beginsPage: boolean;
  readonly beginsSection: boolean;
  /** Indexes in the list of papers. */
  readonly papers: { readonly first: number; readonly even: number; readonly usual: number };
  readonly numbering: PageNumbering;
}

export interface Layout {
  readonly paperCount: number;
  /** For each paper. */
  readonly borders: readonly (PageBorders | undefined)[];
  readonly stretches: readonly Stretch[];
}

const A4 = { width: '595.3pt', height: '841.9pt' };
const MARGINS: PageMargins = {
  left: '72pt',
  right: '72pt',
  top: '72pt',
  bottom: '72pt',
  header: '36pt',
  footer: '36pt',
};

export function layOut(body: Body, styles: readonly Style[], hasEvenHeaders: boolean): Layout {
  const byId = new Map(styles.map((style) => [style.id, style]));
  const papers: Section[] = [];
  const placeOfPaper = new Map<string, number>();
  function paper(section: Section, kind: string, isFirst = false): number {
    const pick = (references: readonly SurroundingReference[] = []) =>
      references.filter(({ type }) => type === kind).map(({ id }) => ({ id, type: 'default' }));
    const { pageSize, pageMargins } = section;
    const hiddenOn = isFirst ? 'others' : 'first';
    const pageBorders = section.pageBorders?.shownOn === hiddenOn ? undefined : section.pageBorders;
    const [headerRefs, footerRefs] = [pick(section.headerRefs), pick(section.footerRefs)];
    const own = { pageSize, pageMargins, pageBorders, headerRefs, footerRefs };
    const key = JSON.stringify(own);
    const place = placeOfPaper.get(key) ?? papers.push(own) - 1;
    placeOfPaper.set(key, place);
    return place;
  }

  const stretches: Stretch[] = [];
  const pieces: Piece[] = [];
  let former: Section | undefined;
  let endsWithBreak = false;
  for (const { section: written, content } of sectionsOf(body)) {
    const section = completed(written, former);
    const usual = paper(section, 'default');
    const first = paper(section, section.titlePage ? 'first' : 'default', true);
    const even = hasEvenHeaders ? paper(section, 'even') : usual;
    const isSamePaper = JSON.stringify(former?.pageSize) === JSON.stringify(section.pageSize);
    const isContinuous = section.type === 'continuous' && isSamePaper && !endsWithBreak;
    former = section;
    const { headerRefs: _, footerRefs: __, titlePage: ___, ...bare } = section;
    // With only one column, a column break also ends the page.
    const breaks = (section.columns?.numberOfColumns ?? 1) > 1 ? ['page'] : ['page', 'column'];
    const parted = stretchesOf(content, byId, breaks);
    const numbering = { ...section.pageNumber };
    endsWithBreak = parted.endsWithBreak;
    for (const [index, stretch] of parted.stretches.entries()) {
      stretches.push({
        beginsPage: index > 0 || !isContinuous,
        beginsSection: index === 0,
        papers: { first, even, usual },
        numbering,
      });
      pieces.push(...stretch, sectionEnd(bare));
    }
  }
  for (const { paragraphProps } of styles) delete paragraphProps?.pageBreakBefore;
  body.children = [...papers.map(sectionEnd), ...pieces];
  return { paperCount: papers.length, borders: papers.map(({ pageBorders }) => pageBorders), stretches };
}

function sectionEnd(section: Section): Piece {
  return { type: 'paragraph', children: [], className: SECTION_END, sectionProps: section };
}

function sectionsOf(body: Body): { section: Section; content: Piece[] }[] {
  const sections: { section: Section; content: Piece[] }[] = [];
  let content: Piece[] = [];
  for (const piece of body.children) {
    content.push(piece);
    if (!piece.sectionProps) continue;
    sections.push({ section: piece.sectionProps, content });
    piece.sectionProps = undefined;
    content = [];
  }
  if (content.length > 0 || sections.length === 0) sections.push({ section: body.props ?? {}, content });
  return sections;
}

/**
 * A section inherits headers and footers that it doesn't define from the previous one. Not all programs write a paper
 * size.
 */
function completed(section: Section, former: Section | undefined): Section {
  const inherited = (name: 'headerRefs' | 'footerRefs') => {
    const own = section[name] ?? [];
    return [...own, ...(former?.[name] ?? []).filter(({ type }) => !own.some((reference) => reference.type === type))];
  };
  return {
    ...section,
    pageSize: section.pageSize ?? former?.pageSize ?? A4,
    pageMargins: section.pageMargins ?? former?.pageMargins ?? MARGINS,
    headerRefs: inherited('headerRefs'),
    footerRefs: inherited('footerRefs'),
  };
}

/** Splits the content of a section at its page breaks. */
function stretchesOf(
  content: readonly Piece[],
  styles: ReadonlyMap<string, Style>,
  breaks: readonly string[],
): { stretches: Piece[][]; endsWithBreak: boolean } {
  const stretches: Piece[][] = [[]];
  let endsWithBreak = false;
  for (const piece of content) {
    const isAtTop = stretches.at(-1)?.length === 0;
    const breaksBefore = piece.pageBreakBefore ?? paragraphSetting(styles, piece.styleName, 'pageBreakBefore');
    if (endsWithBreak || (breaksBefore && !isAtTop)) stretches.push([]);
    piece.pageBreakBefore = undefined;
    const parts = piece.type === 'paragraph' ? partedAtBreaks(piece, breaks) : [piece];
    // A paragraph that ends with a break leaves nothing for the next page.
    endsWithBreak = parts.length > 1 && !parts.at(-1)?.children?.some(hasContent);
    if (endsWithBreak) parts.pop();
    for (const [index, part] of parts.entries()) {
      if (index > 0) stretches.push([]);
      stretches.at(-1)?.push(index > 0 ? { ...part, numbering: { id: 'none', level: 0 } } : part);
    }
  }
  return { stretches, endsWithBreak };
}

function hasContent({ type, children }: Piece): boolean {
  return children ? children.some(hasContent) : !type?.startsWith('bookmark');
}

const RUNNING_TEXT = /^(?:paragraph|run|hyperlink|smartTag)$/;

function partedAtBreaks(piece: Piece, breaks: readonly string[]): Piece[] {
  if (!RUNNING_TEXT.test(piece.type ?? '')) return [piece];
  const parts: Piece[][] = [[]];
  for (const child of piece.children ?? []) {
    if (child.type === 'break' && breaks.includes(child.break ?? '')) parts.push([]);
    else {
      const [first, ...others] = partedAtBreaks(child, breaks);
      if (first) parts.at(-1)?.push(first);
      parts.push(...others.map((other) => [other]));
    }
  }
  return parts.length === 1 ? [piece] : parts.map((children) => ({ ...piece, children }));
}

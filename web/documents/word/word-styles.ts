import { attributeIn, isOn } from '../office/office-xml.ts';
import {
  type Body,
  ENDNOTE,
  FOOTNOTE,
  HEADER_ROW,
  HEADING,
  KEPT_TOGETHER,
  KEPT_WITH_NEXT,
  type Piece,
  paragraphLook,
  paragraphSetting,
  type Style,
  type Tabulator,
} from './word-model.ts';

/** Applies what a Word file's styles say about paragraphs, lists and tables, where the Word library ignores it. */

/** Returns the width of the text in the narrowest section, in points. */
export function narrowestText(body: Body): number {
  const points = (length = '') => Number.parseFloat(length) || 0;
  const sections = [body.props, ...body.children.map(({ sectionProps }) => sectionProps)];
  const widths = sections.flatMap((section) =>
    section?.pageSize
      ? points(section.pageSize.width) - points(section.pageMargins?.left) - points(section.pageMargins?.right)
      : [],
  );
  return Math.min(...widths);
}

/**
 * Gives paragraphs and tables without a style the default one, whose font and cell margins the library forgets, and takes
 * tab stops from styles.
 * Text at the right edge must not be pushed onto the next line, so its tab stops are moved inwards.
 */
export function applyWordStyles(root: Piece, styles: readonly Style[], textWidth: number): void {
  const byId = new Map(styles.map((style) => [style.id, style]));
  const defaultFor = (kind: string) => styles.find(({ target, isDefault }) => isDefault && target === kind)?.id;
  const [usual, usualTable] = ['p', 'table'].map(defaultFor);

  function within(tab: Tabulator): Tabulator {
    const isOutside = tab.style === 'right' && Number.parseFloat(tab.position) >= textWidth;
    return isOutside ? { ...tab, position: `${textWidth - 1}pt` } : tab;
  }
  /** Where the first line is outdented, the indent of the others is a tab stop, too. */
  function hangingStop({ cssStyle, styleName }: Piece): Tabulator[] {
    const [first = '', indent = ''] = ['text-indent', 'margin-inline-start'].map(
      (name) => cssStyle?.[name] ?? paragraphLook(byId, styleName, name),
    );
    return first.startsWith('-') && Number.parseFloat(indent) > 0 ? [{ position: indent, style: 'left' }] : [];
  }
  function visit(piece: Piece): void {
    if (piece.type === 'paragraph') {
      piece.styleName ??= usual;
      piece.tabs = (piece.tabs ?? paragraphSetting(byId, piece.styleName, 'tabs'))?.map(within);
      passEmptyMiddle(piece);
      piece.tabs = [...(piece.tabs ?? []), ...hangingStop(piece)];
      if (piece.keepNext ?? paragraphSetting(byId, piece.styleName, 'keepNext')) mark(piece, KEPT_WITH_NEXT);
      if (piece.keepLines ?? paragraphSetting(byId, piece.styleName, 'keepLines')) mark(piece, KEPT_TOGETHER);
      const isHeading = /^heading \d/i.test(byId.get(piece.styleName ?? '')?.name ?? '');
      const outline = piece.outlineLevel ?? paragraphSetting(byId, piece.styleName, 'outlineLevel');
      if (isHeading || (outline !== undefined && outline < 9)) mark(piece, HEADING);
    }
    if (piece.type === 'table') {
      piece.styleName ??= usualTable;
      markCells(piece);
    }
    for (const [type, name] of NOTES) {
      if (!piece.children?.some((child) => child.type === type)) continue;
      mark(piece, name);
      // Otherwise the library would draw the note twice.
      piece.verticalAlign = undefined;
    }
    for (const [index, child] of (piece.children ?? []).entries()) {
      const next = piece.children?.[index + 1];
      const isAlike =
        child.type === 'paragraph' &&
        next?.type === 'paragraph' &&
        (next.styleName ?? usual) === (child.styleName ?? usual);
      if (isAlike && paragraphSetting(byId, child.styleName ?? usual, 'hasContextualSpacing')) {
        child.cssStyle = { ...child.cssStyle, 'margin-bottom': '0' };
        next.cssStyle = { ...next.cssStyle, 'margin-top': '0' };
      }
      visit(child);
    }
  }
  visit(root);
}

/** Reads a setting for the spacing of lists that the library ignores. */
export function readContextualSpacing(styles: readonly Style[], source: Element): void {
  for (const setting of source.getElementsByTagNameNS('*', 'contextualSpacing')) {
    const styleId = attributeIn(setting.closest('style') ?? undefined, 'styleId');
    const style = styles.find(({ id }) => id === styleId);
    if (style) style.paragraphProps = { ...style.paragraphProps, hasContextualSpacing: isOn(setting) };
  }
}

const NOTES = [
  ['footnoteReference', FOOTNOTE],
  ['endnoteReference', ENDNOTE],
] as const;

function mark(piece: Piece, name: string): void {
  piece.className = `${piece.className ?? ''} ${name}`.trim();
}

/** Marks cells by their position, because the style of a table depends on it and not all programs store it. */
function markCells({ className, children: rows = [] }: Piece): void {
  const isHeader = (row: Piece) => row.isHeader !== undefined && row.isHeader !== false;
  for (const row of rows) if (isHeader(row)) mark(row, HEADER_ROW);
  if (className === undefined) return;
  const look = new Set(className.split(' '));
  const headerEnd = rows.findIndex((row) => !isHeader(row));
  function nameOf(line: 'row' | 'col', index: number, end: number): string {
    // All header rows look like the first one.
    const firsts = look.has(`first-${line}`) ? Math.max(1, line === 'row' ? headerEnd : 1) : 0;
    if (index < firsts) return `first-${line}`;
    if (look.has(`last-${line}`) && end === 0) return `last-${line}`;
    if (look.has(line === 'row' ? 'no-hband' : 'no-vband')) return '';
    return (index - firsts) % 2 === 0 ? `odd-${line}` : `even-${line}`;
  }
  for (const [index, row] of rows.entries()) {
    const cells = row.children ?? [];
    const written = row.className?.includes(HEADER_ROW) ? [HEADER_ROW] : [];
    row.className = [nameOf('row', index, rows.length - 1 - index), ...written].join(' ');
    let column = 0;
    for (const [place, cell] of cells.entries()) {
      cell.className = nameOf('col', column, cells.length - 1 - place);
      column += cell.span ?? 1;
    }
  }
}

/**
 * Text after two tabs in a row belongs at the right edge. The library fails at the empty middle, so the first tab is
 * removed.
 */
function passEmptyMiddle(paragraph: Piece): void {
  if (paragraph.tabs?.[0]?.style !== 'center') return;
  const runs = (piece: Piece): Piece[] => (piece.type === 'run' ? [piece] : (piece.children ?? []).flatMap(runs));
  const pieces = runs(paragraph).flatMap((run) => (run.children ?? []).map((piece) => ({ run, piece })));
  const middle = pieces.find(({ piece }, index) => piece.type === 'tab' && pieces[index + 1]?.piece.type === 'tab');
  if (!middle) return;
  middle.run.children = middle.run.children?.filter((piece) => piece !== middle.piece);
  paragraph.tabs = paragraph.tabs.slice(1);
}

/*
 * Writes fills, borders, text colours and text sizes into the cells of tables. For each table,
 * styleTables first fills in what doesn't depend on a style, then finds the style in the file or
 * builds it with knownStyle. For each cell, partsFor lists the parts of the style that apply, from
 * weak to strong, and styleCell takes each property from the strongest part that has it. What a
 * cell states itself is kept.
 */
import { childOf, parseXml } from '../office/office-xml.ts';
import { MAIN, type SlidePart } from './slide-part.ts';
import { colorRuns } from './slide-shapes.ts';

/**
 * Copies the look that a table gets from its style into its cells, where the slide library expects it. Text without a size
 * has the usual one of the presentation, which is several times larger on posters.
 */
export function styleTables(slide: SlidePart, styles: Document, usualSize: string): void {
  for (const table of slide.all('tbl')) {
    for (const run of table.querySelectorAll('r, fld')) setLetters(slide, run, usualSize);
    for (const look of table.getElementsByTagNameNS(MAIN, 'tcPr')) {
      // The library looks for this where other shapes have it.
      const anchor = look.getAttribute('anchor');
      const text = childOf(look.parentElement ?? undefined, 'txBody');
      // An anchor of the cell replaces one that its text body already has.
      if (anchor) childOf(text, 'bodyPr')?.setAttribute('anchor', anchor);
    }
    const settings = childOf(table, 'tblPr');
    // Ids are compared in capitals, as MEDIUM_STYLES has them. A table without an id gets an empty
    // one.
    const id = childOf(settings, 'tableStyleId')?.textContent?.trim().toUpperCase() ?? '';
    const style =
      [...styles.getElementsByTagNameNS(MAIN, 'tblStyle')].find(
        (candidate) => candidate.getAttribute('styleId')?.toUpperCase() === id,
      ) ?? knownStyle(id);
    const ground = [...(settings?.children ?? [])].find(({ localName }) => localName === 'solidFill');
    if (ground) {
      for (const look of table.getElementsByTagNameNS(MAIN, 'tcPr')) {
        // This has to come before styleCell, which then finds a fill in the cell and doesn't lay
        // that of the style over the table's own.
        childOf(look, 'noFill')?.replaceWith(ground.cloneNode(true));
      }
    }
    // Sizes, anchors and the table's fill are in place by now, so a table without a known style
    // still gets those.
    if (!settings || !style) continue;
    const rows = [...table.children].filter(({ localName }) => localName === 'tr');
    for (const [row, element] of rows.entries()) {
      const cells = [...element.children].filter(({ localName }) => localName === 'tc');
      for (const [column, cell] of cells.entries()) {
        const place = { row, column, lastRow: rows.length - 1, lastColumn: cells.length - 1 };
        styleCell(slide, cell, partsFor(style, settings, place));
      }
    }
  }
}

/** The library has no default size or font for the text in tables. */
function setLetters(slide: SlidePart, run: Element, usualSize: string): void {
  const look = childOf(run, 'rPr') ?? slide.element('<a:rPr/>');
  // Puts new properties at the start of the run, where the format expects them, and leaves
  // existing ones there.
  run.prepend(look);
  if (!look.hasAttribute('sz')) look.setAttribute('sz', usualSize);
  if (!childOf(look, 'latin')) look.append(slide.element('<a:latin typeface="+mn-lt"/>'));
}

interface CellPlace {
  readonly row: number;
  readonly column: number;
  readonly lastRow: number;
  readonly lastColumn: number;
}

/** A part of a style, and the sides on which the cell is at the edge of the area that the part applies to. */
interface StylePart {
  readonly element: Element;
  /**
   * At an edge the part's outer border applies, elsewhere its inner one.
   */
  readonly edges: Readonly<Record<Side, boolean>>;
}

type Side = 'left' | 'right' | 'top' | 'bottom';
const SIDES: readonly (readonly [Side, border: string, inner: string])[] = [
  ['left', 'lnL', 'insideV'],
  ['right', 'lnR', 'insideV'],
  ['top', 'lnT', 'insideH'],
  ['bottom', 'lnB', 'insideH'],
];

/** Returns the parts that apply to a cell, strongest last. */
function partsFor(style: Element, settings: Element, { row, column, lastRow, lastColumn }: CellPlace): StylePart[] {
  const isOn = (name: string) => /^(?:1|true)$/.test(settings.getAttribute(name) ?? '');
  // Bands are counted after the header. With a first row, row 1 gives (1 - 1) % 2 = 0 and so band
  // 1, and row 2 gets band 2. Without one, row 0 has band 1.
  const band = (index: number, hasFirst: boolean) => ((index - Number(hasFirst)) % 2 === 0 ? 1 : 2);
  const isFirstRow = isOn('firstRow') && row === 0;
  const isLastRow = isOn('lastRow') && row === lastRow;
  const isFirstColumn = isOn('firstCol') && column === 0;
  const isLastColumn = isOn('lastCol') && column === lastColumn;
  // The order decides which part wins: the first row beats the first column in the corner they
  // share, and both beat the bands, which leave out such special rows and columns anyway.
  const names = [
    'tblBg',
    'wholeTbl',
    isOn('bandCol') && !isFirstColumn && !isLastColumn && `band${band(column, isOn('firstCol'))}V`,
    isOn('bandRow') && !isFirstRow && !isLastRow && `band${band(row, isOn('firstRow'))}H`,
    isLastColumn && 'lastCol',
    isFirstColumn && 'firstCol',
    isLastRow && 'lastRow',
    isFirstRow && 'firstRow',
  ];
  // Drops parts that are switched off, which are false here, and those that the style doesn't
  // define.
  return names.flatMap((name) => {
    const element = name && childOf(style, name);
    if (!element) return [];
    // A part for rows is one row high, so its cells are always at its top and bottom, but at its
    // left and right only at the sides of the table. For columns it is the other way round.
    const isRow = /H$|Row$/.test(name);
    const isColumn = /V$|Col$/.test(name);
    const edges = {
      left: isColumn || column === 0,
      right: isColumn || column === lastColumn,
      top: isRow || row === 0,
      bottom: isRow || row === lastRow,
    };
    return [{ element, edges }];
  });
}

function styleCell(slide: SlidePart, cell: Element, parts: readonly StylePart[]): void {
  const look = childOf(cell, 'tcPr') ?? slide.element('<a:tcPr/>');
  // Also moves properties that exist already, so that they follow the text.
  cell.append(look);
  // A part that lacks the property gives undefined and is passed over, so a first row without side
  // borders still gets those of the whole table.
  const strongest = <Value>(find: (part: StylePart) => Value | undefined): Value | undefined =>
    parts.map(find).findLast((value) => value !== undefined);

  // Any fill of the cell counts, even noFill, which keeps the cell empty on purpose.
  if (![...look.children].some(({ localName }) => /Fill$/.test(localName))) {
    const fill = strongest(({ element }) => {
      // The background of the whole table contains its fill directly.
      const own = childOf(element, 'tcStyle') ?? element;
      const fill = childOf(own, 'fill')?.firstElementChild ?? filled(slide, childOf(own, 'fillRef'));
      // If the fill is empty, the weaker parts show through.
      return fill?.localName === 'noFill' ? undefined : fill;
    });
    // The style belongs to another document, so its nodes are imported as copies and can serve
    // further cells.
    if (fill) look.append(slide.document.importNode(fill, true));
  }
  for (const [side, name, inner] of SIDES) {
    if (childOf(look, name)) continue;
    const line = strongest(({ element, edges }) => {
      const border = childOf(childOf(childOf(element, 'tcStyle'), 'tcBdr'), edges[side] ? side : inner);
      return border && (childOf(border, 'ln') ?? filled(slide, childOf(border, 'lnRef')));
    });
    // Without a border, the library would draw its own.
    const border = slide.element(`<a:${name} w="${line?.getAttribute('w') ?? (line ? 12_700 : 0)}"/>`);
    // A line from the style brings its width and content. One that is only a reference has just a
    // colour and gets a width of 12,700, which is one point. No line at all becomes an empty
    // border of width 0.
    const content = line?.localName === 'ln' ? [...line.children] : line ? [line] : [slide.element('<a:noFill/>')];
    border.append(...content.map((child) => slide.document.importNode(child, true)));
    look.append(border);
  }

  const text = childOf(cell, 'txBody');
  const letters = (part: StylePart) => childOf(part.element, 'tcTxStyle');
  const color = strongest((part) => {
    const own = [...(letters(part)?.children ?? [])];
    return (
      own.find(({ localName }) => localName.endsWith('Clr')) ??
      childOf(letters(part), 'fontRef')?.firstElementChild ??
      undefined
    );
  });
  // The strongest part that mentions bold decides, so an "off" there overrules an "on" in a weaker
  // part.
  const isBold = strongest((part) => letters(part)?.getAttribute('b') ?? undefined) === 'on';
  if (text && color) colorRuns(slide, text, color, isBold);
}

/** Resolves a reference to one of the theme's fills or lines, but takes only its colour. */
function filled(slide: SlidePart, reference: Element | undefined): Element | undefined {
  const color = reference?.firstElementChild;
  // An index of 0 refers to no fill or line, so the weaker parts are asked instead.
  if (!color || reference.getAttribute('idx') === '0') return undefined;
  const fill = slide.element('<a:solidFill/>');
  fill.append(slide.document.importNode(color, true));
  return fill;
}

/** The styles of new tables, by accent colour. Programs know them by their ids and leave them out of the file. */
const MEDIUM_STYLES: Readonly<Record<string, string>> = {
  '{073A0DAA-6AF3-43AB-8588-CEC1D06C72B9}': 'dk1',
  '{5C22544A-7EE6-4342-B048-85BDC9FD1C3A}': 'accent1',
  '{21E4AEA4-8DFA-4A89-87EB-49C32662AFE0}': 'accent2',
  '{F5AB1C69-6EDB-4FF4-983F-18BD219EF322}': 'accent3',
  '{00A15C55-8517-42AA-B614-E9B94910E393}': 'accent4',
  '{7DF18680-E054-41AD-8BC1-D1AEF772440D}': 'accent5',
  '{93296810-A885-4BE3-A3E7-6D5BEEA58F35}': 'accent6',
};
const PLAIN_STYLE = '{2D5ABB26-0587-4C30-8999-92F81FD0307C}';

/**
 * Builds the style as XML, so that styleCell can read it like one from the file. Ids that aren't
 * listed give undefined, and such tables keep their cells without a style.
 */
function knownStyle(id: string): Element | undefined {
  const accent = MEDIUM_STYLES[id];
  if (!accent && id !== PLAIN_STYLE) return undefined;
  const color = (name: string, tint = '') => `<a:schemeClr val="${name}">${tint}</a:schemeClr>`;
  // Without a tint the accent has its full strength, as in the first row. The whole table uses
  // 20,000 and its bands 40,000, in thousandths of a percent.
  const fill = (tint = 0) =>
    `<a:fill><a:solidFill>${color(accent ?? '', tint ? `<a:tint val="${tint}"/>` : '')}</a:solidFill></a:fill>`;
  const line = (name: string, width: number) =>
    `<a:${name}><a:ln w="${width}"><a:solidFill>${color('lt1')}</a:solidFill></a:ln></a:${name}>`;
  const lines = ['left', 'right', 'top', 'bottom', 'insideH', 'insideV'].map((name) => line(name, 12_700)).join('');
  const part = (name: string, text: string, look: string) =>
    `<a:${name}><a:tcTxStyle${text === 'lt1' ? ' b="on"' : ''}>${color(text)}</a:tcTxStyle><a:tcStyle>${look}</a:tcStyle></a:${name}>`;
  // Has at most one border of its own, such as the line of 38,100, or three points, below the
  // first row. The other sides come from wholeTbl.
  const strong = (name: string, border = '') => part(name, 'lt1', `<a:tcBdr>${border}</a:tcBdr>${fill()}`);
  const parts = accent
    ? [
        part('wholeTbl', 'dk1', `<a:tcBdr>${lines}</a:tcBdr>${fill(20_000)}`),
        part('band1H', 'dk1', fill(40_000)),
        part('band1V', 'dk1', fill(40_000)),
        strong('lastCol'),
        strong('firstCol'),
        strong('lastRow', line('top', 38_100)),
        strong('firstRow', line('bottom', 38_100)),
      ]
    : [part('wholeTbl', 'tx1', '')];
  return parseXml(`<a:tblStyle xmlns:a="${MAIN}">${parts.join('')}</a:tblStyle>`).documentElement;
}

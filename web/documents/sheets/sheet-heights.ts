import { SHEET_FONTS } from '../office/office-fonts.ts';
import { attributeOf, isOn, tagsOf } from '../office/xml-text.ts';
import type { CellArea, SheetCell, SheetReader } from './sheet-reader.ts';

/**
 * Makes rows without a stated height as high as their text, as all office programs do. Scripts write sheets without
 * heights, and wrapped text would otherwise be cut off after its first line.
 */

const PIXELS_PER_POINT = 4 / 3;
const LINE_HEIGHT = 1.25;
/** The cell's padding and borders. */
const CELL_EDGES = 8;
/** Columns become as wide as the numbers in their first rows. */
const MEASURED_ROWS = 200;

/** What the size of a text depends on. */
export interface TextFormat {
  /** In the form that a canvas takes. */
  readonly font: string;
  readonly pixels: number;
  readonly isWrapped: boolean;
}

export type MeasureText = (text: string, font: string) => number;

export interface WorkbookFonts {
  /** The font by which column widths are counted. */
  readonly usual: string;
  /** The height of a line in that font, in pixels. */
  readonly usualHeight: number;
  /** By the index of a cell's format in the workbook. */
  readonly formats: readonly TextFormat[];
}

export function fontsOf(styles: string): WorkbookFonts {
  const part = (name: string) =>
    new RegExp(`<(?:\\w+:)?${name}[\\s>][\\s\\S]*?</(?:\\w+:)?${name}>`).exec(styles)?.[0] ?? '';
  const each = (xml: string, name: string) =>
    xml.match(new RegExp(`<(?:\\w+:)?${name}(?=[\\s/>])(?:[^>]*/>|[\\s\\S]*?</(?:\\w+:)?${name}>)`, 'g')) ?? [];
  const fonts = each(part('fonts'), 'font').map((font) => {
    const value = (name: string) => attributeOf(tagsOf(font, name)[0] ?? '', 'val');
    const pixels = (Number(value('sz')) || 11) * PIXELS_PER_POINT;
    const [bold = ''] = tagsOf(font, 'b');
    const name = (value('name') ?? '').replace(/["\\]/g, '');
    return { pixels, font: `${bold && isOn(bold, 'val', true) ? 'bold ' : ''}${pixels}px "${name}", ${SHEET_FONTS}` };
  });
  const usual = { pixels: 11 * PIXELS_PER_POINT, font: `${11 * PIXELS_PER_POINT}px ${SHEET_FONTS}` };
  const formats = each(part('cellXfs'), 'xf').map((format) => ({
    ...(fonts[Number(attributeOf(format, 'fontId') ?? 0)] ?? usual),
    isWrapped: isOn(tagsOf(format, 'alignment')[0] ?? '', 'wrapText'),
  }));
  const { font, pixels } = fonts[0] ?? usual;
  return { usual: font, usualHeight: heightOf(1, pixels), formats };
}

/** Returns the heights of the rows whose text needs more than the usual height. */
export function neededHeights(
  sheet: SheetReader,
  formats: readonly TextFormat[],
  widthOf: MeasureText,
): [row: number, height: number][] {
  const isSpecial = ({ isWrapped, pixels }: TextFormat) => isWrapped || heightOf(1, pixels) > sheet.usualHeight;
  const special = formats.flatMap((format, index) => (isSpecial(format) ? index : []));
  if (special.length === 0) return [];
  const widths = new Map(sheet.widths);
  const merges = new Map(sheet.merges.map((merge) => [`${merge.top}:${merge.left}`, merge]));
  const roomFor = (column: number, { right }: Pick<CellArea, 'right'>) => {
    let room = 0;
    for (let at = column; at <= right; at += 1) room += widths.get(at) ?? sheet.usualWidth;
    return room;
  };
  return sheet.freeRowsWith(special).flatMap((row) => {
    const needed = sheet.cellsOf(row).map(({ column, text, kind, style }: SheetCell) => {
      const format = formats[style];
      const area = merges.get(`${row}:${column}`) ?? { bottom: row, right: column };
      // Text in a merged cell has the space of several rows.
      if (!text || !format || area.bottom > row) return 0;
      const room = roomFor(column, area);
      // Nobody sees the text of a hidden column.
      if (room === 0) return 0;
      const isWrapped = format.isWrapped && kind === 'text';
      // However narrow a column is, each of its lines has a letter.
      const usable = Math.max(format.pixels, room - CELL_EDGES);
      const lines = isWrapped ? linesOf(text, usable, (part) => widthOf(part, format.font)) : 1;
      return heightOf(lines, format.pixels);
    });
    const height = Math.max(0, ...needed);
    return height > sheet.usualHeight ? [[row, height] as [number, number]] : [];
  });
}

/**
 * Returns the widths of columns that have none of their own but contain longer numbers. Scripts leave dates in columns
 * that are too narrow, where office programs show none until somebody widens them.
 */
export function neededWidths(
  sheet: SheetReader,
  formats: readonly TextFormat[],
  widthOf: MeasureText,
): [column: number, width: number][] {
  const stated = new Set(sheet.widths.map(([column]) => column));
  const merged = new Set(sheet.merges.map(({ top, left }) => `${top}:${left}`));
  const needed = new Map<number, number>();
  for (let row = 0; row < Math.min(sheet.rowCount, MEASURED_ROWS); row += 1) {
    for (const { column, text, kind, style, isRounded } of sheet.cellsOf(row)) {
      if (kind !== 'number' || isRounded || stated.has(column) || merged.has(`${row}:${column}`)) continue;
      const width = Math.ceil(widthOf(text, formats[style]?.font ?? '')) + CELL_EDGES;
      if (width > (needed.get(column) ?? sheet.usualWidth)) needed.set(column, width);
    }
  }
  return [...needed];
}

function heightOf(lines: number, pixels: number): number {
  return Math.ceil(lines * pixels * LINE_HEIGHT + 1);
}

/** Counts the lines of a text, which can break between words and around each Chinese character. */
function linesOf(text: string, room: number, widthOf: (text: string) => number): number {
  let lines = 0;
  for (const paragraph of text.split('\n')) {
    lines += 1;
    let used = 0;
    for (const piece of paragraph.match(/\s+|[\u2e80-\uffff]|[^\s\u2e80-\uffff]+/g) ?? []) {
      const width = widthOf(piece);
      // Spaces at the end of a line don't count.
      if (used > 0 && used + width > room && piece.trim()) {
        lines += 1;
        used = 0;
      }
      if (width > room && piece.trim()) {
        lines += Math.ceil(width / room) - 1;
        used = width % room;
      } else used += width;
    }
  }
  return lines;
}

/** Measures text with the fonts of this computer, each letter only once. */
export function textMeasure(): MeasureText {
  const context = new OffscreenCanvas(1, 1).getContext('2d');
  const known = new Map<string, Map<string, number>>();
  return (text, font) => {
    const letters = known.get(font) ?? new Map<string, number>();
    known.set(font, letters);
    let width = 0;
    for (const letter of text) {
      let own = letters.get(letter);
      if (own === undefined) {
        if (context) context.font = font;
        own = context?.measureText(letter).width ?? 0;
        letters.set(letter, own);
      }
      width += own;
    }
    return width;
  };
}

import type {
  PptxSourceModel,
  SourceParagraph,
  SourceShapeNode,
  SourceTable,
  SourceTableCell,
  SourceTextRun,
} from '@pptx-glimpse/document';
import { letters } from './slide-letters.ts';
import { DEFAULT_FONT_SIZE, EMU_PER_PIXEL, EMU_PER_POINT, lengthOf } from './slide-text.ts';

export const DEFAULT_MARGIN = 45_720;
export const DEFAULT_SIDE_MARGIN = 91_440;

/**
 * Makes rows as high as their text. Programs other than PowerPoint write rows without a height, or with too little, and
 * only correct it when they show the table.
 */
export function withRowHeights(source: PptxSourceModel): PptxSourceModel {
  const font = source.themes[0]?.fontScheme?.minorLatin ?? '';
  const slides = source.slides.map((slide) => ({ ...slide, shapes: slide.shapes.map((shape) => grown(shape, font)) }));
  return { ...source, slides };
}

function grown(shape: SourceShapeNode, font: string): SourceShapeNode {
  if (shape.kind !== 'table') return shape;
  const { table } = shape;
  const widths = table.columns.map(({ width }) => width);
  const rows = table.rows.map((row) => {
    const needed = row.cells.map((cell, column) => {
      const width = widths.slice(column, column + cell.gridSpan).reduce((sum, one) => sum + one, 0);
      return cell.rowSpan > 1 ? 0 : heightOf(cell, width, font);
    });
    return { ...row, height: Math.max(row.height, ...needed) as typeof row.height };
  });
  return { ...shape, table: { ...table, rows } } satisfies SourceTable;
}

function heightOf(cell: SourceTableCell, width: number, font: string): number {
  const { textBody, marginTop, marginBottom, marginLeft, marginRight } = cell;
  const room = width - (marginLeft ?? DEFAULT_SIDE_MARGIN) - (marginRight ?? DEFAULT_SIDE_MARGIN);
  const margins = (marginTop ?? DEFAULT_MARGIN) + (marginBottom ?? DEFAULT_MARGIN);
  return margins + heightOfText(textBody?.paragraphs ?? [], room, font);
}

/** Estimates how high a text is in this width. The space before its first line and after its last doesn't count. */
export function heightOfText(paragraphs: readonly SourceParagraph[], width: number, font: string): number {
  const last = paragraphs.length - 1;
  const tight = paragraphs.map((paragraph, index) => {
    const { spaceBefore, spaceAfter, ...properties } = paragraph.properties ?? {};
    const spacing = { ...(index > 0 && { spaceBefore }), ...(index < last && { spaceAfter }) };
    return { ...paragraph, properties: { ...properties, ...spacing } } as SourceParagraph;
  });
  return tight.reduce((sum, paragraph) => sum + heightOfParagraph(paragraph, width, font), 0);
}

/** Estimates how high a paragraph is in this width. */
export function heightOfParagraph({ runs, properties }: SourceParagraph, width: number, font: string): number {
  const { spaceBefore, spaceAfter, lineSpacing, marginLeft = 0 } = properties ?? {};
  const size = Math.max(...runs.map(({ properties }) => properties?.fontSize ?? DEFAULT_FONT_SIZE), 1);
  const natural = size * letters.getLineHeightRatio(runs[0]?.properties?.typeface);
  const line = lineSpacing ? lengthOf(lineSpacing, natural) : natural;
  const lines = countLines(runs, (width - marginLeft) / EMU_PER_PIXEL, font) * line;
  return (lines + lengthOf(spaceBefore, size) + lengthOf(spaceAfter, size)) * EMU_PER_POINT;
}

function countLines(runs: readonly SourceTextRun[], room: number, font: string): number {
  let [lines, used] = [1, 0];
  for (const { text, properties } of runs) {
    const { fontSize = DEFAULT_FONT_SIZE, bold = false, typeface = '' } = properties ?? {};
    const family = typeface.startsWith('+') ? font : typeface;
    for (const word of text.match(/\n|[\u2e80-\uffff]|[^\s\u2e80-\uffff]+|[^\S\n]+/g) ?? []) {
      const width = letters.measureTextWidth(word, fontSize, bold, family);
      if (word === '\n' || (used > 0 && word.trim() && used + width > room)) {
        lines += 1;
        used = 0;
      }
      used += width;
      // A word that is longer than its line is broken.
      for (; word.trim() && used > room && room > 0; used -= room) lines += 1;
    }
  }
  return lines;
}

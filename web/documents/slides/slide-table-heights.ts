/*
 * Copies the presentation with new row heights and leaves the source unchanged. Each cell's text
 * is measured in the width it has between its margins, and the highest cell decides, unless the
 * row is higher already.
 */
import type { PptxSourceModel, SourceShapeNode, SourceTable, SourceTableCell } from '@pptx-glimpse/document';
import { DEFAULT_MARGIN, DEFAULT_SIDE_MARGIN, heightOfText } from './slide-text-heights.ts';

/**
 * Makes rows as high as their text. Programs other than PowerPoint write rows without a height, or with too little, and
 * only correct it when they show the table.
 */
export function withRowHeights(source: PptxSourceModel): PptxSourceModel {
  // The text font of the first theme serves for measuring on all slides.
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
      // A cell that spans columns has their widths together: with columns of 100, 50 and 50, one
      // that starts at the second and spans two gets 100.
      const width = widths.slice(column, column + cell.gridSpan).reduce((sum, one) => sum + one, 0);
      // Text that spreads over several rows mustn't stretch the first of them.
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

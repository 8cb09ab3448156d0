/*
 * Raises rows whose text needs more room than their stored height, working on the parsed model
 * before anything is drawn. Each cell's text height is estimated from its column width and font
 * sizes, and a row takes the largest estimate or keeps its own height if that is larger. The
 * source is copied, not changed.
 */
import type { PptxSourceModel, SourceShapeNode, SourceTable, SourceTableCell } from '@pptx-glimpse/document';

const EMU_PER_POINT = 12_700;
const DEFAULT_FONT_SIZE = 18;
const LINE_HEIGHT = 1.2;
const DEFAULT_MARGIN = 45_720;

/**
 * Makes rows as high as their text. Programs other than PowerPoint write rows without a height, or with too little, and
 * only correct it when they show the table.
 */
export function withRowHeights(source: PptxSourceModel): PptxSourceModel {
  const slides = source.slides.map((slide) => ({ ...slide, shapes: slide.shapes.map(grown) }));
  return { ...source, slides };
}

function grown(shape: SourceShapeNode): SourceShapeNode {
  if (shape.kind !== 'table') return shape;
  const { table } = shape;
  const widths = table.columns.map(({ width }) => width);
  const rows = table.rows.map((row) => {
    // A cell that spans several rows asks for nothing, since its text may also use the rows below.
    const needed = row.cells.map((cell, column) => (cell.rowSpan > 1 ? 0 : heightOf(cell, widths[column] ?? 0)));
    return { ...row, height: Math.max(row.height, ...needed) as typeof row.height };
  });
  return { ...shape, table: { ...table, rows } } satisfies SourceTable;
}

function heightOf({ textBody, marginTop, marginBottom, gridSpan }: SourceTableCell, width: number): number {
  const margins = (marginTop ?? DEFAULT_MARGIN) + (marginBottom ?? DEFAULT_MARGIN);
  const lines = (textBody?.paragraphs ?? []).map(({ runs }) => {
    const size = Math.max(...runs.map(({ properties }) => properties?.fontSize ?? DEFAULT_FONT_SIZE), 1);
    const ems = [...runs.map(({ text }) => text).join('')].reduce(
      (sum, letter) => sum + (letter > '\u2e80' ? 1 : 0.55),
      0,
    );
    // In a column of 1,270,000 EMU (100 points), 86 points remain. Twenty Latin letters at 18
    // points take 198, so they need three lines, or 64.8 points.
    const room = Math.max(1, (width * gridSpan) / EMU_PER_POINT - 14);
    return Math.max(1, Math.ceil((ems * size) / room)) * size * LINE_HEIGHT;
  });
  return margins + lines.reduce((sum, line) => sum + line, 0) * EMU_PER_POINT;
}

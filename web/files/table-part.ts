/**
 * A few bytes of a spreadsheet can speak of millions of cells, and a page that draws them all never answers again. Every
 * honest table of the size that is previewed fits in.
 */
const MAXIMUM_CELLS = 500_000;
const MAXIMUM_COLUMNS = 16_384;

type Rows = readonly (readonly string[])[];

/** How many rows are shown of a table with so many columns, its header included. */
export function shownRowCount(columns: number): number {
  return 1 + Math.ceil(MAXIMUM_CELLS / Math.max(1, Math.min(columns, MAXIMUM_COLUMNS)));
}

/** What is shown of a table: each row has as many cells as the first at most. */
export function shownPart(rows: Rows): { rows: Rows; isWhole: boolean } {
  const columns = rows[0]?.length ?? 0;
  const count = shownRowCount(columns);
  if (columns <= MAXIMUM_COLUMNS && rows.length <= count) return { rows, isWhole: true };
  return { rows: rows.slice(0, count).map((row) => row.slice(0, MAXIMUM_COLUMNS)), isWhole: false };
}

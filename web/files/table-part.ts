/**
 * A few bytes of a spreadsheet can describe millions of cells, and a page that draws them all would freeze. Every
 * ordinary table that is small enough for a preview fits within these limits.
 */
const MAXIMUM_CELLS = 500_000;
const MAXIMUM_COLUMNS = 16_384;

type Rows = readonly (readonly string[])[];

/** How many rows of a table with this many columns are shown, including the header. */
export function shownRowCount(columns: number): number {
  return 1 + Math.ceil(MAXIMUM_CELLS / Math.max(1, Math.min(columns, MAXIMUM_COLUMNS)));
}

/** Returns the part of a table that is shown. Its first row decides how many columns there are. */
export function shownPart(rows: Rows): { rows: Rows; isWhole: boolean } {
  const columns = rows[0]?.length ?? 0;
  const count = shownRowCount(columns);
  if (columns <= MAXIMUM_COLUMNS && rows.length <= count) return { rows, isWhole: true };
  return { rows: rows.slice(0, count).map((row) => row.slice(0, MAXIMUM_COLUMNS)), isWhole: false };
}

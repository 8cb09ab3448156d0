/**
 * Keeps the columns and the merged cells of a table intact when it is split across pages. The rows below a merged cell
 * contain hidden cells in its place. Where a page begins, one of them takes over.
 */

/** Fixes the widths of columns. They depend on the table's whole content, even if the file states them. */
export function keepColumns(tables: Iterable<HTMLElement>): void {
  const widthOf = (element: Element) => `${element.getBoundingClientRect().width}px`;
  const measured = [...tables].flatMap((table) => {
    const columns = [...table.querySelectorAll<HTMLElement>(':scope > colgroup > col')];
    return columns.length > 0 ? [table, ...columns].map((element) => ({ element, width: widthOf(element) })) : [];
  });
  for (const { element, width } of measured) {
    element.style.width = width;
    if (element.tagName === 'TABLE') element.style.tableLayout = 'fixed';
  }
}

/** Call this for the first row on a new page, while the previous part is still above it. */
export function continueMergedCells(row: Element): void {
  const rows = rowsUpTo(row);
  for (const hidden of rows.at(-1)?.cells ?? []) {
    const merged = isHidden(hidden) && mergedCellOf(hidden, rows);
    if (!merged) continue;
    const before = rows.length - 1 - rows.indexOf(merged.parentElement as HTMLTableRowElement);
    hidden.rowSpan = Math.max(1, merged.rowSpan - before);
    hidden.style.display = '';
    merged.rowSpan = before;
  }
}

/** Adjusts merged cells after a row has been split and its other half has been placed below it. */
export function extendMergedCells(row: Element, rest: Element): void {
  const rows = rowsUpTo(row);
  for (const [index, cell] of [...(rows.at(-1)?.cells ?? [])].entries()) {
    const merged = isHidden(cell) ? mergedCellOf(cell, rows) : cell;
    if (!merged || (merged === cell && cell.rowSpan === 1)) continue;
    merged.rowSpan += 1;
    const other = rest.children[index] as HTMLTableCellElement;
    other.style.display = 'none';
    other.rowSpan = 1;
  }
}

function rowsUpTo(row: Element): HTMLTableRowElement[] {
  const rows = [...(row.parentElement?.children ?? [])].filter(({ tagName }) => tagName === 'TR');
  return rows.slice(0, rows.indexOf(row) + 1) as HTMLTableRowElement[];
}

function isHidden({ style }: HTMLTableCellElement): boolean {
  return style.display === 'none';
}

/** Returns the merged cell that covers a hidden cell of the last row. */
function mergedCellOf(hidden: Element, rows: readonly HTMLTableRowElement[]): HTMLTableCellElement | undefined {
  const column = columnOf(hidden);
  const above = rows.slice(0, -1).flatMap(({ cells }) => [...cells]);
  return above.findLast((cell) => !isHidden(cell) && columnOf(cell) === column);
}

function columnOf(cell: Element): number {
  const { previousElementSibling: previous } = cell;
  return previous ? columnOf(previous) + (previous as HTMLTableCellElement).colSpan : 0;
}

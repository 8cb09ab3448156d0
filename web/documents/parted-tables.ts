/**
 * Keeps the parts of a table alike that stand on different pages: their columns, and the cells that reach over several rows. The
 * rows below such a cell have hidden cells in its place, one of which goes on in its stead where a page begins.
 */

/** How wide columns are depends on everything that a table holds, also where its file says it. */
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

/** To be called for the first row of a table's part on another page, while the part before still stands above it. */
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

/** The row was parted, and the other half stands behind it. */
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

/** The cell that reaches over a hidden one of the last row. */
function mergedCellOf(hidden: Element, rows: readonly HTMLTableRowElement[]): HTMLTableCellElement | undefined {
  const column = columnOf(hidden);
  const above = rows.slice(0, -1).flatMap(({ cells }) => [...cells]);
  return above.findLast((cell) => !isHidden(cell) && columnOf(cell) === column);
}

function columnOf(cell: Element): number {
  const { previousElementSibling: previous } = cell;
  return previous ? columnOf(previous) + (previous as HTMLTableCellElement).colSpan : 0;
}

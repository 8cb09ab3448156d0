/** As the printer draws tables, in points. All of their other sizes depend on it. */
const FONT_SIZE = 8;
/** The printer's letters may be a little wider. */
const SPARE = 0.98;

/**
 * Gives tables that are wider than a page smaller letters, so that all of their columns are printed. Their values stay in
 * one piece, but not if all of them are short and the letters would become smaller for it. `copies` are the tables that
 * go to the printer, which can't measure anything itself.
 */
export function fitTables(tables: readonly HTMLTableElement[], copies: ArrayLike<HTMLTableElement>): void {
  const page = document.createElement('div');
  page.className = 'printed-tables';
  const measured = tables.map((table) => table.cloneNode(true) as HTMLTableElement);
  for (const table of measured) table.classList.add('has-whole-values');
  page.append(...measured);
  document.body.append(page);
  const widthOf = (table: HTMLTableElement) => table.getBoundingClientRect().width;
  const crowded = measured.filter(
    (table) => widthOf(table) > page.clientWidth && !table.querySelector('td:not(.is-short)'),
  );
  for (const table of crowded) table.classList.remove('has-whole-values');
  const widths = measured.map(widthOf);
  const share = page.clientWidth * SPARE;
  page.remove();
  for (const [index, table] of measured.entries()) {
    const copy = copies[index];
    const width = widths[index] ?? 0;
    copy?.classList.toggle('has-whole-values', !crowded.includes(table));
    if (copy && width * SPARE > share) copy.style.fontSize = `${((FONT_SIZE * share) / width).toFixed(2)}pt`;
  }
}

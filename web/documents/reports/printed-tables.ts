/** As the printer draws tables, in points. All of their other sizes depend on it. */
const FONT_SIZE = 8;
/** The printer's letters may be a little wider. */
const SPARE = 0.98;

/**
 * Gives tables that are wider than a page smaller letters, so that all of their columns are printed. `copies` are the
 * tables that go to the printer, which can't measure anything itself.
 */
export function fitTables(tables: readonly HTMLTableElement[], copies: ArrayLike<HTMLTableElement>): void {
  const page = document.createElement('div');
  page.className = 'printed-tables';
  page.append(...tables.map((table) => table.cloneNode(true)));
  document.body.append(page);
  const widths = [...page.children].map((table) => table.getBoundingClientRect().width);
  const share = page.clientWidth * SPARE;
  page.remove();
  for (const [index, width] of widths.entries()) {
    const copy = copies[index];
    if (copy && width * SPARE > share) copy.style.fontSize = `${((FONT_SIZE * share) / width).toFixed(2)}pt`;
  }
}

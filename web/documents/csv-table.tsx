import { type RefObject, useEffect, useMemo, useState } from 'react';
import type { CitationLocator } from '../../contracts/citation.ts';
import { useTranslation } from '../i18n/use-translation.ts';

type Row = readonly string[];

/** In pixels, as the styles have it: where a row stands is known without drawing those above it. */
const ROW_HEIGHT = 30;
/** Rows drawn beyond what can be seen, and after how many the table is drawn anew. */
const STEP = 20;
/** Columns are as wide as their first rows need, within bounds. */
const MEASURED_ROWS = 200;
const CHARACTER_WIDTH = 7.4;
const CELL_PADDING = 26;
const MINIMUM_WIDTH = 64;
const MAXIMUM_WIDTH = 340;

/** The middle of a body row below the top of the table; rows count from 1. */
export function rowPlace(row: number): number {
  return (row + 0.5) * ROW_HEIGHT;
}

/** A table whose first row names the columns. Only the rows near the window are drawn, so that 100,000 scroll like 100. */
export function CsvTable({
  rows,
  locator,
  scrollArea,
}: {
  rows: readonly Row[];
  locator: CitationLocator | undefined;
  scrollArea: RefObject<HTMLElement | null>;
}) {
  const { t } = useTranslation();
  const [header = []] = rows;
  const widths = useMemo(() => header.map((_, column) => widthOf(rows, column)), [header, rows]);
  const { first, last } = useShownRows(scrollArea, rows.length - 1);
  if (rows.length === 0) return <p className="note reader-waiting">{t('workspace.tableEmpty')}</p>;

  const isCited = citedRows(locator);
  const total = widths.reduce((sum, width) => sum + width, 0);
  return (
    <table className="csv-table" aria-rowcount={rows.length} style={{ width: total }}>
      <colgroup>
        {widths.map((width, column) => (
          <col key={column} style={{ width }} />
        ))}
      </colgroup>
      <thead>
        <tr aria-rowindex={1}>
          {header.map((name, column) => (
            <th key={column} title={name}>
              {name}
            </th>
          ))}
        </tr>
      </thead>
      <tbody>
        <Gap rows={first - 1} />
        {rows.slice(first, last + 1).map((row, index) => (
          <tr
            key={first + index}
            data-document-row={first + index}
            aria-rowindex={first + index + 1}
            className={isCited(first + index) ? 'is-cited' : undefined}
          >
            {header.map((_, column) => (
              <td key={column} title={row[column]} data-number={isNumber(row[column]) || undefined}>
                {row[column]}
              </td>
            ))}
          </tr>
        ))}
        <Gap rows={rows.length - 1 - last} />
      </tbody>
    </table>
  );
}

function Gap({ rows }: { rows: number }) {
  return rows > 0 && <tr style={{ height: rows * ROW_HEIGHT }} />;
}

/** The first and the last body row to draw. */
function useShownRows(scrollArea: RefObject<HTMLElement | null>, count: number): { first: number; last: number } {
  const [{ step, height }, setShown] = useState({ step: 0, height: 900 });
  useEffect(() => {
    const area = scrollArea.current;
    if (!area) return;
    function look() {
      if (!area?.clientHeight) return;
      const next = { step: Math.floor(area.scrollTop / ROW_HEIGHT / STEP), height: area.clientHeight };
      setShown((former) => (former.step === next.step && former.height === next.height ? former : next));
    }
    area.addEventListener('scroll', look, { passive: true });
    const sizes = new ResizeObserver(look);
    sizes.observe(area);
    return () => {
      area.removeEventListener('scroll', look);
      sizes.disconnect();
    };
  }, [scrollArea]);
  const first = Math.max(1, Math.min((step - 1) * STEP, count));
  return { first, last: Math.min(count, (step + 2) * STEP + Math.ceil(height / ROW_HEIGHT)) };
}

function citedRows(locator: CitationLocator | undefined): (row: number) => boolean {
  if (locator?.kind !== 'table') return () => false;
  const { rowStart, rowEnd = rowStart ?? 0 } = locator;
  return (row) => row >= (rowStart ?? 1) && row <= rowEnd;
}

function widthOf(rows: readonly Row[], column: number): number {
  const longest = Math.max(...rows.slice(0, MEASURED_ROWS).map((row) => lengthOf(row[column] ?? '')));
  return Math.round(Math.min(MAXIMUM_WIDTH, Math.max(MINIMUM_WIDTH, longest * CHARACTER_WIDTH + CELL_PADDING)));
}

/** Chinese characters take the room of almost two others. */
function lengthOf(text: string): number {
  return text.length + (text.match(/[\u2e80-\uffff]/g)?.length ?? 0) * 0.75;
}

function isNumber(text: string | undefined): boolean {
  return text !== undefined && /^\s*[-+−]?[\d,]*\.?\d+(?:e[-+]?\d+)?\s*%?\s*$/i.test(text);
}

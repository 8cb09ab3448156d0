import { Fragment, type RefObject, useEffect, useMemo, useState } from 'react';
import type { CitationLocator } from '../../../contracts/citation.ts';
import { useTranslation } from '../../i18n/use-translation.ts';
import { quotedCell } from './quoted-cell.ts';
import { SheetLines } from './sheet-lines.ts';

type Row = readonly string[];

/**
 * In pixels, as in the style sheet. It is fixed, so that a row's position is known without drawing the rows above it.
 */
const ROW_HEIGHT = 30;
/** The table is drawn again after this many pixels of scrolling. */
const STEP = 600;
const SPARE_ROWS = 20;
/** Columns are as wide as their first rows require, within limits. */
const MEASURED_ROWS = 200;
/** That of a digit, so that numbers are never cut. Most letters are narrower. */
const CHARACTER_WIDTH = 8.2;
const CELL_PADDING = 26;
const MINIMUM_WIDTH = 64;
const MAXIMUM_WIDTH = 340;

/** Returns the distance from the top of the table to the middle of a row. Rows count from 1. */
export function rowPlace(row: number): number {
  return (row + 0.5) * ROW_HEIGHT;
}

/** Returns the first and the last of so many rows that are in view, below the column names. */
export function rowsInView({ scrollTop, clientHeight }: HTMLElement, count: number): { start: number; end: number } {
  const start = Math.min(count, Math.round(scrollTop / ROW_HEIGHT) + 1);
  return { start, end: Math.max(start, Math.min(count, Math.round((scrollTop + clientHeight) / ROW_HEIGHT) - 1)) };
}

/**
 * A table whose first row contains the column names. Only the rows near the visible area are drawn, so that 100,000
 * rows scroll like 100.
 */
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
  const columns = useMemo(
    () =>
      new SheetLines(
        header.length,
        0,
        header.map((_, column) => [column, widthOf(rows, column)]),
      ),
    [header, rows],
  );
  const { top, left, width, height } = useWindow(scrollArea);
  // Whoever selects upwards ends beyond the table, and the event happens there.
  useEffect(() => {
    document.addEventListener('copy', copy);
    return () => document.removeEventListener('copy', copy);
  });
  if (rows.length === 0) return <p className="note reader-waiting">{t('workspace.tableEmpty')}</p>;

  const count = rows.length - 1;
  const first = Math.max(1, Math.min(Math.floor(top / ROW_HEIGHT) - SPARE_ROWS, count));
  const last = Math.min(count, Math.ceil((top + STEP + height) / ROW_HEIGHT) + SPARE_ROWS);
  // If the page lost the row in which the user began to select, the browser would forget it.
  const ends = selectedRows().filter((row) => row >= 1 && row <= count);
  const drawn = [...new Set([...ends, ...range(first, last)])].sort((one, other) => one - other);
  const shown = range(columns.at(left - STEP), columns.at(left + width + 2 * STEP));
  const before = columns.start(shown[0] ?? 0);
  const after = columns.start(header.length) - columns.end(shown.at(-1) ?? 0);
  const isCited = citedRows(locator);

  /** The browser copies only what is drawn. If that isn't everything, whole rows are copied instead. */
  function copy(event: ClipboardEvent) {
    const selection = getSelection();
    const area = scrollArea.current;
    if (!selection || !area?.contains(selection.anchorNode)) return;
    const selected = selection.getRangeAt(0);
    // Text fields may have a selection of their own.
    if (selected.collapsed || !selected.intersectsNode(event.target as Node)) return;
    if (![...area.querySelectorAll('.csv-gap')].some((gap) => selected.intersectsNode(gap))) return;
    const chosen = rows.slice(rowOf(selected.startContainer) ?? 0, (rowOf(selected.endContainer) ?? count) + 1);
    const lines = chosen.map((row) => row.map((text) => quotedCell(text.trim())).join('\t'));
    event.clipboardData?.setData('text/plain', lines.join('\n'));
    event.preventDefault();
  }
  return (
    <table
      className="csv-table"
      aria-rowcount={rows.length}
      aria-colcount={header.length}
      style={{ width: columns.start(header.length) }}
    >
      <colgroup>
        {before > 0 && <col style={{ width: before }} />}
        {shown.map((column) => (
          <col key={column} style={{ width: columns.end(column) - columns.start(column) }} />
        ))}
        {after > 0 && <col style={{ width: after }} />}
      </colgroup>
      <thead>
        <tr aria-rowindex={1}>
          {before > 0 && <td className="csv-gap" />}
          {shown.map((column) => (
            <th key={column} title={header[column]}>
              {header[column]}
            </th>
          ))}
          {after > 0 && <td className="csv-gap" />}
        </tr>
      </thead>
      <tbody>
        {drawn.map((row, index) => (
          <Fragment key={row}>
            <Gap rows={row - (drawn[index - 1] ?? 0) - 1} />
            <tr data-document-row={row} aria-rowindex={row + 1} className={isCited(row) ? 'is-cited' : undefined}>
              {before > 0 && <td className="csv-gap" />}
              {shown.map((column) => {
                const text = rows[row]?.[column];
                return (
                  <td key={column} title={text} data-number={isNumber(text) || undefined}>
                    {text}
                  </td>
                );
              })}
              {after > 0 && <td className="csv-gap" />}
            </tr>
          </Fragment>
        ))}
        <Gap rows={count - (drawn.at(-1) ?? 0)} />
      </tbody>
    </table>
  );
}

function Gap({ rows }: { rows: number }) {
  return rows > 0 && <tr className="csv-gap" style={{ height: rows * ROW_HEIGHT }} />;
}

/** Returns the rows in which the user's selection begins and ends. */
function selectedRows(): number[] {
  const { anchorNode = null, focusNode = null } = getSelection() ?? {};
  return [anchorNode, focusNode].flatMap((node) => rowOf(node) ?? []);
}

function rowOf(node: Node | null): number | undefined {
  const element = node instanceof Element ? node : node?.parentElement;
  const number = element?.closest('.csv-table tr')?.ariaRowIndex;
  return number ? Number(number) - 1 : undefined;
}

function range(first: number, last: number): number[] {
  return Array.from({ length: last - first + 1 }, (_, index) => first + index);
}

/** Returns the visible part of the scrolling area, updated after each step in either direction. */
function useWindow(scrollArea: RefObject<HTMLElement | null>) {
  const [shown, setShown] = useState({ top: 0, left: 0, width: 900, height: 900 });
  useEffect(() => {
    const area = scrollArea.current;
    if (!area) return;
    function look() {
      if (!area?.clientHeight) return;
      const { scrollTop, scrollLeft, clientWidth: width, clientHeight: height } = area;
      const next = { top: stepOf(scrollTop), left: stepOf(scrollLeft), width, height };
      setShown((former) => (JSON.stringify(former) === JSON.stringify(next) ? former : next));
    }
    area.addEventListener('scroll', look, { passive: true });
    const sizes = new ResizeObserver(look);
    sizes.observe(area);
    return () => {
      area.removeEventListener('scroll', look);
      sizes.disconnect();
    };
  }, [scrollArea]);
  return shown;
}

function stepOf(distance: number): number {
  return Math.floor(distance / STEP) * STEP;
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

/** Chinese characters are one and a half times as wide as digits. */
function lengthOf(text: string): number {
  return text.length + (text.match(/[\u2e80-\uffff]/g)?.length ?? 0) * 0.55;
}

function isNumber(text: string | undefined): boolean {
  return text !== undefined && /^\s*[-+−]?[\d,]*\.?\d+(?:e[-+]?\d+)?\s*%?\s*$/i.test(text);
}

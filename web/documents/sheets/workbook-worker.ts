/*
 * Answers requests from the page about a workbook that it holds open in the worker. Each message
 * names a function in calls; the handler runs it and posts the value or the error text back under
 * the same id. open() has to come first, because it sets the book that the others await. Calls may
 * overlap, so answers can arrive in another order than their requests. Rows, columns and sheets
 * count from 0, and an area includes its last row and column.
 */
import { provedArchive } from '../office/office-archive.ts';
import { quotedCell } from './quoted-cell.ts';
import { neededHeights, neededWidths, textMeasure } from './sheet-heights.ts';
import type { CellArea, SheetCell, SheetReader } from './sheet-reader.ts';
import { type SheetName, WorkbookReader } from './workbook-reader.ts';

/** Keeps a workbook in a worker and returns the parts to be shown. */

export interface SheetShape
  extends Pick<
    SheetReader,
    | 'rowCount'
    | 'columnCount'
    | 'heights'
    | 'widths'
    | 'usualHeight'
    | 'usualWidth'
    | 'frozenRows'
    | 'frozenColumns'
    | 'hasGrid'
    | 'hasDrawing'
  > {}

export interface ShownCell extends SheetCell {
  readonly row: number;
  /** The last row and column of a merged cell. */
  readonly end?: readonly [row: number, column: number];
}

export interface CellPlace {
  readonly sheet: number;
  readonly row: number;
  readonly column: number;
}

/**
 * A function added here also needs an entry in calls and one in startWorkbook(), and the compiler
 * asks for both. Arguments and results are cloned between the threads, so they can't contain
 * functions.
 */
export interface WorkbookCalls {
  open(bytes: Uint8Array<ArrayBuffer>): Promise<readonly SheetName[]>;
  shapeOf(sheet: number): Promise<SheetShape>;
  cells(sheet: number, area: CellArea): Promise<readonly ShownCell[]>;
  find(query: string): Promise<readonly CellPlace[]>;
  /**
   * Returns the values for a chart, row by row. Numbers stay numbers, unless all are wanted as texts, and anything else
   * becomes text. Rows and columns that are hidden can be left out, unless there are no others.
   */
  valuesOf(
    sheetName: string,
    area: CellArea,
    isHiddenLeftOut: boolean,
    isText?: boolean,
  ): Promise<readonly (number | string)[]>;
  /** Whether some, but not all, rows or columns of an area are hidden. */
  isPartlyHidden(sheetName: string, area: CellArea): Promise<boolean>;
  /** Returns the number format of a cell as Excel writes it. */
  formatOf(sheetName: string, row: number, column: number): Promise<string>;
  /** Whether dates count from 1904. */
  hasLateDates(): Promise<boolean>;
  /** Returns tab-separated text, as other programs take it from the clipboard. */
  textOf(sheet: number, area: CellArea): Promise<string>;
}

export type WorkbookRequest = { readonly id: number; readonly call: keyof WorkbookCalls; readonly values: unknown[] };
export type WorkbookAnswer = { readonly id: number } & ({ readonly value: unknown } | { readonly error: string });

/**
 * Set before open() first waits, so a call posted right after it already finds the promise.
 */
let book: Promise<WorkbookReader>;
const widthOf = textMeasure();

const calls: WorkbookCalls = {
  async open(bytes) {
    book = WorkbookReader.open(provedArchive(bytes), widthOf);
    return (await book).sheets;
  },
  async shapeOf(index) {
    const sheet = await (await book).sheetAt(index);
    const { rowCount, columnCount, usualHeight, usualWidth } = sheet;
    const { formats } = (await book).fonts;
    // Pairs of line and size. The needed sizes are added only here; calls that look for hidden
    // lines use the sheet's own lists.
    const heights = [...sheet.heights, ...neededHeights(sheet, formats, widthOf)];
    const widths = [...sheet.widths, ...neededWidths(sheet, formats, widthOf)];
    const { frozenRows, frozenColumns, hasGrid, hasDrawing } = sheet;
    const sizes = { rowCount, columnCount, heights, widths, usualHeight, usualWidth };
    return { ...sizes, frozenRows, frozenColumns, hasGrid, hasDrawing };
  },
  async cells(index, { top, left, bottom, right }) {
    const sheet = await (await book).sheetAt(index);
    // Merges that touch the area count even if they begin outside it: one in rows 2 to 5 is found
    // for rows 4 to 10.
    const merges = sheet.merges.filter(
      (merge) => merge.top <= bottom && merge.bottom >= top && merge.left <= right && merge.right >= left,
    );
    const isMerged = (row: number, column: number) =>
      merges.some((merge) => row >= merge.top && row <= merge.bottom && column >= merge.left && column <= merge.right);
    const shown: ShownCell[] = [];
    for (const merge of merges) {
      // A merge is shown once, from its first cell, whose row can lie above the area. If the sheet
      // has no such cell, a blank one takes its place, so that the merge still appears.
      const cell = sheet.cellsOf(merge.top).find(({ column }) => column === merge.left);
      const blank = { column: merge.left, text: '', kind: 'text', style: 0 } as const;
      shown.push({ ...(cell ?? blank), row: merge.top, end: [merge.bottom, merge.right] });
    }
    for (let row = top; row <= bottom; row += 1) {
      const there = new Map(sheet.cellsOf(row).map((cell) => [cell.column, cell]));
      for (let column = left; column <= right; column += 1) {
        if (merges.length > 0 && isMerged(row, column)) continue;
        const cell = there.get(column);
        const style = cell ? cell.style : sheet.blankStyle(row, column);
        // Cells with neither text nor a style other than 0 are left out, which keeps the answer
        // small.
        if (cell?.text || style) shown.push({ ...(cell ?? { column, text: '', kind: 'text', style }), row });
      }
    }
    return shown;
  },
  // Goes through the sheets in order, hidden ones too; the viewer relies on that order when it
  // picks its first match. The first search unpacks the sheets that haven't been read yet. An
  // empty query matches each cell that cellsOf() returns.
  async find(query) {
    const wanted = query.toLowerCase();
    const places: CellPlace[] = [];
    const { sheets } = await book;
    for (const sheet of sheets.keys()) {
      const reader = await (await book).sheetAt(sheet);
      for (let row = 0; row < reader.rowCount; row += 1) {
        for (const { column, text } of reader.cellsOf(row)) {
          if (text.toLowerCase().includes(wanted)) places.push({ sheet, row, column });
        }
      }
    }
    return places;
  },
  async valuesOf(sheetName, { top, left, bottom, right }, isHiddenLeftOut, isText) {
    const sheet = await (await book).sheetNamed(sheetName);
    const values: (number | string)[] = [];
    const columns = linesIn(left, right, isHiddenLeftOut ? sheet.widths : []);
    // Ends at the last row of data, so that a reference to a whole column doesn't yield endless
    // blanks.
    for (const row of linesIn(top, Math.min(bottom, sheet.rowCount - 1), isHiddenLeftOut ? sheet.heights : [])) {
      const cells = new Map(sheet.cellsOf(row).map((cell) => [cell.column, cell]));
      for (const column of columns) {
        const cell = cells.get(column);
        // Each place gets a value, blank if need be, so that the list keeps its rows and columns.
        // As ?? lets 0 pass, a cell with the value 0 stays a number.
        values.push(cell?.isFormula ? '' : ((isText ? undefined : cell?.value) ?? cell?.text ?? ''));
      }
    }
    return values;
  },
  async isPartlyHidden(sheetName, { top, left, bottom, right }) {
    const { rowCount, heights, widths } = await (await book).sheetNamed(sheetName);
    const last = Math.min(bottom, rowCount - 1);
    // linesIn() returns fewer lines only if some, but not all, are hidden. Rows 4 to 9 are six
    // lines, and last - top is 5: with one hidden, 5 <= 5 is true; with none or all hidden, 6 <= 5
    // is false.
    return linesIn(top, last, heights).length <= last - top || linesIn(left, right, widths).length <= right - left;
  },
  async formatOf(sheetName, row, column) {
    const sheet = await (await book).sheetNamed(sheetName);
    return sheet.formatAt(row, column);
  },
  async hasLateDates() {
    return (await book).hasLateDates;
  },
  async textOf(index, { top, left, bottom, right }) {
    const sheet = await (await book).sheetAt(index);
    const lines: string[] = [];
    const merges = visibleMerges(sheet);
    // Cells beyond the data are empty and would only make the text longer.
    for (let row = top; row <= Math.min(bottom, sheet.rowCount - 1); row += 1) {
      if (sheet.filteredRows.has(row)) continue;
      const texts = new Map(sheet.cellsOf(row).map(({ column, text }) => [column, text]));
      // The text of a merge whose first row is filtered out moves to its first row on the screen,
      // or it would be lost.
      for (const { top: first, left: column } of merges.get(row) ?? []) {
        texts.set(column, sheet.cellsOf(first).find((cell) => cell.column === column)?.text ?? '');
      }
      // Ends at the last column of data, but keeps at least one field. Columns 2 to 5 of a sheet
      // with 4 columns give 3 - 2 + 1 = 2.
      const width = Math.max(1, Math.min(right, sheet.columnCount - 1) - left + 1);
      lines.push(Array.from({ length: width }, (_, column) => quotedCell(texts.get(left + column) ?? '')).join('\t'));
    }
    return lines.join('\n');
  },
};

// The function is called apart from its object, so those in calls can't use "this". A value that
// can't be cloned makes postMessage throw inside the try, and the page gets that as the error.
self.onmessage = async ({ data: { id, call, values } }: MessageEvent<WorkbookRequest>) => {
  try {
    const perform = calls[call] as (...values: unknown[]) => unknown;
    self.postMessage({ id, value: await perform(...values) } satisfies WorkbookAnswer);
  } catch (cause) {
    self.postMessage({ id, error: cause instanceof Error ? cause.message : String(cause) } satisfies WorkbookAnswer);
  }
};

/** Returns the rows or columns that have a size, or all if none has one. */
function linesIn(first: number, last: number, sizes: SheetShape['heights']): number[] {
  const hidden = new Set(sizes.flatMap(([line, size]) => (size === 0 ? line : [])));
  const all = Array.from({ length: Math.max(0, last - first + 1) }, (_, index) => first + index);
  const shown = all.filter((line) => !hidden.has(line));
  return shown.length > 0 ? shown : all;
}

/** Returns the merged cells whose first rows are hidden by a filter, by the row in which they begin on the screen. */
function visibleMerges({ merges, filteredRows }: SheetReader): Map<number, CellArea[]> {
  const visible = new Map<number, CellArea[]>();
  for (const merge of merges) {
    let row = merge.top;
    while (row <= merge.bottom && filteredRows.has(row)) row += 1;
    // A merge with a visible first row needs no entry, and one that is filtered out whole has no
    // place. With rows 3 to 6 merged and 3 and 4 filtered out, the entry is at row 5.
    if (row > merge.top && row <= merge.bottom) visible.set(row, [...(visible.get(row) ?? []), merge]);
  }
  return visible;
}

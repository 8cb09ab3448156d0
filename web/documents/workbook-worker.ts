/*
 * Answers requests about one open workbook: the shape of a sheet, the cells of an area, search
 * results, chart values, formats and text for the clipboard. Each message names one of the
 * `calls`, and the answer carries the same id, because calls can overlap. `open` must have
 * answered before the others are used, since it fills `book`, which they all wait for. They reach
 * a sheet through `sheetAt`, which keeps the reader for later calls.
 */
import { SSF } from '@e965/xlsx';
import { numberFormatsOf } from './number-formats.ts';
import { damaged, type OfficeArchive, provedArchive } from './office-archive.ts';
import { fontsOf, neededHeights, textMeasure, type WorkbookFonts } from './sheet-heights.ts';
import { type CellArea, SharedTexts, type SheetCell, SheetReader, type WorkbookParts } from './sheet-reader.ts';
import { attributeOf, isOn, tagsOf } from './xml-text.ts';

/** Keeps a workbook in a worker and returns the parts to be shown. Sheets are unpacked when they are needed. */

interface SheetName {
  readonly name: string;
  readonly isHidden: boolean;
  /** The path in the package. */
  readonly path: string;
}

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

export interface WorkbookCalls {
  open(bytes: Uint8Array<ArrayBuffer>): Promise<readonly SheetName[]>;
  shapeOf(sheet: number): Promise<SheetShape>;
  cells(sheet: number, area: CellArea): Promise<readonly ShownCell[]>;
  find(query: string): Promise<readonly CellPlace[]>;
  /** Returns the values for a chart, row by row. Numbers stay numbers, and anything else becomes text. */
  valuesOf(sheetName: string, area: CellArea): Promise<readonly (number | string)[]>;
  /** Returns the number format of a cell as Excel writes it. */
  formatOf(sheetName: string, row: number, column: number): Promise<string>;
  /** Returns tab-separated text, as other programs take it from the clipboard. */
  textOf(sheet: number, area: CellArea): Promise<string>;
}

export type WorkbookRequest = { readonly id: number; readonly call: keyof WorkbookCalls; readonly values: unknown[] };
export type WorkbookAnswer = { readonly id: number } & ({ readonly value: unknown } | { readonly error: string });

/**
 * The number of a sheet is its index in `names` and `paths` and its key in `sheets`, so both
 * arrays must keep the order of the workbook's sheet tags.
 */
interface OpenWorkbook {
  readonly archive: OfficeArchive;
  readonly parts: WorkbookParts;
  readonly fonts: WorkbookFonts;
  readonly names: readonly string[];
  readonly paths: readonly string[];
  readonly sheets: Map<number, Promise<SheetReader>>;
}

let book: Promise<OpenWorkbook>;
const widthOf = textMeasure();

const calls: WorkbookCalls = {
  async open(bytes) {
    const archive = provedArchive(bytes);
    const xml = (await archive.text('xl/workbook.xml')) ?? '';
    const names = tagsOf(xml, 'sheet');
    // Holds the promise and not the result, so that calls arriving while the parts are read wait
    // for them. Opening another workbook replaces this one together with its readers.
    book = openBook(archive, xml, names);
    const { paths } = await book;
    return names.map((tag, index) => ({
      path: paths[index] ?? '',
      name: attributeOf(tag, 'name') ?? '',
      isHidden: (attributeOf(tag, 'state') ?? 'visible') !== 'visible',
    }));
  },
  async shapeOf(index) {
    const sheet = await sheetAt(index);
    const { rowCount, columnCount, widths, usualHeight, usualWidth } = sheet;
    const heights = [...sheet.heights, ...neededHeights(sheet, (await book).fonts.formats, widthOf)];
    const { frozenRows, frozenColumns, hasGrid, hasDrawing } = sheet;
    const sizes = { rowCount, columnCount, heights, widths, usualHeight, usualWidth };
    return { ...sizes, frozenRows, frozenColumns, hasGrid, hasDrawing };
  },
  async cells(index, { top, left, bottom, right }) {
    const sheet = await sheetAt(index);
    // Keeps the merged cells that touch the area, with all bounds included. One that covers rows 2
    // to 5 is kept for an area that begins at row 4.
    const merges = sheet.merges.filter(
      (merge) => merge.top <= bottom && merge.bottom >= top && merge.left <= right && merge.right >= left,
    );
    const isMerged = (row: number, column: number) =>
      merges.some((merge) => row >= merge.top && row <= merge.bottom && column >= merge.left && column <= merge.right);
    const shown: ShownCell[] = [];
    for (const merge of merges) {
      // The content comes from the first cell of the merge, even if that cell lies outside the
      // area. Otherwise a merged cell would lose its text once its top row is scrolled away.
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
        // A position with neither text nor a style other than 0 is left out, which keeps the
        // answer small for sparse sheets.
        if (cell?.text || style) shown.push({ ...(cell ?? { column, text: '', kind: 'text', style }), row });
      }
    }
    return shown;
  },
  async find(query) {
    const wanted = query.toLowerCase();
    const places: CellPlace[] = [];
    // Goes through hidden sheets as well and unpacks those not read yet. A sheet that cannot be
    // read makes the whole search fail.
    for (const sheet of (await book).paths.keys()) {
      const reader = await sheetAt(sheet);
      for (let row = 0; row < reader.rowCount; row += 1) {
        for (const { column, text } of reader.cellsOf(row)) {
          if (text.toLowerCase().includes(wanted)) places.push({ sheet, row, column });
        }
      }
    }
    return places;
  },
  async valuesOf(sheetName, { top, left, bottom, right }) {
    const { names } = await book;
    // An unknown name gives the index -1, for which `sheetAt` returns a reader without content.
    const sheet = await sheetAt(names.indexOf(sheetName));
    const values: (number | string)[] = [];
    // Rows stop at the end of the data, but columns do not: each row gives right - left + 1
    // values, so the list can be cut into rows again.
    for (let row = top; row <= Math.min(bottom, sheet.rowCount - 1); row += 1) {
      const cells = new Map(sheet.cellsOf(row).map((cell) => [cell.column, cell]));
      for (let column = left; column <= right; column += 1) {
        const cell = cells.get(column);
        // A cell marked `isFormula` passes on neither its value nor its text.
        values.push(cell?.isFormula ? '' : (cell?.value ?? cell?.text ?? ''));
      }
    }
    return values;
  },
  async formatOf(sheetName, row, column) {
    const { names, parts } = await book;
    const sheet = await sheetAt(names.indexOf(sheetName));
    const cell = sheet.cellsOf(row).find((candidate) => candidate.column === column);
    // The style leads to a format text or to a number, which is looked up in the library's table
    // of built-in formats. A missing cell counts as style 0.
    const format = parts.numberFormats[cell?.style ?? 0] ?? 0;
    return typeof format === 'string' ? format : (SSF.get_table()[format] ?? 'General');
  },
  async textOf(index, { top, left, bottom, right }) {
    const sheet = await sheetAt(index);
    const lines: string[] = [];
    // Cells beyond the data are empty and would only make the text longer.
    for (let row = top; row <= Math.min(bottom, sheet.rowCount - 1); row += 1) {
      const texts = new Map(sheet.cellsOf(row).map(({ column, text }) => [column, text]));
      // Columns 2 to 9 of a sheet with 5 columns give min(9, 4) - 2 + 1 = 3 fields. An area wholly
      // to the right of the data still gets one field per row.
      const width = Math.max(1, Math.min(right, sheet.columnCount - 1) - left + 1);
      lines.push(Array.from({ length: width }, (_, column) => quoted(texts.get(left + column) ?? '')).join('\t'));
    }
    return lines.join('\n');
  },
};

self.onmessage = async ({ data: { id, call, values } }: MessageEvent<WorkbookRequest>) => {
  try {
    const perform = calls[call] as (...values: unknown[]) => unknown;
    self.postMessage({ id, value: await perform(...values) } satisfies WorkbookAnswer);
  } catch (cause) {
    // A failed call is answered too, or the sender would hear nothing more about this id.
    self.postMessage({ id, error: cause instanceof Error ? cause.message : String(cause) } satisfies WorkbookAnswer);
  }
};

async function openBook(archive: OfficeArchive, xml: string, names: readonly string[]): Promise<OpenWorkbook> {
  const [relations = '', texts = '', styles = ''] = await Promise.all([
    archive.text('xl/_rels/workbook.xml.rels'),
    archive.text('xl/sharedStrings.xml'),
    archive.text('xl/styles.xml'),
  ]);
  const targets = new Map(
    tagsOf(relations, 'Relationship').map((tag) => [attributeOf(tag, 'Id'), attributeOf(tag, 'Target') ?? '']),
  );
  const paths = names.map((tag) => {
    const target = targets.get(/\s\w+:id="([^"]*)"/.exec(tag)?.[1]) ?? '';
    // Targets are relative to `xl` unless they begin with a slash, so "worksheets/sheet1.xml" and
    // "/xl/worksheets/sheet1.xml" lead to the same part.
    return target.startsWith('/') ? target.slice(1) : `xl/${target}`;
  });
  const hasLateDates = isOn(tagsOf(xml, 'workbookPr')[0] ?? '', 'date1904');
  const fonts = fontsOf(styles);
  const parts = {
    texts: new SharedTexts(texts),
    numberFormats: numberFormatsOf(styles),
    hasLateDates,
    hasOpenResults: isOn(tagsOf(xml, 'calcPr')[0] ?? '', 'fullCalcOnLoad'),
    digitWidth: Math.round(widthOf('0', fonts.usual)) || 7,
    lineHeight: fonts.usualHeight,
  };
  return { archive, parts, fonts, names: names.map((tag) => attributeOf(tag, 'name') ?? ''), paths, sheets: new Map() };
}

async function sheetAt(index: number): Promise<SheetReader> {
  const { archive, parts, paths, sheets } = await book;
  const path = paths[index];
  // Charts may refer to a sheet that no longer exists.
  if (path === undefined) return new SheetReader('', parts);
  // Nothing is awaited between `get` and `set`, so two calls for the same sheet share one reading.
  const reading = sheets.get(index) ?? readSheet(archive, path, parts);
  sheets.set(index, reading);
  return reading;
}

async function readSheet(archive: OfficeArchive, path: string, parts: WorkbookParts): Promise<SheetReader> {
  const xml = (await archive.text(path)) ?? '';
  // A sheet that breaks off must not be taken for a whole one.
  const isWhole = /^<\/(?:\w+:)?\w+sheet\s*>/.test(xml.slice(xml.lastIndexOf('</')));
  // The last closing tag has to be that of the root, such as `worksheet` or `chartsheet`, with or
  // without a prefix. Text that stops after a row ends with a different tag, and a sheet without
  // text has no tag at all.
  if (!isWhole) throw damaged();
  return new SheetReader(xml, parts);
}

function quoted(text: string): string {
  // Quotes a field that would otherwise break the rows or columns, and doubles the quotes within
  // it: a"b becomes "a""b".
  return /[\t\n"]/.test(text) ? `"${text.replaceAll('"', '""')}"` : text;
}

import { type CellObject, read, SSF, type WorkSheet } from '@e965/xlsx';
import { strFromU8, strToU8, unzipSync, zipSync } from 'fflate';
import { cellFormat, KNOWN_FORMATS } from '../documents/office/number-formats.ts';
import { type OfficeArchive, openArchive } from '../documents/office/office-archive.ts';
import { unescapeXml } from '../documents/office/xml-text.ts';
import { WorkbookReader } from '../documents/sheets/workbook-reader.ts';
import type { FileContent } from '../runtime/session-commands.ts';
import { shownRowCount } from './table-part.ts';

export interface Sheet {
  readonly name: string;
  readonly rows: readonly (readonly string[])[];
}

/** Reads the first sheet of a workbook of any kind, with its cells as their program writes them. */
export async function readFirstSheet({ content, encoding }: FileContent): Promise<Sheet> {
  const archive = encoding === 'base64' ? await archiveIn(content) : undefined;
  const { name, rowCount, rowAt } = archive ? await newerSheet(archive) : olderSheet(content, encoding);
  return { name, rows: tableOf(rowCount, rowAt) };
}

interface FirstSheet {
  readonly name: string;
  readonly rowCount: number;
  /** Returns the texts of a row. Empty cells may be missing. */
  rowAt(row: number): readonly (string | undefined)[];
}

/** Returns the package of a newer workbook, or nothing if it is one of another kind. */
async function archiveIn(content: string): Promise<OfficeArchive | undefined> {
  const bytes = bytesOf(content);
  try {
    const archive = await openArchive(bytes);
    return (await archive.bytes('xl/workbook.xml')) && archive;
  } catch (cause) {
    const isOther = /^(?:not-ooxml|legacy-binary-format|encrypted)$/.test((cause as { code?: string }).code ?? '');
    if (isOther) return undefined;
    throw cause;
  }
}

function bytesOf(content: string): Uint8Array<ArrayBuffer> {
  return Uint8Array.from(atob(content), (sign) => sign.charCodeAt(0));
}

async function newerSheet(archive: OfficeArchive): Promise<FirstSheet> {
  // The widths of columns, which depend on letters, don't matter here.
  const book = await WorkbookReader.open(archive, () => 0);
  const index = Math.max(
    0,
    book.sheets.findIndex(({ isHidden }) => !isHidden),
  );
  const sheet = await book.sheetAt(index);
  return {
    name: book.sheets[index]?.name ?? '',
    rowCount: sheet.rowCount,
    rowAt(row) {
      const texts: string[] = [];
      for (const { column, text } of sheet.cellsOf(row)) texts[column] = text;
      return texts;
    },
  };
}

function olderSheet(content: string, encoding: FileContent['encoding']): FirstSheet {
  const source = encoding === 'base64' ? withOpenValues(bytesOf(content)) : openValues(content);
  const type = encoding === 'base64' ? 'array' : 'string';
  for (const [id, code] of Object.entries(KNOWN_FORMATS)) SSF.load(code, Number(id));
  // Without the last option, texts that look like numbers or dates would be changed.
  const { SheetNames, Sheets, Workbook, bookType } = read(source, { type, dense: true, cellNF: true, raw: true });
  const name = SheetNames[0] ?? '';
  const rows = (Sheets[name] as WorkSheet | undefined)?.['!data'] ?? [];
  const isOpenFormat = bookType === 'ods' || bookType === 'fods';
  const hasLateDates = Workbook?.WBProps?.date1904 ?? false;
  const formats = new Map<string, ReturnType<typeof cellFormat>>();
  function textOf({ t: type, v: value, w: written = '', z: code }: CellObject): string {
    // These files contain each cell's text as their program has written it. Some leave out those of formulas.
    if (isOpenFormat && (type !== 'n' || written.trim())) return written;
    if (typeof value !== 'number' && typeof value !== 'string') return written;
    if (type === 'e') return written;
    // This is what the library calls the date as the system writes it.
    const known = code === 'm/d/yy' ? 'yyyy/m/d' : String(code ?? '');
    const format = formats.get(known) ?? cellFormat(known, hasLateDates);
    formats.set(known, format);
    return format.write(value);
  }
  return {
    // The library leaves the signs in these names as they are written in XML.
    name: isOpenFormat ? unescapeXml(name) : name,
    rowCount: rows.length,
    rowAt: (row) => Array.from(rows[row] ?? [], (cell) => cell && textOf(cell)),
  };
}

/** The library skips cells that have a number but no text. Scripts write such cells into files of the open format. */
function openValues(xml: string): string {
  return xml.replace(/<table:table-cell\s[^<>]*\/>/g, (cell) =>
    /\soffice:(?:date-|time-|boolean-)?value=/.test(cell) ? `${cell.slice(0, -2)}></table:table-cell>` : cell,
  );
}

function withOpenValues(bytes: Uint8Array<ArrayBuffer>): Uint8Array {
  if (strFromU8(bytes.subarray(0, 2), true) !== 'PK') return bytes;
  const parts = unzipSync(bytes);
  const cells = parts['content.xml'];
  if (!cells) return bytes;
  return zipSync({ ...parts, 'content.xml': strToU8(openValues(strFromU8(cells))) }, { level: 0 });
}

/** Returns the part of a sheet with content, from its first row and column on, and one row more than is shown. */
function tableOf(rowCount: number, rowAt: FirstSheet['rowAt']): string[][] {
  const rows: (readonly (string | undefined)[])[] = [];
  let [left, right, end] = [Number.POSITIVE_INFINITY, 0, 0];
  for (let row = 0; row < rowCount && rows.length <= shownRowCount(right - left); row += 1) {
    const texts = rowAt(row);
    const first = texts.findIndex(Boolean);
    if (first < 0 && rows.length === 0) continue;
    rows.push(texts);
    if (first < 0) continue;
    left = Math.min(left, first);
    right = Math.max(right, texts.findLastIndex(Boolean) + 1);
    end = rows.length;
  }
  return rows
    .slice(0, end)
    .map((texts) => Array.from({ length: right - left }, (_, column) => texts[left + column] ?? ''));
}

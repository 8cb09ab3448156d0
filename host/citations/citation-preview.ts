import { readFile, stat } from 'node:fs/promises';
import { dirname, extname, join } from 'node:path';
import {
  CITATION_PREVIEW_LIMIT,
  CITATION_PREVIEW_ROWS,
  type CitationCell,
  type CitationInline,
  type CitationLocator,
  type CitationPreview,
  type CitationTable,
} from '../../contracts/citation.ts';
import { asFiniteNumber, asRecord } from '../../contracts/common.ts';
import { preciseJson } from '../../contracts/data-numbers.ts';
import { parseTable } from '../../contracts/delimited-text.ts';
import { decodeText } from '../../contracts/text-encoding.ts';
import { Failure } from '../../node/failure.ts';
import { SNAPSHOTS } from './web-evidence.ts';
import { onOneLine, webPageText } from './web-page-text.ts';

/**
 * What the workbench shows of a cited place without opening the file, and the text against which excerpts are checked.
 */

const MIME_TYPES = new Map([
  ['.pdf', 'application/pdf'],
  ['.md', 'text/markdown'],
  ['.txt', 'text/plain'],
  ['.html', 'text/html'],
  ['.csv', 'text/csv'],
  ['.tsv', 'text/tab-separated-values'],
  ['.json', 'application/json'],
  ['.jsonl', 'application/x-ndjson'],
  ['.geojson', 'application/geo+json'],
  ['.xlsx', 'application/vnd.openxmlformats-officedocument.spreadsheetml.sheet'],
  ['.docx', 'application/vnd.openxmlformats-officedocument.wordprocessingml.document'],
  ['.pptx', 'application/vnd.openxmlformats-officedocument.presentationml.presentation'],
  ['.png', 'image/png'],
  ['.jpg', 'image/jpeg'],
  ['.jpeg', 'image/jpeg'],
  ['.webp', 'image/webp'],
  ['.gif', 'image/gif'],
  ['.svg', 'image/svg+xml'],
]);
const MAXIMUM_COLUMN_NAME = 4_000;
/** As many as spreadsheets have. */
const MAXIMUM_COLUMNS = 16_384;
const TABLE_TYPES = ['text/csv', 'text/tab-separated-values'];
const JSON_TYPES = ['application/json', 'application/x-ndjson', 'application/geo+json'];

export function isCitableType(mimeType: string): boolean {
  return [...MIME_TYPES.values()].includes(mimeType);
}

/** Throws if the format can't be cited. */
export function mimeFor(file: string): string {
  const ending = extname(file).toLowerCase();
  const type = MIME_TYPES.get(ending);
  if (!type) throw new Failure(`Unsupported citation file format: ${ending || 'unknown'}`);
  return type;
}

const TOO_LARGE = { kind: 'none', reason: '来源超过 2 MiB 预览限制，请打开原件查看。' } as const;

/** Also the rows of tables. The titles and entries of menus are shorter, no Chinese sentences, and have one number. */
const PARAGRAPH = /.{80}|[。！？；]$|\d.*\s[\d.,%]+$/;
/** Below pages without paragraphs, such as lists. */
const MOST_FOOTER_LINES = 2;
/** Enough for the title and the date of an article. */
const LINES_ABOVE = 3;

/**
 * The content of a small file: a table if it forms one, otherwise its text, or the reason why there is nothing to show.
 */
type FileContent =
  { kind: 'none'; reason: string } | { kind: 'text'; text: string } | { kind: 'table'; table: CitationTable };

async function readContent(file: string, mimeType: string, locator?: CitationLocator): Promise<FileContent> {
  if ((await stat(file)).size > CITATION_PREVIEW_LIMIT) return TOO_LARGE;
  if (!mimeType.startsWith('text/') && !JSON_TYPES.includes(mimeType)) {
    return { kind: 'none', reason: '此格式请在原件查看器中核对。' };
  }
  const bytes = await readFile(file);
  const text = decodeText(bytes) ?? bytes.toString('utf8');
  if (isWebPage(file) && !namesLines(locator)) return { kind: 'text', text: webPageText(text) };
  const table = tableIn(text, mimeType);
  // The workbench refuses tables with longer column names. Such a file is probably plain text anyway.
  return table?.columns.every((name) => name.length <= MAXIMUM_COLUMN_NAME)
    ? { kind: 'table', table }
    : { kind: 'text', text };
}

/** Whether the file is the copy of a page from the internet, of which people read only the words. */
function isWebPage(file: string): boolean {
  return dirname(file).endsWith(join('/', SNAPSHOTS));
}

/** Agents that name lines have read the file itself. */
function namesLines(locator: CitationLocator | undefined): boolean {
  return locator?.kind === 'document' && locator.lineStart !== undefined;
}

function tableIn(text: string, mimeType: string): CitationTable | undefined {
  if (TABLE_TYPES.includes(mimeType)) return textTable(text);
  return JSON_TYPES.includes(mimeType) ? jsonTable(text, mimeType) : undefined;
}

function textTable(text: string): CitationTable | undefined {
  const [columns, ...rows] = parseTable(text);
  return columns && columns.length <= MAXIMUM_COLUMNS ? { columns, rows } : undefined;
}

/** Reads a list of records as a table if all of them have the members of the first one, each with a single value. */
function jsonTable(text: string, mimeType: string): CitationTable | undefined {
  const records = jsonRecords(text, mimeType);
  const columns = Object.keys(asRecord(records[0]) ?? {});
  if (columns.length === 0) return undefined;
  const rows: CitationCell[][] = [];
  for (const value of records) {
    const record = asRecord(value);
    if (!record || Object.keys(record).length !== columns.length) return undefined;
    const cells = columns.flatMap((column) => (Object.hasOwn(record, column) ? [record[column]] : []));
    if (cells.length !== columns.length || !cells.every(isCell)) return undefined;
    rows.push(cells);
  }
  return { columns, rows };
}

function jsonRecords(json: string, mimeType: string): unknown[] {
  const text = preciseJson(json);
  try {
    if (mimeType === 'application/x-ndjson') {
      return text
        .split(/\r?\n/)
        .filter(Boolean)
        .map((line) => JSON.parse(line));
    }
    const value: unknown = JSON.parse(text);
    return Array.isArray(value) ? value : [];
  } catch {
    return [];
  }
}

function isCell(value: unknown): value is CitationCell {
  return value === null || ['string', 'boolean'].includes(typeof value) || asFiniteNumber(value) !== undefined;
}

/** Returns at most 200 lines or rows of a file, beginning at the cited place. */
export async function previewFile(
  file: string,
  mimeType: string,
  locator?: CitationLocator,
  quote?: string,
): Promise<CitationPreview> {
  const content = await readContent(file, mimeType, locator);
  if (content.kind === 'none') return content;
  if (content.kind === 'table') {
    const { columns, rows } = content.table;
    const start = locator?.kind === 'table' && locator.rowStart ? locator.rowStart - 1 : 0;
    const shown = rows.slice(start, start + CITATION_PREVIEW_ROWS);
    // Text tables leave out the empty cells at the end of a row.
    const table = { columns, rows: shown.map((row) => [...row, ...columns.slice(row.length).fill('')]) };
    if (Buffer.byteLength(JSON.stringify(table)) > CITATION_PREVIEW_LIMIT) return TOO_LARGE;
    return {
      kind: 'table',
      table,
      rowStart: start + 1,
      truncated: start > 0 || rows.length > CITATION_PREVIEW_ROWS,
    };
  }
  const lines = content.text.split(/\r?\n/);
  const isRead = isWebPage(file) && !namesLines(locator);
  const place = isRead ? firstReadLine(lines, quote) : firstShownLine(lines, mimeType, locator);
  const start = isRead ? Math.max(0, Math.min(place - LINES_ABOVE, lines.length - CITATION_PREVIEW_ROWS)) : place;
  const text = lines.slice(start, start + CITATION_PREVIEW_ROWS).join('\n');
  // Bytes that aren't valid UTF-8 take more room after decoding.
  if (Buffer.byteLength(text) > CITATION_PREVIEW_LIMIT) return TOO_LARGE;
  return {
    kind: 'text',
    text,
    ...(place > start && { linesAbove: place - start }),
    truncated: start > 0 || lines.length > CITATION_PREVIEW_ROWS,
  };
}

/** Pages often begin with hundreds of menu entries, but people look for the quoted words or the first paragraph. */
function firstReadLine(lines: readonly string[], quote = ''): number {
  const words = onOneLine(quote);
  const quoted = words ? lines.findIndex((line) => line.includes(words)) : -1;
  if (quoted >= 0) return quoted;
  const paragraphs = lines.flatMap((line, index) => (PARAGRAPH.test(line) ? index : []));
  return (paragraphs.length > MOST_FOOTER_LINES && paragraphs[0]) || 0;
}

function firstShownLine(lines: readonly string[], mimeType: string, locator: CitationLocator | undefined): number {
  if (locator?.kind !== 'document') return 0;
  const { section, lineStart = 1 } = locator;
  if (mimeType === 'text/markdown' && section) {
    const headings = lines.flatMap((line, index) => (line.replace(/^#{1,6}\s+/, '').trim() === section ? [index] : []));
    const [heading] = headings;
    if (heading !== undefined && headings.length === 1) return heading;
  }
  return lineStart - 1;
}

export function previewValue(value: CitationInline): CitationPreview {
  return typeof value === 'string'
    ? { kind: 'text', text: value, truncated: false }
    : { kind: 'table', table: value, truncated: false };
}

/** Throws unless the file contains exactly these words within the lines that the locator names. */
export async function assertExcerpt(
  excerpt: string | undefined,
  file: string,
  mimeType: string,
  locator: CitationLocator,
): Promise<void> {
  const content = await readContent(file, mimeType, locator);
  const text = content.kind === 'text' ? citedText(content.text, locator) : '';
  const isThere =
    text.includes(excerpt ?? '') || (isWebPage(file) && onOneLine(text).includes(onOneLine(excerpt ?? '')));
  if (!excerpt || !isThere) {
    throw new Failure(
      'A verbatim excerpt must be verifiable at the fixed text location; otherwise use summary or source-only.',
    );
  }
}

function citedText(text: string, locator: CitationLocator): string {
  if (locator.kind !== 'document') return text;
  const { page, printedPage, lineStart, lineEnd = lineStart } = locator;
  // A text file has no pages.
  if (page !== undefined || printedPage !== undefined) return '';
  return lineStart === undefined
    ? text
    : text
        .split(/\r?\n/)
        .slice(lineStart - 1, lineEnd)
        .join('\n');
}

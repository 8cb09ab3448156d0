/*
 * Reads and builds the values with which a document is opened on the canvas. A payload says which
 * document to show and a target says where in it; both arrive as unknown values and come back
 * typed, or as undefined if a part breaks a rule. Targets are dispatched by their `kind` to one
 * reader each, followed by the checks that span several members. Citations take another way: a
 * locator is turned into a target, and `canOpenAt` compares a target with the places known for a
 * format.
 */
import { type CitationLocator, parseCitationEnvelope, type SourceVersion } from './citation.ts';
import { asRecord } from './common.ts';
import { anyText, integer, listOf, matching, oneOf, present, type Reader, shape, text } from './parser-kit.ts';
import { CITATION_ENVELOPE_PROTOCOL, CITATION_ENVELOPE_VERSION } from './version.ts';

/** What the document canvas shows, and the place in the document to open. */

export const DOCUMENT_CANVAS_ADAPTER_ID = 'com.orbanquel.canvas.document';
export const GEO_CANVAS_ADAPTER_ID = 'com.orbanquel.canvas.geo';
export const VIDEO_CANVAS_ADAPTER_ID = 'com.orbanquel.canvas.video';

const DOCUMENT_FORMATS = ['markdown', 'pdf', 'csv', 'docx', 'xlsx', 'pptx'] as const;
export type DocumentCanvasFormat = (typeof DOCUMENT_FORMATS)[number];

export interface DocumentCanvasPayload {
  format: DocumentCanvasFormat;
  path?: string;
  mimeType?: string;
  /** The cited file that the view shows. */
  source?: SourceVersion;
}

/**
 * Rows, pages and slides count from 1, and `end` may equal `start`. A locator needs at least one
 * member besides `kind`.
 */
export type DocumentCanvasTarget =
  | { kind: 'rows'; start: number; end?: number; columns?: string[] }
  | { kind: 'page' | 'slide'; number: number }
  | { kind: 'sheet'; name: string }
  | { kind: 'sheet-cell'; sheet: string; cell: string }
  | { kind: 'search'; query: string }
  | { kind: 'locator'; page?: number; section?: string; nodeId?: string; quote?: string };

const FORMAT_BY_MIME_TYPE = new Map<string, DocumentCanvasFormat>([
  ['text/markdown', 'markdown'],
  ['application/pdf', 'pdf'],
  ['text/csv', 'csv'],
  ['application/vnd.openxmlformats-officedocument.wordprocessingml.document', 'docx'],
  ['application/vnd.openxmlformats-officedocument.spreadsheetml.sheet', 'xlsx'],
  ['application/vnd.openxmlformats-officedocument.presentationml.presentation', 'pptx'],
]);

const FORMAT_BY_ENDING = new Map<string, DocumentCanvasFormat>([
  ['md', 'markdown'],
  ['mdx', 'markdown'],
  ['pdf', 'pdf'],
  ['csv', 'csv'],
  ['docx', 'docx'],
  ['xlsx', 'xlsx'],
  ['pptx', 'pptx'],
]);

/** Returns the format by the MIME type if that is known, otherwise by the file's extension. */
export function documentCanvasFormat(path: string, mimeType?: string): DocumentCanvasFormat | undefined {
  // Drops parameters: 'text/csv; charset=utf-8' becomes 'text/csv'.
  const [type = ''] = (mimeType ?? '').split(';', 1);
  // Takes what follows the last dot of the last path segment, so 'folder.d/pdf' has no ending.
  const [, ending = ''] = /\.([^./]+)$/.exec(path) ?? [];
  return FORMAT_BY_MIME_TYPE.get(type.trim().toLowerCase()) ?? FORMAT_BY_ENDING.get(ending.toLowerCase());
}

/**
 * Shared by the parser and `citationCanvasTarget`, so that a quote taken from a citation also
 * passes the parser.
 */
const MAXIMUM_QUOTE_LENGTH = 2_000;

/**
 * `fileSource` stands further down, which works because function declarations are hoisted; as a
 * constant it would fail when the module loads.
 */
const payload = shape(
  { format: oneOf(DOCUMENT_FORMATS) },
  { path: text(1_000), mimeType: text(200), source: fileSource },
);

export function parseDocumentCanvasPayload(value: unknown): DocumentCanvasPayload | undefined {
  return payload(value);
}

function fileSource(value: unknown): SourceVersion | undefined {
  // Wraps the single source in an otherwise empty envelope, so that the rules for citations check
  // it too.
  const envelope = parseCitationEnvelope({
    protocol: CITATION_ENVELOPE_PROTOCOL,
    version: CITATION_ENVELOPE_VERSION,
    sources: [value],
    evidence: [],
  });
  // A source with inline content names no file to show, and makes the whole payload invalid.
  return envelope?.sources.find(({ content }) => content.kind === 'file');
}

const targets = new Map<unknown, Reader<DocumentCanvasTarget>>([
  ['rows', shape({ kind: oneOf(['rows']), start: integer(1) }, { end: integer(1), columns: listOf(anyText) })],
  ['page', shape({ kind: oneOf(['page']), number: integer(1) })],
  ['slide', shape({ kind: oneOf(['slide']), number: integer(1) })],
  ['sheet', shape({ kind: oneOf(['sheet']), name: text(200) })],
  ['sheet-cell', shape({ kind: oneOf(['sheet-cell']), sheet: text(200), cell: sheetCell })],
  ['search', shape({ kind: oneOf(['search']), query: text(500) })],
  [
    'locator',
    shape(
      { kind: oneOf(['locator']) },
      { page: integer(1), section: text(500), nodeId: text(500), quote: text(MAXIMUM_QUOTE_LENGTH) },
    ),
  ],
]);

export function parseDocumentCanvasTarget(value: unknown): DocumentCanvasTarget | undefined {
  const target = targets.get(asRecord(value)?.kind)?.(value);
  if (target?.kind === 'rows' && target.end !== undefined && target.end < target.start) return undefined;
  if (target?.kind === 'locator' && Object.keys(target).length === 1) return undefined;
  return target;
}

/**
 * Uses the words that `placesOf` returns. A place missing here makes `canOpenAt` false even for a
 * valid target: rows open in CSV but not in XLSX.
 */
const PLACES: Readonly<Record<DocumentCanvasFormat, readonly string[]>> = {
  markdown: ['heading'],
  pdf: ['page'],
  csv: ['rows'],
  docx: ['heading', 'words', 'page'],
  xlsx: ['sheet', 'words'],
  pptx: ['slide', 'words', 'page', 'heading'],
};

/** Whether the canvas can look for such a place in documents of a format. */
export function canOpenAt(format: DocumentCanvasFormat, target: DocumentCanvasTarget): boolean {
  return PLACES[format].some((place) => placesOf(target).includes(place));
}

function placesOf(target: DocumentCanvasTarget): readonly unknown[] {
  if (target.kind === 'search') return ['words'];
  if (target.kind === 'sheet-cell') return ['sheet'];
  if (target.kind !== 'locator') return [target.kind];
  const { page, section, nodeId, quote } = target;
  // Absent parts leave undefined or an empty text in the list, which match no name in PLACES. A
  // section with a quote gives heading and words: enough for DOCX, not for PDF.
  return [page && 'page', (section || nodeId) && 'heading', quote && 'words'];
}

function sheetCell(value: unknown): string | undefined {
  // Allows one to three letters and a row of at most seven digits without a leading zero; 'aa10'
  // becomes 'AA10'.
  return matching(/^[A-Za-z]{1,3}[1-9]\d{0,6}$/, 32)(value)?.toUpperCase();
}

/** Returns the place at which a cited file opens to show its evidence. The evidence may quote the words that stand there. */
export function citationCanvasTarget(locator: CitationLocator, quote = ''): DocumentCanvasTarget | undefined {
  if (locator.kind === 'document') {
    const { page, section, nodeId } = locator;
    // The page wins over section and node, and the quote is dropped with them.
    if (page !== undefined) return { kind: 'page', number: page };
    // A quote that is too long is left out whole; the section or node still opens.
    const words = quote && quote.length <= MAXIMUM_QUOTE_LENGTH ? quote : undefined;
    return section || nodeId ? { kind: 'locator', ...present({ section, nodeId, quote: words }) } : undefined;
  }
  if (locator.kind === 'table') {
    const { rowStart, rowEnd, columns, sheet, cell } = locator;
    if (sheet && cell) {
      // '$B$3:$D$9' becomes 'B3', because a target names a single cell and its pattern knows
      // neither $ nor ranges.
      const [first = ''] = cell.replaceAll('$', '').split(':', 1);
      return { kind: 'sheet-cell', sheet, cell: first };
    }
    if (sheet) return { kind: 'sheet', name: sheet };
    if (rowStart !== undefined) return { kind: 'rows', start: rowStart, ...present({ end: rowEnd, columns }) };
  }
  return undefined;
}

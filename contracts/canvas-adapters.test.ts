/*
 * Runs the canvas parsers and the helpers around them on tables of examples. The first table looks
 * up each parser by a readable name in `parsers`; accepted values must come back equal and refused
 * ones as undefined. The later tests cover how a format is found, whether it can open at a target,
 * and how a citation becomes such a target.
 */
import { expect, test } from 'vitest';
import { parseCadCanvasPayload, parseCadCanvasSelection, parseCadCanvasTarget } from './canvas-cad.ts';
import {
  canOpenAt,
  citationCanvasTarget,
  documentCanvasFormat,
  parseDocumentCanvasPayload,
  parseDocumentCanvasTarget,
} from './canvas-document.ts';
import { parseGeoCanvasTarget, parseVideoCanvasTarget } from './canvas-media.ts';

const sha256 = 'a'.repeat(64);
const file = { kind: 'file', scope: 'session', path: 'a.md', mimeType: 'text/markdown', sha256, size: 1 };
const source = { sourceVersionId: 'sv_1', sourceKey: 'k', title: 't', acquiredAt: 'now', content: file };
/**
 * The parser requires `units`, so null is accepted here while undefined is refused below.
 */
const cad = { format: 'dxf', path: 'cad/a.dxf', sha256, units: null };
const viewport = { kind: 'viewport', center: [0, -1], zoom: 0.5, units: null };
/**
 * Gives the distinct uppercase hex texts 0 to 1F3, exactly as many as CAD_CANVAS_MAX_HANDLES
 * allows.
 */
const handles = Array.from({ length: 500 }, (_, index) => index.toString(16).toUpperCase());
/**
 * Layers may repeat, handles may not. `count` must equal the 500 handles because `truncated` is
 * false.
 */
const selected = { kind: 'cad-selection', handles, layers: ['0', '0'], count: 500, truncated: false };

/**
 * The keys also type the first column of the table below, so a misspelt parser name fails type
 * checking.
 */
const parsers = {
  'document payload': parseDocumentCanvasPayload,
  'document target': parseDocumentCanvasTarget,
  'CAD payload': parseCadCanvasPayload,
  'CAD target': parseCadCanvasTarget,
  'CAD selection': parseCadCanvasSelection,
  'map target': parseGeoCanvasTarget,
  'video target': parseVideoCanvasTarget,
};

// Each row holds a parser's name, the values it accepts and the values it refuses. Many refused
// values sit just past a rule: rows 5 to 4 end before they start, and a truncated count of 499 is
// less than the 500 handles listed.
test.each<[keyof typeof parsers, object[], object[]]>([
  [
    'document payload',
    [{ format: 'markdown' }, { format: 'pdf', path: 'a.pdf', source }],
    [
      { format: 'doc' },
      { format: 'markdown', title: 't' },
      { format: 'markdown', source: { ...source, content: { kind: 'inline', sha256 } } },
    ],
  ],
  [
    'document target',
    [
      { kind: 'rows', start: 5 },
      { kind: 'rows', start: 5, end: 5, columns: [''] },
      { kind: 'slide', number: 1 },
      { kind: 'sheet-cell', sheet: 's', cell: 'XFD1048576' },
      { kind: 'locator', quote: 'q' },
    ],
    [
      { kind: 'rows', start: 5, end: 4 },
      { kind: 'rows', start: 5, columns: ['A', 1] },
      { kind: 'sheet-cell', sheet: 's', cell: 'A0' },
      { kind: 'sheet-cell', sheet: 's', cell: 'A12345678' },
      { kind: 'locator' },
      { kind: 'locator', page: 1, quote: '' },
      { kind: 'page', number: 1, x: 1 },
    ],
  ],
  [
    'CAD payload',
    [cad, { ...cad, units: 'mm', layerCount: 0, preview: 'cad/a.png' }],
    [
      { ...cad, units: 'cm' },
      { ...cad, units: undefined },
      { ...cad, preview: '../a.png' },
      { ...cad, entityCount: 0.5 },
    ],
  ],
  [
    'CAD target',
    [viewport],
    [
      { ...viewport, zoom: 0 },
      { ...viewport, center: [0] },
      { kind: 'viewport', center: [0, 0], zoom: 1 },
    ],
  ],
  [
    'CAD selection',
    [selected, { ...selected, count: 10_000_000, truncated: true, drawingSha256: sha256 }],
    [
      { ...selected, count: 501 },
      { ...selected, count: 499, truncated: true },
      { ...selected, handles: ['1', '1'], count: 2 },
      { ...selected, handles: ['1a'], count: 1 },
      { ...selected, layers: ['a,b'] },
    ],
  ],
  [
    'map target',
    [{ kind: 'map-view', bounds: [-180, -90, 180, 90] }],
    [
      { kind: 'map-view', bounds: [120, 30, 120, 31] },
      { kind: 'map-view', bounds: [0, 0, 1] },
    ],
  ],
  [
    'video target',
    [
      { kind: 'offset', seconds: 0 },
      { kind: 'timestamp', at: '2026-08-16T08:00:00+08:00' },
    ],
    [
      { kind: 'offset', seconds: -0.5 },
      { kind: 'timestamp', at: '2026-08-16T08:00:00Z' },
    ],
  ],
])('the %s accepts only what its view can show', (name, accepted, refused) => {
  for (const value of accepted) expect(parsers[name](value)).toEqual(value);
  // The value serves as the message, since one row checks several values.
  for (const value of refused) expect(parsers[name](value), JSON.stringify(value)).toBeUndefined();
});

// A known MIME type wins over the extension, so data.txt is CSV. An unknown one such as text/plain
// leaves the choice to the extension. The dot in folder.d/pdf belongs to a folder, so there is no
// extension.
test.each([
  ['Report.MDX', undefined, 'markdown'],
  ['data.txt', 'text/csv; charset=utf-8', 'csv'],
  ['notes.md', 'text/plain', 'markdown'],
  ['a.doc', undefined, undefined],
  ['folder.d/pdf', undefined, undefined],
])('the format of %s with the type %s is %s', (path, mimeType, expected) => {
  expect(documentCanvasFormat(path, mimeType)).toBe(expected);
});

// A locator opens if at least one of its parts suits the format. PDF knows only pages, so a
// section and a quote don't help there, while DOCX can look for the quoted words.
test.each([
  ['pdf', { kind: 'page', number: 2 }, true],
  ['pdf', { kind: 'locator', section: 'Data', quote: 'flow' }, false],
  ['markdown', { kind: 'locator', section: 'Data' }, true],
  ['markdown', { kind: 'search', query: 'flow' }, false],
  ['docx', { kind: 'locator', quote: 'flow' }, true],
  ['xlsx', { kind: 'sheet-cell', sheet: 'Flow', cell: 'A1' }, true],
  ['xlsx', { kind: 'rows', start: 2 }, false],
] as const)('whether a %s file can open at %o is known', (format, target, can) => {
  expect(canOpenAt(format, target)).toBe(can);
});

test('a citation opens at the most precise place that the document canvas can show', () => {
  expect(citationCanvasTarget({ kind: 'document', page: 3, section: '2.1' })).toEqual({ kind: 'page', number: 3 });
  // Lines have no counterpart among the canvas targets, so a document locator with lines alone
  // yields nothing.
  expect(citationCanvasTarget({ kind: 'document', lineStart: 3 })).toBeUndefined();
  expect(citationCanvasTarget({ kind: 'table', sheet: 's', cell: '$B$3:$D$9' })).toEqual({
    kind: 'sheet-cell',
    sheet: 's',
    cell: 'B3',
  });
  expect(citationCanvasTarget({ kind: 'table', rowStart: 2, columns: ['a'] })).toEqual({
    kind: 'rows',
    start: 2,
    columns: ['a'],
  });
  // Columns alone name no place; they only accompany a first row.
  expect(citationCanvasTarget({ kind: 'table', columns: ['a'] })).toBeUndefined();
  // The parser turns the cell to upper case, so this input doesn't come back unchanged like those
  // in the table.
  expect(parseDocumentCanvasTarget({ kind: 'sheet-cell', sheet: 's', cell: 'aa10' })).toMatchObject({ cell: 'AA10' });
});

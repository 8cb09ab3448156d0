import { expect, test } from 'vitest';
import { Findings } from '../parser-kit.ts';
import {
  parseCadDrawingManifestStructured,
  parseCadDrawRequestStructured,
  parseCadDrawResultStructured,
  parseCadInspectRequestStructured,
  parseCadInspectResultStructured,
  parseCadVerifyRequestStructured,
  parseCadVerifyResultStructured,
} from './cad.ts';
import { parseCadGeometry } from './cad-geometry.ts';
import { parseLayerMap } from './cad-operations.ts';
import { parsePath } from './cad-validation.ts';

const sha256 = 'a'.repeat(64);
const cad = { protocol: 'brelk-cad', version: '1.0' };
const createdAt = '2026-08-16T08:00:00+08:00';
const extents = { min: [0, 0], max: [0, 1e8] };
const origin = { kind: 'local', origin: [0, 0] };
const revision = { revision: 1, path: 'cad/a/r1.DXF', sha256, bytes: 0, units: null, parentSha256: sha256, createdAt };
const finding = { code: 'cad.audit', severity: 'info', message: 'm', details: {} };
const preview = { png: 'a.png', width: 1, height: 1, dpi: 1 };
const line = { kind: 'line', start: [0, 0], end: [1, 1] };
const entity = { handle: '1A', type: 'LINE', layer: '0', bounds: extents, geometry: line };
const move = { op: 'move', selector: { kind: 'handle', handle: '1A' }, dx: 0, dy: -1 };
const drawing = {
  fileId: 'a',
  revision: 0,
  path: 'a.dxf',
  sha256,
  bytes: 1,
  units: 'm',
  extents: null,
  layerCount: 0,
  entityCount: 0,
};

const records = {
  'from-geojson': {
    parse: parseCadDrawRequestStructured,
    valid: {
      ...cad,
      kind: 'from-geojson',
      sourcePath: 'a.geojson',
      sourceCrs: 'EPSG:4326',
      target: { ...origin, rotationDeg: 0, scale: 1 },
      units: 'm',
      layerMap: { road: 'ROAD' },
      fillLayers: [],
      dryRun: false,
    },
  },
  edit: {
    parse: parseCadDrawRequestStructured,
    valid: {
      ...cad,
      kind: 'edit',
      fileId: 'a',
      baseRevision: 0,
      expectedSha256: sha256,
      contextId: 'canvas_context_0a-f',
      operations: [
        move,
        { ...move, op: 'copy', count: 100 },
        { op: 'delete', selector: { kind: 'bounds', ...extents } },
        { op: 'setLayer', selector: { kind: 'layer', layer: '0', entityType: 'LWPOLYLINE' }, layer: 'A B' },
        {
          op: 'drawPolyline',
          layer: '0',
          points: [
            [0, 0],
            [1, 1],
          ],
          closed: true,
        },
        { op: 'drawText', layer: '0', position: [0, 0], text: 'x'.repeat(500), height: 1 },
        {
          op: 'drawHatch',
          layer: '0',
          boundary: [
            [0, 0],
            [1, 1],
            [1, 0],
          ],
        },
        { op: 'insertBlock', layer: '0', name: 'b', position: [0, 0], scale: 2 },
      ],
      dryRun: false,
    },
  },
  candidate: {
    parse: parseCadDrawRequestStructured,
    valid: {
      ...cad,
      kind: 'commit-candidate',
      fileId: 'a',
      sourcePath: 'a.dxf',
      baseRevision: 1,
      expectedSha256: sha256,
      candidateMode: 'rebuild',
      dryRun: true,
    },
  },
  inspect: {
    parse: parseCadInspectRequestStructured,
    valid: { ...cad, path: 'a.dxf', include: ['summary'], limit: 500 },
  },
  verify: {
    parse: parseCadVerifyRequestStructured,
    valid: { ...cad, fileId: 'a', revision: 0, policy: 'basic', previewOptions: {}, exportPreview: true },
  },
  'draw result': {
    parse: parseCadDrawResultStructured,
    valid: {
      ...cad,
      ok: true,
      dryRun: false,
      drawing,
      plan: {
        operationCount: 1,
        matchedCount: 0,
        sampleHandles: ['1A'],
        wouldCreate: 0,
        wouldModify: 0,
        wouldDelete: 0,
      },
      preview,
      checks: [],
      sourceRefs: [{ kind: 'dxf', path: 'a.json', sha256 }],
      warnings: [],
      diagnostics: [finding],
    },
  },
  'inspect result': {
    parse: parseCadInspectResultStructured,
    valid: {
      drawing: { fileId: 'a', revision: 0, sha256 },
      ...cad,
      summary: { units: null, extents: null, layerCount: 0, entityCount: 0, blockCount: 0 },
      layers: [{ name: '0', entityCount: 0, color: 256, linetype: 'CONTINUOUS' }],
      entities: [entity],
      warnings: [],
    },
  },
  'verify result': {
    parse: parseCadVerifyResultStructured,
    valid: { ...cad, ok: false, checks: [{ id: 'c', status: 'fail', message: 'm' }], preview, diagnostics: [] },
  },
  manifest: {
    parse: parseCadDrawingManifestStructured,
    valid: {
      protocol: 'brelk-cad-drawing',
      version: '1.0',
      drawingId: 'a',
      fileId: 'a',
      title: 't',
      currentRevision: 3,
      revisions: [revision, { ...revision, revision: 3 }],
      units: null,
      transform: {},
      createdAt,
      updatedAt: createdAt,
    },
  },
};

test.each(Object.entries(records))('%s: rebuilt as it is, in the order of its members', (_name, record) => {
  const { value, diagnostics } = record.parse(record.valid);
  expect(diagnostics).toEqual([]);
  expect(JSON.stringify(value)).toBe(JSON.stringify(record.valid));
});

test('members that a request leaves out get their defaults', () => {
  const { units, dryRun, ...request } = records['from-geojson'].valid;
  expect(parseCadDrawRequestStructured({ ...request, target: origin }).value).toEqual(records['from-geojson'].valid);
  expect(parseCadInspectRequestStructured({ ...cad, path: 'a.dxf' }).value).toEqual(records.inspect.valid);
});

const edit = (operation: object) => ({ operations: [operation] });
const select = (selector: object) => edit({ op: 'delete', selector });

test.each<[keyof typeof records, object, string[]]>([
  ['edit', { kind: 'draw', more: 1 }, ['unsupported_value cad.kind']],
  ['edit', { version: 1, sourcePath: 'a' }, ['unknown_schema_version cad.version', 'unsupported_value cad.sourcePath']],
  ['edit', { contextId: 'canvas_context_A' }, ['unsafe_value cad.contextId']],
  ['edit', { operations: Array(201).fill(null) }, ['out_of_range cad.operations']],
  [
    'edit',
    edit({ ...move, count: 1, dy: null }),
    ['unsupported_value cad.operations[0].count', 'invalid_type cad.operations[0].dy'],
  ],
  ['edit', edit({ ...move, op: 'copy', count: 101 }), ['out_of_range cad.operations[0].count']],
  ['edit', edit({ ...move, op: 'scale' }), ['unsupported_value cad.operations[0].op']],
  [
    'edit',
    edit({ op: 'drawHatch', layer: 'a,b', boundary: [[0, 0]] }),
    ['invalid_type cad.operations[0].layer', 'out_of_range cad.operations[0].boundary'],
  ],
  ['edit', select({ kind: 'handle', handle: '1a' }), ['invalid_type cad.operations[0].selector.handle']],
  [
    'edit',
    select({ kind: 'layer', layer: '0', entityType: 'line' }),
    ['unsupported_value cad.operations[0].selector.entityType'],
  ],
  ['edit', select({ kind: 'bounds', min: [0, 1], max: [0, 0] }), ['out_of_range cad.operations[0].selector']],
  ['from-geojson', { units: 'ft' }, ['unsupported_value cad.units', 'unsupported_value cad.units']],
  [
    'from-geojson',
    { target: { ...origin, scale: 0 }, title: '' },
    ['out_of_range cad.target', 'invalid_type cad.title'],
  ],
  ['from-geojson', { target: { kind: 'epsg', code: 'EPSG:123' } }, ['unsupported_value cad.target.code']],
  [
    'candidate',
    { baseRevision: 0, candidateMode: undefined },
    ['out_of_range cad.baseRevision', 'unsupported_value cad.candidateMode'],
  ],
  ['inspect', { fileId: 'a', limit: 501 }, ['invalid_type cad', 'out_of_range cad.limit']],
  ['inspect', { include: ['summary', 'all'] }, ['unsupported_value cad.include[1]']],
  [
    'verify',
    { exportPreview: false, policy: 'Basic' },
    ['invalid_type cad.previewOptions', 'unsupported_value cad.policy'],
  ],
  [
    'verify',
    { previewOptions: { width: 255, height: 4_097, layers: [], bounds: extents } },
    [
      'out_of_range cad.previewOptions.bounds',
      'out_of_range cad.previewOptions.layers',
      'out_of_range cad.previewOptions.width',
      'out_of_range cad.previewOptions.height',
    ],
  ],
  ['draw result', { more: 1, warnings: undefined }, ['unsupported_value cad.more', 'invalid_type cad.warnings']],
  [
    'draw result',
    { canvas: 5, drawing: { ...drawing, units: 'ft', extents: undefined } },
    ['unsupported_value cad.drawing.units', 'invalid_type cad.drawing.extents', 'invalid_type canvas'],
  ],
  ['draw result', { plan: { operationCount: -1 } }, ['out_of_range cad.plan']],
  [
    'inspect result',
    { entities: [{ ...entity, geometry: { kind: 'line' } }] },
    [
      'invalid_type cad.entities[0].geometry.start',
      'invalid_type cad.entities[0].geometry.end',
      'invalid_type cad.entities[0].geometry',
    ],
  ],
  ['inspect result', { summary: 5 }, ['invalid_type cad']],
  ['verify result', { checks: Array(201).fill({}) }, ['out_of_range cad.checks', 'invalid_type cad']],
  [
    'manifest',
    { units: undefined, createdAt: '2026-08-16T08:00:00' },
    ['missing_required_field cad.units', 'invalid_type cad.createdAt'],
  ],
  ['manifest', { revisions: [] }, ['out_of_range cad.revisions']],
  ['manifest', { currentRevision: 1 }, ['out_of_range cad.currentRevision']],
  ['manifest', { currentRevision: 1, revisions: [revision, revision] }, ['out_of_range cad.revisions[1].revision']],
  [
    'manifest',
    { revisions: [revision, { ...revision, parentSha256: null }] },
    ['invalid_type cad.revisions[1].parentSha256', 'invalid_type cad.revisions[1]'],
  ],
])('%s: change %# is refused, with everything that is wrong', (name, change, expected) => {
  const { parse, valid } = records[name];
  const { ok, value, diagnostics } = parse(JSON.parse(JSON.stringify({ ...valid, ...change })));
  expect(diagnostics.map(({ code, path }) => `${code} ${path}`)).toEqual(expected);
  expect([ok, value]).toEqual([false, undefined]);
});

test('a list of findings that is too long loses only its end', () => {
  const warnings = Array.from({ length: 250 }, (_, index) => (index < 200 ? finding : null));
  const { value, diagnostics } = parseCadDrawResultStructured({ ...records['draw result'].valid, warnings });
  expect(value?.warnings).toHaveLength(200);
  expect(diagnostics.map(({ severity }) => severity)).toEqual(['warning']);
});

test.each([
  ['a/b.DXF', true],
  ['..a/.dxf', true],
  ['a\\b.dxf', true],
  ['/a.dxf', false],
  ['\\a.dxf', false],
  ['C:a.dxf', false],
  ['a/../b.dxf', false],
  ['a//b.dxf', false],
  ['a\nb.dxf', false],
  ['a.dwg', false],
])('the path %j is accepted: %s', (path, isAccepted) => {
  expect(parsePath('.dxf')(path, 'path', new Findings())).toBe(isAccepted ? path : undefined);
});

test('geometry needs the members of its kind', () => {
  const geometry = (value: object) => parseCadGeometry(value, 'geometry', new Findings());
  const polyline = { kind: 'polyline', points: [[0, 0]], closed: false };
  expect(geometry({ ...polyline, bulges: [0], more: 1 })).toEqual({ ...polyline, bulges: [0] });
  for (const refused of [
    { ...polyline, bulges: [] },
    { ...polyline, closed: undefined },
    { kind: 'circle', center: [0, 0], radius: 0 },
    { kind: 'insert', name: 'b', position: [0, 0], rotationDeg: 0, scale: [1, 1] },
    { kind: 'spline' },
  ]) {
    expect(geometry(refused)).toBeUndefined();
  }
});

test('a layer map keeps every entry or is refused', () => {
  const findings = new Findings();
  expect(parseLayerMap(JSON.parse('{"__proto__": "A", "b": "B"}'), 'map', findings)).toBeUndefined();
  expect(findings.list.map(({ path }) => path)).toEqual(['map.__proto__']);
});

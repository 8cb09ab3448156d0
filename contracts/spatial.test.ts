/*
 * Checks the parsers of a spatial result and of a demo run request, both for what they return and
 * for where they report faults. A valid result made of the constants below is changed member by
 * member, and the paths of the findings are compared in order.
 */
import { expect, test } from 'vitest';
import { parseSpatialAnalysisResultStructured } from './spatial.ts';
import { parseUrbanDemoCreateRunRequest } from './urban-rail-vitality-demo.ts';

const sha256 = 'a'.repeat(64);
/**
 * The "." segment is deliberate: it must be accepted and kept as written.
 */
const input = { role: 'input', relativePath: 'data/./roads.geojson', sha256, crs: 'EPSG:32651', featureCount: 2 };
const output = { relativePath: 'out/result.geojson', sha256, crs: 'EPSG:4326', geometryTypes: [], featureCount: 2 };
const counts = { input: 2, output: 2, unmatched: 0, invalidGeometry: 0, emptyGeometry: 0 };
/**
 * Several members sit at the edge of what is allowed: a duration of 0, an empty warning, an empty
 * parameter and, in the output, an empty list of geometry types.
 */
const result = {
  protocol: 'orbanquel-spatial-analysis',
  schemaVersion: 1,
  analysisId: 'spatial_1',
  operation: 'buffer',
  inputs: [input],
  parameters: { distanceMeters: 50.5, dissolve: false, metricCrs: '' },
  counts,
  output,
  warnings: [''],
  durationMs: 0,
  createdAt: '2026-08-16T08:00:00.000Z',
};

test('an accepted result is rebuilt from its own members', () => {
  const more = { ...result, inputs: [{ ...input, more: 1 }], counts: { ...counts, more: 1 }, more: 1 };
  // Comparing the JSON texts also checks the order of the members, which toEqual would ignore.
  expect(JSON.stringify(parseSpatialAnalysisResultStructured(more).value)).toBe(JSON.stringify(result));
});

// Pairs a change with the members at which findings are expected. An empty name stands for the
// result itself, whose path is "spatial".
test.each<[object, string[]]>([
  [
    { protocol: 'x', schemaVersion: '1', operation: 'union', output: undefined },
    ['protocol', 'schemaVersion', 'operation', 'output'],
  ],
  [{ durationMs: -1 }, ['']],
  [{ createdAt: 'yesterday' }, ['']],
  [{ inputs: [] }, ['inputs']],
  [{ inputs: [input, { ...input, relativePath: 'a\\..\\b' }] }, ['inputs[1]']],
  [{ inputs: [{ ...input, relativePath: 'C:a' }] }, ['inputs[0]']],
  [{ parameters: { a: null, b: [1], c: Number.NaN } }, ['parameters.a', 'parameters.b', 'parameters.c']],
  [{ counts: { ...counts, output: undefined, unmatched: 0.5 } }, ['counts.output', 'counts.unmatched']],
  [{ counts: [] }, Object.keys(counts).map((name) => `counts.${name}`)],
  [{ output: { ...output, crs: 'epsg:4326' } }, ['output']],
  [{ output: { ...output, geometryTypes: ['Polygon', ' '] } }, ['output']],
  [{ warnings: ['x'.repeat(1_001)] }, ['warnings']],
])('a result with %j is refused at %j', (change, members) => {
  // The spread replaces top-level members whole, so nested records are spread again in the cases
  // above.
  const { ok, value, diagnostics } = parseSpatialAnalysisResultStructured({ ...result, ...change });
  expect([ok, value]).toEqual([false, undefined]);
  expect(diagnostics.map(({ path }) => path)).toEqual(
    members.map((member) => (member ? `spatial.${member}` : 'spatial')),
  );
});

test('the request of a demo run is trimmed, or refused with everything that is wrong', () => {
  const request = { schemaVersion: 1, requestId: ' run:0001 ', profile: 'demo' };
  expect(parseUrbanDemoCreateRunRequest(request).value).toEqual({ ...request, requestId: 'run:0001' });
  const faults = (value: unknown) => parseUrbanDemoCreateRunRequest(value).diagnostics.map(({ path }) => path);
  // The unknown member is reported at the request itself, after the faults of the named members.
  expect(faults({ requestId: 'run0001', profile: 'full', more: 1 })).toEqual([
    'request.schemaVersion',
    'request.requestId',
    'request.profile',
    'request',
  ]);
  expect(faults(null)).toHaveLength(4);
});

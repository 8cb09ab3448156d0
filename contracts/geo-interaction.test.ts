/*
 * Checks the parsers of geo contexts, requests and responses, and the prompt block that names
 * contexts. One valid record of each kind serves as the base, and a table row lists only the
 * members to change in it. Accepted rows must come back equal with the unknown member gone;
 * refused rows must give no value and exactly one diagnostic, compared as its full message. The
 * last two tests cover the byte limit of a context and the building and removal of the block.
 */
import { expect, test } from 'vitest';
import { diagnosticMessage, type ParseResult } from './diagnostic.ts';
import {
  buildGeoContextPrompt,
  parseGeoClientContextStructured,
  parseGeoInteractionRequestStructured,
  parseGeoInteractionResponseStructured,
  stripGeoContextPrompt,
} from './geo-interaction.ts';

const createdAt = '2026-08-16T00:00:00.000Z';
/**
 * Ten minutes after createdAt, though the request says 30 seconds: the parser asks only that the
 * expiry is later than the creation and doesn't compare it with timeoutSeconds.
 */
const expiresAt = '2026-08-16T00:10:00.000Z';
const origin = { version: 1, visualizationId: 'map', sceneRevision: 1 };
/**
 * Bearing and pitch sit exactly on their limits of -360 and 85, so the accepted contexts also show
 * that the limits themselves are allowed.
 */
const view = { center: [120, 30], zoom: 9, bounds: [119, 29, 121, 31], bearing: -360, pitch: 85 };
/**
 * The text '7' and the number 7 are two different ids; a check that compared them as text would
 * refuse them as duplicates.
 */
const selection = { layerId: 'roads', featureIds: ['7', 7] };
const ring = [
  [0, 0],
  [2, 0],
  [2, 1],
  [0, 1],
  [0, 0],
];
const polygon = (coordinates: number[][]) => ({ type: 'Polygon', coordinates: [coordinates] });

const viewport = {
  ...origin,
  contextId: 'geoctx_0123456789ab',
  mode: 'viewport',
  createdAt,
  view,
  visibleLayerIds: [],
  summary: 'The whole map',
};
const request = {
  ...origin,
  requestId: 'georeq_0123456789ab',
  sessionId: 's',
  mode: 'feature',
  prompt: 'Pick a road',
  required: false,
  targetLayerIds: ['roads'],
  maxFeatures: 1,
  timeoutSeconds: 30,
  status: 'waiting',
  createdAt,
  expiresAt,
};
const response = {
  version: 1,
  requestId: request.requestId,
  status: 'submitted',
  contextId: viewport.contextId,
  completedAt: createdAt,
};

type Parser = (value: unknown) => ParseResult<unknown>;
const parsers = {
  context: parseGeoClientContextStructured,
  request: parseGeoInteractionRequestStructured,
  response: parseGeoInteractionResponseStructured,
} satisfies Record<string, Parser>;
const records = { context: viewport, request, response };

test.each<[keyof typeof records, object]>([
  ['context', {}],
  ['context', { mode: 'feature', selection }],
  ['context', { mode: 'point', geometry: { type: 'Point', coordinates: [0, 0] } }],
  ['context', { mode: 'rectangle', geometry: polygon(ring) }],
  ['context', { mode: 'rectangle', geometry: polygon(ring.toReversed()) }],
  ['request', {}],
  ['response', {}],
  ['response', { status: 'aborted', contextId: undefined, reason: 'session_closed' }],
])('the %s with %j is accepted', (kind, change) => {
  // The round trip through JSON drops members set to undefined. That is how a row takes contextId
  // out of the base response, so that the parser finds it missing.
  const value = JSON.parse(JSON.stringify({ ...records[kind], ...change }));
  const parsed = parsers[kind]({ ...value, other: 1 });
  expect(parsed.diagnostics).toEqual([]);
  expect(parsed.value).toEqual(value);
});

// Some rows rely on what the base leaves in place: the request in point mode still has
// targetLayerIds and maxFeatures, and the cancelled response still has its contextId.
test.each<[keyof typeof records, object, string]>([
  [
    'context',
    { contextId: 'geoctx_0123456789a' },
    '[invalid_type] error at context.contextId: contextId must be a valid geoctx_ identifier.',
  ],
  ['context', { createdAt: 'soon' }, '[invalid_type] error at context.createdAt: createdAt must be an ISO date-time.'],
  [
    'context',
    { view: { ...view, pitch: 86 } },
    '[unsupported_value] error at context.view: view must contain a valid WGS84 camera and bounds.',
  ],
  [
    'context',
    { visibleLayerIds: ['a', 'a'] },
    '[invalid_type] error at context.visibleLayerIds: visibleLayerIds must contain at most 64 unique layer ids.',
  ],
  [
    'context',
    { mode: 'feature', selection: { ...selection, featureIds: [0, -0] } },
    '[invalid_type] error at context.selection: feature mode requires one layer and 1-1000 unique string/number feature ids.',
  ],
  [
    'context',
    { mode: 'feature', selection, geometry: null },
    '[unsupported_value] error at context.geometry: feature mode forbids geometry.',
  ],
  [
    'context',
    { mode: 'point', selection: null },
    '[unsupported_value] error at context.selection: point mode forbids selection.',
  ],
  ...[
    [
      [0, 0],
      [2, 1],
      [2, 0],
      [0, 1],
      [0, 0],
    ],
    ring.slice(0, 4),
    [...ring.slice(0, 4), [0, 1]],
    [
      [0, 0],
      [0, 0],
      [0, 1],
      [0, 1],
      [0, 0],
    ],
  ].map((broken): [keyof typeof records, object, string] => [
    'context',
    { mode: 'rectangle', geometry: polygon(broken) },
    '[unsupported_value] error at context.geometry: rectangle mode requires an axis-aligned, five-point closed WGS84 Polygon.',
  ]),
  [
    'request',
    { required: 'no' },
    '[invalid_type] error at request.status: required must be boolean and status must be waiting.',
  ],
  [
    'request',
    { timeoutSeconds: 1801 },
    '[out_of_range] error at request.timeoutSeconds: timeoutSeconds must be 30-1800.',
  ],
  [
    'request',
    { expiresAt: createdAt },
    '[out_of_range] error at request.expiresAt: Request timestamps must define a future expiry.',
  ],
  [
    'request',
    { targetLayerIds: [] },
    '[invalid_type] error at request.targetLayerIds: targetLayerIds must contain 1-32 unique layer ids.',
  ],
  [
    'request',
    { mode: 'point' },
    '[unsupported_value] error at request.mode: Only feature requests may use targetLayerIds or maxFeatures.',
  ],
  [
    'response',
    { reason: 'timeout' },
    '[invalid_type] error at response.contextId: submitted requires contextId and forbids reason.',
  ],
  [
    'response',
    { status: 'cancelled', reason: 'user_cancelled' },
    '[unsupported_value] error at response.reason: cancelled requires its matching reason and forbids contextId.',
  ],
  [
    'response',
    { status: 'expired', contextId: undefined, reason: 'user_cancelled' },
    '[unsupported_value] error at response.reason: expired requires its matching reason and forbids contextId.',
  ],
])('the %s with %j is refused', (kind, change, expected) => {
  // JSON turns -0 into 0, so the ids 0 and -0 reach the parser as duplicates. Null survives, and
  // the rows with a null geometry or selection show that a forbidden member may not even be null.
  const { value, diagnostics } = parsers[kind](JSON.parse(JSON.stringify({ ...records[kind], ...change })));
  expect(value).toBeUndefined();
  expect(diagnostics.map(diagnosticMessage)).toEqual([expected]);
});

test('a context may use its full size, even for members that are dropped', () => {
  const filled = (bytes: number) => {
    // The base record is plain ASCII, so its length in characters is its size in bytes, and each x
    // adds one more.
    const other = 'x'.repeat(bytes - JSON.stringify({ ...viewport, other: '' }).length);
    return parseGeoClientContextStructured({ ...viewport, other });
  };
  expect(filled(262_144).value).toEqual(viewport);
  expect(filled(262_145).diagnostics[0]?.message).toBe('Context exceeds 262144 bytes.');
});

test('the block that names the contexts of a turn can be removed again', () => {
  const block = buildGeoContextPrompt(['geoctx_a', 'geoctx_b']);
  expect(block).toContain('Geo Context IDs: ["geoctx_a","geoctx_b"]. Call');
  expect(buildGeoContextPrompt([])).toBe('');
  expect(stripGeoContextPrompt(`Look ${block}\n`)).toBe('Look');
  // Only the first block goes. The two line breaks before its marker stay, because trimming
  // reaches only the end of the text, where the second block now stands.
  expect(stripGeoContextPrompt(`Look${block}${block}`)).toBe(`Look\n\n${block}`);
  // Without its last five characters the end marker isn't found, so everything from the begin
  // marker on is dropped.
  expect(stripGeoContextPrompt(`Look${block.slice(0, -5)}`)).toBe('Look');
  expect(stripGeoContextPrompt('Look ')).toBe('Look ');
});

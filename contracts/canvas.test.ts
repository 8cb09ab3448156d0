/*
 * Checks the two envelopes of the canvas, presentation and context, and the prompt block that
 * carries context IDs. One valid `presentation` is the base; the cases spread a change over it, so
 * that only the changed members can cause findings. Refusals are compared as complete lists of
 * messages, which fixes both the wording and the order of the findings. The last test follows the
 * block from building to removal and to the restored history entry.
 */
import { expect, test } from 'vitest';
import {
  buildCanvasContextPrompt,
  getCanvasPresentationFromToolResult,
  parseCanvasContextStructured,
  parseCanvasPresentationStructured,
  restoreCanvasContextMessage,
  stripCanvasContextPrompt,
} from './canvas.ts';
import { diagnostic, diagnosticMessage } from './diagnostic.ts';

/**
 * Contains both scopes of resource and a null payload, which must survive as a value of its own.
 */
const presentation = {
  protocol: 'vi-vaduda',
  version: '1.0',
  presentationId: 'p',
  adapterId: 'a',
  kind: 'document',
  viewId: 'v',
  revision: 0,
  operation: 'present',
  title: 't',
  resources: [
    { scope: 'session-file', path: 'out/a.md' },
    { scope: 'capability', moduleId: 'm', resourceId: 'r', revision: 0 },
  ],
  payload: null,
  generatedAt: '2026-08-16T08:00:00.123+08:00',
};

/**
 * Wraps 0 in that many arrays. `nested(12)` puts the 0 at depth 12, the deepest that is allowed;
 * `nested(13)` is one too deep.
 */
function nested(levels: number): unknown {
  return levels === 0 ? 0 : [nested(levels - 1)];
}

// The changes sit exactly on the limits: 65,534 characters and two quotation marks make 65,536
// bytes, and 4,095 zeros with their array make 4,096 nodes.
test.each([
  {},
  { resources: [] },
  { payload: 'x'.repeat(65_534), target: nested(12) },
  { payload: Array(4_095).fill(0) },
])("presentation %# is accepted unchanged, except for members that aren't permitted", (change) => {
  // `other` must vanish without a finding, unlike an extra member in a resource, which is refused.
  const parsed = parseCanvasPresentationStructured({ ...presentation, ...change, other: 1 });
  expect(parsed.diagnostics).toEqual([]);
  expect(parsed.value).toEqual({ ...presentation, ...change });
});

const limits = 'JSON value exceeds the Canvas depth/node limits or contains a non-finite number.';
/**
 * The index 0 fits the cases that use it, as the wrong path comes first in their `resources`.
 */
const unsafe =
  '[unsafe_value] error at canvas.resources[0].path: Session file path must be a safe relative POSIX path.';

// The columns are the end of the test's name, the change, and the messages in order. With 17
// resources, both the limit and the wrong first entry are reported. The scope 'web' gives a single
// finding, because nothing else is read from a resource whose scope is unknown.
test.each<[string, object, string[]]>([
  [
    'wrong in every member',
    {
      protocol: undefined,
      version: 1,
      title: '',
      revision: 1.5,
      operation: 'open',
      resources: {},
      generatedAt: '2026-08-16T08:00:00',
    },
    [
      '[unsupported_value] error at canvas.protocol: Unsupported Canvas protocol.',
      '[unknown_schema_version] error at canvas.version: Unsupported Canvas protocol version.',
      '[missing_text_field] error at canvas.title: title is required and must be at most 300 characters.',
      '[out_of_range] error at canvas.revision: revision must be a non-negative integer.',
      '[unsupported_value] error at canvas.operation: Unsupported Canvas operation.',
      '[invalid_type] error at canvas.resources: resources must be an array.',
      '[invalid_type] error at canvas.generatedAt: Expected an ISO 8601 date-time with an explicit timezone.',
    ],
  ],
  [
    'with too many resources, one of them wrong',
    { resources: [{ scope: 'session-file', path: '../a' }, ...Array(16).fill(presentation.resources[1])] },
    ['[out_of_range] error at canvas.resources: resources cannot contain more than 16 items.', unsafe],
  ],
  ...['a//b', './a', 'a/..', 'C:/x', '\\x', '/x'].map((path): [string, object, string[]] => [
    `with the path ${path}`,
    { resources: [{ scope: 'session-file', path }] },
    [unsafe],
  ]),
  [
    'with wrong resources of every kind',
    {
      resources: [
        { scope: 'session-file', path: 'a', x: 1 },
        { scope: 'capability', revision: -1 },
        { scope: 'web' },
        null,
      ],
    },
    [
      '[unsupported_value] error at canvas.resources[0]: Session File resource contains unknown fields.',
      '[missing_text_field] error at canvas.resources[1].moduleId: Capability moduleId is required.',
      '[missing_text_field] error at canvas.resources[1].resourceId: Capability resourceId is required.',
      '[out_of_range] error at canvas.resources[1].revision: Capability revision must be a non-negative integer.',
      '[unsupported_value] error at canvas.resources[2].scope: Unknown Canvas resource scope.',
      '[invalid_type] error at canvas.resources[3]: Canvas resource must be an object.',
    ],
  ],
  [
    'with too much in the members of its adapter',
    { payload: 'x'.repeat(65_535), target: nested(13) },
    [
      '[out_of_range] error at canvas.payload: JSON value exceeds 65536 bytes.',
      `[out_of_range] error at canvas.target: ${limits}`,
    ],
  ],
  ['with too many values', { payload: Array(4_096).fill(0) }, [`[out_of_range] error at canvas.payload: ${limits}`]],
])('a presentation %s is refused with every finding', (_, change, expected) => {
  const { ok, diagnostics } = parseCanvasPresentationStructured({ ...presentation, ...change });
  expect(ok).toBe(false);
  expect(diagnostics.map(diagnosticMessage)).toEqual(expected);
});

test("findings name the value received, and the caller's own findings count too", () => {
  const { diagnostics } = parseCanvasPresentationStructured({ ...presentation, protocol: {}, version: 1 });
  // An object is reported by its type, a number as itself.
  expect(diagnostics).toMatchObject([
    { expected: 'vi-vaduda', received: 'object' },
    { expected: '1.0', received: 1 },
  ]);
  // The presentation itself is valid, so the refusal comes from the earlier error alone.
  const earlier = [diagnostic({ code: 'invalid_type', path: 'result', message: 'No.' })];
  expect(parseCanvasPresentationStructured(presentation, earlier)).toEqual({
    ok: false,
    value: undefined,
    diagnostics: earlier,
  });
});

test('a context follows the same rules', () => {
  // Takes `contextId` out, so that `context` serves as the incomplete envelope and, with the ID
  // put back, as the valid one.
  const { contextId, ...context } = {
    protocol: 'vi-vaduda-context',
    version: '1.0',
    contextId: 'c',
    adapterId: 'a',
    viewId: 'v',
    revision: 3,
    resources: presentation.resources,
    selection: { page: 1 },
    createdAt: '2026-08-16T00:00:00Z',
  };
  expect(parseCanvasContextStructured({ contextId, ...context }).value).toEqual({ contextId, ...context });
  expect(parseCanvasContextStructured(context).diagnostics.map(diagnosticMessage)).toEqual([
    '[missing_text_field] error at canvasContext.contextId: contextId is required and must be at most 160 characters.',
  ]);
});

test('a tool result yields its presentation only if that is valid', () => {
  expect(getCanvasPresentationFromToolResult({ details: { canvas: presentation } })?.viewId).toBe('v');
  expect(getCanvasPresentationFromToolResult({ details: { canvas: {} } })).toBeUndefined();
  expect(getCanvasPresentationFromToolResult({ content: [] })).toBeUndefined();
});

test('the block that names the contexts of a turn can be removed again and yields them', () => {
  const block = buildCanvasContextPrompt(['c1', 'c2']);
  expect(buildCanvasContextPrompt([])).toBe('');
  // The block brings its own two line breaks, which go with it; the space before it and the break
  // after it belong to the user and stay.
  expect(stripCanvasContextPrompt(`One ${block}\nTwo${block}`)).toBe('One \nTwo');
  // Without its last character the end mark is incomplete, so nothing is removed.
  expect(stripCanvasContextPrompt(`One${block.slice(0, -1)}`)).toBe(`One${block.slice(0, -1)}`);
  const image = { type: 'image', data: 'x' };
  const entry = (content: unknown, more = {}) => ({ id: 'e', message: { role: 'user', content, ...more } });
  expect(restoreCanvasContextMessage(entry(`Look${block}`))).toEqual(entry('Look', { canvasContextIds: ['c1', 'c2'] }));
  // Only the text block changes; the image keeps its place.
  expect(restoreCanvasContextMessage(entry([image, { type: 'text', text: `Look${block}` }]))).toEqual(
    entry([image, { type: 'text', text: 'Look' }], { canvasContextIds: ['c1', 'c2'] }),
  );
  // These are a text without a block, IDs already present even as an empty list, and an entry
  // without a message. `toBe` demands the very same object, not a copy.
  for (const unchanged of [entry('Look'), entry(`Look${block}`, { canvasContextIds: [] }), { type: 'session' }]) {
    expect(restoreCanvasContextMessage(unchanged)).toBe(unchanged);
  }
});

/*
 * Checks the geo parsers against one valid scene and one valid envelope, which the tables of cases
 * then break in one place at a time. Small helpers build the changed part of the scene, and the
 * test spreads it over the shared fixture before parsing. Refusals are compared with the complete
 * diagnostic, so codes, paths, messages and the order of the checks are all pinned. Further tables
 * cover channel values and GeoJSON geometries, and the last test follows an envelope from a tool
 * result through the revision check.
 */
import { expect, test } from 'vitest';
import { diagnosticMessage } from './diagnostic.ts';
import {
  acceptEnvelopeRevision,
  formatSceneValidationErrors,
  getVisualizationFromToolResult,
  isFeatureCollection,
  parseGeoScene,
  parseGeoSceneStructured,
  parseVisualizationEnvelopeStructured,
  visualizationEnvelope,
} from './geo.ts';
import { parseVisualValue } from './geo-layers.ts';

/**
 * The third coordinate and the null properties are deliberate parts of a valid feature: the scene
 * with this feature must be accepted unchanged.
 */
const feature = { type: 'Feature', properties: null, geometry: { type: 'Point', coordinates: [120, 30, 5] } };
/**
 * Takes unknown items so that cases can also wrap broken features, such as an empty object.
 */
const collection = (features: unknown[]) => ({ type: 'FeatureCollection', features });
/**
 * Names an idField that the feature doesn't have. The scene is still accepted, so the parser
 * doesn't ask for the property in the data.
 */
const roads = { id: 'roads', type: 'geojson-inline', data: collection([feature]), idField: 'id' };
/**
 * Valid for color, and also used as a wrong value: width refuses it because its output is a
 * string.
 */
const red = { mode: 'constant', value: '#f00' };
/**
 * Has no optional members, which lets a test compare a cleaned layer directly with it.
 */
const layer = { id: 'line', sourceId: 'roads', type: 'line', encoding: { color: red } };
/**
 * Sits on the limits: 16 is the smallest size, and a bar takes exactly one value field. The second
 * color is surplus and must survive parsing.
 */
const chart = { type: 'bar', valueFields: ['a'], colors: ['#f00', '#0f0'], size: 16, maxValue: 1 };
const charts = { id: 'charts', sourceId: 'roads', type: 'chart', encoding: {}, chart };
/**
 * Accepted as it stands, so a case that fails does so because of its change. The selected feature
 * ids include an empty string and a number, and both are valid.
 */
const scene = {
  view: { mode: 'bounds', bounds: [119, 29, 121, 31], padding: 128 },
  basemap: { id: 'light' },
  sources: [roads, { id: 'zones', type: 'geojson-resource', resourceId: `geo_${'0'.repeat(16)}` }],
  layers: [layer, charts],
  controls: { legend: true },
  selection: [{ sourceId: 'roads', layerId: 'line', featureIds: ['', 1] }],
  metadata: { title: 't' },
};

test('an accepted scene is rebuilt: texts that are too long are cut, and invalid members are left out', () => {
  // Equality with the input shows that parsing loses nothing from a valid scene.
  expect(parseGeoSceneStructured(scene)).toEqual({ ok: true, value: scene, diagnostics: [] });
  // Mixes faults that are tolerated: a visible and a minZoom of the wrong type, a description and
  // a warnings list that are too long, and an unknown member.
  const loose = {
    ...scene,
    view: { mode: 'camera', center: [0, 0], zoom: 24, bearing: 3 },
    layers: [{ ...layer, visible: 'no', minZoom: '3' }],
    metadata: { title: 't', description: 'x'.repeat(1_500), warnings: Array(25).fill('w') },
    more: 1,
  };
  const { value } = parseGeoScene(loose);
  // toMatchObject tolerates additional members in objects, so this says nothing about bearing. The
  // stricter comparison of the layer follows below.
  expect(value).toMatchObject({ view: { mode: 'camera', center: [0, 0], zoom: 24 }, layers: [layer] });
  // Proves that visible: 'no' and minZoom: '3' were dropped and did not cause a refusal.
  expect(value?.layers[0]).toEqual(layer);
  // 1500 characters are cut to 1000, and below, 25 warnings to 20.
  expect(value?.metadata.description).toHaveLength(1_000);
  expect(value?.metadata.warnings).toHaveLength(20);
  // A warnings list with an entry of the wrong type is left out as a whole, while the title stays.
  expect(parseGeoScene({ ...scene, metadata: { title: 't', warnings: [1] } }).value?.metadata).toEqual({ title: 't' });
});

/**
 * Leaves the scene without layers, so a layer can't be what fails in these cases.
 */
const source = (change: object) => ({ sources: [{ ...roads, ...change }], layers: [] });
/**
 * The first layer stays valid and the change goes to the second, hence the index 1 in the expected
 * paths. The change is spread last, so it can replace the id 'b' with 'line' to make a duplicate.
 */
const layers = (change: object) => ({ layers: [layer, { ...layer, id: 'b', ...change }] });
/**
 * Merges the change into the chart settings, not into the layer, and keeps a single layer at index
 * 0.
 */
const charted = (change: object) => ({ layers: [{ ...charts, chart: { ...chart, ...change } }] });
const selected = (change: object) => ({ selection: [{ sourceId: 'roads', featureIds: [], ...change }] });
/**
 * The text alone fills the limit of 262144 bytes, and the JSON around it goes beyond. With one
 * feature, the limit on the number of features plays no part.
 */
const padded = collection([{ ...feature, more: 'x'.repeat(262_144) }]);

// Each row holds the change, the code, the path after 'scene' and the message. The first row
// breaks layers and sources together and expects the fault of the sources, which fixes their
// order. Its 33 entries are empty slots, so the count must be checked before the entries are read.
test.each<[object, string, string, string]>([
  [{ layers: 1, sources: Array(33) }, 'out_of_range', '.sources', 'A scene can contain at most 32 sources.'],
  [{ view: { ...scene.view, padding: null } }, 'unsupported_value', '.view', 'Use a valid bounds or camera view.'],
  [{ basemap: undefined }, 'unsupported_value', '.basemap.id', 'Basemap id must be default, light, dark, or none.'],
  [{ sources: [roads, roads] }, 'duplicate_id', '.sources[1].id', 'Duplicate source id: roads.'],
  [
    source({ idField: null }),
    'invalid_type',
    '.sources[0].idField',
    'idField must be a non-empty string of at most 100 characters.',
  ],
  [
    source({ data: collection([{}]) }),
    'unsupported_value',
    '.sources[0].data',
    'Inline source data must be a valid GeoJSON FeatureCollection.',
  ],
  [
    source({ data: collection(Array(1_001).fill(feature)) }),
    'out_of_range',
    '.sources[0].data.features',
    'Inline GeoJSON can contain at most 1000 features.',
  ],
  [source({ data: padded }), 'out_of_range', '.sources[0].data', 'Inline GeoJSON can contain at most 262144 bytes.'],
  [
    source({ type: 'geojson-resource' }),
    'invalid_type',
    '.sources[0].resourceId',
    'Resource id must be a published geo_* identifier.',
  ],
  [layers({ id: 'line' }), 'duplicate_id', '.layers[1].id', 'Duplicate layer id: line.'],
  [layers({ sourceId: 'x' }), 'unknown_reference', '.layers[1].sourceId', 'Source not found: x.'],
  [
    layers({ encoding: { radius: red } }),
    'unsupported_value',
    '.layers[1].encoding.radius',
    'radius is not supported by line layers.',
  ],
  [
    layers({ encoding: { width: red } }),
    'unsupported_value',
    '.layers[1].encoding.width',
    'Invalid width value. Check mode, field, output type, fallback (categorical), default (step), stop order, and channel limits.',
  ],
  [layers({ type: 'label' }), 'missing_text_field', '.layers[1].encoding.textField', 'Label layers require textField.'],
  [layers({ chart: null }), 'unsupported_value', '.layers[1].chart', 'Only chart layers may define chart settings.'],
  [layers({ minZoom: 5, maxZoom: 4 }), 'out_of_range', '.layers[1].minZoom', 'minZoom cannot be greater than maxZoom.'],
  [layers({ maxZoom: 25 }), 'out_of_range', '.layers[1].maxZoom', 'maxZoom must be between 0 and 24.'],
  [layers({ popup: null }), 'invalid_type', '.layers[1].popup.fields', 'Popup fields must be an array.'],
  [
    layers({
      popup: {
        fields: [
          { field: 'a', label: 'A' },
          { field: 'a', label: 'A', format: 'date' },
        ],
      },
    }),
    'unsupported_value',
    '.layers[1].popup.fields[1]',
    'Popup field requires field and label; format may be text, integer, decimal, or percent.',
  ],
  [
    { layers: [{ ...charts, chart: undefined }] },
    'unsupported_value',
    '.layers[0].chart.type',
    'Chart layers require pie, donut, or bar chart type.',
  ],
  [
    charted({ type: 'pie' }),
    'out_of_range',
    '.layers[0].chart.valueFields',
    'Pie charts require at least 2 value fields.',
  ],
  [
    charted({ valueFields: ['a', 'b'] }),
    'out_of_range',
    '.layers[0].chart.valueFields',
    'Bar charts require exactly 1 value field.',
  ],
  [
    charted({ colors: ['red'] }),
    'unsupported_value',
    '.layers[0].chart.colors',
    'Chart colors must provide a valid hex color for every value field.',
  ],
  [charted({ maxValue: 0 }), 'out_of_range', '.layers[0].chart.maxValue', 'Bar charts require a positive maxValue.'],
  [
    { controls: { compass: true } },
    'unsupported_value',
    '.controls.compass',
    'Control values must be booleans and use a supported control name.',
  ],
  [
    selected({ sourceId: 'x' }),
    'unknown_reference',
    '.selection[0].sourceId',
    'Selection sourceId must reference an existing source.',
  ],
  [
    selected({ featureIds: [true] }),
    'invalid_type',
    '.selection[0].featureIds',
    'Feature ids must be strings or finite numbers.',
  ],
  [
    selected({ sourceId: 'zones', layerId: 'line' }),
    'unsupported_value',
    '.selection[0].layerId',
    'Selected layer must use the selected source.',
  ],
])('scene %# is refused at its first fault', (change, code, path, message) => {
  // The spread replaces whole top-level members and doesn't merge them. A change to a nested part
  // must therefore bring its complete parent, as the helpers above do.
  const { ok, diagnostics } = parseGeoSceneStructured({ ...scene, ...change });
  expect(ok).toBe(false);
  // Comparing the whole list also proves that nothing is reported after the first fault.
  expect(diagnostics).toEqual([{ code, path: `scene${path}`, message, severity: 'error' }]);
});

/**
 * The output is the same 1 for all stops, a valid radius, so a refusal comes from the values or
 * their number.
 */
const stops = (...values: number[]) => values.map((value) => ({ value, output: 1 }));

// The rows pair a value with its channel on both sides of a rule. The two step rows fail for
// different reasons: the first has no default at all, the second has a default of -1, which is
// well-formed but below the minimum for a radius. The 65 categories are one above the limit.
test.each<[string, object, boolean]>([
  ['dash', { mode: 'constant', value: [2, 1] }, true],
  ['dash', { mode: 'constant', value: [2] }, false],
  ['dash', { mode: 'constant', value: [2, -1] }, false],
  ['color', { mode: 'constant', value: '#12345' }, true],
  ['color', { mode: 'constant', value: 255 }, false],
  ['textField', { mode: 'constant', value: '' }, false],
  ['opacity', { mode: 'constant', value: 1.01 }, false],
  ['radius', { mode: 'categorical', field: 'f', categories: [], fallback: 0 }, true],
  ['radius', { mode: 'categorical', field: 'f', categories: [{ value: true, output: 'x' }], fallback: 0 }, false],
  [
    'radius',
    { mode: 'categorical', field: 'f', categories: Array(65).fill({ value: 1, output: 1 }), fallback: 0 },
    false,
  ],
  ['radius', { mode: 'continuous', field: 'f', stops: stops(1, 2) }, true],
  ['radius', { mode: 'continuous', field: 'f', stops: stops(1, 1) }, false],
  ['radius', { mode: 'continuous', field: 'f', stops: stops(1) }, false],
  ['radius', { mode: 'step', field: 'f', stops: stops(1, 2) }, false],
  ['radius', { mode: 'step', field: 'f', stops: stops(1, 2), default: -1 }, false],
  ['constructor', { mode: 'constant', value: 1 }, false],
])('the %s channel with %j is accepted: %s', (channel, value, isAccepted) => {
  // An accepted value must come back equal to the input; a refused one gives undefined and no
  // exception.
  expect(parseVisualValue(value, channel)).toEqual(isAccepted ? value : undefined);
});

/**
 * Levels counts the arrays, with the pair of numbers as the first. nested(4) gives [[[[0, 0]]]],
 * the depth of a multi-polygon. The loop avoids recursion, so building 100,000 levels can't
 * exhaust the stack by itself.
 */
function nested(levels: number): unknown {
  let coordinates: unknown = [0, 0];
  for (let level = 1; level < levels; level += 1) coordinates = [coordinates];
  return coordinates;
}

// The first column completes the test title and the callback ignores it. An empty line is valid,
// but an empty position inside a line is not. The last row expects a plain false: a check that
// recursed through all 100,000 levels would risk a stack overflow instead.
test.each<[string, unknown, boolean]>([
  ['no geometry', null, true],
  ['a position of one number', { type: 'Point', coordinates: [1] }, false],
  ['nothing in it', { type: 'LineString', coordinates: [] }, true],
  ['an empty position', { type: 'LineString', coordinates: [[]] }, false],
  ['numbers beside lists', { type: 'LineString', coordinates: [[1, 2], 3] }, false],
  ['an empty collection', { type: 'GeometryCollection', geometries: [] }, true],
  [
    'a nested collection',
    { type: 'GeometryCollection', geometries: [{ type: 'GeometryCollection', geometries: [] }] },
    false,
  ],
  ['the depth of a multi-polygon', { type: 'MultiPolygon', coordinates: nested(4) }, true],
  ['a depth that would break the stack', { type: 'MultiPolygon', coordinates: nested(100_000) }, false],
])('a feature with %s is distinguished from a valid one', (_, geometry, isSound) => {
  expect(isFeatureCollection(collection([{ ...feature, geometry }]))).toBe(isSound);
});

/**
 * Revision 3 is the starting point for the revision checks in the last test. The empty description
 * and the generatedAt of 'now' are accepted as they are.
 */
const envelope = {
  protocol: 'ra-veruvezarizov',
  version: '1.0',
  kind: 'geo',
  visualizationId: 'map',
  revision: 3,
  operation: 'replace',
  scene,
  summary: { title: 't', description: '' },
  generatedAt: 'now',
};

// The expected text includes code, severity, path and message. Note the two missing scenes:
// undefined reaches the scene parser and fails there, while null is caught by the rule that ties
// it to the clear operation. The id '1' is short enough, so it is refused for its form.
test.each<[object, string]>([
  [
    { protocol: 'vi-vaduda' },
    '[unknown_schema_version] error at envelope.protocol: Unknown envelope protocol "vi-vaduda"; expected ra-veruvezarizov.',
  ],
  [{ kind: 1 }, '[unsupported_value] error at envelope.kind: Unknown envelope kind 1; expected "geo".'],
  [
    { visualizationId: '1' },
    '[invalid_type] error at envelope.visualizationId: visualizationId must be a 1-80 char identifier.',
  ],
  [
    { summary: null },
    '[missing_required_field] error at envelope.summary.title: summary.title is required and must be at most 160 characters.',
  ],
  [
    { scene: undefined },
    '[unsupported_value] error at envelope.scene: scene failed validation: scene: Scene must be an object.',
  ],
  [
    { scene: null },
    '[unsupported_value] error at envelope.scene: operation="clear" requires scene=null; other operations require a non-null scene.',
  ],
  [
    { operation: 'clear' },
    '[unsupported_value] error at envelope.scene: operation="clear" requires scene=null; other operations require a non-null scene.',
  ],
])('envelope %# is refused', (change, expected) => {
  const { ok, diagnostics } = parseVisualizationEnvelopeStructured({ ...envelope, ...change });
  expect(ok).toBe(false);
  // The list with one text also shows that an envelope stops at a single diagnostic.
  expect(diagnostics.map(diagnosticMessage)).toEqual([expected]);
});

test('an envelope is found in a tool result, and only a newer one replaces it', () => {
  const found = getVisualizationFromToolResult({ details: { visualization: envelope } });
  expect(found).toEqual(envelope);
  // A result without a visualization is a normal case and gives undefined, not a fault.
  expect(getVisualizationFromToolResult({ details: {} })).toBeUndefined();
  // Leaves out protocol, version, kind and generatedAt. The parse below succeeds, so the builder
  // must supply what the parser requires.
  const cleared = visualizationEnvelope({
    visualizationId: 'map',
    revision: 3,
    operation: 'clear',
    scene: null,
    summary: { title: 't' },
  });
  expect(parseVisualizationEnvelopeStructured(cleared).value).toEqual(cleared);
  // Without a current envelope there is nothing to compare with, so revision 3 is accepted as the
  // first.
  expect(acceptEnvelopeRevision(undefined, cleared).accepted).toBe(true);
  expect(acceptEnvelopeRevision(cleared, { ...cleared, revision: 4 }).accepted).toBe(true);
  // Both envelopes have revision 3, and an equal revision is not newer. That the second one clears
  // the map gives it no priority. The diagnostic expects 4, the current revision plus one.
  expect(acceptEnvelopeRevision(found, cleared)).toMatchObject({
    diagnostic: { severity: 'warning', expected: 4, received: 3 },
  });
  // The heading gets its own line, followed by the finding as path, code in brackets and message.
  expect(formatSceneValidationErrors('Bad scene', parseGeoScene(1))).toBe(
    'Bad scene\nscene [invalid_type]: Scene must be an object.',
  );
});

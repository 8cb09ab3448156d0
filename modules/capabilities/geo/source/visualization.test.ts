import { expect, test } from 'vitest';
import { presentVisualization } from './visualization.ts';

const resource = {
  resourceId: `geo_${'a'.repeat(32)}`,
  fields: ['name', 'flow'],
  geometryTypes: ['LineString'],
  bounds: [120, 29, 121, 30],
};
const message = { toolName: 'publish_geodata', details: { resource } };
const history = [{ type: 'message', id: '1', parentId: null, timestamp: '2026-08-16T08:00:00Z', message }];

function present(data: string | object[], layer: object, bounds = [120.5, 29.5, 120.6, 29.6]) {
  const source =
    typeof data === 'string'
      ? { type: 'geojson-resource', resourceId: data }
      : { type: 'geojson-inline', data: { type: 'FeatureCollection', features: data } };
  const scene = {
    view: { mode: 'bounds', bounds },
    basemap: { id: 'light' },
    sources: [{ id: 'roads', ...source }],
    layers: [{ id: 'main', sourceId: 'roads', encoding: {}, ...layer }],
    metadata: { title: 'Roads' },
  };
  return presentVisualization({ visualizationId: 'v', operation: 'replace', scene }, history);
}

test('the agent is told everything that its map would not show', () => {
  const color = { mode: 'categorical', field: 'flows', categories: [], fallback: '#ffffff' };
  expect(present(resource.resourceId, { type: 'line', encoding: { color } }).gaps).toEqual([
    'Layer "main": source "roads" has no field "flows", only: name, flow',
  ]);
  const flow = { type: 'Feature', geometry: { type: 'Point', coordinates: [120, 30] } };
  const withFlows = (...flows: string[]) => flows.map((value) => ({ ...flow, properties: { flow: value } }));
  const stops = [500, 1000].map((value) => ({ value, output: 9 }));
  const radius = { mode: 'step', field: 'flow', default: 5, stops };
  expect(present(withFlows('850', '1,204', 'n/a'), { type: 'circle', encoding: { radius } }).gaps).toEqual([
    'Layer "main": "1,204" in field "flow" is a text and counts as "no data"; publish numbers',
  ]);
  expect(present(withFlows('850', '12.500', 'n.a.'), { type: 'circle', encoding: { radius } }).gaps).toEqual([
    'Layer "main": "12.500" in field "flow" is a text and counts as 12.5; publish numbers',
  ]);
  expect(present(withFlows('12.500', '1.25'), { type: 'circle', encoding: { radius } }).gaps).toEqual([]);
  const school = {
    type: 'Feature',
    properties: { name: 'School' },
    geometry: { type: 'Polygon', coordinates: [[[120, 30]]] },
  };
  const schools = [{ ...school, geometry: flow.geometry }, school];
  expect(present(schools, { type: 'circle' }).gaps).toEqual([
    'Source "roads": no layer draws its Polygon features. If that is intended, change nothing.',
  ]);
  const textField = { mode: 'constant', value: 'name' };
  expect(present(schools, { type: 'label', encoding: { textField } }).gaps).toEqual([]);
  const popup = { fields: [{ field: 'name', label: 'Name' }] };
  expect(present(resource.resourceId, { type: 'fill', popup }).gaps).toEqual([
    'Layer "main": nothing is drawn, source "roads" has only: LineString',
  ]);
  expect(present(resource.resourceId, { type: 'circle' }).gaps).toEqual([
    'Layer "main": nothing is drawn, source "roads" has only: LineString',
  ]);
  expect(
    present(
      resource.resourceId,
      { type: 'line' },
      [29, 120, 30, 121].map((degrees) => degrees / 2),
    ).gaps,
  ).toEqual(['The view shows none of the data. Use the bounds that publish_geodata gave.']);
  expect(() => present(`geo_${'b'.repeat(32)}`, { type: 'line' })).toThrow('has not published');
});

import { expect, test } from 'vitest';
import { presentVisualization } from './visualization.ts';

const resource = { resourceId: `geo_${'a'.repeat(32)}`, fields: ['name', 'flow'], geometryTypes: ['LineString'] };
const message = { toolName: 'publish_geodata', details: { resource } };
const history = [{ type: 'message', id: '1', parentId: null, timestamp: '2026-08-16T08:00:00Z', message }];

function present(resourceId: string, layer: object) {
  const scene = {
    view: { mode: 'camera', center: [121, 30], zoom: 10 },
    basemap: { id: 'light' },
    sources: [{ id: 'roads', type: 'geojson-resource', resourceId }],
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
  const popup = { fields: [{ field: 'name', label: 'Name' }] };
  expect(present(resource.resourceId, { type: 'fill', popup }).gaps).toEqual([
    'Layer "main": nothing is drawn, source "roads" has only: LineString',
  ]);
  expect(() => present(`geo_${'b'.repeat(32)}`, { type: 'line' })).toThrow('has not published');
});

import { mkdirSync, readdirSync, readFileSync, symlinkSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { bounds as parseBounds } from '../../../../contracts/geo-rules.ts';
import { temporaryFolder } from '../../../../tests/support/temporary-folder.ts';
import { publishGeodata } from './geodata.ts';

const root = temporaryFolder();
const workspace = join(root, 'workspace');
mkdirSync(workspace);

function write(path: string, ...coordinates: number[][]): void {
  const features = coordinates.map((position, index) => ({
    type: 'Feature',
    id: index,
    properties: { name: 'A' },
    geometry: { type: 'Point', coordinates: position },
  }));
  writeFileSync(join(workspace, path), JSON.stringify({ type: 'FeatureCollection', features }));
}

test('published data has an id that follows from its content, and is repaired if it was damaged later', async () => {
  write('stations.geojson', [121, 30], [121.5, 29]);
  const resource = await publishGeodata(workspace, 'stations.geojson', 'Stations');
  expect(resource).toMatchObject({
    featureCount: 2,
    bounds: [121, 29, 121.5, 30],
    title: 'Stations',
    fields: ['name'],
    geometryTypes: ['Point'],
    hasUniqueIds: true,
  });
  const folder = join(workspace, '.brelk', 'geo-resources');
  for (const file of ['data.geojson', 'manifest.json']) {
    writeFileSync(join(folder, resource.resourceId, file), '');
    expect((await publishGeodata(workspace, 'stations.geojson')).resourceId).toBe(resource.resourceId);
    expect(readFileSync(join(folder, resource.resourceId, file), 'utf8')).toContain('121.5');
  }
  expect(readdirSync(folder)).toEqual([resource.resourceId]);
});

test('a single place has a view that a map can show', async () => {
  write('place.geojson', [121, 30]);
  const { bounds } = await publishGeodata(workspace, 'place.geojson');
  expect(parseBounds(bounds)).toEqual([120.998, 29.998, 121.002, 30.002]);
});

test('long ids stay those of their own roads', async () => {
  const road = (id: string) => `{"type":"Feature","id":${id},"properties":{"id":${id}},"geometry":null}`;
  const features = ['5034234234234234111', '5034234234234234222'].map(road);
  writeFileSync(join(workspace, 'roads.geojson'), `\ufeff{"type":"FeatureCollection","features":[${features}]}`);
  const { resourceId, hasUniqueIds } = await publishGeodata(workspace, 'roads.geojson');
  expect(hasUniqueIds).toBe(true);
  const data = readFileSync(join(workspace, '.brelk', 'geo-resources', resourceId, 'data.geojson'), 'utf8');
  expect(JSON.parse(data).features[1]).toMatchObject({
    id: '5034234234234234222',
    properties: { id: '5034234234234234222' },
  });
});

test('texts of older programs keep their letters', async () => {
  const accident = { type: 'Feature', properties: { outcome: 'tödlich' }, geometry: null };
  const text = JSON.stringify({ type: 'FeatureCollection', features: [accident] });
  writeFileSync(join(workspace, 'accidents.geojson'), text, 'latin1');
  const { resourceId } = await publishGeodata(workspace, 'accidents.geojson');
  expect(readFileSync(join(workspace, '.brelk', 'geo-resources', resourceId, 'data.geojson'), 'utf8')).toBe(text);
});

test('only a file in the workspace with longitudes and latitudes is published', async () => {
  write('projected.geojson', [656_136, 3_306_688]);
  write('../private.geojson', [121, 30]);
  symlinkSync(join(root, 'private.geojson'), join(workspace, 'link.geojson'));
  writeFileSync(join(workspace, 'other.json'), '{"type": "FeatureCollection"}');
  const refusals = {
    'projected.geojson': 'Not in WGS84',
    '../private.geojson': 'Not a file of the workspace',
    'link.geojson': 'Not a file of the workspace',
    'other.json': 'Not a valid GeoJSON FeatureCollection',
  };
  for (const [path, message] of Object.entries(refusals)) {
    await expect(publishGeodata(workspace, path)).rejects.toThrow(message);
  }
});

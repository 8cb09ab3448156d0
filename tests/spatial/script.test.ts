import { execFile } from 'node:child_process';
import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { fileURLToPath } from 'node:url';
import { promisify } from 'node:util';
import { expect, test } from 'vitest';
import type { JsonRecord } from '../../contracts/common.ts';
import { hasPythonLibraries, pythonFile } from '../support/python.ts';
import { temporaryFolder } from '../support/temporary-folder.ts';

const SCRIPT = fileURLToPath(
  new URL('../../modules/capabilities/spatial-analysis/scripts/spatial_analysis.py', import.meta.url),
);
const folder = temporaryFolder();
const output = join(folder, 'result.geojson');

interface ResultFeature {
  id?: string | number;
  properties: JsonRecord;
  geometry: { coordinates: [number, number][][] };
}

let warnings: string[] = [];

async function run(
  operation: string,
  files: string[],
  parameters: JsonRecord,
  crs = 'EPSG:4326',
): Promise<ResultFeature[]> {
  const inputs = files.map((file) => ({ absolutePath: join(folder, file), relativePath: file, crs }));
  const places = { resultPath: output, resultRelativePath: 'result.geojson' };
  const request = {
    analysisId: 'a',
    operation,
    inputs,
    parameters: { repairInvalid: false, ...parameters },
    ...places,
  };
  writeFileSync(join(folder, 'request.json'), JSON.stringify(request));
  const { stdout } = await promisify(execFile)(pythonFile, [SCRIPT, '--request', join(folder, 'request.json')]);
  ({ warnings } = JSON.parse(stdout));
  return JSON.parse(readFileSync(output, 'utf8')).features;
}

function write(name: string, ...geometries: [type: string, coordinates: unknown, properties?: JsonRecord][]): void {
  const features = geometries.map(([type, coordinates, properties = {}]) => {
    return { type: 'Feature', id: 'same', properties, geometry: { type, coordinates } };
  });
  writeFileSync(join(folder, name), JSON.stringify({ type: 'FeatureCollection', features }));
}

const PARALLEL = 45;
const METRES_A_DEGREE = 111_132;
const places = [0.1, 0.3, 0.5, 0.7].map((share) => [120 + share, PARALLEL]);

// The second system doesn't preserve lengths here, so they are measured on the ellipsoid.
test.skipIf(!hasPythonLibraries).each(['EPSG:4549', 'EPSG:3857'])('a long road stays in place in %s', async (crs) => {
  const ends = [
    [120, PARALLEL],
    [120.8, PARALLEL],
  ];
  write('road.geojson', ['LineString', ends]);
  write('stations.geojson', ...places.map((place): [string, unknown] => ['Point', place]));
  const stations = await run('nearest', ['stations.geojson', 'road.geojson'], { metricCrs: crs });
  for (const { properties } of stations) expect(properties).toEqual({ distanceMeters: expect.closeTo(0, 1) });
  // Features without unique ids couldn't be chosen on a map.
  expect(stations.map(({ id }) => id)).toEqual([1, 2, 3, 4]);

  const [surroundings] = await run('buffer', ['road.geojson'], {
    distanceMeters: 20,
    metricCrs: crs,
    dissolve: false,
  });
  expect(surroundings?.id).toBe('same');
  const [outline = []] = surroundings?.geometry.coordinates ?? [];
  const sides = outline.filter(([x]) => x > 120.001 && x < 120.799);
  // Long edges between distant corners would leave the road.
  expect(sides.length).toBeGreaterThan(100);
  for (const [, y] of sides) expect(Math.abs(y - PARALLEL) * METRES_A_DEGREE).toBeCloseTo(20, 0);
});

test.skipIf(!hasPythonLibraries)('a distance is in metres, also in a system that counts in feet', async () => {
  const [longitude, latitude] = [-122.4, 37.8];
  write('stop.geojson', ['Point', [longitude, latitude]]);
  const parameters = { distanceMeters: 100, metricCrs: 'EPSG:2227', dissolve: false };
  const [surroundings] = await run('buffer', ['stop.geojson'], parameters);
  const north = Math.max(...(surroundings?.geometry.coordinates[0] ?? []).map(([, y]) => y));
  expect(Math.abs((north - latitude) * METRES_A_DEGREE - 100)).toBeLessThan(1);
});

test.skipIf(!hasPythonLibraries)('stops get no numbers beside those that they have', async () => {
  write('stops.geojson', ['Point', [120, 30], { stop: 2 }], ['Point', [120.1, 30], { stop: 1 }]);
  const surroundings = await run('buffer', ['stops.geojson'], {
    distanceMeters: 100,
    metricCrs: 'EPSG:4549',
    dissolve: false,
  });
  expect(surroundings.map(({ id }) => id)).toEqual([undefined, undefined]);
});

test.skipIf(!hasPythonLibraries)('a zone counts for its district if at most a metre of it lies outside', async () => {
  const metre = 1 / METRES_A_DEGREE / Math.cos((PARALLEL * Math.PI) / 180);
  const area = (west: number, east: number): [string, unknown] => {
    const [south, north] = [PARALLEL, PARALLEL + 0.01];
    const corners = [west, east, east, west, west].map((x, index) => [x, index % 4 < 2 ? south : north]);
    return ['Polygon', [corners]];
  };
  write('district.geojson', area(120, 121));
  // The last two are a lane on the border and the neighbour beyond it.
  const zones = [area(120.9, 121 + 0.9 * metre), area(120.9, 121 + 1.1 * metre)];
  const others = [area(121 - 0.9 * metre, 121 + 0.9 * metre), area(121 - 0.9 * metre, 121.1)];
  write('zones.geojson', ...zones, ...others);
  const parameters = { predicate: 'within', cardinality: 'one-to-one', multipleMatchStrategy: 'error' };
  const joined = await run('spatial_join', ['zones.geojson', 'district.geojson'], parameters);
  expect(joined.map(({ properties }) => properties.matchCount)).toEqual([1, 0, 0, 0]);
  expect(warnings).toEqual([expect.stringMatching(/^2 of 4 features of zones\.geojson lie on or across a border/)]);
});

test.skipIf(!hasPythonLibraries)('only systems without an exact conversion are reported', async () => {
  write('stop.geojson', ['Point', [114.3, 30.6]]);
  const reported: string[] = [];
  // Beijing 1954, Xian 1980, CGCS2000, NAD83 and RD/83, which is converted by way of ETRS89
  for (const crs of ['EPSG:4214', 'EPSG:4610', 'EPSG:4490', 'EPSG:4269', 'EPSG:4745']) {
    await run('buffer', ['stop.geojson'], { distanceMeters: 100, metricCrs: 'EPSG:4547', dissolve: false }, crs);
    if (warnings.some((warning) => warning.includes('Positions can be off'))) reported.push(crs);
  }
  expect(reported).toEqual(['EPSG:4214', 'EPSG:4610']);
});

test.skipIf(!hasPythonLibraries)('a failure is one sentence', async () => {
  write('road.geojson', ['Point', [120, 31]]);
  const properties = `{"a":${'['.repeat(50_000)}${']'.repeat(50_000)}}`;
  const deep = `{"type":"FeatureCollection","features":[{"type":"Feature","geometry":null,"properties":${properties}}]}`;
  writeFileSync(join(folder, 'deep.geojson'), deep);
  const cases: [file: string, distanceMeters: number, message: RegExp][] = [
    ['road.geojson', 30_000_000, /^The buffer would reach over a pole of the earth\. .*\n$/],
    ['deep.geojson', 20, /^deep\.geojson is nested too deeply\.\n$/],
  ];
  for (const [file, distanceMeters, stderr] of cases) {
    await expect(
      run('buffer', [file], { distanceMeters, metricCrs: 'EPSG:4549', dissolve: true }),
    ).rejects.toMatchObject({ stderr: expect.stringMatching(stderr) });
  }
});

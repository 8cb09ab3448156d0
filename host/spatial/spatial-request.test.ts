/*
 * Passes faulty requests to `prepareSpatialRequest` and expects each to be refused with a fitting
 * message and the mark that nothing has started. The files are written once, when the module
 * loads, and all cases share them, because preparing a request only reads.
 */
import { symlinkSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import type { JsonRecord } from '../../contracts/common.ts';
import { temporaryFolder } from '../../tests/support/temporary-folder.ts';
import { prepareSpatialRequest } from './spatial-request.ts';

const root = temporaryFolder();
const outside = temporaryFolder();

const collection = JSON.stringify({ type: 'FeatureCollection', features: [] });
writeFileSync(join(root, 'roads.geojson'), collection);
// Valid JSON, so it gets past the parser and reaches the check for a collection.
writeFileSync(join(root, 'list.geojson'), '[]');
// This is how data frames write a missing number.
writeFileSync(join(root, 'gaps.geojson'), collection.replace('[]', '[{"properties":{"flow":NaN}}]'));
// Gives the features `[{"a":1},,{}]`. Both objects are valid, and only the gap between them is
// wrong.
writeFileSync(join(root, 'commas.geojson'), collection.replace('[]', '[{"a":1},,{}]'));
// The content is valid, so a refusal can only be due to where the file lies.
writeFileSync(join(outside, 'secret.geojson'), collection);
// `linked/secret.geojson` contains no `..` and looks harmless as text. Only a look at the disk
// shows that it leaves the workspace.
symlinkSync(outside, join(root, 'linked'));

/**
 * Valid as it stands. Each case built on it replaces one member, so the refusal has one cause.
 */
const buffer = {
  operation: 'buffer',
  inputPath: 'roads.geojson',
  inputCrs: 'EPSG:4326',
  metricCrs: 'EPSG:4549',
  distanceMeters: 5,
};
/**
 * Also lacks a predicate and a cardinality, but `rightCrs` is read before them and is therefore
 * the one reported.
 */
const joining = {
  operation: 'spatial_join',
  leftPath: 'roads.geojson',
  rightPath: 'roads.geojson',
  leftCrs: 'EPSG:4326',
};

test.each<[string, JsonRecord, string]>([
  ['a file above the workspace', { ...buffer, inputPath: '../secret.geojson' }, 'Unsafe spatial input path'],
  ['a file behind a link', { ...buffer, inputPath: 'linked/secret.geojson' }, 'cannot use symbolic links'],
  ['an absolute path', { ...buffer, inputPath: join(outside, 'secret.geojson') }, 'relative .geojson paths'],
  ['what is no collection', { ...buffer, inputPath: 'list.geojson' }, 'must be a GeoJSON FeatureCollection'],
  ['what is no JSON', { ...buffer, inputPath: 'gaps.geojson' }, 'Unexpected token'],
  ['a comma too many', { ...buffer, inputPath: 'commas.geojson' }, 'Unexpected token'],
  ['metres in degrees', { ...buffer, metricCrs: 'epsg:4326' }, 'metricCrs cannot be EPSG:4326'],
  ['no distance', { ...buffer, distanceMeters: 0 }, 'distanceMeters must be positive'],
  ['a join without the other system', joining, 'rightCrs is required'],
  ['a join that nobody defined', { ...joining, rightCrs: 'EPSG:4326', predicate: 'touches' }, 'predicate must be'],
])('refuses %s before anything runs', async (_, body, message) => {
  // Many of the checks throw plain errors. The `commit` mark shows that `prepareSpatialRequest`
  // has added its marks to them.
  await expect(prepareSpatialRequest(root, body)).rejects.toMatchObject({
    message: expect.stringContaining(message),
    commit: 'not_started',
  });
});

/*
 * Checks with real folders and a real link that an analysis is refused if its output folder is a
 * symbolic link, and that nothing appears behind that link.
 */
import { mkdirSync, readdirSync, symlinkSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { temporaryFolder } from '../../tests/support/temporary-folder.ts';
import { SpatialAnalysisService } from './spatial-analysis-service.ts';
import { withoutPaths } from './spatial-request.ts';

test('an analysis writes nothing through a link, and reports that it produced nothing', async () => {
  const root = temporaryFolder();
  const [cwd, elsewhere] = [join(root, 'workspace'), join(root, 'elsewhere')];
  for (const folder of [cwd, elsewhere]) mkdirSync(folder);
  symlinkSync(elsewhere, join(cwd, 'analysis'));
  writeFileSync(join(cwd, 'stops.geojson'), '{"type":"FeatureCollection","features":[]}');

  const service = new SpatialAnalysisService({ command: 'python3', args: [] }, 'never-runs.py');
  const systems = { inputCrs: 'EPSG:4326', metricCrs: 'EPSG:4549' };
  const order = { operation: 'buffer', inputPath: 'stops.geojson', distanceMeters: 500, ...systems };
  // `analyze` hashes the file anew and compares it with this reservation. Without a matching one,
  // the call would end in a conflict before it looked at the output folder.
  const reserved = withoutPaths(await service.prepare({ cwd }, order));
  const never = new AbortController().signal;
  await expect(service.analyze({ cwd }, order, never, `spatial_${'0'.repeat(32)}`, reserved)).rejects.toMatchObject({
    message: 'Spatial output cannot use symbolic links',
    commit: 'not_committed',
  });
  // A recursive `mkdir` would follow the link and create folders here, so an empty folder shows
  // that the paths were checked first.
  expect(readdirSync(elsewhere)).toEqual([]);
});

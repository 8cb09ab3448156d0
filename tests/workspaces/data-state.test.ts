import { existsSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { eventually, startHost, type TestHost } from '../support/host.ts';

async function dataStateOf(host: TestHost) {
  const health = await (await host.request('/api/health')).json();
  return health.dataState === 'initializing' ? undefined : { dataState: health.dataState, code: health.migration.code };
}

test('a host opens its data by itself, and keeps it closed when the list of workspaces was lost', async () => {
  const host = await startHost();
  expect(await eventually('a first inventory', () => dataStateOf(host))).toEqual({ dataState: 'ready' });
  await host.stop();

  const catalog = join(host.home, 'data/workspaces.json');
  rmSync(catalog);
  const restarted = await startHost({ home: host.home });
  expect(await eventually('an inventory without a catalog', () => dataStateOf(restarted))).toEqual({
    dataState: 'blocked',
    code: 'metadata_corrupt',
  });
  const refused = await restarted.request('/api/workspaces');
  expect([refused.status, (await refused.json()).code]).toEqual([503, 'system_not_ready']);
  expect(existsSync(catalog)).toBe(false);
});

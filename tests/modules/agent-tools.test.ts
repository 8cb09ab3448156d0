import { execFileSync } from 'node:child_process';
import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { beforeAll, expect, test } from 'vitest';
import type { JsonRecord } from '../../contracts/common.ts';
import type { OverviewModule } from '../../contracts/platform-overview.ts';
import type { ModelServer } from '../model-server/model-server.ts';
import { newPage } from '../support/browser.ts';
import { openConversation, succeed, useModel } from '../support/conversations.ts';
import { eventually, type TestHost } from '../support/host.ts';
import { hasPythonLibraries, pythonFile } from '../support/python.ts';
import { startScriptedHost } from '../support/scripted-host.ts';
import { temporaryFolder } from '../support/temporary-folder.ts';
import { enable, type ToolUse, using } from '../support/tool-use.ts';

let server: ModelServer;
let host: TestHost;
beforeAll(async () => {
  ({ host, server } = await startScriptedHost());
});

const GEO = 'com.orbanquel.geo';
const STATION = {
  type: 'Feature',
  id: 's1',
  properties: { name: 'A' },
  geometry: { type: 'Point', coordinates: [121, 30] },
};
const SCENE = {
  view: { mode: 'camera', center: [121, 30], zoom: 10 },
  basemap: { id: 'light' },
  sources: [{ id: 'stations', type: 'geojson-inline', data: { type: 'FeatureCollection', features: [STATION] } }],
  layers: [],
  metadata: { title: 'Stations' },
};

function toolNames(): string[] {
  return server.requests.at(-1)?.tools?.map(({ function: { name } }) => name) ?? [];
}

test('the agent finds its tools, asks the user and shows a map, and the host sees all of it', async () => {
  const talk = await openConversation(host);
  writeFileSync(join(talk.directory, 'stations.geojson'), JSON.stringify(SCENE.sources[0]?.data));
  const map: ToolUse = ['present_visualization', { visualizationId: 'stations', operation: 'replace', scene: SCENE }];
  const options = [{ label: 'A', description: 'the first' }];
  server.play([
    using(['manage_capabilities', { action: 'discover', query: '把站点标在地图上' }]),
    using(enable(GEO)),
    using(
      ['publish_geodata', { path: 'stations.geojson' }],
      ['brelk_ask_user', { question: 'Which?', options }],
      map,
      map,
    ),
    { text: 'Done.' },
  ]);
  await talk.say('Show the stations');
  const dialog = await eventually('the question', () => talk.events().find(({ method }) => method === 'select'));
  expect(dialog).toMatchObject({ message: 'Which?', options: ['A — the first'] });
  await talk.rpc({ type: 'extension_ui_response', id: dialog.id, value: 'A — the first' });
  await talk.settled();

  const results = talk.events().filter(({ type }) => type === 'tool_execution_end');
  const details = results.map(({ result }) => (result as JsonRecord).details);
  expect(details).toMatchObject([
    { action: 'discover', modules: [{ moduleId: GEO }] },
    { action: 'enable', moduleId: GEO },
    { kind: 'brelk-geo-resource', resource: { featureCount: 1, bounds: [120.998, 29.998, 121.002, 30.002] } },
    { status: 'answered', answer: 'A' },
    { visualization: { revision: 1 }, canvas: { viewId: 'geo:stations', operation: 'present' } },
    { visualization: { revision: 2 }, canvas: { viewId: 'geo:stations', operation: 'update' } },
  ]);
  const { resource } = details[2] as { resource: { resourceId: string } };
  const published = join(talk.directory, '.brelk', 'geo-resources', resource.resourceId, 'manifest.json');
  expect(JSON.parse(readFileSync(published, 'utf8'))).toEqual(resource);

  const { modules } = (await succeed(host, 'GET', `${talk.path}/overview`)) as { modules: OverviewModule[] };
  const verdicts = modules.flatMap(({ toolDiagnostics = [] }) => toolDiagnostics);
  const reasons = Object.fromEntries(verdicts.map(({ piName, reason }) => [piName, reason]));
  expect(reasons).toMatchObject({
    manage_capabilities: 'observed_and_executed',
    brelk_ask_user: 'observed_and_executed',
    present_visualization: 'observed_and_executed',
    publish_geodata: 'observed_and_executed',
    request_geo_input: 'host_not_verified',
    canvas_present: 'host_not_verified',
    cad_draw: 'inactive',
    urban_list_datasets: 'not_selected',
  });

  // Another process of the same conversation has the same tools, and learns about a new model without a restart.
  await succeed(host, 'POST', `${talk.path}/close`, {});
  const again = await openConversation(host, talk);
  useModel(host, server.baseUrl, { id: 'newer' });
  expect(await again.rpc({ type: 'set_model', provider: 'test', modelId: 'newer' })).toMatchObject({ success: true });
  server.play([{ text: 'Still here.' }]);
  await again.say('And now?');
  await again.settled();
  expect(server.requests.at(-1)?.model).toBe('newer');
  expect(toolNames()).toContain('publish_geodata');
  expect(toolNames()).not.toContain('cad_draw');
});

test.skipIf(!hasPythonLibraries)(
  'what agents are told to do with PDF files reads every text, and tables in columns, even on turned pages',
  async () => {
    const page = await newPage();
    await page.setContent(
      '<html style="writing-mode: vertical-rl"><p style="opacity: 0.5">Draft</p><table><tr><th>Arm<th>Cars<th><div style="rotate: -90deg">Bus</div><th>All<tr><td>North<td>310<td><td>320',
    );
    const file = join(temporaryFolder(), 'counts.pdf');
    writeFileSync(file, await page.pdf());
    const prompt = readFileSync(new URL('../../prompts/PI_SYSTEM.md', import.meta.url), 'utf8');
    const calls = [...prompt.matchAll(/`(page\.\w+\(.*?\))`/g)].map(([, call]) => `print(${call})`).join('\n');
    const script = `import pypdf, sys\npage = pypdf.PdfReader(sys.argv[1]).pages[0].rotate(270)\n${calls}`;
    const read = execFileSync(pythonFile, ['-c', script, file], { encoding: 'utf8', stdio: 'pipe' });
    expect(read).toMatch(/Draft\nBus\n.*North +310 {3,}320/s);
  },
);

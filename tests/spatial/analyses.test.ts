import { appendFileSync, existsSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { beforeAll, describe, expect, test } from 'vitest';
import type { JsonRecord } from '../../contracts/common.ts';
import { defaultSessionProfile } from '../../contracts/session-profile.ts';
import type { ModelServer } from '../model-server/model-server.ts';
import { createConversation, openConversation } from '../support/conversations.ts';
import { eventually, type TestHost } from '../support/host.ts';
import { hasPythonLibraries } from '../support/python.ts';
import { startScriptedHost } from '../support/scripted-host.ts';
import { enable, type ToolUse, toolDetails, using } from '../support/tool-use.ts';

const MODULE = { id: 'com.orbanquel.spatial-analysis', version: '1.0.0' };
const analyze = (more: JsonRecord): ToolUse => ['brelk_spatial_analyze', more];
const follow = (more: JsonRecord): ToolUse => ['brelk_spatial_execution', more];

const points = (places: number[][]) =>
  JSON.stringify({
    type: 'FeatureCollection',
    features: places.map((coordinates, index) => ({
      type: 'Feature',
      properties: { name: `S${index}` },
      geometry: { type: 'Point', coordinates },
    })),
  });

describe.skipIf(!hasPythonLibraries)('spatial analyses', () => {
  let server: ModelServer;
  let host: TestHost;
  beforeAll(async () => {
    ({ host, server } = await startScriptedHost());
  });

  async function openTalk() {
    const conversation = await createConversation(host, { profile: defaultSessionProfile([MODULE]) });
    return openConversation(host, conversation);
  }

  test('an agent gets the surroundings of a station once, and is told if somebody has changed the result', async () => {
    const talk = await openTalk();
    writeFileSync(join(talk.directory, 'stations.geojson'), points([[121.55, 29.87]]));
    // Web maps call the units of this system metres, but here they are 15 % off.
    const systems = { inputCrs: 'EPSG:4326', metricCrs: 'EPSG:3857' };
    const order = { operation: 'buffer', inputPath: 'stations.geojson', distanceMeters: 500, ...systems };
    let operationId = '';
    const resultFile = () => join(talk.directory, 'analysis', 'spatial', operationId, 'result.geojson');
    const steps = [
      () => enable(MODULE.id),
      () => analyze(order),
      () => analyze({ ...order, operationId }),
      () => analyze({ ...order, operationId, distanceMeters: 400 }),
      () => {
        appendFileSync(resultFile(), ' ');
        return follow({ action: 'query', operationId });
      },
    ];
    server.play(({ messages }) => {
      operationId ||= /spatial_[a-f0-9]{32}/.exec(String(messages.at(-1)?.content))?.[0] ?? '';
      const next = steps.shift();
      return next ? using(next()) : { text: 'Done.' };
    });
    await talk.say('What lies within 500 m?');
    await talk.settled();

    const [first, again, other, changed] = toolDetails(talk).slice(1);
    expect(first).toMatchObject({ reused: false, result: { counts: { input: 1, output: 1 } }, citations: {} });
    expect(again).toMatchObject({ reused: true, result: first?.result });
    expect(other).toMatchObject({ error: { code: 'spatial_operation_conflict' } });
    expect(changed).toMatchObject({ state: 'unknown' });
    const [surroundings] = JSON.parse(readFileSync(resultFile(), 'utf8')).features;
    const north = Math.max(...surroundings.geometry.coordinates[0].map(([, latitude]: number[]) => latitude));
    // Here, a degree of latitude is 110.85 km long.
    expect((north - 29.87) * 110_850).toBeCloseTo(500, -1);
  });

  test('an analysis that the user stops leaves nothing', async () => {
    const talk = await openTalk();
    const places = Array.from({ length: 50_000 }, (_, index) => [121 + (index % 250) / 250, 29 + index / 50_000]);
    writeFileSync(join(talk.directory, 'many.geojson'), points(places));
    const systems = { inputCrs: 'EPSG:4326', metricCrs: 'EPSG:4549' };
    const order = { operation: 'buffer', inputPath: 'many.geojson', distanceMeters: 5000, dissolve: true, ...systems };
    server.play([using(enable(MODULE.id)), using(analyze(order))]);
    await talk.say('Where is no station near?');
    const requests = join(talk.directory, '.brelk', 'spatial-results');
    const left = () => (existsSync(requests) ? readdirSync(requests) : []);
    await eventually('the analysis runs', () => left().length > 0);
    const [operationId] = left();
    await talk.rpc({ type: 'abort' });
    await talk.settled();
    await eventually('its folders are gone', () => left().length === 0);

    server.play([using(follow({ action: 'query', operationId })), { text: 'It was stopped.' }]);
    await talk.say('What became of it?');
    await talk.settled(2);
    expect(toolDetails(talk).at(-1)).toMatchObject({ state: 'cancelled', error: { commit: 'not_committed' } });
    expect(readdirSync(join(talk.directory, 'analysis', 'spatial'))).toEqual([]);
  });
});

import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import type { JsonRecord } from '../../contracts/common.ts';
import { defaultSessionProfile } from '../../contracts/session-profile.ts';
import { createConversation, openConversation } from '../support/conversations.ts';
import { hasPythonLibraries } from '../support/python.ts';
import { startScriptedHost } from '../support/scripted-host.ts';
import { enable, type ToolUse, using } from '../support/tool-use.ts';

const MODULE = { id: 'com.orbanquel.urban-rail-vitality', version: '1.0.0' };

test.skipIf(!hasPythonLibraries)('an agent rates the demo stations, and can cite the report', async () => {
  const { host, server } = await startScriptedHost();
  const talk = await openConversation(
    host,
    await createConversation(host, { profile: defaultSessionProfile([MODULE]) }),
  );
  const request = { schemaVersion: 1, requestId: 'first-look', profile: 'demo' };
  const answers: JsonRecord[] = [];
  const steps: ToolUse[] = [
    enable(MODULE.id),
    ['urban_list_datasets', {}],
    ['urban_run_vitality_analysis', request],
    ['urban_run_vitality_analysis', request],
  ];
  server.play(({ messages }) => {
    const last = messages.at(-1);
    if (last?.role === 'tool') answers.push(JSON.parse(String(last.content)));
    const next = steps.shift();
    if (next) return using(next);
    const { run } = (answers.at(-1) ?? {}) as { run?: JsonRecord };
    if (run && run.executionStatus !== 'prepared' && run.executionStatus !== 'running') return { text: 'Done.' };
    const { runId } = answers.find((answer) => 'runId' in answer) ?? {};
    return using(['urban_query_analysis_run', { runId, stationId: 'S03' }]);
  });
  await talk.say('How lively are the stations?');
  await talk.settled();

  const [, datasets, begun, repeated, ...queries] = answers;
  expect(datasets).toMatchObject({ datasets: [{ counts: { stations: 14, activity: 168, poi: 189 } }] });
  expect(repeated).toMatchObject({ runId: begun?.runId, idempotent: true });
  expect(queries.at(-1)).toMatchObject({
    run: {
      executionStatus: 'succeeded',
      results: { stations: [{ stationName: '东湖广场', activityCount: 12 }], summary: { stationCount: 14 } },
    },
    citations: expect.anything(),
  });
  const results = join(talk.directory, 'results', 'demo-vitality', String(begun?.runId));
  expect(readFileSync(join(results, 'report.md'), 'utf8')).toContain('| 1 |');
  const { features } = JSON.parse(readFileSync(join(results, 'map_layers.geojson'), 'utf8'));
  const stations = features.filter(({ geometry }: { geometry: JsonRecord }) => geometry.type === 'Point');
  expect(stations).toHaveLength(14);
  // East of the centre of Ningbo, and not somewhere in the sea.
  expect(stations[0].geometry.coordinates).toEqual([expect.closeTo(121.58, 1), expect.closeTo(29.86, 1)]);
});

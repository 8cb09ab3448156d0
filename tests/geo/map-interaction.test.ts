import { existsSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { beforeAll, expect, test } from 'vitest';
import type { JsonRecord } from '../../contracts/common.ts';
import type { ModelServer } from '../model-server/model-server.ts';
import { call, createConversation, openConversation, succeed, type Talk, useModel } from '../support/conversations.ts';
import { eventually, startHost, type TestHost } from '../support/host.ts';
import { startScriptedHost } from '../support/scripted-host.ts';
import { publishFeatures, type ToolUse, toolDetails, useTools, using } from '../support/tool-use.ts';

let server: ModelServer;
let host: TestHost;
beforeAll(async () => {
  ({ host, server } = await startScriptedHost());
});

const PNG =
  'data:image/png;base64,iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg==';
/** Features 1 and "1" are different. Their names matter only to readers of this test. */
const stops = [1, '1', 2].map((id, index) => ({
  type: 'Feature',
  id,
  properties: { name: `Stop ${index}`, secret: 'kept' },
  geometry: { type: 'Point', coordinates: [121 + index / 100, 31] },
}));

/** Opens a conversation whose agent has published the stops and shows them. */
async function openMap() {
  const talk = await openConversation(host);
  return { ...talk, ...(await show(talk, stops)) };
}

async function show(talk: Talk, features: object[]) {
  const resourceId = await publishFeatures(server, talk, features);
  const scene = {
    view: { mode: 'camera', center: [121, 31], zoom: 10 },
    basemap: { id: 'light' },
    sources: [{ id: 's', type: 'geojson-resource', resourceId }],
    layers: [
      {
        id: 'stops',
        sourceId: 's',
        type: 'circle',
        encoding: {},
        popup: { fields: [{ field: 'name', label: 'Name' }] },
      },
    ],
    metadata: { title: 'Stops' },
  };
  const present: ToolUse = ['present_visualization', { visualizationId: 'v', operation: 'replace', scene }];
  await useTools(server, talk, [present]);
  return { resourceId, present };
}

const told = <T>(talk: Talk, type: string, member: string) =>
  eventually(
    member,
    () => talk.frames.find((frame) => frame.type === type && frame[member])?.[member] as T | undefined,
  );

const pick = (featureIds: unknown[]) => ({
  version: 1,
  contextId: `geoctx_${'a'.repeat(12)}${featureIds.length}`,
  visualizationId: 'v',
  sceneRevision: 1,
  mode: 'feature',
  selection: { layerId: 'stops', featureIds },
  createdAt: new Date().toISOString(),
  view: { center: [121, 31], zoom: 10, bounds: [120, 30, 122, 32], bearing: 0, pitch: 0 },
  visibleLayerIds: ['stops'],
  summary: 'Mine',
});

test('the agent asks for features, the user picks them, and the agent examines exactly those', async () => {
  const talk = await openMap();
  const question = { visualizationId: 'v', sceneRevision: 1, mode: 'feature', prompt: 'Which stops?', maxFeatures: 2 };
  server.play([using(['request_geo_input', question]), using(['inspect_map_context', {}]), { text: 'Thanks.' }]);
  await talk.say('Ask me');
  const { requestId } = await told<{ requestId: string }>(talk, 'geo_interaction_updated', 'request');
  const answer = `${talk.path}/geo-interactions/${requestId}/respond`;
  const submit = (featureIds: unknown[]) => ({ status: 'submitted', context: pick(featureIds) });
  expect((await call(host, 'POST', answer, submit([1, 3]))).body.error).toContain('does not exist');
  expect((await call(host, 'POST', answer, submit([1, '1', 2]))).body.error).toContain('exceeds');
  const outcome = await succeed(host, 'POST', answer, submit(['1']));
  // A second page that answers later gets the same outcome.
  expect(await succeed(host, 'POST', answer, { status: 'cancelled' })).toEqual(outcome);
  await talk.settled(3);
  expect(toolDetails(talk).slice(-2)).toMatchObject([
    { result: { response: { status: 'submitted' }, context: { selection: { featureIds: ['1'] } } } },
    { result: { status: 'no_geo_context' } },
  ]);

  // Meanwhile the map shows others with the same ids.
  await show(
    talk,
    stops.map((stop) => ({ ...stop, properties: { name: 'Another one' } })),
  );
  server.play([using(['inspect_map_context', {}]), { text: 'Seen.' }]);
  await talk.say('Look at it', { geoContextIds: [outcome.context.contextId] });
  await talk.settled(6);
  expect(toolDetails(talk).at(-1)?.result).toMatchObject({
    source: 'active_prompt',
    contexts: [
      {
        summary: '1 selected feature(s) in layer stops',
        features: [{ id: '1', properties: { name: 'Stop 1' } }],
        truncation: { total: 1, truncated: false },
      },
    ],
  });
  const { snapshot } = await talk.snapshot();
  expect(snapshot.geoInteraction).toEqual({ contextCount: 1 });
});

test('a picture is saved in the workspace, and a question ends with the host that asked it', async () => {
  const talk = await openMap();
  const capture = { visualizationId: 'v', sceneRevision: 1 };
  server.play([using(['capture_geo_screenshot', capture]), { text: 'Saved.' }]);
  await talk.say('Take a picture');
  const { requestId } = await told<{ requestId: string }>(talk, 'geo_screenshot_updated', 'request');
  const respond = (dataUrl: string) =>
    call(host, 'POST', `${talk.path}/geo-screenshots/${requestId}/respond`, { status: 'captured', dataUrl });
  expect((await respond(PNG.replace('iVBOR', 'AAAAA'))).status).toBe(413);
  const { filename } = (await respond(PNG)).body;
  expect(readdirSync(talk.directory)).toContain(filename);
  await talk.settled(3);

  // The host dies while the agent is waiting. Nobody would get the answer, so the question ends.
  server.play([using(['request_geo_input', { mode: 'point', prompt: 'Here?', ...capture }])]);
  await talk.say('Ask again');
  const folder = join(talk.directory, '.brelk/conversations', talk.id, 'geo-interactions/requests');
  const has = (name: string, file: string) => existsSync(join(folder, name, file));
  const open = () =>
    (existsSync(folder) ? readdirSync(folder) : []).filter(
      (name) => has(name, 'request.json') && !has(name, 'response.json'),
    );
  await eventually('the question', () => open().length === 1);
  writeFileSync(join(folder, '.DS_Store'), '');
  host.process.kill('SIGKILL');
  await host.ended();
  const next = await startHost({ home: host.home });
  await next.isReady();
  const { generation } = await succeed(next, 'GET', `/api/workspaces/${talk.workspaceId}/runtime-diagnostics`);
  const recovery = { action: 'stop-owned', generation };
  await eventually(
    'a free workspace',
    async () =>
      (await call(next, 'POST', `/api/workspaces/${talk.workspaceId}/runtime-recovery`, recovery)).status === 200,
  );
  const again = await openConversation(next, talk);
  expect((await again.snapshot()).snapshot.geoInteraction).toBeUndefined();
  expect(open()).toEqual([]);
  await next.stop();
  host = await startHost();
  useModel(host, server.baseUrl);
  await host.isReady();
});

/** Returns calls as an extension of the agent makes them, with the token that only its process has. */
function extensionOf(talk: Talk) {
  const variables = readFileSync(`/proc/${talk.pid}/environ`, 'latin1').split('\0');
  const variable = (name: string) => variables.find((line) => line.startsWith(`${name}=`))?.slice(name.length + 1);
  const identity = { sessionId: variable('BRELK_GEO_SESSION_ID'), token: variable('BRELK_GEO_TOKEN'), toolCallId: 'c' };
  return async (name: string, input: JsonRecord, signal?: AbortSignal) => {
    const body = JSON.stringify({ ...identity, ...input });
    const answer = await fetch(`${host.url}/api/internal/geo/${name}`, { method: 'POST', body, signal });
    return { status: answer.status, body: (await answer.json()) as JsonRecord };
  };
}

test.skipIf(process.platform !== 'linux')(
  'whatever ends a request releases the agent and gives the reason',
  async () => {
    const talk = await openMap();
    const callHost = extensionOf(talk);
    let sceneRevision = 1;
    const folder = join(talk.directory, '.brelk/conversations', talk.id, 'geo-interactions/requests');
    /** Requests of both kinds are waiting, and one event ends them both. */
    async function ended(end: (requestId: string) => Promise<unknown>) {
      const map = { visualizationId: 'v', sceneRevision };
      const before = talk.frames.length;
      const question = callHost('request', { ...map, mode: 'point', prompt: 'Where?' });
      const picture = callHost('screenshot', map);
      const requests = () =>
        talk.frames.slice(before).flatMap(({ request }) => (request as { requestId: string }) ?? []);
      await eventually('both requests', () => requests().length === 2);
      expect(await callHost('request', { ...map, mode: 'point', prompt: 'And where?' })).toMatchObject({
        status: 409,
        body: { code: 'geo_request_already_waiting', commit: 'not_started' },
      });
      await end(requests().find(({ requestId }) => requestId.startsWith('georeq_'))?.requestId ?? '');
      const [{ body: answer }, { body: image }] = await Promise.all([question, picture]);
      expect(answer.toolCallId).toBe('c');
      const { status, reason } = (answer.result as { response: JsonRecord }).response;
      return [status, reason, (image.result as JsonRecord).reason];
    }

    const changed = await ended(async () => {
      server.play([using(talk.present), { text: 'Changed.' }]);
      await talk.say('Change the map');
      await talk.settled(3);
    });
    expect(changed).toEqual(['invalidated', 'scene_revision_changed', 'scene_revision_changed']);
    sceneRevision = 2;
    expect(await ended(() => talk.rpc({ type: 'abort' }))).toEqual(['aborted', 'agent_aborted', 'agent_aborted']);

    const leaving = new AbortController();
    const given = callHost(
      'request',
      { visualizationId: 'v', sceneRevision, mode: 'point', prompt: '?' },
      leaving.signal,
    );
    await eventually('the question', async () => (await talk.snapshot()).snapshot.geoInteraction?.waitingRequest);
    leaving.abort();
    await expect(given).rejects.toThrow();
    await eventually('its end', async () => !(await talk.snapshot()).snapshot.geoInteraction?.waitingRequest);

    // The end can't be written to the disk, and the conversation closes nevertheless.
    const closed = await ended(async (requestId) => {
      rmSync(join(folder, requestId), { recursive: true });
      writeFileSync(join(folder, requestId), '');
      await succeed(host, 'POST', `${talk.path}/close`, {});
    });
    expect(closed).toEqual(['aborted', 'session_closed', 'session_closed']);
  },
);

test('a published file is served in exactly its version, and only to the conversation that published it', async () => {
  const talk = await openMap();
  const address = (id: string) => `/api/conversations/${id}/geo-resources/${talk.resourceId}/data`;
  const answer = await host.request(address(talk.id));
  expect((await answer.json()).features).toHaveLength(3);
  const etag = String(answer.headers.get('etag'));
  const again = () => host.request(address(talk.id), { headers: { 'If-None-Match': etag } });
  expect((await again()).status).toBe(304);
  const data = join(talk.directory, '.brelk/geo-resources', talk.resourceId, 'data.geojson');
  const published = readFileSync(data, 'utf8');
  writeFileSync(data, published.replace('Stop 0', 'Stop 9'));
  expect((await again()).status).toBe(409);
  writeFileSync(data, published);

  await succeed(host, 'POST', `${talk.path}/close`, {});
  const { revision, defaultsRevision } = await succeed(host, 'GET', `/api/workspaces/${talk.workspaceId}`);
  const workspace = { kind: 'existing', workspaceId: talk.workspaceId, expectedRevision: revision, defaultsRevision };
  const other = await openConversation(host, await createConversation(host, { workspace }));
  expect((await call(host, 'GET', address(other.id))).status).toBe(403);
});

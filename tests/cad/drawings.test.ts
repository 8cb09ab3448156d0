import { appendFileSync, copyFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { beforeAll, describe, expect, test } from 'vitest';
import type { JsonRecord } from '../../contracts/common.ts';
import { defaultSessionProfile } from '../../contracts/session-profile.ts';
import type { ChatRequest, ModelServer } from '../model-server/model-server.ts';
import { call, createConversation, openConversation, succeed } from '../support/conversations.ts';
import type { TestHost } from '../support/host.ts';
import { hasPythonLibraries } from '../support/python.ts';
import { startScriptedHost } from '../support/scripted-host.ts';

const MODULE = { id: 'com.orbanquel.cad', version: '1.0.0' };
const CORNERS = [
  [116.3, 39.9],
  [116.301, 39.9],
  [116.301, 39.901],
  [116.3, 39.9],
];
const SITE = {
  type: 'FeatureCollection',
  features: [{ type: 'Feature', properties: { kind: 'kerb' }, geometry: { type: 'LineString', coordinates: CORNERS } }],
};

describe.skipIf(!hasPythonLibraries)('drawings', () => {
  let server: ModelServer;
  let host: TestHost;
  beforeAll(async () => {
    ({ host, server } = await startScriptedHost());
  });

  test('an agent draws, edits and verifies, and the drawing opens on the canvas', async () => {
    const profile = defaultSessionProfile([MODULE]);
    const talk = await openConversation(host, await createConversation(host, { profile }));
    writeFileSync(join(talk.directory, 'site.geojson'), JSON.stringify(SITE));

    const enable = { name: 'manage_capabilities', arguments: { action: 'enable', moduleId: MODULE.id } };
    const target = { kind: 'epsg', code: 'EPSG:4549' };
    const layers = { layerKey: 'kind', layerMap: { kerb: 'KERB' } };
    const plan = { kind: 'from-geojson', sourcePath: 'site.geojson', sourceCrs: 'EPSG:4326', target, ...layers };
    const text = { op: 'drawText', layer: 'NOTES', position: [0, 0], text: 'North arm', height: 2 };
    const steps = [
      () => enable,
      () => ({ name: 'cad_draw', arguments: { ...plan, title: 'Junction 12', exportPreview: true } }),
      ({ fileId, revision, sha256 }: JsonRecord) => ({
        name: 'cad_draw',
        arguments: { kind: 'edit', fileId, baseRevision: revision, expectedSha256: sha256, operations: [text] },
      }),
      ({ fileId }: JsonRecord) => ({ name: 'cad_verify', arguments: { fileId, exportPreview: true } }),
    ];
    let drawing: JsonRecord = {};
    server.play((request) => {
      drawing = lastResult(request)?.drawing ?? drawing;
      const next = steps.shift();
      return next ? { toolCalls: [next(drawing)] } : { text: 'Done.' };
    });
    await talk.say('Draw the site');
    await talk.settled();

    const [, drawn, edited, verified] = toolDetails(talk.events());
    expect(drawn).toMatchObject({ canvas: { operation: 'present', revision: 1, title: 'Junction 12' }, reused: false });
    expect(edited).toMatchObject({ canvas: { operation: 'update', revision: 2 }, result: { ok: true } });
    expect(verified).toMatchObject({ result: { ok: true, preview: {} } });

    // What the user selects in the drawing stands for its id and version in the agent's next calls.
    const viewId = `cad:${drawing.fileId}`;
    const selection = { kind: 'cad-selection', handles: [], layers: ['NOTES'], count: 0, truncated: false };
    const attachment = { viewId, revision: 2, selection };
    const { context } = await succeed(host, 'POST', `${talk.path}/canvas-contexts`, attachment);
    const { contextId } = context as { contextId: string };
    server.play([
      { toolCalls: [{ name: 'cad_inspect', arguments: { contextId } }] },
      { toolCalls: [{ name: 'cad_draw', arguments: { kind: 'edit', contextId, operations: [text] } }] },
      { text: 'Done.' },
    ]);
    await talk.say('Write it twice', { canvasContextIds: [contextId] });
    await talk.settled(2);
    const [inspected, repeated] = toolDetails(talk.events()).slice(4);
    expect(inspected).toMatchObject({ result: { drawing: { revision: 2 }, summary: { units: 'm' } } });
    expect(repeated).toMatchObject({ canvas: { viewId, revision: 3 } });

    const open = (path: string) =>
      call(host, 'POST', `${talk.path}/canvas-presentations`, {
        adapterId: 'com.orbanquel.canvas.cad',
        resource: { scope: 'session-file', path },
      });
    const first = `cad/${drawing.fileId}/r1.dxf`;
    const earlier = await open(first);
    expect(earlier.body.canvas).toMatchObject({ viewId: `${viewId}@r1`, revision: 1, title: 'Junction 12 · r1' });

    // A file that somebody opens becomes a drawing of its own, once.
    const file = join(talk.directory, 'site.dxf');
    copyFileSync(join(talk.directory, first), file);
    const opened = await open('site.dxf');
    expect(opened.body.canvas).toMatchObject({ revision: 1, title: 'site.dxf', payload: { units: 'm' } });
    expect((await open('site.dxf')).body.canvas.viewId).toBe(opened.body.canvas.viewId);
    appendFileSync(file, '999\nchanged\n');
    expect(await open('site.dxf')).toMatchObject({
      status: 409,
      body: { error: expect.stringMatching(/^Source DXF changed/) },
    });
  });
});

function toolDetails(events: JsonRecord[]): JsonRecord[] {
  const ends = events.filter(({ type }) => type === 'tool_execution_end');
  return ends.map(({ result }) => (result as { details: JsonRecord }).details);
}

function lastResult({ messages }: ChatRequest): { drawing?: JsonRecord } | undefined {
  const last = messages.at(-1);
  return last?.role === 'tool' ? JSON.parse(String(last.content)).result : undefined;
}

import { createHash } from 'node:crypto';
import { lstatSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import type { JsonRecord } from '../../contracts/common.ts';
import { defaultSessionProfile } from '../../contracts/session-profile.ts';
import { type ModelServer, startModelServer } from '../model-server/model-server.ts';
import {
  type CreatedConversation,
  createConversation,
  openConversation,
  spoken,
  succeed,
  type Talk,
  useModel,
} from '../support/conversations.ts';
import { answerTrustQuestions, createHome, eventually, startHost, type TestHost } from '../support/host.ts';
import { hasPythonLibraries, pythonFile } from '../support/python.ts';
import { enable, type ToolUse, useTools, using } from '../support/tool-use.ts';
import { writeVideoModule } from '../support/video-module.ts';

const SECRET = 'The mayor must not hear of it.';
const MODULES = ['video', ...(hasPythonLibraries ? ['cad', 'spatial-analysis'] : [])];
const at = (second: string) => `2026-08-16T08:00:${second}+08:00`;
const STOPS = {
  type: 'FeatureCollection',
  features: [
    { type: 'Feature', id: 1, properties: { kind: 'stop' }, geometry: { type: 'Point', coordinates: [121, 31] } },
  ],
};
const SITE = { sourcePath: 'stops.geojson', sourceCrs: 'EPSG:4326', target: { kind: 'epsg', code: 'EPSG:4549' } };
const AREA = { inputPath: 'stops.geojson', inputCrs: 'EPSG:4326', metricCrs: 'EPSG:4549', distanceMeters: 300 };

const home = createHome();
let server: ModelServer;
let host: TestHost;
let modules: string;
beforeAll(async () => {
  server = await startModelServer([]);
  modules = writeVideoModule(join(home, 'cameras'));
  await startAgain();
});
afterAll(() => server.close());

async function startAgain(): Promise<void> {
  const python = hasPythonLibraries ? { BRELK_PYTHON_COMMAND: pythonFile } : {};
  host = await startHost({ home, isDesktop: true, env: { BRELK_MODULE_MANIFESTS: modules, ...python } });
  answerTrustQuestions(host);
  useModel(host, server.baseUrl);
  await host.isReady();
}

type Details = JsonRecord & Record<string, { [member: string]: string } | undefined>;

async function work(talk: Talk, uses: ToolUse[], message?: JsonRecord): Promise<Details[]> {
  return (await useTools(server, talk, uses, message)).map(({ details }) => details as Details);
}

/** Creates a conversation with a result from every capability. Returns the addresses at which they open. */
async function useEverything(conversation: CreatedConversation) {
  const talk = await openConversation(host, conversation);
  writeFileSync(join(talk.directory, 'stops.geojson'), JSON.stringify(STOPS));
  const enabled = [...MODULES, 'geo', 'citation'].map((name) => `com.orbanquel.${name}`);
  await work(talk, enabled.map(enable));
  const attachment = await talk.attach('notes.txt', talk.id);
  const [map, clip, drawing, analysis] = await work(
    talk,
    [
      ['publish_geodata', { path: 'stops.geojson' }],
      ['video', { route: 'clip', videoId: 'north', startTime: at('02'), endTime: at('04') }],
      ...(hasPythonLibraries
        ? ([
            ['cad_draw', { kind: 'from-geojson', ...SITE, layerKey: 'kind', layerMap: { stop: 'STOP' } }],
            ['brelk_spatial_analyze', { operation: 'buffer', ...AREA }],
          ] satisfies ToolUse[])
        : []),
    ],
    { message: SECRET, attachmentIds: [attachment] },
  );
  const file = (path: unknown) => `files/raw?path=${path}`;
  const evidence = (analysis?.citations as { evidence?: { evidenceId: string }[] } | undefined)?.evidence ?? [];
  const addresses = [
    `attachments/${attachment}/file`,
    `geo-resources/${map?.resource?.resourceId}/data`,
    `video-resources/${clip?.resourceId}/data`,
    ...(drawing ? [file(drawing.canvas?.viewId?.replace(/^cad:(.*)$/, 'cad/$1/r1.dxf'))] : []),
    ...evidence.map(({ evidenceId }) => `citations/evidence/${evidenceId}`),
  ];
  const operations = [
    ['cad_execution', drawing],
    ['brelk_spatial_execution', analysis],
  ] as const;
  return {
    conversation,
    addresses,
    queries: operations.flatMap(([name, made]): ToolUse[] =>
      made ? [[name, { action: 'query', operationId: made.operationId }]] : [],
    ),
  };
}

type Lived = Awaited<ReturnType<typeof useEverything>>;

/** Returns what the user finds after opening the conversation: the messages, and the digests of all results. */
async function reopen({ conversation, addresses, queries }: Lived, directory = conversation.directory) {
  const talk = await openConversation(host, { ...conversation, directory });
  const said = spoken(await talk.snapshot()).slice(0, 4);
  const contents = addresses.map(async (address) => {
    const answer = await host.request(`${talk.path}/${address}`);
    const digest = createHash('sha256').update(Buffer.from(await answer.arrayBuffer()));
    return [answer.status, address, digest.digest('hex')];
  });
  const states = (await work(talk, queries)).map((details) => (details.execution ?? details).state);
  return { said, contents: await Promise.all(contents), states };
}

/** Returns the files below a folder that contain the text. */
function filesWith(text: string, folder: string): string[] {
  return readdirSync(folder, { recursive: true, encoding: 'utf8' })
    .map((name) => join(folder, name))
    .filter((path) => lstatSync(path).isFile() && readFileSync(path).includes(text));
}

test('a conversation keeps its results through a crash, a move and its sibling’s end, and then leaves nothing', async () => {
  const profile = defaultSessionProfile(MODULES.map((name) => ({ id: `com.orbanquel.${name}`, version: '1.0.0' })));
  const first = await createConversation(host, { profile });
  const { id: workspaceId, defaultsRevision, revision } = first.manifest;
  const beside = { kind: 'existing', workspaceId, expectedRevision: revision, defaultsRevision };
  const sibling = await useEverything(await createConversation(host, { profile, workspace: beside }));
  const lived = await useEverything(first);
  const before = await reopen(lived);
  expect(before.contents.map(([status]) => status)).toEqual(lived.addresses.map(() => 200));
  expect(before.states).toEqual(lived.queries.map(() => 'succeeded'));

  server.play([using(['bash', { command: 'echo begun > begun; sleep 600' }])]);
  await (await openConversation(host, first)).say('Wait');
  await eventually('a command', () => readdirSync(first.directory).includes('begun'));
  host.process.kill('SIGKILL');
  await host.ended();
  await startAgain();
  const workspace = `/api/workspaces/${workspaceId}`;
  const { generation } = await succeed(host, 'GET', `${workspace}/runtime-diagnostics`);
  await succeed(host, 'POST', `${workspace}/runtime-recovery`, { generation, action: 'stop-owned' });
  expect(await reopen(lived)).toEqual(before);

  const { workspaceId: target } = await createConversation(host, { profile });
  const moved = await succeed(host, 'POST', `/api/conversations/${first.id}/move`, { target });
  const remove = async ({ id }: CreatedConversation, from: string) => {
    const { revision: expectedRevision } = await succeed(host, 'GET', `/api/workspaces/${from}`);
    const request = { confirm: true, requestId: id, expectedRevision, stopCurrent: true };
    await succeed(host, 'DELETE', `/api/conversations/${id}`, request);
  };
  await remove(sibling.conversation, workspaceId);
  expect(await reopen(lived, moved.workspace.path)).toEqual(before);

  await remove(first, target);
  expect(filesWith(SECRET, home)).toEqual([]);
});

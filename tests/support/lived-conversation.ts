/*
 * Fills a conversation with results and later reads them back, so that two such readings can be
 * compared. The first step enables modules in one run of the agent, calls their tools in a second,
 * and turns the returned details into addresses and follow-up queries. Reopening takes that
 * record, fetches each address below the conversation's path and runs the queries. Both steps need
 * a running host and the scripted model server.
 */
import { createHash } from 'node:crypto';
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { JsonRecord } from '../../contracts/common.ts';
import type { ModelServer } from '../model-server/model-server.ts';
import { type CreatedConversation, openConversation, spoken, type Talk } from './conversations.ts';
import type { TestHost } from './host.ts';
import { hasPythonLibraries } from './python.ts';
import { enable, type ToolUse, useTools } from './tool-use.ts';

/**
 * A conversation with real results: a map, a drawing, an analysis that is cited, an attachment and perhaps a video.
 *
 *     const lived = await useEverything({ host, server }, await createConversation(host, { profile }));
 *     const before = await reopen({ host, server }, lived);
 */

export interface Surroundings {
  host: TestHost;
  server: ModelServer;
}

/** The modules that the results need, besides those that every conversation has. */
export const RESULT_MODULES = hasPythonLibraries ? ['cad', 'spatial-analysis'] : [];
/**
 * Takes two digits: `at('02')` is 2026-08-16T08:00:02+08:00. The clip from 02 to 04 lies within
 * the ten seconds of the recording `north` that `writeVideoModule` describes.
 */
const at = (second: string) => `2026-08-16T08:00:${second}+08:00`;
const STOPS = {
  type: 'FeatureCollection',
  features: [
    { type: 'Feature', id: 1, properties: { kind: 'stop' }, geometry: { type: 'Point', coordinates: [121, 31] } },
  ],
};
const SITE = { sourcePath: 'stops.geojson', sourceCrs: 'EPSG:4326', target: { kind: 'epsg', code: 'EPSG:4549' } };
const CLIP: ToolUse = ['video', { route: 'clip', videoId: 'north', startTime: at('02'), endTime: at('04') }];
const AREA = { inputPath: 'stops.geojson', inputCrs: 'EPSG:4326', metricCrs: 'EPSG:4549', distanceMeters: 300 };

type Details = JsonRecord & Record<string, { [member: string]: string } | undefined>;

async function work(server: ModelServer, talk: Talk, uses: ToolUse[], message?: JsonRecord): Promise<Details[]> {
  return (await useTools(server, talk, uses, message)).map(({ details }) => details as Details);
}

/** Creates a conversation with a result from every capability. Returns the addresses at which they open. */
export async function useEverything(
  { host, server }: Surroundings,
  conversation: CreatedConversation,
  { hasVideo = false, message = 'Go on' } = {},
) {
  const talk = await openConversation(host, conversation);
  writeFileSync(join(talk.directory, 'stops.geojson'), JSON.stringify(STOPS));
  const enabled = [...RESULT_MODULES, 'geo', 'citation', ...(hasVideo ? ['video'] : [])].map(
    (name) => `com.orbanquel.${name}`,
  );
  // This is a run of its own, so that the results of enabling don't shift the positions that are
  // unpacked below.
  await work(server, talk, enabled.map(enable));
  const attachment = await talk.attach('notes.txt', talk.id);
  const [map, ...results] = await work(
    server,
    talk,
    [
      ['publish_geodata', { path: 'stops.geojson' }],
      ...(hasPythonLibraries
        ? ([
            ['cad_draw', { kind: 'from-geojson', ...SITE, layerKey: 'kind', layerMap: { stop: 'STOP' } }],
            ['brelk_spatial_analyze', { operation: 'buffer', ...AREA }],
          ] satisfies ToolUse[])
        : []),
      ...(hasVideo ? [CLIP] : []),
    ],
    { message, attachmentIds: [attachment] },
  );
  // Results follow the order of the calls. Without the Python libraries, a clip would come first
  // in `results` and be taken for the drawing, hence the empty list.
  const [drawing, analysis] = hasPythonLibraries ? results : [];
  const clip = hasVideo ? results.at(-1) : undefined;
  const file = (path: unknown) => `files/raw?path=${path}`;
  const evidence = (analysis?.citations as { evidence?: { evidenceId: string }[] } | undefined)?.evidence ?? [];
  // A drawing's view id `cad:abc` becomes `files/raw?path=cad/abc/r1.dxf`. Results that weren't
  // made add no address.
  const addresses = [
    `attachments/${attachment}/file`,
    `geo-resources/${map?.resource?.resourceId}/data`,
    ...(clip ? [`video-resources/${clip.resourceId}/data`] : []),
    ...(drawing ? [file(drawing.canvas?.viewId?.replace(/^cad:(.*)$/, 'cad/$1/r1.dxf'))] : []),
    ...evidence.map(({ evidenceId }) => `citations/evidence/${evidenceId}`),
  ];
  // Pairs each result with the tool that reports on its operation. A result that is missing yields
  // no query.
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

export type Lived = Awaited<ReturnType<typeof useEverything>>;

/** Returns what the user finds after opening the conversation: the messages, and the digests of all results. */
export async function reopen(
  { host, server }: Surroundings,
  { conversation, addresses, queries }: Lived,
  directory = conversation.directory,
) {
  const talk = await openConversation(host, { ...conversation, directory });
  // The queries below add another run to the conversation each time. Once four messages exist, the
  // cut keeps those of later runs out of the comparison.
  const said = spoken(await talk.snapshot()).slice(0, 4);
  // The requests start together, yet the rows keep the order of `addresses`. The status is part of
  // a row, so an error response appears in the result instead of throwing.
  const contents = addresses.map(async (address) => {
    const answer = await host.request(`${talk.path}/${address}`);
    const digest = createHash('sha256').update(Buffer.from(await answer.arrayBuffer()));
    return [answer.status, address, digest.digest('hex')];
  });
  // The state is read from `execution` where the details have one, otherwise from the details
  // themselves.
  const states = (await work(server, talk, queries)).map((details) => (details.execution ?? details).state);
  return { said, contents: await Promise.all(contents), states };
}

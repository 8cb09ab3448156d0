import { existsSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import type { JsonRecord } from '../../contracts/common.ts';
import { defaultSessionProfile } from '../../contracts/session-profile.ts';
import { type ModelServer, startModelServer } from '../model-server/model-server.ts';
import { newPage } from '../support/browser.ts';
import { call, createConversation, openConversation, succeed, useModel } from '../support/conversations.ts';
import { answerTrustQuestions, startHost, type TestHost } from '../support/host.ts';
import { enable, type ToolUse, useTools } from '../support/tool-use.ts';
import { writeVideoModule } from '../support/video-module.ts';

let server: ModelServer;
let host: TestHost;
let asset: string;
beforeAll(async () => {
  server = await startModelServer([]);
  const first = await startHost();
  await first.stop();
  const manifest = writeVideoModule(join(first.home, 'cameras'));
  asset = join(first.home, 'cameras', 'cameras');
  host = await startHost({ home: first.home, isDesktop: true, env: { BRELK_MODULE_MANIFESTS: manifest } });
  answerTrustQuestions(host);
  useModel(host, server.baseUrl);
  await host.isReady();
});
afterAll(() => server.close());

const at = (second: string) => `2026-08-16T08:00:${second}+08:00`;

test('an agent finds a recording, shows it, takes pictures and cuts a clip, and the player gets its bytes', async () => {
  const profile = defaultSessionProfile([{ id: 'com.orbanquel.video', version: '1.0.0' }]);
  const talk = await openConversation(host, await createConversation(host, { profile }));
  // The calls come one after another, because the host runs two such jobs of a conversation at once and refuses the
  // third.
  async function ask(...inputs: JsonRecord[]) {
    const uses = inputs.map((input): ToolUse => ['video', input]);
    const [, ...results] = await useTools(server, talk, [enable('com.orbanquel.video'), ...uses]);
    return results.map(({ details }) => details);
  }

  const range = { startTime: at('02.200'), endTime: at('02.900') };
  const [found, none, shown, picture, last, clip, frames, late] = await ask(
    { route: 'search', location: 'ring  NORTH', startTime: at('09'), endTime: at('20') },
    { route: 'search', startTime: at('10'), endTime: at('20') },
    { route: 'present', videoId: 'north', timestamp: at('04') },
    { route: 'snapshot', videoId: 'north', timestamp: at('04') },
    { route: 'snapshot', videoId: 'north', timestamp: at('10') },
    { route: 'clip', videoId: 'north', ...range },
    { route: 'sample-frames', videoId: 'north', startTime: at('00'), endTime: at('10'), frameCount: 2 },
    { route: 'snapshot', videoId: 'north', timestamp: at('11') },
  );
  expect(found).toMatchObject({ candidates: [{ videoId: 'north', cameraId: 'C1' }] });
  expect(none).toEqual({ candidates: [] });
  expect(shown).toMatchObject({
    item: { title: 'North arm', initialSeekSeconds: 4, durationSeconds: 10, kind: 'source' },
  });
  const item = shown?.item as { resourceId: string };
  for (const taken of [picture, last]) {
    expect(Buffer.from(String(taken?.dataBase64), 'base64').subarray(0, 2).toString('hex')).toBe('ffd8');
  }
  expect(frames).toMatchObject({ frames: [{ timestamp: at('02') }, { timestamp: at('07') }] });
  expect(late).toEqual({
    error: `timestamp ${at('11')} is outside the recording range ${at('00')} – ${at('10')}`,
  });
  expect(readdirSync(join(talk.directory, '.brelk/video-output'))).toEqual([]);

  const resource = (id: unknown, tail: string) => `${talk.path}/video-resources/${id}/${tail}`;

  const bytes = readFileSync(join(asset, 'north.mp4'));
  const part = await host.request(resource(item.resourceId, 'data'), { headers: { Range: 'bytes=10-19' } });
  expect([part.status, part.headers.get('content-range')]).toEqual([206, `bytes 10-19/${bytes.length}`]);
  expect(Buffer.from(await part.arrayBuffer())).toEqual(bytes.subarray(10, 20));
  // If the counter was out of order, there is no count, not a zero.
  const { metrics } = await succeed(host, 'GET', resource(item.resourceId, 'metrics'));
  expect(metrics[0].samples).toEqual([
    { offsetSeconds: 0, value: 3 },
    { offsetSeconds: 10, value: 7 },
  ]);

  const page = await newPage();
  await page.goto(host.url);
  await page.locator('.sidebar-conversation', { hasText: 'Junction 12' }).click();
  const player = page.getByRole('tabpanel').getByRole('region', { name: 'North arm' });
  await player.getByText('Now 08:00:04').waitFor();
  await player.locator('video').evaluate((video) => {
    (video as unknown as { currentTime: number }).currentTime = 10;
  });
  await player.getByText('Now 08:00:10').waitFor();
  await expect.poll(() => player.getByRole('definition').allTextContents()).toEqual(['7 1/s']);

  // A clip within a single second works like any other, and has the count of the interval in which it lies. The
  // recording beside it stays where it is, until it is shown again.
  await ask({ route: 'present', resourceId: clip?.resourceId, isBeside: true });
  const counts = page.getByRole('tabpanel').getByRole('definition');
  await expect.poll(() => counts.allTextContents()).toEqual(['7 1/s', '3 1/s']);
  await ask({ route: 'present', videoId: 'north', timestamp: at('04') });
  await player.getByText('Now 08:00:04').waitFor();

  // Somebody corrects the times in the catalog, because the camera's clock was ten seconds slow.
  const catalog = join(asset, 'videos.json');
  const corrected = { startTime: at('10'), endTime: at('20') };
  const { videos, ...head } = JSON.parse(readFileSync(catalog, 'utf8'));
  writeFileSync(catalog, JSON.stringify({ ...head, videos: [{ ...videos[0], ...corrected }] }));
  const [again] = await ask({ route: 'present', resourceId: item.resourceId, timestamp: at('12') });
  expect(again).toMatchObject({ item: { recordingStartTime: at('10'), initialSeekSeconds: 2 } });
  await player.getByText('Now 08:00:12').waitFor();

  // A hidden player takes no connection to the host from others, and goes on where it was.
  const film = player.locator('video');
  await film.evaluate((video) => {
    (video as unknown as { currentTime: number }).currentTime = 5;
  });
  await player.getByText('Now 08:00:15').waitFor();
  await page.getByRole('button', { name: 'Hide canvas' }).click();
  await expect.poll(() => page.locator('video').getAttribute('src')).toBeNull();
  await page.getByRole('button', { name: 'Toggle canvas' }).click();
  await expect.poll(() => film.evaluate((video) => (video as unknown as { currentTime: number }).currentTime)).toBe(5);

  // Another recording now has the same name. The copy of the old one can't be used any more, nor can the clip that was
  // cut from it.
  writeFileSync(join(asset, 'north.mp4'), Buffer.concat([bytes, Buffer.alloc(8)]));
  for (const id of [item.resourceId, clip?.resourceId]) {
    expect(await call(host, 'GET', resource(id, 'data'))).toMatchObject({
      status: 403,
      body: { error: 'The authorized video version is unavailable.' },
    });
  }
  expect(existsSync(join(talk.directory, '.brelk/video-resources', item.resourceId))).toBe(true);
});

import { execFileSync } from 'node:child_process';
import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';

/**
 * Writes a module for videos as somebody else might do. It has one tool that passes every call on to the host, and can
 * show a recording beside the former one. Its data asset has one recording of ten seconds, from 08:00:00 to 08:00:10,
 * with a count every five seconds. Returns the path of its manifest.
 */
export function writeVideoModule(directory: string): string {
  const asset = join(directory, 'cameras');
  mkdirSync(asset, { recursive: true });
  // As in many recordings, the pictures end before the sound.
  const pictures = ['-f', 'lavfi', '-i', 'testsrc=size=320x240:rate=10:duration=8'];
  const sound = ['-f', 'lavfi', '-i', 'sine=duration=10'];
  const encoding = ['-c:v', 'libx264', '-pix_fmt', 'yuv420p'];
  execFileSync('ffmpeg', ['-loglevel', 'error', ...pictures, ...sound, ...encoding, '-y', join(asset, 'north.mp4')]);
  const metric = { id: 'cars', label: 'Cars', unit: '1/s', file: 'cars.csv', sampleIntervalSeconds: 5 };
  const lines = ['0,2026-08-16T08:00:00+08:00,3', '5,2026-08-16T08:00:05+08:00,', '10,2026-08-16T08:00:10+08:00,7'];
  writeFileSync(join(asset, 'cars.csv'), ['relative_second,absolute_time,value', ...lines].join('\n'));
  const video = {
    videoId: 'north',
    cameraId: 'C1',
    title: 'North arm',
    locationName: 'Ring Road',
    startTime: '2026-08-16T08:00:00+08:00',
    endTime: '2026-08-16T08:00:10+08:00',
    file: 'north.mp4',
    mimeType: 'video/mp4',
    metrics: [metric],
  };
  writeFileSync(join(asset, 'videos.json'), JSON.stringify({ schemaVersion: 1, videos: [video] }));
  writeFileSync(join(directory, 'video.mjs'), EXTENSION);
  const manifest = join(directory, 'manifest.json');
  writeFileSync(
    manifest,
    JSON.stringify({
      manifestVersion: 2,
      id: 'com.orbanquel.video',
      name: 'Cameras',
      version: '1.0.0',
      type: 'capability',
      platformVersion: '>=3 <4',
      dependencies: [],
      entrypoints: { piExtensions: ['video.mjs'] },
      contributes: { assets: [{ id: 'data:cameras', kind: 'data', path: 'cameras' }] },
    }),
  );
  return manifest;
}

const EXTENSION = `
const { BRELK_VIDEO_ENDPOINT: endpoint, BRELK_VIDEO_SESSION_ID: sessionId, BRELK_VIDEO_TOKEN: token } = process.env;
let front;
export default (host) => host.registerTool({
  name: 'video',
  description: 'Calls a video route of the host',
  parameters: { type: 'object' },
  async run({ input: { route, isBeside, ...input } }) {
    const body = JSON.stringify({ ...input, sessionId, token });
    const answer = await fetch(endpoint + '/api/internal/video/' + route, { method: 'POST', body });
    const details = await answer.json();
    if (route === 'present' && details.item) {
      const { item } = details;
      if (!isBeside) front = item;
      const videos = isBeside ? { videos: [front, item], compareVideoId: item.id } : { videos: [item] };
      const scene = { schemaVersion: 1, revision: 1, ...videos, activeVideoId: front.id };
      details.video = { schemaVersion: 1, revision: 1, scene };
    }
    return { content: [{ type: 'text', text: String(answer.status) }], details };
  },
});
`;

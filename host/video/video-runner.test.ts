/*
 * Runs the real `ffmpeg` from the path against a generated time lapse and checks which picture a
 * snapshot takes between two pictures.
 */
import { execFileSync } from 'node:child_process';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { temporaryFolder } from '../../tests/support/temporary-folder.ts';
import { VideoRunner } from './video-runner.ts';

const folder = temporaryFolder();
const program = (command: string) => ({ command, args: [] });
const runner = new VideoRunner({ ffmpeg: program('ffmpeg'), ffprobe: program('ffprobe') });

const ffmpeg = (...args: string[]) => execFileSync('ffmpeg', ['-loglevel', 'error', ...args]);

test('a picture from a time lapse is the one that the video shows at that moment, and not the next one', async () => {
  const inputPath = join(folder, 'lapse.mp4');
  // One picture every four seconds, each brighter than the one before.
  ffmpeg('-f', 'lavfi', '-i', "color=black:s=64x64:r=1/4:d=16,geq=lum='60*N':cb=128:cr=128", inputPath);
  const brightness: number[] = [];
  // Pictures start at 0, 4, 8 and 12 seconds, so 3.9 must still give the first, and 4 and 7 the
  // second.
  for (const offsetSeconds of [0, 3.9, 4, 7]) {
    const outputPath = join(folder, `${offsetSeconds}.jpg`);
    await runner.snapshot({ inputPath, offsetSeconds, outputPath });
    // Scaling to one grey pixel leaves a single byte; dividing by 60 and rounding absorbs small
    // losses from the JPEG.
    const [grey = 0] = ffmpeg('-i', outputPath, '-vf', 'scale=1:1,format=gray', '-f', 'rawvideo', '-');
    brightness.push(Math.round(grey / 60));
  }
  expect(brightness).toEqual([0, 0, 1, 1]);
});

import { statSync } from 'node:fs';
import { asRecord, type JsonRecord, parseJsonRecord } from '../../contracts/common.ts';
import type { ResolvedExecutable } from '../../node/resolved-executable.ts';
import type { FfmpegExecutables } from '../../node/runtime-resolver.ts';
import { ProcessRunner, type RunResult } from '../processes/process-runner.ts';

/**
 * The only code that starts ffmpeg and ffprobe. It has three fixed command lines, into which it inserts paths and
 * numbers that the video service has checked. Agents can never choose options, inputs or outputs.
 */

export interface VideoRunOptions {
  timeoutMs?: number | undefined;
  signal?: AbortSignal | undefined;
}

export interface VideoProperties {
  durationSeconds: number;
  /** Width and height are both 0 if the file contains no pictures. */
  width: number;
  height: number;
}

const DEFAULT_TIMEOUT_MS = 60_000;
const PROBE_TIMEOUT_MS = 30_000;
const SNAPSHOT_TIMEOUT_MS = 30_000;
const CLIP_TIMEOUT_MS = 300_000;
const MAX_CAPTURE_BYTES = 256 * 1024;
const SNAPSHOT_WIDTH = 1_280;
/**
 * How far before the requested moment the search for its picture begins, until there is one. Recordings may be in time
 * lapse, have sound after their last picture or few places at which decoding can start.
 */
const EARLIER_SECONDS = [0.1, 1, 10, 30];
const REPORTED_LINES = 3;

const QUIET = ['-hide_banner', '-loglevel', 'error'];
const CLIP_PICTURES = ['-c:v', 'libx264', '-preset', 'veryfast', '-crf', '20', '-pix_fmt', 'yuv420p'];
const CLIP_SOUND = ['-c:a', 'aac', '-b:a', '128k'];

export class VideoRunner {
  private readonly executables: FfmpegExecutables;
  private readonly processes = new ProcessRunner();

  constructor(executables: FfmpegExecutables) {
    this.executables = executables;
  }

  get activeCount(): number {
    return this.processes.activeCount;
  }

  terminateAll(): Promise<void> {
    return this.processes.terminateAll();
  }

  async probe(
    filePath: string,
    { timeoutMs = PROBE_TIMEOUT_MS, signal }: VideoRunOptions = {},
  ): Promise<VideoProperties> {
    const args = ['-v', 'error', '-print_format', 'json', '-show_format', '-show_streams', '--', filePath];
    const { stdout } = await this.run(this.executables.ffprobe, args, { timeoutMs, signal });
    const found = parseJsonRecord(stdout);
    if (!found) throw new Error('ffprobe returned unreadable output');
    const durationSeconds = Number(asRecord(found.format)?.duration);
    if (!(Number.isFinite(durationSeconds) && durationSeconds > 0)) {
      throw new Error('ffprobe could not determine the video duration');
    }
    const streams = Array.isArray(found.streams) ? found.streams.map(asRecord) : [];
    const pictures: JsonRecord = streams.find((stream) => stream?.codec_type === 'video') ?? {};
    return { durationSeconds, width: numberOr0(pictures.width), height: numberOr0(pictures.height) };
  }

  /** Writes the picture that the video shows at a moment as a JPEG to the output path. */
  async snapshot(
    input: { inputPath: string; offsetSeconds: number; outputPath: string; maxWidth?: number },
    { timeoutMs = SNAPSHOT_TIMEOUT_MS, signal }: VideoRunOptions = {},
  ): Promise<void> {
    const { inputPath, offsetSeconds, outputPath, maxWidth = SNAPSHOT_WIDTH } = input;
    const take = async (seconds: number, filters: readonly string[], frames: readonly string[]) => {
      const source = ['-ss', seconds.toFixed(3), '-i', inputPath];
      const picture = ['-vf', [...filters, `scale='min(${maxWidth},iw)':-2`].join(), '-q:v', '3'];
      const args = [...QUIET, ...source, ...frames, ...picture, '-y', outputPath];
      await this.run(this.executables.ffmpeg, args, { timeoutMs, signal });
    };
    for (const earlier of EARLIER_SECONDS) {
      const start = Math.max(0, offsetSeconds - earlier);
      const length = (offsetSeconds - start + 0.001).toFixed(3);
      // Each picture up to the moment replaces the one before. The length alone is rounded to whole pictures.
      await take(start, [`select='lte(t,${length})'`], ['-t', length, '-update', '1']);
      if (hasContent(outputPath)) return;
      if (start === 0) break;
    }
    // Some recordings begin with their sound.
    await take(offsetSeconds, [], ['-frames:v', '1']);
    assertOutput(outputPath, 'snapshot');
  }

  /** Encodes a part of the video again and writes it to the output path. */
  async clip(
    input: { inputPath: string; startSeconds: number; durationSeconds: number; outputPath: string },
    { timeoutMs = CLIP_TIMEOUT_MS, signal }: VideoRunOptions = {},
  ): Promise<void> {
    const { inputPath, startSeconds, durationSeconds, outputPath } = input;
    const source = ['-ss', startSeconds.toFixed(3), '-i', inputPath, '-t', durationSeconds.toFixed(3)];
    const target = ['-movflags', '+faststart', '-y', outputPath];
    const args = [...QUIET, ...source, ...CLIP_PICTURES, ...CLIP_SOUND, ...target];
    await this.run(this.executables.ffmpeg, args, { timeoutMs, signal });
    assertOutput(outputPath, 'clip');
  }

  private run(
    executable: ResolvedExecutable,
    args: readonly string[],
    { timeoutMs = DEFAULT_TIMEOUT_MS, signal }: VideoRunOptions,
  ): Promise<RunResult> {
    const errorMessage = (stderr: string) => stderr.trim().split('\n').slice(-REPORTED_LINES).join(' ');
    return this.processes.run(executable, args, { timeoutMs, maxBuffer: MAX_CAPTURE_BYTES, signal, errorMessage });
  }
}

function assertOutput(path: string, label: string): void {
  if (!hasContent(path)) throw new Error(`ffmpeg did not produce a valid ${label} output`);
}

function hasContent(path: string): boolean {
  const info = statSync(path, { throwIfNoEntry: false });
  return info?.isFile() === true && info.size > 0;
}

function numberOr0(value: unknown): number {
  return typeof value === 'number' ? value : 0;
}

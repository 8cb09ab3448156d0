/*
 * Carries out the agent's video tools on resources that belong to a conversation. An operation
 * checks its input, resolves a video ID or resource ID to a manifest and file, and converts clock
 * times to offsets from the start of that file. Pictures and clips are then written by a runner to
 * a temporary file, which is read or handed to the resource store before the cleanup removes it.
 * Runners are chosen by the session's plan and kept here, so that counting and stopping processes
 * covers all of them.
 */
import { readFileSync, statSync } from 'node:fs';
import { readFile, rm } from 'node:fs/promises';
import type { JsonRecord } from '../../contracts/common.ts';
import type { VideoSceneItem } from '../../contracts/video.ts';
import type { VideoMetric, VideoResourceManifest } from '../../contracts/video-resources.ts';
import {
  formatVideoTimestamp,
  parseVideoTimestamp,
  type VideoTimestamp,
  videoOffsetSeconds,
} from '../../contracts/video-time.ts';
import type { FfmpegExecutables } from '../../node/runtime-resolver.ts';
import {
  findVideo,
  resolveSafeDataFile,
  searchVideos,
  type VideoCandidate,
  type VideoSession,
} from './video-catalog.ts';
import { optionalString, requiredString, requiredTimestamp } from './video-input.ts';
import { parseVideoMetricSamples, type VideoMetricSample } from './video-metrics.ts';
import { isTimedAs, MAX_VIDEO_BYTES, type VideoResource, VideoResources, videoResourceId } from './video-resources.ts';
import { VideoRunner } from './video-runner.ts';

/**
 * What an agent can do with the recordings of its conversation: find them, show them, take pictures and cut clips. All
 * times are those of the recording's own clock. Temporary files are removed when an operation ends.
 */

const MEBIBYTE = 1024 * 1024;
const MAX_SNAPSHOT_BYTES = 5 * MEBIBYTE;
const MAX_CLIP_SECONDS = 300;
const DEFAULT_FRAME_COUNT = 6;
const MAX_FRAME_COUNT = 12;
/**
 * Tried in this order: the smaller width is used only when the frames at the larger one exceed the
 * total limit.
 */
const FRAME_WIDTHS = [1_280, 640];
const MAX_FRAME_TOTAL_BYTES = 6 * MEBIBYTE;
const MAX_METRIC_BYTES = 2 * MEBIBYTE;
const MAXIMUM_ID = 120;

/** One picture in a JSON answer. */
export interface VideoPicture {
  timestamp: string;
  mimeType: 'image/jpeg';
  dataBase64: string;
  bytes: number;
}

/**
 * The file name is replaced by the samples read from it, so the answer doesn't disclose where the
 * values are stored.
 */
export interface VideoMetricSeries extends Omit<VideoMetric, 'file'> {
  samples: VideoMetricSample[];
}

/**
 * The camera is missing for clips, because their details come from the manifest alone and not from
 * the catalog.
 */
type ResolvedVideo = VideoResource & { title: string; cameraId?: string | undefined };

export class VideoService {
  private readonly fallbackRunner: VideoRunner | undefined;
  /** Runners for the runtimes that come with modules, by their files and digests. */
  private readonly moduleRunners = new Map<string, VideoRunner>();
  private readonly resources = new VideoResources();

  constructor(executables: FfmpegExecutables | undefined) {
    this.fallbackRunner = executables && new VideoRunner(executables);
  }

  get activeCount(): number {
    return this.runners.reduce((count, runner) => count + runner.activeCount, 0);
  }

  /**
   * Waits until every runner has finished stopping, including those created for modules; if one
   * rejects, so does this call.
   */
  async terminateAll(): Promise<void> {
    await Promise.all(this.runners.map((runner) => runner.terminateAll()));
  }

  /**
   * Built anew on each access, so a runner added by `requireRunner` is included from then on.
   * Entries are not removed from the map, which keeps processes reachable even when the
   * conversation that caused them no longer asks for a runner.
   */
  private get runners(): VideoRunner[] {
    return [...(this.fallbackRunner ? [this.fallbackRunner] : []), ...this.moduleRunners.values()];
  }

  /**
   * Returns the programs from the conversation's plan, which were checked before it started, or else the host's own.
   */
  requireRunner({ resolvedSessionPlan }: VideoSession): VideoRunner {
    // A runtime in the plan takes precedence over the host's own. Two of them are an error even if
    // they are identical, since nothing here decides between them.
    const [runtime, ...others] = resolvedSessionPlan.modules
      .flatMap(({ nativeRuntimes }) => nativeRuntimes)
      .filter(({ kind }) => kind === 'ffmpeg');
    if (others.length > 0) throw new Error('Video processing is unavailable: multiple ffmpeg runtimes are active');
    if (!runtime) {
      if (this.fallbackRunner) return this.fallbackRunner;
      throw new Error('Video processing is unavailable: install and enable the Video Capability module');
    }
    const { ffmpeg, ffprobe, version } = runtime;
    // The digests are part of the key, so a program replaced at the same path gets a new runner,
    // while conversations with the same files share one.
    const key = [ffmpeg.path, ffmpeg.sha256, ffprobe.path, ffprobe.sha256].join(':');
    const known = this.moduleRunners.get(key);
    if (known) return known;
    const runner = new VideoRunner({
      ffmpeg: { command: ffmpeg.path, args: [], version },
      ffprobe: { command: ffprobe.path, args: [], version },
    });
    // Storing the runner is what makes its processes visible to `activeCount` and `terminateAll`.
    this.moduleRunners.set(key, runner);
    return runner;
  }

  search(session: VideoSession, body: JsonRecord): { candidates: VideoCandidate[] } {
    return { candidates: searchVideos(session, body) };
  }

  /** Throws unless the conversation may see the resource. */
  loadManifest(session: VideoSession, resourceId: string): Promise<VideoResource> {
    return this.resources.load(session, resourceId);
  }

  async present(session: VideoSession, body: JsonRecord, signal?: AbortSignal): Promise<{ item: VideoSceneItem }> {
    const reference = videoReference(body);
    const timestamp = optionalString(body, 'timestamp', 64);
    const { manifest, title, cameraId } = await this.resolveResource(session, reference, signal);
    // The range in the catalog may extend slightly beyond the last picture.
    const seek =
      timestamp === undefined
        ? undefined
        : Math.min(offsetOf(manifest, timestamp, 'timestamp'), manifest.durationSeconds);
    // Without a timestamp, or with one at the very start, the item carries no seek position at
    // all.
    return { item: sceneItemFromManifest(manifest, title, cameraId, seek) };
  }

  async snapshot(
    session: VideoSession,
    body: JsonRecord,
    signal?: AbortSignal,
  ): Promise<VideoPicture & { videoId: string }> {
    const reference = videoReference(body);
    // Input is checked before the video is resolved, because resolving may first have to make a
    // resource from the recording.
    const { iso: timestamp } = requiredTimestamp(body, 'timestamp');
    const { manifest, videoPath: inputPath } = await this.resolveResource(session, reference, signal);
    const offsetSeconds = offsetOf(manifest, timestamp, 'timestamp');
    const outputPath = await this.resources.temporaryFile(session, 'snap', '.jpg');
    try {
      await this.requireRunner(session).snapshot({ inputPath, offsetSeconds, outputPath }, { signal });
      // The size is checked before the picture is read and encoded. Exactly 5,242,880 bytes still
      // pass.
      if (statSync(outputPath).size > MAX_SNAPSHOT_BYTES) {
        throw new Error(`Snapshot exceeds the ${MAX_SNAPSHOT_BYTES / MEBIBYTE} MiB limit`);
      }
      // The `await` inside the return is necessary: without it, the cleanup below could delete the
      // file before it has been read.
      return { videoId: manifest.videoId, ...(await picture(outputPath, timestamp)) };
    } finally {
      await rm(outputPath, { force: true });
    }
  }

  /**
   * Only a video ID is accepted, so a clip is cut from a recording in the catalog and never from
   * another clip.
   */
  async clip(session: VideoSession, body: JsonRecord, signal?: AbortSignal) {
    const videoId = requiredString(body, 'videoId', MAXIMUM_ID);
    const [start, end] = requiredRange(body);
    const { manifest: source, videoPath } = await this.resolveResource(session, { videoId }, signal);
    const startSeconds = offsetOf(source, start.iso, 'startTime');
    // Called only for its check: it throws when the end lies outside the recording. The offset
    // itself isn't needed, as the length comes from the two clock times.
    offsetOf(source, end.iso, 'endTime');
    // From 10:00:00 to 10:02:30 this gives 150 seconds. A length of exactly 300 is still allowed.
    const length = (end.epochMs - start.epochMs) / 1_000;
    if (length > MAX_CLIP_SECONDS) throw new Error(`Clips are limited to ${MAX_CLIP_SECONDS / 60} minutes`);

    const runner = this.requireRunner(session);
    const outputPath = await this.resources.temporaryFile(session, 'clip', '.mp4');
    try {
      await runner.clip({ inputPath: videoPath, startSeconds, durationSeconds: length, outputPath }, { signal });
      // The duration is measured, not taken from the request, because the encoder stops where the
      // video ends. A range that reaches past the last picture therefore gives a shorter clip than
      // was asked for.
      const { durationSeconds } = await runner.probe(outputPath, { signal });
      if (statSync(outputPath).size > MAX_VIDEO_BYTES) throw new Error('Clip output exceeds the video size limit');
      // The text depends on nothing but the source and the two times, so a repeated request names
      // the same clip again.
      const resourceId = videoResourceId(`${source.resourceId}:${start.iso}:${end.iso}`);
      const [clipStartTime, clipEndTime] = [start.iso, end.iso];
      // This must finish before the cleanup, which deletes the output path. The manifest keeps the
      // exact times as clip times, next to a recording range in whole seconds.
      await this.resources.replaceClip(session, resourceId, outputPath, {
        videoId,
        kind: 'derived',
        ...clipRange(source, start, end),
        durationSeconds,
        parentResourceId: source.resourceId,
        clipStartTime,
        clipEndTime,
      });
      const title = clipTitle(clipStartTime, clipEndTime);
      return { videoId, resourceId, clipStartTime, clipEndTime, durationSeconds, title };
    } finally {
      // With `force`, a file that was never written or has already been moved is no error, so the
      // cleanup doesn't hide the original failure.
      await rm(outputPath, { force: true });
    }
  }

  async sampleFrames(session: VideoSession, body: JsonRecord, signal?: AbortSignal) {
    const reference = videoReference(body);
    const [start, end] = requiredRange(body);
    // The default applies only when the field is absent. Null, a fraction or the string "6" fails
    // the integer check below.
    const { frameCount = DEFAULT_FRAME_COUNT } = body;
    if (!Number.isInteger(frameCount) || Number(frameCount) < 1 || Number(frameCount) > MAX_FRAME_COUNT) {
      throw new Error(`frameCount must be an integer between 1 and ${MAX_FRAME_COUNT}`);
    }
    const { manifest, videoPath } = await this.resolveResource(session, reference, signal);
    // Both ends must lie within the recording, but only the offset of the start is used; the
    // moments are counted from it.
    const first = offsetOf(manifest, start.iso, 'startTime');
    offsetOf(manifest, end.iso, 'endTime');
    const slice = (end.epochMs - start.epochMs) / Number(frameCount);
    const { offsetMinutes = 0 } = parseVideoTimestamp(manifest.recordingStartTime) ?? {};
    // Each frame comes from the middle of its slice. A range of 60 seconds with 6 frames has
    // slices of 10,000 ms and moments at 5, 15, 25, 35, 45 and 55 seconds, so the two ends are
    // never sampled. The offset is capped at the video's duration, while the timestamp keeps the
    // calculated clock time.
    const moments = Array.from({ length: Number(frameCount) }, (_, index) => (index + 0.5) * slice).map((ms) => ({
      offsetSeconds: Math.min(first + ms / 1_000, manifest.durationSeconds),
      timestamp: formatVideoTimestamp(start.epochMs + ms, offsetMinutes),
    }));
    // A second pass takes all the frames again. Twelve frames of 600 KiB make 7,200 KiB, more than
    // the 6,144 KiB allowed, so they are retaken at a width of 640. The sum counts JPEG bytes; as
    // base64 they take about a third more.
    for (const maxWidth of FRAME_WIDTHS) {
      const frames = await this.takeFrames(session, { inputPath: videoPath, maxWidth, moments }, signal);
      const totalBytes = frames.reduce((sum, { bytes }) => sum + bytes, 0);
      if (totalBytes <= MAX_FRAME_TOTAL_BYTES) {
        return { videoId: manifest.videoId, startTime: start.iso, endTime: end.iso, frames, totalBytes };
      }
    }
    const limit = MAX_FRAME_TOTAL_BYTES / MEBIBYTE;
    throw new Error(`Sampled frames exceed the ${limit} MiB per-call limit; reduce frameCount or the time range`);
  }

  private async takeFrames(
    session: VideoSession,
    wish: {
      inputPath: string;
      maxWidth: number;
      moments: readonly { offsetSeconds: number; timestamp: string }[];
    },
    signal?: AbortSignal,
  ): Promise<VideoPicture[]> {
    const { inputPath, maxWidth, moments } = wish;
    const runner = this.requireRunner(session);
    const frames: VideoPicture[] = [];
    // Frames are taken one after another, which keeps their order and leaves at most one temporary
    // file per call. If one fails, the whole call fails and the earlier frames are dropped.
    for (const { offsetSeconds, timestamp } of moments) {
      const outputPath = await this.resources.temporaryFile(session, 'frame', '.jpg');
      try {
        await runner.snapshot({ inputPath, offsetSeconds, outputPath, maxWidth }, { signal });
        frames.push(await picture(outputPath, timestamp));
      } finally {
        await rm(outputPath, { force: true });
      }
    }
    return frames;
  }

  /** Returns the values measured along the recording, in seconds from the start of the resource. */
  async metrics(session: VideoSession, resourceId: string): Promise<{ metrics: VideoMetricSeries[] }> {
    // Loading the resource comes first because it also checks that the conversation may see it.
    const { manifest } = await this.resources.load(session, resourceId);
    // A clip's manifest carries the video ID of its recording, so the measurements of a clip are
    // read from the recording's files. Both start times are passed on for that reason: for a clip
    // that begins five minutes into its recording, they differ by 300 seconds.
    const { startTime: sourceStartTime, metrics = [], assetPath } = findVideo(session, manifest.videoId);
    const { recordingStartTime, durationSeconds } = manifest;
    return {
      metrics: metrics.map(({ id, label, unit, file, sampleIntervalSeconds }) => {
        const path = resolveSafeDataFile(assetPath, file);
        // Checked before the file is read into memory. One metric that is too large fails the
        // whole answer, not just its own series.
        if (statSync(path).size > MAX_METRIC_BYTES) {
          throw new Error(`Video metric exceeds the supported size limit: ${id}`);
        }
        const times = { sourceStartTime, recordingStartTime, durationSeconds, sampleIntervalSeconds };
        const samples = parseVideoMetricSamples(readFileSync(path, 'utf8'), times);
        return { id, label, unit, sampleIntervalSeconds, samples };
      }),
    };
  }

  /** Returns the video that a tool names: either a resource, or a recording that is now made into one. */
  private async resolveResource(
    session: VideoSession,
    { videoId, resourceId }: { videoId?: string | undefined; resourceId?: string | undefined },
    signal?: AbortSignal,
  ): Promise<ResolvedVideo> {
    // When both IDs are given, the resource ID wins and the video ID is ignored.
    if (resourceId !== undefined) {
      const resource = await this.resources.load(session, resourceId);
      const { kind, videoId: recordingId, clipStartTime, clipEndTime } = resource.manifest;
      // A clip needs neither the catalog nor a runner here. Its title is rebuilt from the exact
      // times in the manifest and so equals the one that `clip` returned.
      if (kind === 'derived') return { ...resource, title: clipTitle(String(clipStartTime), String(clipEndTime)) };
      const recording = findVideo(session, recordingId);
      // If the catalog now gives the recording different times, offsets from the old manifest
      // would be wrong. The recording is resolved by its video ID instead; that call has no
      // resource ID, so it can't come back to this branch.
      if (!isTimedAs(resource.manifest, recording)) {
        return this.resolveResource(session, { videoId: recordingId }, signal);
      }
      return { ...resource, title: recording.title, cameraId: recording.cameraId };
    }
    if (videoId === undefined) throw new Error('videoId or resourceId is required');
    const record = findVideo(session, videoId);
    // The runner is looked up before `ensure` starts, so naming a recording by video ID fails
    // without an ffmpeg runtime, even if its resource already exists.
    const resource = await this.resources.ensure(session, record, this.requireRunner(session), signal);
    return { ...resource, title: record.title, cameraId: record.cameraId };
  }
}

function videoReference(body: JsonRecord) {
  return {
    videoId: optionalString(body, 'videoId', MAXIMUM_ID),
    resourceId: optionalString(body, 'resourceId', MAXIMUM_ID),
  };
}

function requiredRange(body: JsonRecord): [VideoTimestamp, VideoTimestamp] {
  const start = requiredTimestamp(body, 'startTime');
  const end = requiredTimestamp(body, 'endTime');
  // Equal times are refused too, which guarantees a positive clip length and positive slices for
  // sampled frames.
  if (start.epochMs >= end.epochMs) throw new Error('startTime must be before endTime');
  return [start, end];
}

/**
 * Returns the position of a time in the resource. The time must be within its recording, including both ends. The video
 * itself may end a little earlier.
 */
function offsetOf(
  { recordingStartTime, recordingEndTime, durationSeconds }: VideoResourceManifest,
  time: string,
  label: string,
): number {
  const offset = videoOffsetSeconds(recordingStartTime, time);
  const length = videoOffsetSeconds(recordingStartTime, recordingEndTime);
  if (offset === undefined || length === undefined) {
    throw new Error(`${label} must be ISO 8601 with an explicit numeric timezone offset`);
  }
  // The limit is the recording's range and not the duration of the file. With a range of 60
  // seconds and a video of 59.6, a time at 59.8 is accepted and then reduced to 59.6, while 60.1
  // is an error.
  if (offset < 0 || offset > length) {
    throw new Error(`${label} ${time} is outside the recording range ${recordingStartTime} – ${recordingEndTime}`);
  }
  return Math.min(offset, durationSeconds);
}

/**
 * Returns the range in whole seconds of the recording's own clock. It is never empty, even for a clip within a single
 * second.
 */
function clipRange({ recordingStartTime }: VideoResourceManifest, start: VideoTimestamp, end: VideoTimestamp) {
  const { offsetMinutes = 0 } = parseVideoTimestamp(recordingStartTime) ?? {};
  // Both ends are rounded down. A clip from 10:00:05.4 to 10:00:09.9 gets the range 10:00:05 to
  // 10:00:09; one from 10:00:05.4 to 10:00:05.9 would become empty, so its end is moved to
  // 10:00:06.
  const first = Math.floor(start.epochMs / 1_000) * 1_000;
  const last = Math.max(Math.floor(end.epochMs / 1_000) * 1_000, first + 1_000);
  return {
    recordingStartTime: formatVideoTimestamp(first, offsetMinutes),
    recordingEndTime: formatVideoTimestamp(last, offsetMinutes),
  };
}

function clipTitle(startTime: string, endTime: string): string {
  return `Clip ${startTime} – ${endTime}`;
}

/**
 * `bytes` is the size of the JPEG itself, not of the longer base64 text; the total for sampled
 * frames is added up from it.
 */
async function picture(path: string, timestamp: string): Promise<VideoPicture> {
  const data = await readFile(path);
  return { timestamp, mimeType: 'image/jpeg', dataBase64: data.toString('base64'), bytes: data.length };
}

/**
 * A missing or zero seek position is left out of the item, as is an unknown camera, so neither
 * appears as an undefined field.
 */
export function sceneItemFromManifest(
  manifest: VideoResourceManifest,
  title: string,
  cameraId: string | undefined,
  initialSeekSeconds = 0,
): VideoSceneItem {
  const { resourceId, videoId, recordingStartTime, recordingEndTime, durationSeconds, kind } = manifest;
  return {
    id: resourceId,
    videoId,
    resourceId,
    title,
    ...(cameraId !== undefined && { cameraId }),
    recordingStartTime,
    recordingEndTime,
    durationSeconds,
    ...(initialSeekSeconds > 0 && { initialSeekSeconds }),
    kind,
  };
}

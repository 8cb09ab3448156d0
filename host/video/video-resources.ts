/*
 * Stores videos in a workspace and decides whether a conversation may use them. A recording is
 * copied on request and a finished clip is moved in, and both go through the same publishing step,
 * which builds the folder elsewhere and then renames it into place. Loading goes the other way: it
 * reads the manifest, follows a clip's parents back to the copied recording, compares that with
 * the catalog of the plan, and checks the digest of each video on the way. Writers of the same
 * resource wait for each other in a queue, but loading on its own doesn't join it.
 */
import { randomBytes } from 'node:crypto';
import { readFileSync, realpathSync, statSync } from 'node:fs';
import { copyFile, mkdir, writeFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { diagnosticsMessage } from '../../contracts/diagnostic.ts';
import {
  parseVideoResourceManifestStructured,
  VIDEO_RESOURCE_MANIFEST_SCHEMA_VERSION,
  type VideoResourceManifest,
} from '../../contracts/video-resources.ts';
import { parseVideoTimestamp } from '../../contracts/video-time.ts';
import { Failure } from '../../node/failure.ts';
import { KeyedQueue } from '../../node/keyed-queue.ts';
import { isWithin } from '../../node/path.ts';
import { renameWhenFree } from '../../node/rename-when-free.ts';
import { sha256 } from '../../node/sha256.ts';
import type { ResultKind } from '../sessions/result-copies.ts';
import { FileDigests } from '../util/file-digests.ts';
import { removeWhenFree } from '../util/remove-when-free.ts';
import { workspaceMetadataPath } from '../util/workspace-metadata.ts';
import { resolveSafeDataFile, type VideoRecord, type VideoSession, videoCatalog } from './video-catalog.ts';
import type { VideoRunner } from './video-runner.ts';

/**
 * The videos in a workspace: copies of recordings and clips cut from them. Each has a folder of its own, which appears
 * only when it is complete. A video is available only if the conversation's plan still contains its recording in
 * exactly the version from which the video was made.
 */

export interface VideoResource {
  manifest: VideoResourceManifest;
  videoPath: string;
}

export const VIDEO_RESULTS: ResultKind = { records: '.brelk/video-resources' };
export const RESOURCE_ID_RE = /^video_[0-9a-f]{16}$/;
export const MAX_VIDEO_BYTES = 512 * 1024 * 1024;
const VIDEO_MODULE_ID = 'com.orbanquel.video';
const DURATION_TOLERANCE_SECONDS = 1.5;
/**
 * Counts the requested video too: a load may visit 16 resources, and the seventeenth is refused.
 */
const LONGEST_CHAIN = 16;

/**
 * The same identity gives the same id, and so the same folder. That is how an existing copy is
 * found again without an index.
 */
export function videoResourceId(identity: string): string {
  return `video_${sha256(identity).slice(0, 16)}`;
}

export function resourcesRoot({ cwd }: Pick<VideoSession, 'cwd'>): string {
  return workspaceMetadataPath(cwd, VIDEO_RESULTS.records);
}

export class VideoResources {
  private readonly digests = new FileDigests();
  /** If two callers create the same resource, the second one finds that of the first. */
  private readonly publications = new KeyedQueue();

  /** Returns a path for one file of one operation. The operation must remove the file again. */
  async temporaryFile({ cwd }: VideoSession, prefix: 'snap' | 'frame' | 'clip', ending: string): Promise<string> {
    // Only the folder is created here. The random part of the name keeps operations that run at
    // the same time from writing to one file.
    const root = workspaceMetadataPath(cwd, '.brelk/video-output');
    await mkdir(root, { recursive: true });
    return join(root, `${prefix}_${randomBytes(8).toString('hex')}${ending}`);
  }

  /**
   * Returns the copy of a recording in the workspace. It is created if there is none, or if the existing one no longer
   * matches the recording.
   */
  ensure(
    session: VideoSession,
    record: VideoRecord,
    runner: VideoRunner,
    signal?: AbortSignal,
  ): Promise<VideoResource> {
    const resourceId = videoResourceId(`${record.assetId}:${record.videoId}`);
    // The key is the whole folder path, so equal ids in different workspaces don't wait for each
    // other. `replaceClip` must build its key in the same way to share this queue.
    return this.publications.run(join(resourcesRoot(session), resourceId), async () => {
      const source = resolveSafeDataFile(record.assetPath, record.file);
      // Any failure counts as having no copy, whether the folder is missing, its content has
      // changed or the recording is a newer version. The copy is then made again.
      const existing = await this.load(session, resourceId).catch(() => undefined);
      // Loading has compared the bytes with the recording but not the times, so a corrected time
      // in the catalog is noticed only here.
      const isCurrent =
        existing?.manifest.kind === 'source' &&
        existing.manifest.sourceAssetId === record.assetId &&
        isTimedAs(existing.manifest, record);
      if (isCurrent) return existing;
      return this.copyRecording(session, record, { resourceId, source, runner, signal });
    });
  }

  private async copyRecording(
    session: VideoSession,
    { videoId, assetId, file, startTime, endTime }: VideoRecord,
    made: { resourceId: string; source: string; runner: VideoRunner; signal: AbortSignal | undefined },
  ): Promise<VideoResource> {
    const { resourceId, source, runner, signal } = made;
    if (statSync(source).size > MAX_VIDEO_BYTES) {
      throw new Error(`Video exceeds the ${MAX_VIDEO_BYTES / 1024 ** 2} MiB V1 size limit: ${videoId}`);
    }
    const { durationSeconds } = await runner.probe(source, { signal });
    // The last point at which cancelling has an effect: the copying below isn't given the signal.
    if (signal?.aborted) throw new Error('Analysis cancelled');
    const listed = (epochOf(endTime) - epochOf(startTime)) / 1_000;
    // With a listed range of 60 s, a probed duration of 61.5 s is accepted and one of 61.6 s is
    // refused.
    if (Math.abs(listed - durationSeconds) > DURATION_TOLERANCE_SECONDS) {
      const [expected, probed] = [listed, durationSeconds].map((seconds) => seconds.toFixed(1));
      const message = `Video metadata time range (${expected}s) does not match the probed duration (${probed}s)`;
      throw new Error(`${message}: ${videoId}`);
    }
    return this.publish(session, resourceId, (video) => copyFile(source, video), {
      videoId,
      kind: 'source',
      recordingStartTime: startTime,
      recordingEndTime: endTime,
      durationSeconds,
      sourceAssetId: assetId,
      sourceRelativePath: file,
    });
  }

  /** Replaces an earlier clip with the same id. */
  replaceClip(
    session: VideoSession,
    resourceId: string,
    clip: string,
    description: VideoDescription,
  ): Promise<VideoResource> {
    // The clip is moved, not copied, so after success there is no file left at the path `clip`.
    return this.publications.run(join(resourcesRoot(session), resourceId), () =>
      this.publish(session, resourceId, (video) => renameWhenFree(clip, video), description),
    );
  }

  /**
   * Builds the complete folder under a temporary name and then puts it in the place of an earlier
   * one. Callers must hold the queue for this resource, because two runs at once could remove each
   * other's result.
   */
  private async publish(
    session: VideoSession,
    resourceId: string,
    bring: (video: string) => Promise<void>,
    description: VideoDescription,
  ): Promise<VideoResource> {
    const folder = join(resourcesRoot(session), resourceId);
    const output = workspaceMetadataPath(session.cwd, '.brelk/video-output');
    const staging = join(output, `stage_${resourceId}_${randomBytes(4).toString('hex')}`);
    try {
      await mkdir(staging, { recursive: true });
      const video = join(staging, 'video.mp4');
      // Must be finished before the manifest is put together, which takes the size and digest from
      // this file.
      await bring(video);
      // `origin` keeps the members that depend on the kind, such as the asset and file of a copied
      // recording.
      const { videoId, kind, recordingStartTime, recordingEndTime, durationSeconds, ...origin } = description;
      const manifest: VideoResourceManifest = {
        schemaVersion: VIDEO_RESOURCE_MANIFEST_SCHEMA_VERSION,
        resourceId,
        videoId,
        kind,
        relativePath: 'video.mp4',
        mimeType: 'video/mp4',
        bytes: statSync(video).size,
        sha256: await this.digests.of(video),
        recordingStartTime,
        recordingEndTime,
        durationSeconds,
        ...origin,
      };
      await writeFile(join(staging, 'manifest.json'), `${JSON.stringify(manifest, null, 2)}\n`);
      // A folder can't be renamed onto one that has content, so the earlier resource is removed
      // first, but not until the new one is complete.
      await removeWhenFree(folder);
      await mkdir(dirname(folder), { recursive: true });
      await renameWhenFree(staging, folder);
      return { manifest, videoPath: join(folder, 'video.mp4') };
    } finally {
      // After the rename nothing is left at this path. After a failure this removes the unfinished
      // folder.
      await removeWhenFree(staging);
    }
  }

  /** Returns the resource after checking that the conversation may use it and that it still matches its manifest. */
  async load(session: VideoSession, resourceId: string, ancestors = new Set<string>()): Promise<VideoResource> {
    // `ancestors` holds the ids visited so far in this walk. Meeting one again means that the
    // parents form a circle, which would otherwise never end.
    if (ancestors.has(resourceId) || ancestors.size >= LONGEST_CHAIN) {
      throw refusal(409, 'Video resource parent chain is invalid.');
    }
    ancestors.add(resourceId);
    // Comes before any path is built from the id, so an id with `..` in it never reaches the file
    // system.
    if (!RESOURCE_ID_RE.test(resourceId)) throw new Error(`Invalid video resource id: ${resourceId}`);
    const { manifestPath, videoPath } = resourcePaths(session, resourceId);
    const manifest = readManifest(manifestPath, resourceId);
    if (!session.resolvedSessionPlan.modules.some(({ id }) => id === VIDEO_MODULE_ID)) {
      throw refusal(403, 'Video capability is not authorized by this conversation plan.');
    }
    // A clip has no permission of its own. For a clip of a clip of a recording, all three
    // manifests are read, the copied recording is checked against the catalog, and then the
    // digests are compared from the copy down to the requested clip. A changed parent therefore
    // makes its clips unavailable as well.
    if (manifest.kind === 'source') await this.assertAuthorized(session, manifest);
    else await this.load(session, String(manifest.parentResourceId), ancestors);
    if ((await this.digests.of(videoPath)) !== manifest.sha256) {
      throw refusal(409, 'Video resource content differs from its manifest.');
    }
    return { manifest, videoPath };
  }

  private async assertAuthorized(session: VideoSession, manifest: VideoResourceManifest): Promise<void> {
    const record = videoCatalog(session).get(manifest.videoId);
    if (!record) throw refusal(403, 'Video source is not authorized by this conversation plan.');
    if (record.assetId !== manifest.sourceAssetId || record.file !== manifest.sourceRelativePath) {
      throw refusal(403, 'Video source differs from this conversation asset.');
    }
    const root = realpathSync(record.assetPath);
    const source = realpathSync(join(root, record.file));
    // The copy has the same bytes as its recording, so the digest in its manifest also identifies
    // the recording's version. Once the asset's file is replaced by another version, the old copy
    // is refused.
    if (!isWithin(root, source) || (await this.digests.of(source)) !== manifest.sha256) {
      throw refusal(403, 'The authorized video version is unavailable.');
    }
  }
}

/** Whether the copy has the recording's present times. People correct them when a camera's clock was wrong. */
export function isTimedAs(
  { recordingStartTime, recordingEndTime }: VideoResourceManifest,
  { startTime, endTime }: Pick<VideoRecord, 'startTime' | 'endTime'>,
): boolean {
  // Compares the text, not the moment: the same time written with another offset counts as changed
  // and leads to a new copy.
  return recordingStartTime === startTime && recordingEndTime === endTime;
}

/**
 * What a caller must supply. The omitted members are filled in while publishing, from the id and
 * the stored file.
 */
export type VideoDescription = Omit<
  VideoResourceManifest,
  'schemaVersion' | 'resourceId' | 'relativePath' | 'mimeType' | 'bytes' | 'sha256'
>;

/** Returns the real paths of a resource's two files. Throws if a link leads elsewhere. */
export function resourcePaths(
  session: Pick<VideoSession, 'cwd'>,
  resourceId: string,
): { manifestPath: string; videoPath: string } {
  // `realpathSync` throws if a path doesn't exist, so this works only for a resource that has been
  // published.
  const root = realpathSync(resourcesRoot(session));
  const folder = realpathSync(join(root, resourceId));
  const manifestPath = realpathSync(join(folder, 'manifest.json'));
  const videoPath = realpathSync(join(folder, 'video.mp4'));
  if (!isWithin(root, folder) || !isWithin(folder, manifestPath) || !isWithin(folder, videoPath)) {
    throw refusal(403, 'Video resource path is not allowed');
  }
  return { manifestPath, videoPath };
}

function readManifest(path: string, resourceId: string): VideoResourceManifest {
  const { ok, value, diagnostics } = parseVideoResourceManifestStructured(JSON.parse(readFileSync(path, 'utf8')));
  if (!ok || !value) {
    throw refusal(409, `Video resource manifest is invalid: ${diagnosticsMessage(diagnostics)}`);
  }
  // A folder that was copied or renamed to another id is refused, because its manifest still has
  // the old one.
  if (value.resourceId !== resourceId) throw refusal(409, 'Video resource manifest id mismatch');
  return value;
}

function epochOf(time: string): number {
  return parseVideoTimestamp(time)?.epochMs ?? Number.NaN;
}

/**
 * Status 403 is used where the plan or the location doesn't permit the video, and 409 where the
 * stored resource contradicts itself.
 */
function refusal(status: number, message: string): Failure {
  return new Failure(message, { status });
}

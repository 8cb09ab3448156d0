import { lstatSync, readFileSync, realpathSync, statSync } from 'node:fs';
import { isAbsolute, join } from 'node:path';
import type { JsonRecord } from '../../contracts/common.ts';
import { diagnosticsMessage } from '../../contracts/diagnostic.ts';
import type { ResolvedSessionPlan } from '../../contracts/session-plan.ts';
import { parseVideoCatalogStructured, type VideoCatalogEntry } from '../../contracts/video-resources.ts';
import { parseVideoTimestamp, recordingIntervalOverlaps } from '../../contracts/video-time.ts';
import { isWithin } from '../../node/path.ts';
import type { PiRpcSession } from '../sessions/pi-rpc-session.ts';
import { fileVersion } from '../util/file-version.ts';
import { optionalString } from './video-input.ts';

/** The recordings that a conversation can use: those listed in the `videos.json` of its plan's data assets. */

export type VideoSession = Pick<PiRpcSession, 'cwd' | 'resolvedSessionPlan'>;

export interface VideoRecord extends VideoCatalogEntry {
  assetId: string;
  assetPath: string;
}

export interface VideoCandidate
  extends Pick<VideoCatalogEntry, 'videoId' | 'title' | 'startTime' | 'endTime' | 'cameraId' | 'locationName'> {}

/** The recordings for each plan. They are valid as long as its catalog files don't change. */
const lastRecords = new WeakMap<ResolvedSessionPlan, { versions: string; records: ReadonlyMap<string, VideoRecord> }>();

/**
 * Returns the recordings by their id. A fault in one catalog makes all of them unusable, so that no recording is
 * mistaken for another. Catalogs may cover years, and are needed for every piece of a video that is played, so they are
 * read again only if they have changed.
 */
export function videoCatalog({ resolvedSessionPlan }: VideoSession): ReadonlyMap<string, VideoRecord> {
  const catalogs = resolvedSessionPlan.assets.flatMap(({ id: assetId, kind, path: assetPath }) => {
    const file = join(assetPath, 'videos.json');
    const info = kind === 'data' ? statSync(file, { bigint: true, throwIfNoEntry: false }) : undefined;
    return info ? [{ assetId, assetPath, file, version: fileVersion(info) }] : [];
  });
  const versions = catalogs.map(({ version }) => version).join('\n');
  const last = lastRecords.get(resolvedSessionPlan);
  if (last?.versions === versions) return last.records;

  const records = new Map<string, VideoRecord>();
  for (const { assetId, assetPath, file } of catalogs) {
    for (const video of readCatalog(file, assetId)) {
      if (records.has(video.videoId)) throw new Error(`Duplicate videoId across Data Assets: ${video.videoId}`);
      records.set(video.videoId, { ...video, assetId, assetPath });
    }
  }
  lastRecords.set(resolvedSessionPlan, { versions, records });
  return records;
}

function readCatalog(file: string, assetId: string): VideoCatalogEntry[] {
  let value: unknown;
  try {
    value = JSON.parse(readFileSync(file, 'utf8'));
  } catch {
    throw new Error(`Video catalog is not valid JSON: ${assetId}`);
  }
  const { ok, value: catalog, diagnostics } = parseVideoCatalogStructured(value);
  if (ok && catalog) return catalog.videos;
  throw new Error(`Video catalog ${assetId} is invalid: ${diagnosticsMessage(diagnostics)}`);
}

export function findVideo(session: VideoSession, videoId: string): VideoRecord {
  const record = videoCatalog(session).get(videoId);
  if (record) return record;
  throw new Error(`Video not found in the resolved Data Assets of this session: ${videoId}`);
}

/** Returns the recordings that match the whole request, in the order of their catalogs. */
export function searchVideos(session: VideoSession, body: JsonRecord): VideoCandidate[] {
  const words = (optionalString(body, 'location', 300) ?? '').toLowerCase().split(/\s+/).filter(Boolean);
  const camera = optionalString(body, 'cameraId', 120);
  const interval = searchInterval(body);
  return [...videoCatalog(session).values()]
    .filter(({ cameraId, title, locationName, startTime, endTime }) => {
      const text = [title, locationName ?? '', cameraId ?? ''].join(' ').toLowerCase();
      return (
        (camera === undefined || camera === cameraId) &&
        words.every((word) => text.includes(word)) &&
        (!interval || recordingIntervalOverlaps(interval.start, interval.end, startTime, endTime))
      );
    })
    .map(({ videoId, cameraId, title, locationName, startTime, endTime }) => ({
      videoId,
      ...(cameraId !== undefined && { cameraId }),
      title,
      ...(locationName !== undefined && { locationName }),
      startTime,
      endTime,
    }));
}

function searchInterval(body: JsonRecord): { start: number; end: number } | undefined {
  const startTime = optionalString(body, 'startTime', 64);
  const endTime = optionalString(body, 'endTime', 64);
  if (startTime === undefined && endTime === undefined) return undefined;
  if (startTime === undefined || endTime === undefined) {
    throw new Error('startTime and endTime must be provided together');
  }
  const start = parseVideoTimestamp(startTime)?.epochMs;
  const end = parseVideoTimestamp(endTime)?.epochMs;
  if (start === undefined || end === undefined) {
    throw new Error('startTime/endTime must be ISO 8601 with an explicit numeric timezone offset');
  }
  if (start >= end) throw new Error('startTime must be before endTime');
  return { start, end };
}

/** Returns the real path of a file that an asset names. No link in the path can lead out of the asset. */
export function resolveSafeDataFile(assetRoot: string, relativeFile: string): string {
  if (isAbsolute(relativeFile)) throw new Error(`Video file must be relative: ${relativeFile}`);
  const root = realpathSync(assetRoot);
  let path = root;
  for (const segment of relativeFile.split(/[\\/]+/)) {
    if (['', '.', '..'].includes(segment)) throw new Error(`Unsafe video file path: ${relativeFile}`);
    path = join(path, segment);
    if (lstatSync(path, { throwIfNoEntry: false })?.isSymbolicLink()) {
      throw new Error(`Video files cannot use symbolic links: ${relativeFile}`);
    }
  }
  const file = realpathSync(path);
  if (!isWithin(root, file) || !statSync(file).isFile()) {
    throw new Error(`Video file escapes the Data Root: ${relativeFile}`);
  }
  return file;
}

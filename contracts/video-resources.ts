/*
 * Turns unknown JSON into a typed video catalog or resource manifest, or into findings that say
 * why it was refused. Each parser first makes sure that it has an object, then reads the members
 * one after another into the same `Findings`, so one pass reports several faults. Rules that span
 * members, such as what a clip must record, run after the members they compare have been read.
 * Paths from catalogs and metrics go through the same check on separators and dots.
 */
import type { ParseResult } from './diagnostic.ts';
import {
  complete,
  digest,
  type Fields,
  type Findings,
  fault,
  finite,
  integer,
  list,
  oneOf,
  parse,
  positive,
  record,
  text,
} from './parser-kit.ts';
import { distinctRecords, schemaVersion, timeRange, VIDEO_KINDS, type VideoKind } from './video-rules.ts';

/** The sources of videos: the catalog of a data asset, and the manifest beside each copy or clip in a workspace. */

export const VIDEO_CATALOG_SCHEMA_VERSION = 1;
export const VIDEO_RESOURCE_MANIFEST_SCHEMA_VERSION = 1;
/**
 * One day, 24 * 60 * 60 seconds. The limit itself is still accepted.
 */
const MAX_SAMPLE_INTERVAL_SECONDS = 86_400;

/** Values measured along a recording, in a CSV file of the asset. */
export interface VideoMetric {
  id: string;
  label: string;
  unit: string;
  /**
   * Follows the same path rule as the `file` of a catalog entry.
   */
  file: string;
  sampleIntervalSeconds: number;
}

export interface VideoCatalogEntry {
  videoId: string;
  cameraId?: string;
  title: string;
  locationName?: string;
  /**
   * Needs a numeric offset such as `+08:00`; a time ending in `Z` is refused. The text is kept as
   * received.
   */
  startTime: string;
  endTime: string;
  /** Relative to the asset's root. It can't lead out of it. */
  file: string;
  mimeType: 'video/mp4';
  longitude?: number;
  latitude?: number;
  metrics?: VideoMetric[];
}

/** `videos.json` at the root of a data asset. */
export interface VideoCatalog {
  schemaVersion: typeof VIDEO_CATALOG_SCHEMA_VERSION;
  videos: VideoCatalogEntry[];
}

/** `manifest.json` beside the `video.mp4` that it describes. */
export interface VideoResourceManifest {
  schemaVersion: typeof VIDEO_RESOURCE_MANIFEST_SCHEMA_VERSION;
  resourceId: string;
  videoId: string;
  kind: VideoKind;
  relativePath: 'video.mp4';
  mimeType: 'video/mp4';
  bytes: number;
  /**
   * Lowercase hex digits; uppercase ones are refused.
   */
  sha256: string;
  recordingStartTime: string;
  recordingEndTime: string;
  durationSeconds: number;
  /** Always present for recordings from a data asset. */
  sourceAssetId?: string;
  sourceRelativePath?: string;
  /** This member and the next two are always present for a clip. */
  parentResourceId?: string;
  clipStartTime?: string;
  clipEndTime?: string;
}

/** Any fault in any entry refuses the catalog, and all faults are reported. */
export function parseVideoCatalogStructured(value: unknown): ParseResult<VideoCatalog> {
  return parse((findings) => {
    const catalog = record(value, 'videoCatalog', findings, fault('invalid_type', 'Video catalog must be an object.'));
    // `record` has been given the fault to report, so nothing is added here.
    if (!catalog) return undefined;
    const version = schemaVersion(catalog, VIDEO_CATALOG_SCHEMA_VERSION, 'video catalog');
    const entries = catalog.required('videos', list, fault('missing_required_field', 'videos must be an array.'));
    // `as const` keeps `idKey` as the literal `'videoId'`. Widened to `string`, it would demand
    // that every member of an entry be a string, and the call would no longer compile.
    const rules = { read: readCatalogEntry, idKey: 'videoId', idName: 'videoId' } as const;
    // If `videos` isn't an array, `entries` is undefined and stays so, which leaves the catalog
    // incomplete.
    const videos = entries && distinctRecords(entries, catalog.at('videos'), findings, rules);
    return complete({ schemaVersion: version, videos });
  });
}

function readCatalogEntry(value: unknown, path: string, findings: Findings): VideoCatalogEntry | undefined {
  const entry = record(value, path, findings, fault('invalid_type', 'Catalog entry must be an object.'));
  if (!entry) return undefined;
  // The optional texts are read with `raw` and a bare rule that gets no path or findings. An
  // unusable `cameraId` is therefore dropped without a report, unlike an unusable `title`.
  const head = {
    videoId: entry.required('videoId', text(120), fault('missing_required_field', 'videoId is required.')),
    cameraId: text(120)(entry.raw('cameraId')),
    title: entry.required('title', text(300), fault('missing_text_field', 'title is required.')),
    locationName: text(300)(entry.raw('locationName')),
  };
  // The order is checked on instants, not on clock readings: `08:00:00+08:00` to `01:00:00+00:00`
  // on the same date is a valid range of one hour.
  const [startTime, endTime] = timeRange(entry, 'startTime', 'endTime');
  const file = entry.required('file', text(1_000), fault('missing_required_field', 'file is required.'));
  // The unsafe path is reported but stays in `file`, so the entry is still complete and its id
  // still takes part in the search for duplicates. With `safePath` as the rule, as for metrics, a
  // second entry with the same `videoId` could go unnoticed until the path was corrected.
  if (file !== undefined && !isSafePath(file)) {
    entry.fail('file', fault('unsafe_value', 'file must be a safe relative path inside the Data Root.'));
  }
  // The keys in the list may be undefined in a complete entry; any other undefined member makes
  // the result undefined.
  return complete(
    {
      ...head,
      startTime,
      endTime,
      file,
      mimeType: mp4(entry, "Only 'video/mp4' sources are accepted in V1."),
      longitude: finite()(entry.raw('longitude')),
      latitude: finite()(entry.raw('latitude')),
      metrics: entry.has('metrics') ? readMetrics(entry) : undefined,
    },
    ['cameraId', 'locationName', 'longitude', 'latitude', 'metrics'],
  );
}

/**
 * Called only if the entry has `metrics`. A value such as `{}` is thus reported as `invalid_type`
 * instead of passing for an absent list.
 */
function readMetrics(entry: Fields): VideoMetric[] | undefined {
  const metrics = entry.required('metrics', list, fault('invalid_type', 'metrics must be an array.'));
  // Ids need to differ only within one entry, since each call of `distinctRecords` starts with an
  // empty map.
  const rules = { read: readMetric, idKey: 'id', idName: 'video metric id' } as const;
  return metrics && distinctRecords(metrics, entry.at('metrics'), entry.findings, rules);
}

/**
 * An unsafe `file` comes back as undefined here, so the metric is left out before ids are
 * compared. It gets its own findings but no `duplicate_id`.
 */
function readMetric(value: unknown, path: string, findings: Findings): VideoMetric | undefined {
  const metric = record(value, path, findings, fault('invalid_type', 'Video metric must be an object.'));
  if (!metric) return undefined;
  const unsafe = fault('unsafe_value', 'Video metric file must be a safe relative path inside the Data Root.');
  const interval = 'sampleIntervalSeconds must be a positive integer no greater than one day.';
  return complete({
    id: metric.required('id', text(120), fault('missing_required_field', 'Video metric id is required.')),
    label: metric.required('label', text(120), fault('missing_text_field', 'Video metric label is required.')),
    unit: metric.required('unit', text(40), fault('missing_text_field', 'Video metric unit is required.')),
    file: metric.required('file', safePath, unsafe),
    sampleIntervalSeconds: metric.required(
      'sampleIntervalSeconds',
      integer(1, MAX_SAMPLE_INTERVAL_SECONDS),
      fault('out_of_range', interval),
    ),
  });
}

export function parseVideoResourceManifestStructured(value: unknown): ParseResult<VideoResourceManifest> {
  return parse((findings) => {
    const invalid = fault('invalid_type', 'Video resource manifest must be an object.');
    const manifest = record(value, 'videoManifest', findings, invalid);
    if (!manifest) return undefined;
    const missing = (message: string) => fault('missing_required_field', message);
    // Findings appear in the order of these reads, and the tests compare that order. `kind` is
    // needed again below.
    const head = {
      schemaVersion: schemaVersion(manifest, VIDEO_RESOURCE_MANIFEST_SCHEMA_VERSION, 'video manifest'),
      resourceId: manifest.required('resourceId', text(120), missing('resourceId is required.')),
      videoId: manifest.required('videoId', text(120), missing('videoId is required.')),
      kind: manifest.required('kind', oneOf(VIDEO_KINDS), missing("kind must be 'source' or 'derived'.")),
      relativePath: manifest.required(
        'relativePath',
        oneOf(['video.mp4']),
        fault('unsupported_value', "relativePath must be 'video.mp4'."),
      ),
      mimeType: mp4(manifest, "mimeType must be 'video/mp4'."),
      bytes: manifest.required('bytes', positive, fault('out_of_range', 'bytes must be positive.')),
      sha256: manifest.required('sha256', digest, fault('invalid_type', 'sha256 must be a lowercase hex digest.')),
    };
    const [recordingStartTime, recordingEndTime] = timeRange(manifest, 'recordingStartTime', 'recordingEndTime');
    const tooShort = fault('out_of_range', 'durationSeconds must be positive.');
    const durationSeconds = manifest.required('durationSeconds', positive, tooShort);
    const sourceAssetId = text(200)(manifest.raw('sourceAssetId'));
    const sourceRelativePath = text(1_000)(manifest.raw('sourceRelativePath'));
    const parentResourceId = text(120)(manifest.raw('parentResourceId'));
    // Either time may be absent without a finding at this point, because a source has no clip. If
    // both are present, the end must still be later than the start.
    const [clipStartTime, clipEndTime] = timeRange(manifest, 'clipStartTime', 'clipEndTime', 'checkOptional');
    // An asset id that its text rule refuses counts as missing too. If `kind` itself was invalid,
    // neither this check nor the next one applies.
    if (head.kind === 'source' && sourceAssetId === undefined) {
      manifest.fail('sourceAssetId', missing('Source videos must record their Data Asset origin.'));
    }
    // One finding at `parentResourceId` stands for all three members, even if only `clipEndTime`
    // is missing.
    if (head.kind === 'derived' && [parentResourceId, clipStartTime, clipEndTime].includes(undefined)) {
      const message = 'Derived videos must record parentResourceId, clipStartTime and clipEndTime.';
      manifest.fail('parentResourceId', missing(message));
    }
    const origin = { sourceAssetId, sourceRelativePath, parentResourceId, clipStartTime, clipEndTime };
    // These members are optional for `complete` because their need depends on `kind`. The two
    // checks above enforce it, so a new kind needs its own check there.
    return complete({ ...head, recordingStartTime, recordingEndTime, durationSeconds, ...origin }, [
      'sourceAssetId',
      'sourceRelativePath',
      'parentResourceId',
      'clipStartTime',
      'clipEndTime',
    ]);
  });
}

/**
 * The caller supplies the message, since catalogs and manifests word the refusal differently.
 */
function mp4(fields: Fields, message: string): 'video/mp4' | undefined {
  return fields.required('mimeType', oneOf(['video/mp4']), fault('unsupported_value', message));
}

/**
 * Combines the length limit and the path check in one rule, so that `required` reports both with
 * the same fault.
 */
function safePath(value: unknown): string | undefined {
  const path = text(1_000)(value);
  return path !== undefined && isSafePath(path) ? path : undefined;
}

/** Both kinds of separators count, and several in a row count as one. */
function isSafePath(path: string): boolean {
  // `C:/a.mp4` needs this test: its parts `C:` and `a.mp4` would pass the check below.
  const hasDrive = /^[A-Za-z]:[\\/]/.test(path);
  // A leading or trailing separator leaves an empty part: `/a` splits into `''` and `a` and is
  // refused. `a//b.mp4` gives just `a` and `b.mp4` and passes.
  return !hasDrive && path.split(/[\\/]+/).every((part) => part !== '' && part !== '.' && part !== '..');
}

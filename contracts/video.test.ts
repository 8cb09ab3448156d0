/*
 * Pins down the rules for video times, for the three kinds of stored video records, and for
 * presenting a video in a scene. The record tests share one table: each row lays a change over a
 * valid record, parses it, and compares the findings in order. The last test calls the reducer
 * directly with scenes that are already valid.
 */
import { expect, test } from 'vitest';
import { parseVideoSceneStructured, reduceVideoScenePresent, type VideoScene, type VideoSceneItem } from './video.ts';
import { parseVideoCatalogStructured, parseVideoResourceManifestStructured } from './video-resources.ts';
import {
  formatVideoTimestamp,
  parseVideoTimestamp,
  recordingIntervalOverlaps,
  videoOffsetSeconds,
} from './video-time.ts';

// Refused dates are found by rolling over: `23:59:60` becomes midnight of the 17th, which no
// longer matches the 16th, while `08:00:60` stays within its day and becomes 08:01. Year `0026`
// fails because `Date.UTC` reads 0 to 99 as 1900 to 1999, so 1926 comes out.
test.each<[string, string | undefined]>([
  ['2026-08-16T08:00:00.057+08:00', '2026-08-16T00:00:00.057Z'],
  ['2024-02-29T08:00:00.5-05:30', '2024-02-29T13:30:00.500Z'],
  ['2026-08-16T08:00:60+08:00', '2026-08-16T00:01:00.000Z'],
  ['2026-08-16T23:59:60+08:00', undefined],
  ['2026-02-31T08:00:00+08:00', undefined],
  ['2026-08-16T24:00:00+08:00', undefined],
  ['0026-08-16T08:00:00+08:00', undefined],
  ['2026-08-16T08:00:00Z', undefined],
  ['2026-08-16T08:00+08:00', undefined],
  ['2026-08-16T08:00:00.0571+08:00', undefined],
  ['2026-08-16T08:00:00+24:00', undefined],
])('the recording time %s is the instant %s', (text, instant) => {
  const time = parseVideoTimestamp(text);
  expect(time && new Date(time.epochMs).toISOString()).toBe(instant);
});

test("times are written in their own time zone, and intervals that only touch don't overlap", () => {
  // The 900 milliseconds must vanish from the written times, not round them up.
  const instant = Date.parse('2026-08-16T00:00:00.900Z');
  expect(formatVideoTimestamp(instant, 480)).toBe('2026-08-16T08:00:00+08:00');
  // 330 minutes split into 5 hours and 30 minutes only without their sign; rounding -5.5 down
  // would give -6.
  expect(formatVideoTimestamp(instant, -330)).toBe('2026-08-15T18:30:00-05:30');
  const [start, end] = ['2026-08-16T08:00:00+08:00', '2026-08-16T09:00:00+08:00'];
  // The arguments are swapped: the recording starts at 09:00 and the time asked for is 08:00,
  // hence -3600.
  expect(videoOffsetSeconds(end, start)).toBe(-3600);
  const startMs = Date.parse(start);
  // The interval ends exactly where the recording starts, and the comparison is strict. One
  // millisecond more, in the next line, is enough to overlap.
  expect(recordingIntervalOverlaps(startMs - 1, startMs, start, end)).toBe(false);
  expect(recordingIntervalOverlaps(startMs - 1, startMs + 1, start, end)).toBe(true);
});

const range = { recordingStartTime: '2026-08-16T08:00:00+08:00', recordingEndTime: '2026-08-16T09:00:00+08:00' };

function video(id: string): VideoSceneItem {
  return { id, videoId: 'v', resourceId: 'r', title: 't', ...range, durationSeconds: 3_600, kind: 'source' };
}

const scene: VideoScene = { schemaVersion: 1, revision: 0, videos: [video('a'), video('b')], activeVideoId: 'a' };
const manifest = {
  schemaVersion: 1,
  resourceId: 'r',
  videoId: 'v',
  kind: 'source',
  relativePath: 'video.mp4',
  mimeType: 'video/mp4',
  bytes: 1,
  sha256: 'a'.repeat(64),
  ...range,
  durationSeconds: 3_600,
  sourceAssetId: 'asset',
};
/**
 * The interval is the largest allowed value, so the unchanged catalog also tests the upper limit.
 */
const metric = { id: 'm', label: 'l', unit: 'u', file: 'm.csv', sampleIntervalSeconds: 86_400 };
/**
 * The doubled separator in `file` is accepted, since several in a row count as one.
 */
const entry = {
  videoId: 'v',
  title: 't',
  startTime: range.recordingStartTime,
  endTime: range.recordingEndTime,
  file: 'a//b.mp4',
  mimeType: 'video/mp4',
  metrics: [metric],
};

const records = {
  scene: { parse: parseVideoSceneStructured, valid: scene },
  manifest: { parse: parseVideoResourceManifestStructured, valid: manifest },
  catalog: { parse: parseVideoCatalogStructured, valid: { schemaVersion: 1, videos: [entry] } },
};

/**
 * Lacks `clipEndTime`, so it is refused as it stands; the row that adds the end has no findings.
 */
const clip = { kind: 'derived', parentResourceId: 'p', clipStartTime: range.recordingStartTime };

// In the last row all three metrics have the id `m`, but only the second is a duplicate. The third
// has an unsafe file and is dropped before ids are compared.
test.each<[keyof typeof records, object, string[]]>([
  ['scene', {}, []],
  ['scene', { compareVideoId: 'b', activeVideoId: 5 }, []],
  ['scene', { compareVideoId: 'a' }, ['unsupported_value videoScene.compareVideoId']],
  ['scene', { activeVideoId: 'c' }, ['unknown_reference videoScene.activeVideoId']],
  ['scene', { videos: [video('a'), video('a')] }, ['duplicate_id videoScene.videos[1].id']],
  [
    'scene',
    {
      schemaVersion: '1',
      videos: [video('a'), { ...video('b'), title: '', initialSeekSeconds: -1, recordingEndTime: 'x', kind: 'clip' }],
    },
    [
      'unknown_schema_version videoScene.schemaVersion',
      'missing_text_field videoScene.videos[1].title',
      'invalid_type videoScene.videos[1].recordingEndTime',
      'out_of_range videoScene.videos[1].initialSeekSeconds',
      'unsupported_value videoScene.videos[1].kind',
    ],
  ],
  ['manifest', {}, []],
  ['manifest', { ...clip, clipEndTime: range.recordingEndTime }, []],
  ['manifest', { sourceAssetId: undefined }, ['missing_required_field videoManifest.sourceAssetId']],
  ['manifest', clip, ['missing_required_field videoManifest.parentResourceId']],
  ['manifest', { relativePath: '../video.mp4' }, ['unsupported_value videoManifest.relativePath']],
  ['manifest', { recordingEndTime: range.recordingStartTime }, ['out_of_range videoManifest.recordingEndTime']],
  ['catalog', {}, []],
  [
    'catalog',
    {
      videos: [
        { ...entry, file: 'C:/a.mp4' },
        { ...entry, file: '\\a.mp4', metrics: {} },
        { ...entry, videoId: 'w', metrics: [metric, metric, { ...metric, file: 'a/../b', sampleIntervalSeconds: 0 }] },
      ],
    },
    [
      'unsafe_value videoCatalog.videos[0].file',
      'unsafe_value videoCatalog.videos[1].file',
      'invalid_type videoCatalog.videos[1].metrics',
      'duplicate_id videoCatalog.videos[1].videoId',
      'duplicate_id videoCatalog.videos[2].metrics[1].id',
      'unsafe_value videoCatalog.videos[2].metrics[2].file',
      'out_of_range videoCatalog.videos[2].metrics[2].sampleIntervalSeconds',
    ],
  ],
])('a %s with %j has the findings %j', (name, change, expected) => {
  const { parse, valid } = records[name];
  // The spread is shallow: a changed `videos` replaces the whole list, and an explicit `undefined`
  // hides the valid value.
  const value = { ...valid, ...change };
  const result = parse(value);
  expect(result.diagnostics.map(({ code, path }) => `${code} ${path}`)).toEqual(expected);
  // An accepted result must survive a second parse unchanged. It is compared with the first
  // result, not with the input, because parsing may alter a value, as with `activeVideoId: 5`.
  if (expected.length === 0) expect(parse(result.value).value).toEqual(result.value);
  else expect(result.value).toBeUndefined();
});

test('a full scene drops the video presented longest ago, but never one that it is showing', () => {
  const full = { ...scene, videos: ['a', 'b', 'c', 'd', 'e', 'f'].map(video) };
  const ids = (next: VideoScene) => [next.videos.map(({ id }) => id).join(''), next.activeVideoId, next.compareVideoId];
  // `a` is the oldest but stays active during a comparison, so `b` has to go.
  expect(ids(reduceVideoScenePresent(full, video('g'), { compare: true }))).toEqual(['acdefg', 'a', 'g']);
  // Without `compare`, `g` takes over as the active video, which frees `a` to be dropped.
  expect(ids(reduceVideoScenePresent(full, video('g')))).toEqual(['bcdefg', 'g', undefined]);
  // A video that is already in the scene moves to the end and nothing is dropped. It becomes
  // active, so it can't remain the comparison as well.
  expect(ids(reduceVideoScenePresent({ ...full, compareVideoId: 'b' }, video('b')))).toEqual([
    'acdefb',
    'b',
    undefined,
  ]);
  // With no active video there is nothing to compare with, so `b` becomes active despite
  // `compare`.
  expect(ids(reduceVideoScenePresent({ ...scene, activeVideoId: undefined }, video('b'), { compare: true }))).toEqual([
    'ab',
    'b',
    undefined,
  ]);
});

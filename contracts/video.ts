/*
 * Validates the videos on the canvas and works out the next scene when another video is presented.
 * An envelope parse reads its own version and revision and hands the nested scene to the scene
 * parser, which reads the items first and then checks that the active and compared ids refer to
 * them. Required members that fail leave a finding, while several optional ones are read without
 * one and just count as absent. The reducer is a pure function: it returns a new scene with the
 * next revision and leaves its input unchanged.
 */
import { asRecord } from './common.ts';
import type { ContractDiagnostic, ParseResult } from './diagnostic.ts';
import {
  complete,
  type Fields,
  type Findings,
  fault,
  finite,
  list,
  oneOf,
  parse,
  positive,
  present,
  record,
  shown,
  text,
} from './parser-kit.ts';
import { distinctRecords, schemaVersion, timeRange, VIDEO_KINDS, type VideoKind } from './video-rules.ts';

/** The videos that a conversation shows, as the result of a video tool passes them to the canvas. */

export const VIDEO_SCENE_SCHEMA_VERSION = 1;
/**
 * Applied when a video is presented. The parsers here don't compare the number of items with it.
 */
export const VIDEO_SCENE_MAX_ITEMS = 6;

/**
 * `durationSeconds` must be positive, and `initialSeekSeconds`, if present, zero or more.
 * References within a scene use `id`; `videoId` plays no part in them.
 */
export interface VideoSceneItem {
  id: string;
  videoId: string;
  resourceId: string;
  title: string;
  cameraId?: string;
  recordingStartTime: string;
  recordingEndTime: string;
  durationSeconds: number;
  initialSeekSeconds?: number;
  kind: VideoKind;
}

export interface VideoScene {
  schemaVersion: typeof VIDEO_SCENE_SCHEMA_VERSION;
  revision: number;
  /** Sorted by when they were last presented, the latest at the end. No id occurs twice. */
  videos: VideoSceneItem[];
  /**
   * Holds the `id` of an entry in `videos`, not its `videoId`. The same goes for `compareVideoId`,
   * which must also differ from this one.
   */
  activeVideoId?: string;
  /** The video beside the active one. */
  compareVideoId?: string;
}

export interface VideoEnvelope {
  schemaVersion: typeof VIDEO_SCENE_SCHEMA_VERSION;
  revision: number;
  scene: VideoScene;
}

/** Two positions in the same recording are two items. */
export function videoSceneItemId(resourceId: string, initialSeekSeconds = 0): string {
  // Rounds to whole seconds, so 12.6 and 13.2 both give `r@13` for the resource `r`. Zero or no
  // position gives plain `r`.
  return initialSeekSeconds > 0 ? `${resourceId}@${Math.round(initialSeekSeconds)}` : resourceId;
}

export function parseVideoEnvelopeStructured(
  value: unknown,
  diagnostics?: ContractDiagnostic[],
): ParseResult<VideoEnvelope> {
  return parse((findings) => {
    // The object literal below is evaluated completely before `complete` sees it, so a bad
    // revision doesn't keep the scene from being examined. Findings in the scene are located from
    // `videoScene`, not from `video`.
    const invalid = fault('invalid_type', 'Video envelope must be an object.');
    const envelope = record(value, 'video', findings, invalid);
    return (
      envelope &&
      complete({
        schemaVersion: schemaVersion(envelope, VIDEO_SCENE_SCHEMA_VERSION, 'video envelope'),
        revision: revision(envelope),
        scene: parseVideoSceneStructured(envelope.raw('scene'), findings.list).value,
      })
    );
  }, diagnostics);
}

/** Returns the envelope in the details of a tool result. */
export function getVideoSceneFromToolResult(message: unknown): VideoEnvelope | undefined {
  // Drops the diagnostics, so a result without a video and one with an invalid video both come
  // back as undefined.
  return parseVideoEnvelopeStructured(asRecord(asRecord(message)?.details)?.video).value;
}

export function parseVideoSceneStructured(value: unknown, diagnostics?: ContractDiagnostic[]): ParseResult<VideoScene> {
  return parse((findings) => {
    const scene = record(value, 'videoScene', findings, fault('invalid_type', 'Video scene must be an object.'));
    if (!scene) return undefined;
    const members = {
      schemaVersion: schemaVersion(scene, VIDEO_SCENE_SCHEMA_VERSION, 'video scene'),
      revision: revision(scene),
      videos: sceneItems(scene),
      activeVideoId: shownVideo(scene, 'activeVideoId'),
      compareVideoId: shownVideo(scene, 'compareVideoId'),
    };
    // Has to run after the items are read. If `videos` itself was unreadable, an id that is set
    // gets this finding as well.
    for (const key of ['activeVideoId', 'compareVideoId'] as const) {
      const id = members[key];
      if (id !== undefined && !members.videos?.some((video) => video.id === id)) {
        scene.fail(key, fault('unknown_reference', `${key} does not reference a scene item.`));
      }
    }
    // The test for undefined is needed because a scene with neither id would otherwise count as
    // comparing a video with itself.
    if (members.compareVideoId !== undefined && members.compareVideoId === members.activeVideoId) {
      scene.fail('compareVideoId', fault('unsupported_value', 'compareVideoId must differ from activeVideoId.'));
    }
    return complete(members, ['activeVideoId', 'compareVideoId']);
  }, diagnostics);
}

export function parseVideoScene(
  value: unknown,
): { ok: true; value: VideoScene } | { ok: false; diagnostics: ContractDiagnostic[] } {
  // Success depends on whether there is a value. Diagnostics are passed on only for a refusal.
  const { value: scene, diagnostics } = parseVideoSceneStructured(value);
  return scene ? { ok: true, value: scene } : { ok: false, diagnostics };
}

/** `path` is the item's place in the caller's value. */
export function parseVideoSceneItemStructured(
  value: unknown,
  path: string,
  diagnostics?: ContractDiagnostic[],
): ParseResult<VideoSceneItem> {
  return parse((findings) => readSceneItem(value, path, findings), diagnostics);
}

/** Returns the scene after presenting a video: as the active one or, with `compare`, beside it. */
export function reduceVideoScenePresent(
  scene: VideoScene,
  presented: VideoSceneItem,
  { compare = false }: { compare?: boolean } = {},
): VideoScene {
  // Comparing needs another video that is already active. Without one, or when the active video
  // itself is presented, `compare` has no effect and the presented video is the active one.
  const isBeside = compare && scene.activeVideoId !== undefined && scene.activeVideoId !== presented.id;
  const activeVideoId = isBeside ? scene.activeVideoId : presented.id;
  const compareVideoId = isBeside ? presented.id : scene.compareVideoId;

  // Removing the old entry before appending moves a video that is presented again to the end and
  // keeps ids unique.
  const videos = [...scene.videos.filter(({ id }) => id !== presented.id), presented];
  // The two shown videos can't be dropped. The rest are in order of presentation, so the slice
  // takes the oldest: six items plus a new one make seven, and one goes.
  const replaceable = videos.filter(({ id }) => id !== activeVideoId && id !== compareVideoId);
  const dropped = replaceable.slice(0, Math.max(0, videos.length - VIDEO_SCENE_MAX_ITEMS));
  // Presenting the compared video as the active one would leave both ids equal, so the comparison
  // ends. It also ends if its id isn't among the videos.
  const isCompared = compareVideoId !== activeVideoId && videos.some(({ id }) => id === compareVideoId);
  return {
    schemaVersion: VIDEO_SCENE_SCHEMA_VERSION,
    revision: scene.revision + 1,
    videos: videos.filter((video) => !dropped.includes(video)),
    ...present({ activeVideoId, compareVideoId: isCompared ? compareVideoId : undefined }),
  };
}

function sceneItems(scene: Fields): VideoSceneItem[] | undefined {
  const videos = scene.required('videos', list, fault('missing_required_field', 'videos must be an array.'));
  const items = { read: readSceneItem, idKey: 'id', idName: 'video scene item id' } as const;
  return videos && distinctRecords(videos, scene.at('videos'), scene.findings, items);
}

function readSceneItem(value: unknown, path: string, findings: Findings): VideoSceneItem | undefined {
  const item = record(value, path, findings, fault('invalid_type', 'Video scene item must be an object.'));
  if (!item) return undefined;
  // `cameraId` is read without a fault, so an unusable value is left out of the item instead of
  // refusing it.
  const head = {
    id: item.required('id', text(120), fault('missing_required_field', 'Video scene item id is required.')),
    videoId: item.required('videoId', text(120), fault('missing_required_field', 'videoId is required.')),
    resourceId: item.required('resourceId', text(120), fault('missing_required_field', 'resourceId is required.')),
    title: item.required('title', text(300), fault('missing_text_field', 'title is required.')),
    cameraId: text(120)(item.raw('cameraId')),
  };
  const [recordingStartTime, recordingEndTime] = timeRange(item, 'recordingStartTime', 'recordingEndTime');
  const tooShort = fault('out_of_range', 'durationSeconds must be positive.');
  const durationSeconds = item.required('durationSeconds', positive, tooShort);
  // Read without a lower bound, because a negative number has to reach the next check to be
  // reported. With a bound it would look like an absent value.
  const initialSeekSeconds = finite()(item.raw('initialSeekSeconds'));
  if (initialSeekSeconds !== undefined && initialSeekSeconds < 0) {
    item.fail('initialSeekSeconds', fault('out_of_range', 'initialSeekSeconds cannot be negative.'));
  }
  const unknownKind = { code: 'unsupported_value', message: "kind must be 'source' or 'derived'.", received: shown };
  const kind = item.required('kind', oneOf(VIDEO_KINDS), unknownKind);
  return complete({ ...head, recordingStartTime, recordingEndTime, durationSeconds, initialSeekSeconds, kind }, [
    'cameraId',
    'initialSeekSeconds',
  ]);
}

function revision(fields: Fields): number | undefined {
  const invalid = fault('missing_required_field', 'revision must be a non-negative number.');
  return fields.required('revision', finite(0), invalid);
}

/**
 * An unusable id reads as undefined, as if no video were shown there, and leaves no finding. The
 * limit equals that of item ids.
 */
function shownVideo(scene: Fields, key: string): string | undefined {
  return text(120)(scene.raw(key));
}

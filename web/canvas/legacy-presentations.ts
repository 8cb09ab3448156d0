/*
 * Wraps map and video envelopes in the canvas presentation format, so that the canvas can treat
 * them like any other presentation. Each builder spreads the shared protocol head, makes a
 * prefixed id from the caller's key, and passes the envelope on as payload. The resources that a
 * view needs are listed as capabilities at the envelope's revision. The id prefix is the only mark
 * by which such a presentation is recognized later.
 */
import type { CanvasPresentation } from '../../contracts/canvas.ts';
import { GEO_CANVAS_ADAPTER_ID, VIDEO_CANVAS_ADAPTER_ID } from '../../contracts/canvas-document.ts';
import type { VisualizationEnvelope } from '../../contracts/geo.ts';
import { CANVAS_PRESENTATION_PROTOCOL, CANVAS_PRESENTATION_VERSION } from '../../contracts/version.ts';
import type { VideoEnvelope, VideoSceneItem } from '../../contracts/video.ts';

/**
 * Reads maps and videos in the form used before tools could present on the canvas. Some tools still use it. `key`
 * identifies the tool result. Users can't attach these views to a prompt.
 */

const LEGACY = 'legacy:';

/**
 * Works on the id alone, so both builders below must keep the prefix at its very start, as in
 * "legacy:k1:geo".
 */
export function isLegacyPresentation({ presentationId }: CanvasPresentation): boolean {
  return presentationId.startsWith(LEGACY);
}

/**
 * Without a scene there are no sources, so the resource list is empty and the operation becomes
 * "clear". The view id depends on the visualization and not on the key, so results about the same
 * visualization share one view.
 */
export function geoPresentation(key: string, envelope: VisualizationEnvelope): CanvasPresentation {
  const { visualizationId, revision, scene, summary, generatedAt } = envelope;
  // Only sources of type "geojson-resource" have a resource to request; the others add nothing to
  // the list.
  const resources = scene?.sources.flatMap((source) =>
    source.type === 'geojson-resource' ? capability('com.orbanquel.geo', source.resourceId, revision) : [],
  );
  return {
    ...HEAD,
    presentationId: `${LEGACY}${key}:geo`,
    adapterId: GEO_CANVAS_ADAPTER_ID,
    kind: 'geo',
    viewId: `geo:${visualizationId}`,
    revision,
    operation: operationOf(envelope),
    title: summary.title,
    resources: resources ?? [],
    payload: envelope,
    generatedAt,
  };
}

/**
 * The order matters: a missing scene wins over a requested focus. With a scene and no focus,
 * revision 1 gives "present" and revision 4 gives "update".
 */
function operationOf({ scene, operation, revision }: VisualizationEnvelope): CanvasPresentation['operation'] {
  if (!scene) return 'clear';
  if (operation === 'focus') return 'focus';
  return revision === 1 ? 'present' : 'update';
}

/**
 * Makes the presentation of one video, so a scene with three videos takes three calls, each with
 * its own item. Every result still lists the resources of all videos in the scene. A start
 * position of 0 seconds also yields a target, because only undefined leaves it out.
 */
export function videoPresentation(key: string, envelope: VideoEnvelope, item: VideoSceneItem): CanvasPresentation {
  const { revision, scene } = envelope;
  // The comparison is taken out here, because the payload gets it back only for the active video.
  const { compareVideoId, ...others } = scene;
  // With active video "a" compared to "b", the presentation of "a" keeps the comparison, while
  // that of "b" names "b" as active and has none.
  const compared = item.id === scene.activeVideoId && compareVideoId !== undefined ? { compareVideoId } : {};
  const { initialSeekSeconds: seconds } = item;
  return {
    ...HEAD,
    presentationId: `${LEGACY}${key}:video:${item.id}`,
    adapterId: VIDEO_CANVAS_ADAPTER_ID,
    kind: 'video',
    viewId: videoViewId(item),
    revision,
    operation: 'present',
    title: item.title,
    resources: scene.videos.map(({ resourceId }) => capability('com.orbanquel.video', resourceId, revision)),
    payload: { ...envelope, scene: { ...others, ...compared, activeVideoId: item.id } },
    ...(seconds !== undefined && { target: { kind: 'offset', seconds } }),
    generatedAt: '1970-01-01T00:00:00Z',
  };
}

/**
 * Depends on the item's id alone, so the same video keeps its view across tool results and
 * revisions.
 */
export function videoViewId({ id }: VideoSceneItem): string {
  return `video:${id}`;
}

const HEAD = { protocol: CANVAS_PRESENTATION_PROTOCOL, version: CANVAS_PRESENTATION_VERSION } as const;

function capability(moduleId: string, resourceId: string, revision: number) {
  return { scope: 'capability' as const, moduleId, resourceId, revision };
}

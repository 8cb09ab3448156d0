import type { CanvasPresentation } from '../../contracts/canvas.ts';
import { CAD_CANVAS_ADAPTER_ID, parseCadCanvasPayload, parseCadCanvasTarget } from '../../contracts/canvas-cad.ts';
import {
  DOCUMENT_CANVAS_ADAPTER_ID,
  type DocumentCanvasTarget,
  GEO_CANVAS_ADAPTER_ID,
  parseDocumentCanvasPayload,
  parseDocumentCanvasTarget,
  VIDEO_CANVAS_ADAPTER_ID,
} from '../../contracts/canvas-document.ts';
import { parseGeoCanvasTarget, parseVideoCanvasTarget, type VideoCanvasTarget } from '../../contracts/canvas-media.ts';
import type { CitationLocator } from '../../contracts/citation.ts';
import { parseVisualizationEnvelope } from '../../contracts/geo.ts';
import { present } from '../../contracts/parser-kit.ts';
import { parseVideoEnvelopeStructured, type VideoSceneItem } from '../../contracts/video.ts';
import { videoOffsetSeconds } from '../../contracts/video-time.ts';
import { joinWorkspacePath } from '../shared/documents.ts';
import type { CadView, CanvasView, DocumentView, GeoView, VideoView } from './canvas-view.ts';

/** The conversation, and the workspace that contains its files. */
export interface ViewContext {
  readonly sessionId: string;
  readonly cwd: string;
}

/** Makes a view from a presentation. Returns nothing if the presentation clears the view or can't be shown. */
export interface CanvasAdapter<Kind extends CanvasView['kind'] = CanvasView['kind']> {
  readonly adapterId: string;
  readonly kind: Kind;
  reduce(
    previous: CanvasView | undefined,
    presentation: CanvasPresentation,
    context: ViewContext | undefined,
  ): CanvasView | undefined;
}

const CITATION_MODULE_ID = 'com.orbanquel.citation';

const adapters: { readonly [Kind in CanvasView['kind']]: CanvasAdapter<Kind> } = {
  document: { adapterId: DOCUMENT_CANVAS_ADAPTER_ID, kind: 'document', reduce: unlessCleared(reduceDocument) },
  geo: { adapterId: GEO_CANVAS_ADAPTER_ID, kind: 'geo', reduce: unlessCleared(reduceGeo) },
  video: { adapterId: VIDEO_CANVAS_ADAPTER_ID, kind: 'video', reduce: unlessCleared(reduceVideo) },
  cad: { adapterId: CAD_CANVAS_ADAPTER_ID, kind: 'cad', reduce: unlessCleared(reduceCad) },
};

const canvasAdapterRegistry: readonly CanvasAdapter[] = Object.values(adapters);

export function canvasAdapterFor(adapterId: string): CanvasAdapter | null {
  return canvasAdapterRegistry.find((adapter) => adapter.adapterId === adapterId) ?? null;
}

function unlessCleared(reduce: CanvasAdapter['reduce']): CanvasAdapter['reduce'] {
  return (previous, presentation, context) =>
    presentation.operation === 'clear' ? undefined : reduce(previous, presentation, context);
}

function reduceDocument(
  previous: CanvasView | undefined,
  canvas: CanvasPresentation,
  context: ViewContext | undefined,
): DocumentView | undefined {
  const payload = parseDocumentCanvasPayload(canvas.payload);
  const target = readTarget(canvas, parseDocumentCanvasTarget);
  if (!context || !payload || target === 'invalid') return undefined;
  const { source, format } = payload;
  const [resource] = canvas.resources;
  if (resource?.scope === 'capability') {
    const isCited = resource.moduleId === CITATION_MODULE_ID && resource.resourceId === source?.sourceVersionId;
    if (!isCited) return undefined;
  }
  const path = resource?.scope === 'session-file' ? joinWorkspacePath(resource.path, context.cwd) : payload.path;
  if (!path) return undefined;
  const navigationId = previous?.kind === 'document' ? previous.navigationId : 0;
  return {
    ...head(canvas),
    kind: 'document',
    sessionId: context.sessionId,
    path,
    format,
    navigationId: target ? navigationId + 1 : navigationId,
    revision: canvas.revision,
    ...present({ source, canvasTarget: target, locator: target && locatorOf(target) }),
  };
}

function locatorOf(target: DocumentCanvasTarget): CitationLocator | undefined {
  if (target.kind === 'page') return { kind: 'document', page: target.number };
  if (target.kind === 'locator') {
    const { page, section, nodeId } = target;
    return { kind: 'document', ...present({ page, section, nodeId }) };
  }
  if (target.kind !== 'rows') return undefined;
  const { start, end, columns } = target;
  return { kind: 'table', rowStart: start, ...present({ rowEnd: end, columns }) };
}

function reduceGeo(_: CanvasView | undefined, canvas: CanvasPresentation): GeoView | undefined {
  const envelope = parseVisualizationEnvelope(canvas.payload);
  const target = readTarget(canvas, parseGeoCanvasTarget);
  if (!envelope?.scene || target === 'invalid') return undefined;
  const view = target && ({ mode: 'bounds', bounds: target.bounds } as const);
  const shown = view ? { ...envelope, scene: { ...envelope.scene, view } } : envelope;
  return { ...head(canvas), kind: 'geo', envelope: shown };
}

function reduceVideo(previous: CanvasView | undefined, canvas: CanvasPresentation): VideoView | undefined {
  const scene = parseVideoEnvelopeStructured(canvas.payload).value?.scene;
  const target = readTarget(canvas, parseVideoCanvasTarget);
  const item = scene?.videos.find(({ id }) => id === scene.activeVideoId) ?? scene?.videos.at(-1);
  if (!scene || !item || target === 'invalid') return undefined;
  const initialSeekSeconds = target && seekOf(target, item);
  const isOutside =
    initialSeekSeconds !== undefined && !(initialSeekSeconds >= 0 && initialSeekSeconds <= item.durationSeconds);
  if (isOutside) return undefined;
  const compareItem = scene.videos.find(({ id }) => id === scene.compareVideoId);
  // A scene lists all videos, and only the last one has just been presented.
  const { id: presented } = scene.videos.at(-1) ?? item;
  return {
    ...head(canvas),
    kind: 'video',
    item: { ...item, ...present({ initialSeekSeconds }) },
    revision: canvas.revision,
    presentedBy: { ...(previous?.kind === 'video' && previous.presentedBy), [presented]: canvas.presentationId },
    ...present({ compareItem }),
  };
}

function seekOf(target: VideoCanvasTarget, { recordingStartTime }: VideoSceneItem): number | undefined {
  return target.kind === 'offset' ? target.seconds : videoOffsetSeconds(recordingStartTime, target.at);
}

function reduceCad(_: CanvasView | undefined, canvas: CanvasPresentation): CadView | undefined {
  const isShown = parseCadCanvasPayload(canvas.payload) && readTarget(canvas, parseCadCanvasTarget) !== 'invalid';
  if (!isShown) return undefined;
  const { title, revision } = canvas;
  // The first revision keeps the name of the file that the drawing was opened from. Later ones show their number.
  const name = ` · r${revision}`;
  const isNamed = revision === 1 || title.endsWith(name);
  return { ...head(canvas), title: isNamed ? title : title + name, kind: 'cad', revision };
}

function head(canvas: CanvasPresentation) {
  return { id: canvas.viewId, title: canvas.title, canvas };
}

function readTarget<Target>(
  { target }: CanvasPresentation,
  parse: (value: unknown) => Target | undefined,
): Target | 'invalid' | undefined {
  return target === undefined ? undefined : (parse(target) ?? 'invalid');
}

import { type CanvasPresentation, getCanvasPresentationFromToolResult } from '../../contracts/canvas.ts';
import { CAD_CANVAS_ADAPTER_ID } from '../../contracts/canvas-cad.ts';
import { asRecord } from '../../contracts/common.ts';
import { getVisualizationFromToolResult } from '../../contracts/geo.ts';
import { getVideoSceneFromToolResult } from '../../contracts/video.ts';
import type { ToolExecutions } from '../runtime/tool-execution-store.ts';
import type { TranscriptEntry } from '../runtime/transcript.ts';
import { canvasAdapterFor, type ViewContext } from './canvas-adapters.ts';
import type { CanvasView } from './canvas-view.ts';
import { geoPresentation, videoPresentation, videoViewId } from './legacy-presentations.ts';

export interface DerivedCanvasViews {
  /** In the order in which they first appeared. */
  readonly views: readonly CanvasView[];
  /** The last presentation that created, changed or cleared a view. */
  readonly presentation: { readonly key: string; readonly id: string } | null;
  /** The last presentation of each view. */
  readonly presented: Readonly<Record<string, string>>;
  /** The time at which each cleared view was cleared. */
  readonly cleared?: Readonly<Record<string, string>>;
}

/** Something that a tool result presents. */
interface Presented {
  /** Empty for what is only listed along with something else. */
  readonly key: string;
  readonly presentation: CanvasPresentation;
}

interface PresentedResult {
  readonly key: string;
  readonly geo: Presented | undefined;
  readonly video:
    | { readonly revision: number; readonly items: readonly Presented[]; readonly front: string }
    | undefined;
  readonly canvas: Presented | undefined;
}

/**
 * The views are derived again after every change to a conversation. Results never change, so each is read only once,
 * and unchanged views stay the same objects.
 */
const presentedResults = new WeakMap<object, PresentedResult>();
const reducedViews = new WeakMap<
  CanvasPresentation,
  { readonly previous: CanvasView | undefined; readonly place: string; readonly view: CanvasView | undefined }
>();

/**
 * Returns the views that a conversation's tools have made, from its history and from results that aren't part of it
 * yet.
 */
export function deriveCanvasViews(
  entries: readonly TranscriptEntry[],
  executions: ToolExecutions | undefined,
  context?: ViewContext,
): DerivedCanvasViews {
  const derivation = new Derivation(context);
  const recorded = new Set<string>();
  for (const [index, { id, message }] of entries.entries()) {
    if (!message || message.isError === true) continue;
    const { toolCallId } = message;
    if (toolCallId) recorded.add(toolCallId);
    derivation.add(message, toolCallId || id || String(index));
  }
  for (const { toolCallId, status, isError, result } of executions?.values() ?? []) {
    if (status === 'completed' && !isError && !recorded.has(toolCallId)) derivation.add(result, toolCallId);
  }
  return derivation.result();
}

class Derivation {
  private readonly context: ViewContext | undefined;
  private readonly place: string;
  private readonly views = new Map<string, CanvasView>();
  /** The place in time of the latest presentation of each view, whether it was shown or not. */
  private readonly latest = new Map<string, number>();
  private readonly cleared = new Map<string, string>();
  /** All videos of a conversation share one revision count. */
  private videoRevision = -1;
  private last: DerivedCanvasViews['presentation'] = null;
  private readonly presented: Record<string, string> = {};

  constructor(context: ViewContext | undefined) {
    this.context = context;
    this.place = JSON.stringify([context?.sessionId, context?.cwd]);
  }

  add(result: unknown, key: string): void {
    const { geo, video, canvas } = readResult(result, key) ?? {};
    if (geo) this.apply(geo);
    if (video && video.revision >= this.videoRevision) {
      this.videoRevision = video.revision;
      for (const item of video.items) this.apply(item);
      if (video.items.length > 0) this.last = { key: `${key}:video:${video.revision}`, id: video.front };
    }
    if (canvas) this.apply(canvas);
  }

  result(): DerivedCanvasViews {
    const cleared = this.cleared.size > 0 ? { cleared: Object.fromEntries(this.cleared) } : {};
    return { views: [...this.views.values()], presentation: this.last, presented: this.presented, ...cleared };
  }

  private apply({ key, presentation }: Presented): void {
    const { viewId, operation, generatedAt } = presentation;
    const time = timeOf(presentation);
    if (time < (this.latest.get(viewId) ?? time)) return;
    this.latest.set(viewId, time);
    const view = this.reduce(presentation);
    if (view) {
      this.views.set(viewId, view);
      this.cleared.delete(viewId);
    } else if (operation === 'clear' && isKnown(presentation)) {
      this.views.delete(viewId);
      this.cleared.set(viewId, generatedAt);
    } else {
      return;
    }
    this.last = { key, id: viewId };
    this.presented[viewId] = key || (this.presented[viewId] ?? '');
  }

  private reduce(presentation: CanvasPresentation): CanvasView | undefined {
    if (!isKnown(presentation)) return undefined;
    const previous = this.views.get(presentation.viewId);
    const reduced = reducedViews.get(presentation);
    if (reduced && reduced.previous === previous && reduced.place === this.place) return reduced.view;
    const view = canvasAdapterFor(presentation.adapterId)?.reduce(previous, presentation, this.context);
    reducedViews.set(presentation, { previous, place: this.place, view });
    return view;
  }
}

/**
 * Revisions tell the order, except for drawings: after a move to another workspace, a drawing of the same name may have
 * fewer of them.
 */
function timeOf({ adapterId, revision, generatedAt }: CanvasPresentation): number {
  return adapterId === CAD_CANVAS_ADAPTER_ID ? Date.parse(generatedAt) : revision;
}

function isKnown({ adapterId, kind }: CanvasPresentation): boolean {
  return canvasAdapterFor(adapterId)?.kind === kind;
}

function readResult(result: unknown, key: string): PresentedResult | undefined {
  const details = asRecord(asRecord(result)?.details);
  if (!details) return undefined;
  const known = presentedResults.get(details);
  if (known?.key === key) return known;

  const envelope = getVisualizationFromToolResult(result);
  const canvas = getCanvasPresentationFromToolResult(result);
  const read = {
    key,
    geo: envelope && { key: `${key}:geo:${envelope.revision}`, presentation: geoPresentation(key, envelope) },
    video: readVideos(result, key),
    canvas: canvas && { key: `canvas:${canvas.presentationId}`, presentation: canvas },
  };
  presentedResults.set(details, read);
  return read;
}

function readVideos(result: unknown, key: string): PresentedResult['video'] {
  const envelope = getVideoSceneFromToolResult(result);
  if (!envelope) return undefined;
  const { revision, scene } = envelope;
  const front = scene.videos.find(({ id }) => id === scene.activeVideoId) ?? scene.videos.at(-1);
  const items = scene.videos.map((item) => ({
    // Each result has all videos, and presents only the one in front.
    key: item === front ? `${key}:video:${revision}` : '',
    presentation: videoPresentation(key, envelope, item),
  }));
  return { revision, items, front: front ? videoViewId(front) : '' };
}

import { CAD_MAX_INPUT_BYTES } from '../../contracts/cad/cad-types.ts';
import { HANDLE, LAYER_NAME } from '../../contracts/cad/cad-validation.ts';
import type { CanvasPresentation } from '../../contracts/canvas.ts';
import {
  CAD_CANVAS_MAX_HANDLES,
  CAD_CANVAS_MAX_LAYERS,
  type CadCanvasSelection,
  type CadCanvasTarget,
  parseCadCanvasPayload,
  parseCadCanvasTarget,
} from '../../contracts/canvas-cad.ts';
import { rawFileUrl } from '../runtime/addresses.ts';
import { sha256Hex } from '../runtime/identity.ts';
import { CadViewer, type LayerState } from './cad-viewer.ts';

/**
 * The page's only drawing viewer, lent to the panel in front. It keeps drawings open, so that returning to one is
 * immediate, and remembers the view of each.
 */

/** A revision of a drawing, shown in one of the canvas's views. */
interface CadViewSource {
  readonly conversationId: string;
  readonly viewId: string;
  readonly canvas: CanvasPresentation;
}

interface SavedView {
  /** Undefined if the drawing was shown as a whole. */
  readonly target: CadCanvasTarget | undefined;
  readonly layers: readonly LayerState[];
}

/** Long enough for one panel to replace another without losing the viewer. */
const DESTROY_AFTER_MS = 300;
/** Stands out on every sheet and from the usual line colours. */
const SELECTION_COLOR = [0.07, 0.4, 0.9] as const;

let viewer: CadViewer | undefined;
let users = 0;
let destroyTimer: number | undefined;
let loads: Promise<unknown> = Promise.resolve();
let attached: { host: HTMLElement; source: CadViewSource; isReady: boolean } | undefined;
const savedViews = new Map<string, SavedView>();

/** Keeps the viewer alive until the returned function is called. */
export function retainCadViewer(): () => void {
  users += 1;
  clearTimeout(destroyTimer);
  return () => {
    users -= 1;
    if (users > 0) return;
    destroyTimer = window.setTimeout(async () => {
      // Wait for a drawing that is still loading.
      if (users === 0) await loads.catch(() => {});
      if (users === 0) destroyCadViewer();
    }, DESTROY_AFTER_MS);
  };
}

function destroyCadViewer(): void {
  viewer?.element.remove();
  viewer?.destroy();
  viewer = undefined;
  attached = undefined;
  savedViews.clear();
}

/** Returns the viewer if this panel has it. */
export function cadViewerFor(host: HTMLElement | null): CadViewer | undefined {
  return host && attached?.host === host && viewer && host.contains(viewer.element) ? viewer : undefined;
}

/** Takes the viewer out of a panel and remembers the drawing's view. */
export function detachCadViewer(host: HTMLElement | null): void {
  const own = cadViewerFor(host);
  if (own && attached?.isReady) {
    savedViews.set(viewKey(attached.source), {
      target: own.isFitted ? undefined : cadViewportContext(own, attached.source.canvas),
      layers: own.layers,
    });
  }
  if (attached?.host === host) attached = undefined;
  if (viewer && host?.contains(viewer.element)) viewer.element.remove();
}

/** Shows a drawing in a panel. Drawings load one after another, and an aborted load stops at its next step. */
export function loadDrawing(
  host: HTMLElement,
  source: CadViewSource,
  signal: AbortSignal,
  isForced = false,
): Promise<CadViewer> {
  const load = loads.then(
    () => loadNow(host, source, signal, isForced),
    () => loadNow(host, source, signal, isForced),
  );
  loads = load.catch(() => {});
  return load;
}

async function loadNow(
  host: HTMLElement,
  source: CadViewSource,
  signal: AbortSignal,
  isForced: boolean,
): Promise<CadViewer> {
  signal.throwIfAborted();
  const payload = parseCadCanvasPayload(source.canvas.payload);
  if (!payload) throw new Error('CAD Canvas payload is invalid.');
  viewer ??= newViewer();
  const shown = viewer;
  if (attached) detachCadViewer(attached.host);
  host.append(shown.element);
  attached = { host, source, isReady: false };
  try {
    const title = drawingTitle(source, payload.sha256);
    if (isForced) shown.close(title);
    const isOpen = shown.activate(title);
    if (!isOpen) {
      const bytes = await fetchDrawing(rawFileUrl(source.conversationId, payload.path), payload.sha256, signal);
      await shown.openBytes(title, bytes, signal);
    }
    signal.throwIfAborted();
    closeEarlier(shown, source, title);
    shown.setColors(sheetColors(host));
    restoreView(shown, source);
    shown.clearSelection();
    if (attached?.host === host) attached.isReady = true;
    return shown;
  } catch (error) {
    if (attached?.host === host) {
      attached = undefined;
      shown.element.remove();
    }
    throw error;
  }
}

function newViewer(): CadViewer {
  const created = new CadViewer();
  created.element.className = 'cad-canvas-host';
  created.element.role = 'img';
  created.element.ariaLabel = 'CAD drawing';
  return created;
}

/** Fetches exactly the revision that the agent presented, and fails if the file is a different one. */
async function fetchDrawing(url: string, sha256: string, signal: AbortSignal): Promise<Uint8Array<ArrayBuffer>> {
  const response = await fetch(url, { cache: 'no-store', signal });
  if (response.status === 404) throw new Error('The file of this drawing isn’t in the cad folder of this workspace.');
  if (!response.ok) throw new Error(`CAD file request failed (${response.status}).`);
  const tooLarge = new Error('CAD drawing exceeds 50 MiB.');
  if (Number(response.headers.get('Content-Length')) > CAD_MAX_INPUT_BYTES) throw tooLarge;
  const bytes = new Uint8Array(await response.arrayBuffer());
  if (bytes.length > CAD_MAX_INPUT_BYTES) throw tooLarge;
  if ((await sha256Hex(bytes)) !== sha256) {
    throw new Error(
      'CAD drawing checksum changed; reopen the current revision. If the conversation was moved, the drawing may still be in its former workspace.',
    );
  }
  signal.throwIfAborted();
  return bytes;
}

/** Closes earlier revisions in this view. Drawings of other views stay open. */
function closeEarlier(shown: CadViewer, { conversationId, viewId }: CadViewSource, current: string): void {
  for (const title of shown.titles) {
    const [conversation, view] = JSON.parse(title) as unknown[];
    if (title !== current && conversation === conversationId && view === viewId) shown.close(title);
  }
}

/**
 * Shows the place that the agent points at or, without one, the place that the user saw last, if there is still anything
 * to see.
 */
function restoreView(shown: CadViewer, source: CadViewSource): void {
  const saved = savedViews.get(viewKey(source));
  const wanted = parseCadCanvasTarget(source.canvas.target);
  const target = wanted ?? saved?.target;
  if (target) shown.flyTo(target.center, target.zoom);
  if (!wanted && !shown.isInView) shown.fit();
  for (const { name, isOn, isFrozen } of saved?.layers ?? []) shown.changeLayer(name, { isOn, isFrozen });
}

/** Colours the sheet to match the page's theme, and follows changes of it. */
export function followTheme(shown: CadViewer, host: HTMLElement): () => void {
  const themes = new MutationObserver(() => shown.setColors(sheetColors(host)));
  themes.observe(document.documentElement, { attributeFilter: ['data-theme'] });
  return () => themes.disconnect();
}

function sheetColors(host: HTMLElement) {
  const style = getComputedStyle(host);
  return { paper: rgbOf(style.getPropertyValue('--canvas-paper').trim() || '#ffffff'), selection: SELECTION_COLOR };
}

/** Converts any CSS colour to red, green and blue from 0 to 1. */
function rgbOf(color: string): [number, number, number] {
  const context = document.createElement('canvas').getContext('2d', { willReadFrequently: true });
  if (!context) return [1, 1, 1];
  context.fillStyle = color;
  context.fillRect(0, 0, 1, 1);
  const [red = 255, green = 255, blue = 255] = context.getImageData(0, 0, 1, 1).data;
  return [red / 255, green / 255, blue / 255];
}

function viewKey({ conversationId, viewId }: CadViewSource): string {
  return JSON.stringify([conversationId, viewId]);
}

function drawingTitle({ conversationId, viewId, canvas }: CadViewSource, sha256: string): string {
  return JSON.stringify([conversationId, viewId, canvas.revision, sha256]);
}

/** What the canvas tells the agent about the place in view. */
export function cadViewportContext({ center, zoom }: CadViewer, canvas: CanvasPresentation): CadCanvasTarget {
  const units = parseCadCanvasPayload(canvas.payload)?.units ?? parseCadCanvasTarget(canvas.target)?.units ?? null;
  return { kind: 'viewport', center, zoom, units };
}

export const EMPTY_CAD_SELECTION: CadCanvasSelection = {
  kind: 'cad-selection',
  handles: [],
  layers: [],
  count: 0,
  truncated: false,
};

/** The first of the selected entities, and how many there are in all. */
export function cadSelectionContext(shown: CadViewer): CadCanvasSelection {
  const listed = shown.firstSelected(CAD_CANVAS_MAX_HANDLES);
  // Old files contain entities without handles, and layer names that are no longer valid. The host refuses both.
  const handles = listed.map(({ handle }) => handle).filter((handle) => HANDLE.test(handle));
  const layers = [...new Set(listed.map(({ layer }) => layer))].filter((layer) => LAYER_NAME.test(layer));
  return {
    kind: 'cad-selection',
    handles,
    layers: layers.slice(0, CAD_CANVAS_MAX_LAYERS),
    count: shown.selectionCount,
    truncated: shown.selectionCount > handles.length || layers.length > CAD_CANVAS_MAX_LAYERS,
  };
}

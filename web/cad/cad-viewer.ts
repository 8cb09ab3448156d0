import { type Box, boundsOf, cssColor, type DrawingModel, entitiesAt, entitiesIn, isVisible } from './drawing-model.ts';
import { type Camera, type Colors, DrawingPainter, type LoadedDrawing } from './drawing-painter.ts';
import { readDrawing } from './read-drawing.ts';

/**
 * Shows one of several open drawings in an element of its own, which can be moved within the page. The wheel, the middle
 * button and two fingers always move the view. The first button and a single finger do so unless something else handles
 * them.
 */

export type SelectionAction = 'replace' | 'add' | 'remove';

/** Whether the view has moved, or the selection or the layers have changed. */
export type ViewerChange = 'view' | 'content';

export interface LayerState {
  readonly name: string;
  readonly color: string;
  readonly isOn: boolean;
  readonly isFrozen: boolean;
  readonly isLocked: boolean;
}

/** On the page. */
interface Place {
  readonly clientX: number;
  readonly clientY: number;
}

interface OpenDrawing {
  readonly title: string;
  readonly drawing: LoadedDrawing;
  readonly camera: Camera;
  /** In the order in which the entities were selected. */
  readonly selection: Set<number>;
  /** Shown as a whole, whatever size the view has, until the user or the agent looks at a part of it. */
  isFitted: boolean;
}

/** How close the pointer must be, in pixels. */
const HIT_PIXELS = 6;
const FIT_MARGIN = 1.06;
const WHEEL_STEP = 1.0015;
/** How long after its last movement the view counts as resting. */
const REST_MS = 250;
const DEFAULT_COLORS: Colors = { paper: [1, 1, 1], selection: [0, 0.4, 0.36] };

export class CadViewer {
  readonly element: HTMLDivElement;
  private readonly painter = new DrawingPainter(() => this.restore());
  private readonly open: OpenDrawing[] = [];
  private readonly listeners = new Set<(change: ViewerChange) => void>();
  private readonly sizes = new ResizeObserver(() => (this.current?.isFitted ? this.fit() : this.redraw()));
  private colors = DEFAULT_COLORS;
  private current: OpenDrawing | undefined;
  private frame = 0;
  private isMoving = false;
  private rest = 0;
  private isPartial = false;
  /** Where the fingers on the drawing are. */
  private readonly fingers = new Map<number, Place>();

  constructor() {
    this.element = this.painter.element;
    this.sizes.observe(this.element);
    // These come before any other listener, so that a second finger can end what the first one has begun.
    for (const type of ['pointerdown', 'pointermove', 'pointerup', 'pointercancel'] as const) {
      this.element.addEventListener(type, (event) => this.followFinger(event), true);
    }
    // Otherwise a finger that is lifted in motion would set the page in motion, and the next tap would only stop that.
    this.element.addEventListener('touchmove', (event) => event.preventDefault(), { passive: false });
    this.element.addEventListener('wheel', (event) => this.zoomBy(event), { passive: false });
    this.element.addEventListener('pointerdown', (event) => this.pan(event));
  }

  destroy(): void {
    cancelAnimationFrame(this.frame);
    clearTimeout(this.rest);
    this.sizes.disconnect();
    this.open.length = 0;
    this.current = undefined;
    this.painter.destroy();
    this.listeners.clear();
  }

  get titles(): readonly string[] {
    return this.open.map(({ title }) => title);
  }

  /** Reads a drawing and fits it to the view. Fails with what is wrong with the file. */
  async openBytes(title: string, bytes: Uint8Array<ArrayBuffer>, signal: AbortSignal): Promise<void> {
    const drawing = this.painter.load(await readDrawing(bytes, signal));
    this.current = { title, drawing, camera: { x: 0, y: 0, zoom: 1 }, selection: new Set(), isFitted: true };
    this.open.push(this.current);
    this.fit();
  }

  /** Shows a drawing that is already open. Returns false if it isn't. */
  activate(title: string): boolean {
    const found = this.open.find((candidate) => candidate.title === title);
    if (!found) return false;
    this.current = found;
    if (found.isFitted) this.fit();
    this.changed('content');
    return true;
  }

  close(title: string): void {
    const index = this.open.findIndex((candidate) => candidate.title === title);
    const [closed] = index < 0 ? [] : this.open.splice(index, 1);
    if (!closed) return;
    this.painter.release(closed.drawing);
    if (this.current === closed) this.current = undefined;
  }

  /** Reports every change until the returned function is called. */
  subscribe(listener: (change: ViewerChange) => void): () => void {
    this.listeners.add(listener);
    return () => this.listeners.delete(listener);
  }

  setColors(colors: Colors): void {
    this.colors = colors;
    this.redraw();
  }

  // --- View ---

  get zoom(): number {
    return this.current?.camera.zoom ?? 1;
  }

  /** In the drawing's own coordinates. */
  get center(): [number, number] {
    const { camera, drawing } = this.current ?? {};
    const [x = 0, y = 0] = drawing?.model.origin ?? [];
    return [x + (camera?.x ?? 0), y + (camera?.y ?? 0)];
  }

  flyTo([x, y]: readonly [number, number], zoom: number): void {
    if (!this.current) return;
    this.current.isFitted = false;
    const [originX, originY] = this.current.drawing.model.origin;
    Object.assign(this.current.camera, { x: x - originX, y: y - originY, zoom });
    this.changed('view');
  }

  get isFitted(): boolean {
    return this.current?.isFitted ?? false;
  }

  fit(): void {
    if (!this.current) return;
    this.current.isFitted = true;
    const [width, height] = this.painter.size;
    if (width === 0 || height === 0) return;
    const { drawing, camera } = this.current;
    const bounds = boundsOf(drawing.model);
    if (bounds) {
      const { left, right, bottom, top } = bounds;
      const across = width / Math.max(right - left, 1e-9);
      const up = height / Math.max(top - bottom, 1e-9);
      const zoom = Math.min(across, up, 1e6) / FIT_MARGIN;
      Object.assign(camera, { x: (left + right) / 2, y: (bottom + top) / 2, zoom });
    }
    this.changed('view');
  }

  /** Whether the view shows any part of the drawing's extent. */
  get isInView(): boolean {
    const { camera, drawing } = this.current ?? {};
    const bounds = drawing && boundsOf(drawing.model);
    const [width, height] = this.painter.size;
    if (!camera || !bounds || width === 0 || height === 0) return true;
    const [across, up] = [width / 2 / camera.zoom, height / 2 / camera.zoom];
    return (
      bounds.left < camera.x + across &&
      bounds.right > camera.x - across &&
      bounds.bottom < camera.y + up &&
      bounds.top > camera.y - up
    );
  }

  private zoomBy(event: WheelEvent): void {
    event.preventDefault();
    const lines = event.deltaMode === event.DOM_DELTA_LINE ? 16 : 1;
    this.zoomAround(event, event, WHEEL_STEP ** (-event.deltaY * lines));
  }

  /** Moves the point that is under the first place below the second one. */
  private zoomAround(from: Place, to: Place, factor: number): void {
    if (!this.current) return;
    const { camera } = this.current;
    const [x, y] = this.place(from);
    camera.zoom = Math.min(1e7, Math.max(1e-7, camera.zoom * factor));
    const [nextX, nextY] = this.place(to);
    camera.x += x - nextX;
    camera.y += y - nextY;
    this.moved();
  }

  private followFinger(event: PointerEvent): void {
    if (event.pointerType !== 'touch' || !event.isTrusted) return;
    const { fingers } = this;
    const former = [...fingers.values()];
    if (event.type === 'pointerdown' || fingers.has(event.pointerId)) fingers.set(event.pointerId, event);
    if (fingers.size > 1) {
      event.preventDefault();
      event.stopImmediatePropagation();
    }
    if (event.type === 'pointerdown' && fingers.size === 2) {
      this.element.dispatchEvent(new PointerEvent('pointercancel'));
    } else if (event.type === 'pointermove' && fingers.size === 2) {
      const next = [...fingers.values()];
      this.zoomAround(middleOf(former), middleOf(next), distanceOf(next) / Math.max(1, distanceOf(former)));
    } else if (event.type !== 'pointerdown' && event.type !== 'pointermove') fingers.delete(event.pointerId);
  }

  /** While the view moves, a prompt picture matters more than a complete one. */
  private moved(): void {
    if (this.current) this.current.isFitted = false;
    this.isMoving = true;
    clearTimeout(this.rest);
    this.rest = window.setTimeout(() => {
      this.isMoving = false;
      if (this.isPartial) this.redraw();
    }, REST_MS);
    this.changed('view');
  }

  private pan(event: PointerEvent): void {
    if (event.button > 1 || !this.current) return;
    event.preventDefault();
    const { camera } = this.current;
    let { clientX, clientY } = event;
    const move = (next: PointerEvent) => {
      camera.x -= (next.clientX - clientX) / camera.zoom;
      camera.y += (next.clientY - clientY) / camera.zoom;
      ({ clientX, clientY } = next);
      this.moved();
    };
    const end = () => {
      this.element.removeEventListener('pointermove', move);
      this.element.removeEventListener('lostpointercapture', end);
      this.element.removeEventListener('pointercancel', end);
    };
    this.element.setPointerCapture(event.pointerId);
    this.element.addEventListener('pointermove', move);
    this.element.addEventListener('lostpointercapture', end);
    this.element.addEventListener('pointercancel', end);
  }

  /** Returns the point of the model under the pointer. */
  private place({ clientX, clientY }: Place): [number, number] {
    const { x, y, zoom } = this.current?.camera ?? { x: 0, y: 0, zoom: 1 };
    const { left, top, width, height } = this.element.getBoundingClientRect();
    return [x + (clientX - left - width / 2) / zoom, y - (clientY - top - height / 2) / zoom];
  }

  // --- Selection ---

  get selectionCount(): number {
    return this.current?.selection.size ?? 0;
  }

  /** Returns the first selected entities, in the order in which they were selected. */
  firstSelected(limit: number): { readonly handle: string; readonly layer: string }[] {
    if (!this.current) return [];
    const { handles, layers, entityLayers } = this.current.drawing.model;
    const found: { handle: string; layer: string }[] = [];
    for (const entity of this.current.selection) {
      if (found.length === limit) break;
      found.push({ handle: handles[entity] ?? '', layer: layers[entityLayers[entity] ?? -1]?.name ?? '' });
    }
    return found;
  }

  selectAt(position: Place, action: SelectionAction): void {
    if (!this.current) return;
    const tolerance = HIT_PIXELS / this.current.camera.zoom;
    const [nearest] = entitiesAt(this.current.drawing.model, ...this.place(position), tolerance);
    this.select(nearest === undefined ? [] : [nearest], action);
  }

  /** Selects everything that lies in the box between two positions or crosses its edge. */
  selectBetween(first: Place, second: Place, action: SelectionAction): void {
    if (!this.current) return;
    const [[x1, y1], [x2, y2]] = [this.place(first), this.place(second)];
    const box: Box = {
      left: Math.min(x1, x2),
      right: Math.max(x1, x2),
      bottom: Math.min(y1, y2),
      top: Math.max(y1, y2),
    };
    this.select(entitiesIn(this.current.drawing.model, box), action);
  }

  clearSelection(): void {
    this.select([], 'replace');
  }

  private select(entities: readonly number[], action: SelectionAction): void {
    if (!this.current) return;
    const { selection, drawing } = this.current;
    if (action === 'replace') selection.clear();
    for (const entity of entities) {
      if (action === 'remove') selection.delete(entity);
      else selection.add(entity);
    }
    this.painter.select(drawing, selection);
    this.changed('content');
  }

  // --- Layers ---

  get layers(): LayerState[] {
    const { layers = [] } = this.current?.drawing.model ?? {};
    return layers.map(({ color, ...layer }) => ({ ...layer, color: cssColor(color) }));
  }

  /** What the drawing contains but the viewer can't show. */
  get missing(): DrawingModel['missing'] {
    return this.current?.drawing.model.missing ?? [];
  }

  /** Also deselects the entities of a layer that is hidden. */
  changeLayer(name: string, change: { isOn?: boolean; isFrozen?: boolean }): void {
    if (!this.current) return;
    const { model } = this.current.drawing;
    const layer = model.layers.find((candidate) => candidate.name === name);
    if (!layer) return;
    Object.assign(layer, change);
    this.select(isVisible(layer) ? [] : entitiesOn(model, name, this.current.selection), 'remove');
  }

  private changed(change: ViewerChange): void {
    this.redraw();
    for (const listener of this.listeners) listener(change);
  }

  /** Draws everything again after the graphics card was lost and has come back. */
  private restore(): void {
    for (const { drawing, selection } of this.open) this.painter.select(drawing, selection);
    this.redraw();
  }

  /** Draws at most once a frame, however much has changed. */
  private redraw(): void {
    cancelAnimationFrame(this.frame);
    this.frame = requestAnimationFrame(() => {
      if (!this.current) return;
      const { drawing, camera, selection } = this.current;
      this.isPartial = this.painter.draw(drawing, camera, this.colors, selection, this.isMoving);
    });
  }
}

function middleOf(places: readonly Place[]): Place {
  const mean = (key: keyof Place) => places.reduce((sum, place) => sum + place[key], 0) / places.length;
  return { clientX: mean('clientX'), clientY: mean('clientY') };
}

function distanceOf([first, second]: readonly Place[]): number {
  return first && second ? Math.hypot(first.clientX - second.clientX, first.clientY - second.clientY) : 0;
}

function entitiesOn({ layers, entityLayers }: DrawingModel, name: string, entities: Iterable<number>): number[] {
  return [...entities].filter((entity) => layers[entityLayers[entity] ?? -1]?.name === name);
}

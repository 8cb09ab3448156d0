import {
  type FilterSpecification,
  type GeoJSONSource,
  type Map as LibraryMap,
  type MapGeoJSONFeature,
  type MapMouseEvent,
  type MapTouchEvent,
  type PointLike,
  Popup,
} from 'maplibre-gl';
import type { JsonRecord } from '../../contracts/common.ts';
import type { GeoFeatureCollection } from '../../contracts/geo.ts';
import {
  GEO_CONTEXT_MAX_FEATURES,
  type GeoFeatureSelection,
  type GeoInputMode,
  type GeoPoint,
  type GeoRectangle,
} from '../../contracts/geo-interaction.ts';
import type { GeoLayer } from '../../contracts/geo-layers.ts';
import type { GeoPosition } from '../../contracts/geo-rules.ts';
import { i18n } from '../i18n/i18n.ts';
import { FEATURE_KEY, type FeatureId, featureIdOf, featureKey } from './feature-keys.ts';
import { formatPopupValue, popupContent } from './popup-content.ts';

export type InteractionMode = 'browse' | GeoInputMode;

export interface InteractionOptions {
  /** The selection answers a question of the agent, and is drawn in another colour. */
  readonly forRequest?: boolean;
  readonly targetLayerIds?: readonly string[];
  readonly maxFeatures?: number;
}

/** What the user has selected but not yet sent to the agent. */
export type Draft = { readonly summary: string } & (
  | { readonly mode: 'feature'; readonly selection: GeoFeatureSelection }
  | { readonly mode: 'point'; readonly geometry: GeoPoint }
  | { readonly mode: 'rectangle'; readonly geometry: GeoRectangle }
  | { readonly mode: 'viewport' }
);

export type InteractionEvent =
  | { readonly type: 'draft_changed'; readonly draft: Draft | null }
  | { readonly type: 'unselectable_layer'; readonly layerId: string }
  | { readonly type: 'limit_reached'; readonly limit: number };

interface BoundLayer {
  readonly layer: GeoLayer;
  readonly renderedLayerId: string;
  readonly sourceId: string;
  readonly isPickable: boolean;
}

interface Hit extends BoundLayer {
  readonly feature: MapGeoJSONFeature;
}

const DRAFT_SOURCE = 'brelk-geo-user-draft';
/** The scene's lines and areas are drawn below this layer. */
export const LOWEST_DRAFT_LAYER = 'brelk-geo-draft-fill';
const DRAFT_LAYERS = [LOWEST_DRAFT_LAYER, 'brelk-geo-draft-line', 'brelk-geo-draft-point'];
const DRAFT_COLOR = '#2563eb';

/** How far a click may miss a thin line or a small point, in pixels. Closer features are tried first. */
const REACHES = [0, 3, 6];
const HOVER_REST_MS = 30;
const NAME_FIELDS = ['name', '名称', 'NAME', 'Name'];
const LISTED_NAMES = 3;
const LONGEST_NAME = 100;

/** Turns clicks and drags on the map into a draft, and shows the features under the pointer. */
export class DraftInteractions {
  private readonly map: LibraryMap;
  private readonly emit: (event: InteractionEvent) => void;
  private mode: InteractionMode = 'browse';
  private options: InteractionOptions = {};
  private draft: Draft | null = null;
  private boundLayers: BoundLayer[] = [];
  private hovered: { readonly source: string; readonly id: string } | undefined;
  private hoverTimer: number | undefined;
  private dragStart: GeoPosition | undefined;
  private draftBeforeDrag: Draft | null = null;
  /** A drag also ends with a click event, which must then be ignored. */
  private hasDragged = false;
  private popup: Popup | undefined;
  /** What the popup shows, and the data in which it was last found. */
  private shown: (Hit & { data?: GeoFeatureCollection }) | undefined;
  /** The names of selected features that have one. */
  private readonly names = new Map<string, string>();
  private readonly ending = new AbortController();

  constructor(map: LibraryMap, emit: (event: InteractionEvent) => void) {
    this.map = map;
    this.emit = emit;
    this.addDraftLayers();
    const endings = [
      map.on('click', (event) => this.click(event)),
      map.on('mousemove', (event) => this.move(event)),
      map.on('mouseout', () => this.hover(undefined)),
      map.on('mousedown', (event) => event.originalEvent.button === 0 && this.beginRectangle(event)),
      map.on('touchstart', (event) => this.touch(event)),
      map.on('touchmove', (event) => {
        // Otherwise a finger that is lifted in motion would set the page in motion, and the next tap would only stop that.
        if (this.dragStart) event.originalEvent.preventDefault();
        if (event.points.length === 1) this.drawRectangle(event);
      }),
      map.on('touchend', () => this.endRectangle()),
      map.on('touchcancel', () => this.dropRectangle()),
    ];
    const { signal } = this.ending;
    signal.addEventListener('abort', () => {
      for (const { unsubscribe } of endings) unsubscribe();
    });
    // A drag may end outside the map.
    window.addEventListener('mouseup', () => this.endRectangle(), { signal });
  }

  bindLayer(layer: GeoLayer, renderedLayerId: string, sourceId: string, isPickable: boolean): void {
    this.boundLayers.push({ layer, renderedLayerId, sourceId, isPickable });
  }

  clearLayerBindings(): void {
    this.hover(undefined);
    this.boundLayers = [];
  }

  /** Closes the popup if a revision has changed what it shows, as soon as the map has the new data. */
  async closeOutdatedPopup(): Promise<void> {
    const { popup, shown } = this;
    if (!shown || !popup?.isOpen()) return;
    const { layer, feature } = shown;
    const bound = this.boundLayers.find((other) => other.layer.id === layer.id);
    const source = bound && this.map.getSource<GeoJSONSource>(bound.sourceId);
    const data = (await source?.getData()) as GeoFeatureCollection | undefined;
    const content = popupContent(layer, feature.properties);
    const looksSame = (properties: JsonRecord) =>
      bound !== undefined && popupContent(bound.layer, properties).isEqualNode(content);
    // Beside a large network, a bus may move ten times a second.
    if (data === shown.data && looksSame(feature.properties)) return;
    // A feature without an id is recognised by the values that the popup shows.
    const shownFields = (layer.popup?.fields ?? []).map(({ field }) => field);
    const marks = FEATURE_KEY in feature.properties ? [FEATURE_KEY] : shownFields;
    const isCurrent = data?.features.some(
      ({ properties }) =>
        properties &&
        marks.every((field) => formatPopupValue(properties[field]) === formatPopupValue(feature.properties[field])) &&
        looksSame(properties),
    );
    if (isCurrent) shown.data = data;
    else popup.remove();
  }

  setMode(mode: InteractionMode, options: InteractionOptions = {}): void {
    if (mode !== this.mode || !this.fits(options)) this.clearDraft();
    // An open popup would cover what the user now wants to select.
    if (mode !== this.mode) this.popup?.remove();
    // The selection's colour depends on whether it answers the agent, so mark it again.
    this.markSelection(false);
    this.mode = mode;
    this.options = options;
    this.markSelection(true);
    this.dragStart = undefined;
    this.showCursor();
    if (mode === 'rectangle') this.map.dragPan.disable();
    else this.map.dragPan.enable();
    if (mode === 'viewport' && this.draft === null) {
      const [west, south, east, north] = this.map.getBounds().toArray().flat();
      this.updateDraft({ mode, summary: boundsText([west, south, east, north]) });
    }
  }

  /** Whether the current selection is still allowed with these options. */
  private fits({ targetLayerIds, maxFeatures = GEO_CONTEXT_MAX_FEATURES }: InteractionOptions): boolean {
    if (this.draft?.mode !== 'feature') return true;
    const { layerId, featureIds } = this.draft.selection;
    return targetLayerIds?.includes(layerId) !== false && featureIds.length <= maxFeatures;
  }

  getDraft(): Draft | null {
    return this.draft;
  }

  clearDraft(): void {
    this.markSelection(false);
    this.updateDraft(null);
  }

  clear(): void {
    this.clearDraft();
    this.clearLayerBindings();
    this.ending.abort();
    this.popup?.remove();
    this.map.dragPan.enable();
    this.map.getCanvas().style.cursor = '';
    for (const id of DRAFT_LAYERS) if (this.map.getLayer(id)) this.map.removeLayer(id);
    if (this.map.getSource(DRAFT_SOURCE)) this.map.removeSource(DRAFT_SOURCE);
  }

  private addDraftLayers(): void {
    const [fill, line, point] = DRAFT_LAYERS as [string, string, string];
    this.map.addSource(DRAFT_SOURCE, { type: 'geojson', data: featuresOf(null) });
    const areas: { source: string; filter: FilterSpecification } = {
      source: DRAFT_SOURCE,
      filter: ['==', ['geometry-type'], 'Polygon'],
    };
    this.map.addLayer({
      id: fill,
      type: 'fill',
      ...areas,
      paint: { 'fill-color': DRAFT_COLOR, 'fill-opacity': 0.16 },
    });
    this.map.addLayer({
      id: line,
      type: 'line',
      ...areas,
      paint: { 'line-color': DRAFT_COLOR, 'line-width': 2, 'line-dasharray': [2, 1] },
    });
    this.map.addLayer({
      id: point,
      type: 'circle',
      source: DRAFT_SOURCE,
      filter: ['==', ['geometry-type'], 'Point'],
      paint: {
        'circle-color': DRAFT_COLOR,
        'circle-radius': 7,
        'circle-stroke-color': '#ffffff',
        'circle-stroke-width': 2,
      },
    });
  }

  private click(event: MapMouseEvent): void {
    const { mode } = this;
    if (mode === 'feature') {
      const hit = this.hitAt(event.point);
      if (hit) this.toggleFeature(hit, featureIdOf(hit.feature));
      return;
    }
    if (mode === 'rectangle' && this.hasDragged) return;
    const hit = this.hitAt(event.point);
    if (hit?.layer.popup?.fields.length) this.showPopup(hit, event);
    if (mode !== 'point') return;
    const { lng, lat } = event.lngLat;
    const summary = `${lng.toFixed(6)}, ${lat.toFixed(6)}`;
    this.updateDraft({ mode, geometry: { type: 'Point', coordinates: [lng, lat] }, summary });
  }

  /** Finds the feature that a click means. One that reacts to clicks comes before others that cover it. */
  private hitAt(point: { readonly x: number; readonly y: number }): Hit | undefined {
    const layers = this.boundLayers.filter(({ renderedLayerId }) => this.map.getLayer(renderedLayerId));
    const hit =
      this.nearest(
        point,
        layers.filter((layer) => this.isOfUse(this.namedBy(layer))),
      ) ?? this.nearest(point, layers);
    return hit && { ...hit, ...this.namedBy(hit) };
  }

  private isOfUse(bound: BoundLayer): boolean {
    return this.mode === 'feature' ? this.canPick(bound) : Boolean(bound.layer.popup?.fields.length);
  }

  /** A click on a label means what it names. Clicking a street's name selects the street. */
  private namedBy(bound: BoundLayer): BoundLayer {
    if (bound.layer.type !== 'label' || (this.mode !== 'feature' && this.isOfUse(bound))) return bound;
    const named = this.boundLayers.find(
      (other) =>
        other.sourceId === bound.sourceId &&
        other.layer.type !== 'label' &&
        this.isOfUse(other) &&
        this.map.getLayoutProperty(other.renderedLayerId, 'visibility') !== 'none',
    );
    return named ?? bound;
  }

  private nearest(
    { x, y }: { readonly x: number; readonly y: number },
    layers: readonly BoundLayer[],
  ): Hit | undefined {
    if (layers.length === 0) return undefined;
    const ids = layers.map(({ renderedLayerId }) => renderedLayerId);
    for (const reach of REACHES) {
      const area: [PointLike, PointLike] = [
        [x - reach, y - reach],
        [x + reach, y + reach],
      ];
      const [feature] = this.map.queryRenderedFeatures(area, { layers: ids });
      const layer = layers.find(({ renderedLayerId }) => renderedLayerId === feature?.layer.id);
      if (feature && layer) return { ...layer, feature };
    }
    return undefined;
  }

  private canPick({ layer, isPickable }: BoundLayer): boolean {
    return isPickable && this.options.targetLayerIds?.includes(layer.id) !== false;
  }

  private move(event: MapMouseEvent): void {
    clearTimeout(this.hoverTimer);
    if (this.dragStart) this.drawRectangle(event);
    // Searching tens of thousands of features takes time, so wait until the map and the pointer rest.
    else
      this.hoverTimer = window.setTimeout(
        () => this.map.isMoving() || this.hover(this.hitAt(event.point)),
        HOVER_REST_MS,
      );
  }

  private hover(hit: Hit | undefined): void {
    clearTimeout(this.hoverTimer);
    const id = hit && featureIdOf(hit.feature);
    const next = hit && id !== undefined ? { source: hit.sourceId, id: featureKey(id) } : undefined;
    const isLink = hit !== undefined && (this.mode === 'feature' || Boolean(hit.layer.popup?.fields.length));
    this.showCursor(isLink);
    if (next?.source === this.hovered?.source && next?.id === this.hovered?.id) return;
    for (const [feature, hovered] of [
      [this.hovered, false],
      [next, true],
    ] as const) {
      if (feature && this.map.getSource(feature.source)) this.map.setFeatureState(feature, { hovered });
    }
    this.hovered = next;
  }

  private showCursor(isLink = false): void {
    const isDrawing = this.mode === 'point' || this.mode === 'rectangle';
    this.map.getCanvas().style.cursor = isDrawing ? 'crosshair' : isLink ? 'pointer' : '';
  }

  private touch(event: MapTouchEvent): void {
    // The first finger has already moved a little when the second one comes to zoom.
    if (event.points.length > 1) this.dropRectangle();
    else this.beginRectangle(event);
  }

  private beginRectangle(event: MapMouseEvent | MapTouchEvent): void {
    if (this.mode !== 'rectangle') return;
    event.preventDefault();
    this.dragStart = event.lngLat.toArray();
    this.draftBeforeDrag = this.draft;
    this.hasDragged = false;
  }

  private drawRectangle({ lngLat }: MapMouseEvent | MapTouchEvent): void {
    if (!this.dragStart) return;
    const [startX, startY] = this.dragStart;
    const [west, east] = [Math.min(startX, lngLat.lng), Math.max(startX, lngLat.lng)];
    const [south, north] = [Math.min(startY, lngLat.lat), Math.max(startY, lngLat.lat)];
    if (west === east || south === north) return;
    this.hasDragged = true;
    const ring: GeoPosition[] = [
      [west, south],
      [east, south],
      [east, north],
      [west, north],
      [west, south],
    ];
    const summary = boundsText([west, south, east, north]);
    this.updateDraft({ mode: 'rectangle', geometry: { type: 'Polygon', coordinates: [ring] }, summary });
  }

  private endRectangle(): void {
    this.dragStart = undefined;
  }

  private dropRectangle(): void {
    if (this.dragStart) this.updateDraft(this.draftBeforeDrag);
    this.endRectangle();
  }

  private toggleFeature(hit: Hit, id: FeatureId | undefined): void {
    const { layer } = hit;
    const name = nameOf(hit);
    if (id !== undefined && name) this.names.set(`${layer.id} ${featureKey(id)}`, name);
    const picked = this.draft?.mode === 'feature' ? this.draft.selection : undefined;
    const former = picked?.layerId === layer.id ? picked.featureIds : [];
    const limit = Math.min(GEO_CONTEXT_MAX_FEATURES, this.options.maxFeatures ?? GEO_CONTEXT_MAX_FEATURES);
    if (!this.canPick(hit) || id === undefined) this.emit({ type: 'unselectable_layer', layerId: layer.id });
    else if (former.includes(id)) this.pick(layer, without(former, id));
    else if (former.length >= limit) this.emit({ type: 'limit_reached', limit });
    else this.pick(layer, [...former, id]);
  }

  private pick(layer: GeoLayer, featureIds: FeatureId[]): void {
    this.markSelection(false);
    const summary = this.describe(layer, featureIds);
    const selection = { layerId: layer.id, featureIds };
    this.updateDraft(featureIds.length > 0 ? { mode: 'feature', selection, summary } : null);
    this.markSelection(true);
  }

  /**
   * Describes a single feature by its name, and several by the first few names, so that similar selections can be told
   * apart.
   */
  private describe(layer: GeoLayer, featureIds: readonly FeatureId[]): string {
    const names = featureIds.flatMap((id) => this.names.get(`${layer.id} ${featureKey(id)}`) ?? []);
    const [name] = names;
    if (featureIds.length === 1 && name) return name;
    const listed = [...new Set(names)].slice(0, LISTED_NAMES).join(', ');
    return `${listed || (layer.title ?? layer.id)} · ${i18n.t('geo.featureCount', { count: featureIds.length })}`;
  }

  private markSelection(isSelected: boolean): void {
    if (this.draft?.mode !== 'feature') return;
    const { layerId, featureIds } = this.draft.selection;
    const source = this.boundLayers.find(({ layer }) => layer.id === layerId)?.sourceId;
    if (!source || !this.map.getSource(source)) return;
    const state = this.options.forRequest ? 'selectedForRequest' : 'selectedByUser';
    for (const id of featureIds) this.map.setFeatureState({ source, id: featureKey(id) }, { [state]: isSelected });
  }

  private updateDraft(draft: Draft | null): void {
    if (draft === null && this.draft === null) return;
    this.draft = draft;
    this.map.getSource<GeoJSONSource>(DRAFT_SOURCE)?.setData(featuresOf(draft));
    this.emit({ type: 'draft_changed', draft });
  }

  private showPopup(hit: Hit, { lngLat }: MapMouseEvent): void {
    const { layer, feature } = hit;
    this.popup?.remove();
    this.shown = hit;
    this.popup = new Popup({ className: 'map-popup', maxWidth: '340px', offset: 10 })
      .setLngLat(lngLat)
      .setDOMContent(popupContent(layer, feature.properties))
      .addTo(this.map);
    // A correction may still be on its way.
    if (!this.map.isSourceLoaded(hit.sourceId)) void this.closeOutdatedPopup();
  }
}

/** Returns the feature's name, or else the first text in its popup. */
function nameOf({ layer, feature: { properties } }: Hit): string | undefined {
  const fields = [...NAME_FIELDS, ...(layer.popup?.fields ?? []).map(({ field }) => field)];
  const name = fields.map((field) => properties[field]).find((value) => typeof value === 'string' && value.trim());
  return typeof name === 'string' ? name.trim().slice(0, LONGEST_NAME) : undefined;
}

function without(ids: readonly FeatureId[], id: FeatureId): FeatureId[] {
  return ids.filter((other) => other !== id);
}

function featuresOf(draft: Draft | null) {
  const geometry = draft && 'geometry' in draft ? draft.geometry : undefined;
  const features = geometry ? [{ type: 'Feature' as const, properties: {}, geometry }] : [];
  return { type: 'FeatureCollection' as const, features };
}

function boundsText([west = 0, south = 0, east = 0, north = 0]: readonly (number | undefined)[]): string {
  const [w, s, e, n] = [west, south, east, north].map((degrees) => degrees.toFixed(5));
  return `${w}, ${s} – ${e}, ${n}`;
}

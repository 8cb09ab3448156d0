import {
  FullscreenControl,
  type GeoJSONSource,
  type IControl,
  Map as LibraryMap,
  NavigationControl,
  ScaleControl,
  type StyleLayer,
} from 'maplibre-gl';
import type { GeoScene, GeoSource, GeoView, VisualizationEnvelope } from '../../contracts/geo.ts';
import type { GeoClientContext, GeoContextView } from '../../contracts/geo-interaction.ts';
import type { GeoBounds } from '../../contracts/geo-rules.ts';
import { i18n } from '../i18n/i18n.ts';
import { loadBasemap } from './basemaps.ts';
import { ChartImages } from './chart-images.ts';
import {
  type Draft,
  DraftInteractions,
  type InteractionEvent,
  type InteractionMode,
  type InteractionOptions,
  LOWEST_DRAFT_LAYER,
} from './draft-interactions.ts';
import { featureKey } from './feature-keys.ts';
import { drawWhileHidden } from './hidden-frames.ts';
import { layersForSceneLayer } from './map-layers.ts';
import { assertMapNotBlank, composeMapScreenshot, waitForMapRender } from './map-screenshot.ts';
import {
  contentKey,
  isSameKind,
  mapSourceId,
  sceneSourceId,
  sourceData,
  sourceSpecification,
  startWorkers,
} from './map-sources.ts';

const LOAD_LIMIT_MS = 10_000;
const VIEW_MOTION_MS = 250;
const DEFAULT_PADDING = 32;
const MAX_MARKED_FEATURES = 5_000;
/** The fonts for Chinese text on every basemap. */
const LOCAL_FONTS = '"Noto Sans CJK SC", "PingFang SC", "Microsoft YaHei", sans-serif';

export type MapEvent =
  | { readonly type: 'draft_changed'; readonly draft: GeoClientContext | null }
  | { readonly type: 'draft_stale'; readonly previousRevision: number; readonly nextRevision: number }
  /** Whether the basemap couldn't be loaded. */
  | { readonly type: 'basemap_changed'; readonly isMissing: boolean }
  /** The map couldn't load some data. No reason means that all of it is there now. */
  | { readonly type: 'data_failed'; readonly reason: string | undefined }
  /** Whether any of the scene's data is still loading. */
  | { readonly type: 'data_loading'; readonly isLoading: boolean }
  | Exclude<InteractionEvent, { type: 'draft_changed' }>;

export function createGeoMapRuntime(container: HTMLElement, onError: (message: string) => void): GeoMapRuntime {
  return new GeoMapRuntime(container, onError);
}

/**
 * Shows one visualization on a live map. Revisions are drawn one after another, in the order in which they arrive. The
 * user's position and choice of layers are kept unless a new revision sets them itself.
 */
export class GeoMapRuntime {
  private readonly container: HTMLElement;
  private readonly onError: (message: string) => void;
  private map: LibraryMap | undefined;
  private scene: GeoScene | undefined;
  private conversationId: string | undefined;
  private revision = 0;
  private visualizationId = '';
  /** The agent's view that the map shows, until the user moves it. */
  private shownView: GeoView | undefined;
  /** The ids of the map layers that each of the scene's layers consists of, lowest first. */
  private readonly layerIds = new Map<string, readonly string[]>();
  private readonly visibilityOverrides = new Map<string, boolean>();
  private interactions: DraftInteractions | undefined;
  private interaction: { readonly mode: InteractionMode; readonly options?: InteractionOptions } = { mode: 'browse' };
  private chartImages: ChartImages | undefined;
  private readonly controls = new Map<string, IControl>();
  private readonly failedSources = new Map<string, string>();
  private updateQueue: Promise<unknown> = Promise.resolve();
  /** The map's sources that are still loading. */
  private readonly loadingSources = new Set<string>();
  private isLoadingData = false;
  private isDestroyed = false;
  private readonly listeners = new Set<(event: MapEvent) => void>();

  constructor(container: HTMLElement, onError: (message: string) => void) {
    this.container = container;
    this.onError = onError;
  }

  /** Resolves when the envelope is drawn. An envelope that isn't newer than the one shown changes at most the view. */
  apply(envelope: VisualizationEnvelope, conversationId: string): Promise<void> {
    return this.enqueue(() => this.applyEnvelope(envelope, conversationId));
  }

  subscribe(listener: (event: MapEvent) => void): () => void {
    this.listeners.add(listener);
    return () => this.listeners.delete(listener);
  }

  setLayerVisibility(layerId: string, isVisible: boolean): void {
    this.visibilityOverrides.set(layerId, isVisible);
    for (const id of this.layerIds.get(layerId) ?? []) {
      if (this.map?.getLayer(id)) this.map.setLayoutProperty(id, 'visibility', isVisible ? 'visible' : 'none');
    }
  }

  /** Stays in force when a later revision creates a new map. */
  setInteractionMode(mode: InteractionMode, options?: InteractionOptions): void {
    this.interaction = { mode, options };
    this.interactions?.setMode(mode, options);
  }

  clearUserDraft(): void {
    this.interactions?.clearDraft();
  }

  getUserDraft(): GeoClientContext | null {
    const draft = this.interactions?.getDraft();
    return draft ? this.clientContext(draft) : null;
  }

  fitToData(): void {
    if (this.scene) this.applyView(this.scene.view, VIEW_MOTION_MS);
  }

  /** Returns a PNG of the map with its legend, as a data URL. */
  async captureScreenshot(revision: number): Promise<string> {
    await this.updateQueue;
    await document.fonts.ready;
    const { map, scene } = this;
    if (!map || !scene || this.isDestroyed) throw new Error('Map is not ready');
    const assertUnchanged = () => {
      if (this.map !== map || this.scene !== scene || this.revision !== revision) {
        throw new Error('Map scene changed; retry the screenshot');
      }
    };
    assertUnchanged();
    return waitForMapRender(map, () => {
      assertUnchanged();
      const canvas = map.getCanvas();
      assertMapNotBlank(canvas);
      return composeMapScreenshot(canvas, this.container, scene, this.visibilityOverrides);
    });
  }

  /** Requests published data again that the host has refused. It serves data only while the conversation is running. */
  retryFailedData(): void {
    const { scene, conversationId } = this;
    if (!scene || this.failedSources.size === 0) return;
    const failed = scene.sources.filter(({ id }) => this.failedSources.has(id));
    this.failedSources.clear();
    this.publish({ type: 'data_failed', reason: undefined });
    for (const source of failed) {
      this.map?.getSource<GeoJSONSource>(mapSourceId(source.id))?.setData(sourceData(source, scene, conversationId));
    }
  }

  destroy(): void {
    this.isDestroyed = true;
    this.listeners.clear();
    this.teardownMap();
    this.visibilityOverrides.clear();
    this.scene = undefined;
    this.revision = 0;
  }

  private enqueue(work: () => Promise<void>): Promise<void> {
    const done = this.updateQueue.then(work);
    // The caller handles a failure. The next revision must still be drawn.
    this.updateQueue = done.catch(() => undefined);
    return done;
  }

  private async applyEnvelope(envelope: VisualizationEnvelope, conversationId: string): Promise<void> {
    const { scene, revision, operation } = envelope;
    const { scene: former } = this;
    if (revision === this.revision && this.map && scene && former && !isEqual(scene.view, former.view)) {
      // The scene is already drawn, and the agent now points at another place in it.
      this.scene = scene;
      this.applyView(scene.view, VIEW_MOTION_MS);
    }
    if (this.isDestroyed || revision <= this.revision) return;
    if (this.interactions?.getDraft()) {
      this.interactions.clearDraft();
      this.publish({ type: 'draft_stale', previousRevision: this.revision, nextRevision: revision });
    }
    this.visualizationId = envelope.visualizationId;
    if (!scene) {
      this.teardownMap();
      this.scene = undefined;
    } else if (!this.map || !former || this.conversationId !== conversationId) {
      this.visibilityOverrides.clear();
      await this.mount(scene, conversationId);
    } else if (operation === 'replace' || scene.basemap.id !== former.basemap.id) {
      this.carryOverrides(scene);
      await this.mount(scene, conversationId);
    } else {
      try {
        // Every envelope contains the whole scene, so draw other changes at once instead of waiting for the next patch.
        if (operation === 'patch' || !isEqual(drawnParts(former), drawnParts(scene))) this.reconcile(former, scene);
        else this.applySelection(former, scene);
        if (operation === 'focus') this.applyView(scene.view, VIEW_MOTION_MS);
      } catch {
        // If the map can't be changed in place, create it again.
        await this.mount(scene, conversationId);
      }
    }
    if (this.isDestroyed) return;
    this.scene = scene ?? undefined;
    this.conversationId = conversationId;
    this.revision = revision;
    // Apply the user's current mode to a new map, and to one that has just lost its draft.
    this.interactions?.setMode(this.interaction.mode, this.interaction.options);
  }

  private carryOverrides({ layers }: GeoScene): void {
    for (const id of this.visibilityOverrides.keys()) {
      if (!layers.some((layer) => layer.id === id)) this.visibilityOverrides.delete(id);
    }
  }

  private async mount(scene: GeoScene, conversationId: string): Promise<void> {
    const [basemap] = await Promise.all([loadBasemap(scene.basemap.id), startWorkers()]);
    if (this.isDestroyed) return;
    this.teardownMap();
    this.container.replaceChildren();
    drawWhileHidden();
    const map = new LibraryMap({
      container: this.container,
      style: basemap.style,
      ...(scene.view.mode === 'camera' ? scene.view : { center: [0, 0], zoom: 1 }),
      attributionControl: scene.basemap.id === 'none' || basemap.isMissing ? false : { compact: true },
      localIdeographFontFamily: LOCAL_FONTS,
      locale: controlTexts(),
      dragRotate: false,
      pitchWithRotate: false,
      touchPitch: false,
      // The agent's coordinates can't describe places beyond the antimeridian.
      renderWorldCopies: false,
      canvasContextAttributes: { preserveDrawingBuffer: true },
    });
    this.map = map;
    map.touchZoomRotate.disableRotation();
    map.keyboard.disableRotation();
    map.on('sourcedataloading', ({ sourceId }) => this.followLoading(map, sourceId));
    map.on('sourcedata', ({ sourceId }) => this.followLoading(map, sourceId));
    map.on('idle', () => this.endLoading());
    map.on('movestart', ({ originalEvent }) => {
      if (originalEvent) this.shownView = undefined;
    });
    map.on('resize', () => {
      if (this.shownView?.mode === 'bounds') this.applyView(this.shownView, 0);
    });
    let isLoaded = false;
    map.on('error', ({ error, ...event }) => {
      const source = sceneSourceId((event as { sourceId?: string }).sourceId);
      if (source !== undefined) this.dataFailed(source, error.message);
      else if (!isLoaded) this.onError(error.message || 'The map could not be drawn');
    });
    if (!(await isStyled(map))) {
      this.teardownMap();
      throw new Error('Map initialization timed out');
    }
    isLoaded = true;
    if (this.isDestroyed || this.map !== map) return;

    this.publish({ type: 'basemap_changed', isMissing: basemap.isMissing });
    this.chartImages = new ChartImages(map);
    this.interactions = new DraftInteractions(map, (event) => this.handleInteractionEvent(event));
    for (const source of scene.sources) this.addSource(source, scene, conversationId);
    this.addLayers(scene);
    this.syncControls(scene);
    this.applySelection(undefined, scene);
    this.applyView(scene.view, 0);
    this.scene = scene;
    this.conversationId = conversationId;
  }

  private reconcile(former: GeoScene, scene: GeoScene): void {
    this.carryOverrides(scene);
    this.removeLayers();
    this.reconcileSources(former, scene);
    this.addLayers(scene);
    this.computeLooks(former, scene);
    this.syncControls(scene);
    this.applySelection(former, scene);
    void this.interactions?.closeOutdatedPopup();
  }

  private reconcileSources(former: GeoScene, scene: GeoScene): void {
    const map = this.liveMap();
    for (const { id } of former.sources) {
      if (!scene.sources.some((source) => source.id === id)) map.removeSource(mapSourceId(id));
    }
    for (const source of scene.sources) {
      const previous = former.sources.find(({ id }) => id === source.id);
      const drawn = map.getSource<GeoJSONSource>(mapSourceId(source.id));
      if (drawn && previous && isSameKind(previous, former, source, scene)) {
        if (contentKey(previous) !== contentKey(source)) drawn.setData(sourceData(source, scene, this.conversationId));
        continue;
      }
      if (drawn) map.removeSource(mapSourceId(source.id));
      this.addSource(source, scene, this.conversationId);
    }
  }

  private addSource(source: GeoSource, scene: GeoScene, conversationId: string | undefined): void {
    this.liveMap().addSource(mapSourceId(source.id), sourceSpecification(source, scene, conversationId));
  }

  /**
   * The basemap's labels stay above the scene's lines and areas. The scene's points and labels are drawn above
   * everything.
   */
  private addLayers(scene: GeoScene): void {
    const map = this.liveMap();
    this.chartImages?.setLayers(scene.layers);
    const label = map.getLayersOrder().find((id) => map.getLayer(id)?.type === 'symbol') ?? LOWEST_DRAFT_LAYER;
    for (const sceneLayer of scene.layers) {
      const layer = { ...sceneLayer, visible: this.isLayerVisible(sceneLayer) };
      const sourceId = mapSourceId(layer.sourceId);
      const { interactiveIds, specs } = layersForSceneLayer(layer, sourceId, scene.basemap.id === 'dark');
      const below = layer.type === 'line' || layer.type === 'fill' ? label : undefined;
      for (const spec of specs) map.addLayer(spec, below);
      this.layerIds.set(
        layer.id,
        specs.map(({ id }) => id),
      );
      const isPickable = scene.sources.some(({ id, type }) => id === layer.sourceId && type === 'geojson-resource');
      for (const id of interactiveIds) this.interactions?.bindLayer(layer, id, sourceId, isPickable);
    }
  }

  /**
   * New layers have no look until the next frame. Data that was prepared for the former ones may arrive before that, and
   * would fail if some of it is marked. With the look of another type, even data without marks would fail, so such layers
   * wait for the frame.
   */
  private computeLooks(former: GeoScene, scene: GeoScene): void {
    const map = this.liveMap();
    const frame = { zoom: map.getZoom(), zoomHistory: {} } as Parameters<StyleLayer['recalculate']>[0];
    for (const { id, type } of scene.layers) {
      if (former.layers.some((layer) => layer.id === id && layer.type !== type)) continue;
      for (const layerId of this.layerIds.get(id) ?? []) map.getLayer(layerId)?.recalculate(frame, []);
    }
  }

  private removeLayers(): void {
    this.interactions?.clearLayerBindings();
    for (const id of [...this.layerIds.values()].flat().reverse()) {
      if (this.map?.getLayer(id)) this.map.removeLayer(id);
    }
    this.layerIds.clear();
  }

  private applySelection(former: GeoScene | undefined, scene: GeoScene): void {
    const map = this.liveMap();
    const mark = ({ selection = [] }: GeoScene, isMarked: boolean) => {
      for (const { sourceId, featureIds } of selection) {
        const source = mapSourceId(sourceId);
        if (!map.getSource(source)) continue;
        for (const id of featureIds.slice(0, MAX_MARKED_FEATURES)) {
          map.setFeatureState({ source, id: featureKey(id) }, { selectedByAgent: isMarked });
        }
      }
    };
    if (former) mark(former, false);
    mark(scene, true);
  }

  private syncControls({ controls }: GeoScene): void {
    const isWanted = (name: string, wanted: boolean, create: () => IControl, place: 'top-right' | 'bottom-left') => {
      const present = this.controls.get(name);
      if (wanted && !present) {
        const control = create();
        this.controls.set(name, control);
        this.liveMap().addControl(control, place);
      } else if (!wanted && present) {
        this.controls.delete(name);
        this.liveMap().removeControl(present);
      }
    };
    isWanted(
      'navigation',
      controls?.navigation !== false,
      () => new NavigationControl({ showCompass: false }),
      'top-right',
    );
    // Fullscreen includes the tools and the legend, and any question that the agent asks meanwhile.
    const container = this.container.closest<HTMLElement>('.map-panel') ?? this.container;
    isWanted('fullscreen', controls?.fullscreen === true, () => new FullscreenControl({ container }), 'top-right');
    isWanted('scale', true, () => new ScaleControl({ maxWidth: 110 }), 'bottom-left');
  }

  private applyView(view: GeoView, duration: number): void {
    const map = this.liveMap();
    this.shownView = view;
    if (view.mode === 'bounds') map.fitBounds(view.bounds, { padding: view.padding ?? DEFAULT_PADDING, duration });
    else if (duration > 0) map.easeTo({ center: view.center, zoom: view.zoom, duration });
    else map.jumpTo({ center: view.center, zoom: view.zoom });
  }

  private clientContext({ summary, ...pick }: Draft): GeoClientContext {
    return {
      version: 1,
      contextId: `geoctx_${randomId()}`,
      visualizationId: this.visualizationId,
      sceneRevision: this.revision,
      createdAt: new Date().toISOString(),
      view: contextView(this.liveMap()),
      visibleLayerIds: this.scene?.layers.filter((layer) => this.isLayerVisible(layer)).map(({ id }) => id) ?? [],
      summary,
      ...pick,
    };
  }

  private isLayerVisible({ id, visible }: GeoScene['layers'][number]): boolean {
    return this.visibilityOverrides.get(id) ?? visible !== false;
  }

  private handleInteractionEvent(event: InteractionEvent): void {
    const isDraft = event.type === 'draft_changed';
    this.publish(isDraft ? { type: event.type, draft: event.draft && this.clientContext(event.draft) } : event);
  }

  private followLoading(map: LibraryMap, id: string): void {
    if (sceneSourceId(id) === undefined || map !== this.map) return;
    if (map.getSource(id) && !map.isSourceLoaded(id)) this.loadingSources.add(id);
    else this.loadingSources.delete(id);
    this.tellLoading();
  }

  private endLoading(): void {
    this.loadingSources.clear();
    this.tellLoading();
  }

  private tellLoading(): void {
    const isLoading = this.loadingSources.size > 0;
    if (isLoading === this.isLoadingData) return;
    this.isLoadingData = isLoading;
    this.publish({ type: 'data_loading', isLoading });
  }

  private dataFailed(id: string, reason: string): void {
    this.failedSources.set(id, reason);
    this.publish({ type: 'data_failed', reason });
  }

  private publish(event: MapEvent): void {
    for (const listener of this.listeners) listener(event);
  }

  private liveMap(): LibraryMap {
    if (!this.map) throw new Error('Map is not initialized');
    return this.map;
  }

  private teardownMap(): void {
    const { map } = this;
    this.interactions?.clear();
    this.chartImages?.destroy();
    this.interactions = undefined;
    this.chartImages = undefined;
    this.map = undefined;
    this.layerIds.clear();
    this.controls.clear();
    this.failedSources.clear();
    this.endLoading();
    map?.remove();
  }
}

function drawnParts({ sources, layers, controls }: GeoScene) {
  return { sources, layers, controls };
}

function isEqual(one: unknown, other: unknown): boolean {
  return JSON.stringify(one) === JSON.stringify(other);
}

function contextView(map: LibraryMap): GeoContextView {
  const { lng, lat } = map.getCenter();
  const [west = -180, south = -90, east = 180, north = 90] = map.getBounds().toArray().flat();
  // Rounding can push the bounds slightly past the edge of the world.
  const bounds: GeoBounds = [Math.max(west, -180), Math.max(south, -90), Math.min(east, 180), Math.min(north, 90)];
  return { center: [lng, lat], zoom: map.getZoom(), bounds, bearing: map.getBearing(), pitch: map.getPitch() };
}

/** `randomUUID` is missing on pages that were opened over plain HTTP from the local network. */
function randomId(): string {
  return Array.from(crypto.getRandomValues(new Uint8Array(16)), (byte) => byte.toString(16).padStart(2, '0')).join('');
}

function controlTexts(): Record<string, string> {
  return {
    'FullscreenControl.Enter': i18n.t('geo.fullscreen'),
    'FullscreenControl.Exit': i18n.t('geo.leaveFullscreen'),
    'NavigationControl.ZoomIn': i18n.t('office.zoomIn'),
    'NavigationControl.ZoomOut': i18n.t('office.zoomOut'),
    'Map.Title': i18n.t('geo.map'),
    'Popup.Close': i18n.t('common.close'),
  };
}

/** Returns whether the map was ready, or removed, in time. A page that nobody sees draws nothing, so that doesn't count. */
async function isStyled(map: LibraryMap): Promise<boolean> {
  const end = new AbortController();
  let timer: ReturnType<typeof setTimeout> | undefined;
  const isInTime = await new Promise<boolean>((resolve) => {
    const count = () => {
      clearTimeout(timer);
      if (!document.hidden) timer = setTimeout(() => resolve(false), LOAD_LIMIT_MS);
    };
    count();
    document.addEventListener('visibilitychange', count, { signal: end.signal });
    for (const event of ['style.load', 'remove'] as const) map.once(event, () => resolve(true));
  });
  clearTimeout(timer);
  end.abort();
  return isInTime;
}

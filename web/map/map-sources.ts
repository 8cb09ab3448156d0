import { type GeoJSONSourceSpecification, importScriptInWorkers, prewarm, setWorkerUrl } from 'maplibre-gl';
import mapWorkerUrl from 'maplibre-gl/dist/maplibre-gl-worker.mjs?url';
import type { GeoScene, GeoSource } from '../../contracts/geo.ts';
import { conversationUrl } from '../runtime/addresses.ts';
import { FEATURE_KEY, keyedDataUrl, withFeatureKeys } from './feature-keys.ts';
import geodataWorkerUrl from './geodata-worker.ts?worker&url';

/** How the data of a scene gets onto the map. */

const PREFIX = 'brelk-source-';

let workers: Promise<void> | undefined;

/** The map's workers, once a page. They read published data through `feature-keys`. */
export async function startWorkers(): Promise<void> {
  if (!workers) {
    // The library would wait for ever for a script that isn't there, as after an update of the workbench.
    const answers = await Promise.all([mapWorkerUrl, geodataWorkerUrl].map((url) => fetch(url, { method: 'HEAD' })));
    const missing = answers.find(({ ok }) => !ok);
    if (missing) throw new Error(`HTTP ${missing.status}: ${missing.url}`);
    setWorkerUrl(mapWorkerUrl);
    // They outlive each map: new ones would be asked for data before they had read the script again.
    prewarm();
    // By this ending the library knows a module; another text it would only evaluate.
    workers ??= importScriptInWorkers(`${geodataWorkerUrl}#.mjs`);
  }
  await workers;
}

export function mapSourceId(id: string): string {
  return PREFIX + id;
}

/** Nothing for a source of the basemap or of the map's own. */
export function sceneSourceId(id: string | undefined): string | undefined {
  return id?.startsWith(PREFIX) ? id.slice(PREFIX.length) : undefined;
}

export function sourceSpecification(
  source: GeoSource,
  scene: GeoScene,
  conversationId: string | undefined,
): GeoJSONSourceSpecification {
  const data = sourceData(source, conversationId);
  return { type: 'geojson', data, promoteId: FEATURE_KEY, buffer: tileMargin(source, scene) };
}

/** Whether a source on the map takes another's data; otherwise it has to be added anew. */
export function isSameKind(source: GeoSource, scene: GeoScene, other: GeoSource, otherScene: GeoScene): boolean {
  return (
    source.type === other.type &&
    source.idField === other.idField &&
    tileMargin(source, scene) === tileMargin(other, otherScene)
  );
}

/**
 * How far each tile holds what its neighbours do, in units of 1/512 of a tile. Points and labels reach far; a net of streets is
 * drawn more than twice as fast with the little that the width of a line needs.
 */
function tileMargin({ id }: GeoSource, { layers }: GeoScene): number {
  const isFlat = layers.every(({ sourceId, type }) => sourceId !== id || type === 'line' || type === 'fill');
  return isFlat ? 32 : 128;
}

type SourceData = GeoJSONSourceSpecification['data'];

export function sourceData(source: GeoSource, conversationId: string | undefined): SourceData {
  if (source.type === 'geojson-inline') return withFeatureKeys(source.data, source.idField) as SourceData;
  if (!conversationId) throw new Error('This map resource requires a live session');
  const path = `${conversationUrl(conversationId)}/geo-resources/${encodeURIComponent(source.resourceId)}/data`;
  return keyedDataUrl(path, source.idField);
}

export function contentKey(source: GeoSource): string {
  return source.type === 'geojson-inline' ? JSON.stringify(source.data) : source.resourceId;
}

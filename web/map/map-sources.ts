import { type GeoJSONSourceSpecification, importScriptInWorkers, prewarm, setWorkerUrl } from 'maplibre-gl';
import mapWorkerUrl from 'maplibre-gl/dist/maplibre-gl-worker.mjs?url';
import type { GeoScene, GeoSource } from '../../contracts/geo.ts';
import { conversationUrl } from '../runtime/addresses.ts';
import { type DataUse, FEATURE_KEY, mapData, mapDataUrl } from './feature-keys.ts';
import geodataWorkerUrl from './geodata-worker.ts?worker&url';

/** Loads a scene's data into the map. */

const PREFIX = 'brelk-source-';

let workers: Promise<void> | undefined;

/** Starts the map's workers once for the page. They load published data through `feature-keys`. */
export async function startWorkers(): Promise<void> {
  if (!workers) {
    // If a script is missing, for example after an update of the workbench, the library would wait for it forever.
    const answers = await Promise.all([mapWorkerUrl, geodataWorkerUrl].map((url) => fetch(url, { method: 'HEAD' })));
    const missing = answers.find(({ ok }) => !ok);
    if (missing) throw new Error(`HTTP ${missing.status}: ${missing.url}`);
    setWorkerUrl(mapWorkerUrl);
    // Keeps the workers alive between maps. New ones would be asked for data before they had loaded the script again.
    prewarm();
    // The library recognises a module by this ending, and runs anything else as a plain script.
    workers ??= importScriptInWorkers(`${geodataWorkerUrl}#.mjs`);
  }
  await workers;
}

export function mapSourceId(id: string): string {
  return PREFIX + id;
}

/** Returns nothing for sources that belong to the basemap or the map itself. */
export function sceneSourceId(id: string | undefined): string | undefined {
  return id?.startsWith(PREFIX) ? id.slice(PREFIX.length) : undefined;
}

export function sourceSpecification(
  source: GeoSource,
  scene: GeoScene,
  conversationId: string | undefined,
): GeoJSONSourceSpecification {
  const data = sourceData(source, scene, conversationId);
  return { type: 'geojson', data, promoteId: FEATURE_KEY, buffer: tileMargin(source, scene) };
}

/** Whether a source on the map can take the new data. Otherwise it must be added again. */
export function isSameKind(source: GeoSource, scene: GeoScene, other: GeoSource, otherScene: GeoScene): boolean {
  return (
    source.type === other.type &&
    JSON.stringify(useOf(source, scene)) === JSON.stringify(useOf(other, otherScene)) &&
    tileMargin(source, scene) === tileMargin(other, otherScene)
  );
}

/**
 * How far tiles overlap, in units of 1/512 of a tile. Points and labels need a wide margin. Lines and areas need
 * little, and a street network is then drawn more than twice as fast.
 */
function tileMargin({ id }: GeoSource, { layers }: GeoScene): number {
  const isFlat = layers.every(({ sourceId, type }) => sourceId !== id || type === 'line' || type === 'fill');
  return isFlat ? 32 : 128;
}

type SourceData = GeoJSONSourceSpecification['data'];

function useOf({ id, idField }: GeoSource, { layers }: GeoScene): DataUse {
  const labelFields = layers.flatMap(({ sourceId, encoding: { textField } }) =>
    sourceId === id && textField?.mode === 'constant' ? [String(textField.value)] : [],
  );
  return { ...(idField !== undefined && { idField }), labelFields };
}

export function sourceData(source: GeoSource, scene: GeoScene, conversationId: string | undefined): SourceData {
  const use = useOf(source, scene);
  if (source.type === 'geojson-inline') return mapData(source.data, use) as SourceData;
  if (!conversationId) throw new Error('This map resource requires a live session');
  const path = `${conversationUrl(conversationId)}/geo-resources/${encodeURIComponent(source.resourceId)}/data`;
  return mapDataUrl(path, use);
}

export function contentKey(source: GeoSource): string {
  return source.type === 'geojson-inline' ? JSON.stringify(source.data) : source.resourceId;
}

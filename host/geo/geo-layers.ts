import { asRecord, type JsonRecord } from '../../contracts/common.ts';
import { type GeoSource, getVisualizationFromToolResult, type VisualizationEnvelope } from '../../contracts/geo.ts';
import type { GeoLayer } from '../../contracts/geo-layers.ts';
import { conflict, Failure } from '../../node/failure.ts';
import type { GeoSession } from '../sessions/session-geo.ts';
import { readFeatures } from '../util/feature-reader.ts';
import type { GeoContextProvenance } from './geo-records.ts';
import { type GeoResourceManifest, readVerifiedGeoResource } from './geo-resources.ts';

/** The maps that a conversation shows now, and the features behind their layers. */

export type GeoResourceSource = Extract<GeoSource, { type: 'geojson-resource' }>;

/** Returns the newest revision of a visualization in the conversation's results, or the newest up to the given one. */
export function latestVisualization(
  session: GeoSession,
  visualizationId: string,
  lastRevision = Number.POSITIVE_INFINITY,
): VisualizationEnvelope | undefined {
  let latest: VisualizationEnvelope | undefined;
  for (const { message } of session.entries) {
    const { role, details } = asRecord(message) ?? {};
    // Parsing a whole map is expensive, and most of those in a long history are different ones.
    const shown = asRecord(asRecord(details)?.visualization);
    if (shown?.visualizationId !== visualizationId || Number(shown.revision) > lastRevision) continue;
    const envelope = role === 'toolResult' ? getVisualizationFromToolResult(message) : undefined;
    if (envelope && envelope.revision > (latest?.revision ?? 0)) latest = envelope;
  }
  return latest;
}

/** Returns the map that the user sees. Throws if there is none, or if its revision has changed. */
export function requireVisualization(session: GeoSession, visualizationId: string, revision: number) {
  const envelope = latestVisualization(session, visualizationId);
  if (!envelope?.scene) throw conflict('geo_not_available', 'Geo visualization is not available.');
  if (envelope.revision !== revision) throw conflict('scene_revision_changed', 'Geo scene revision changed.');
  return envelope.scene;
}

/** Returns the map that a request names, which the user must still see. */
export function namedVisualization(session: GeoSession, value: JsonRecord) {
  const visualizationId = typeof value.visualizationId === 'string' ? value.visualizationId : '';
  const sceneRevision = typeof value.sceneRevision === 'number' ? value.sceneRevision : 0;
  return { visualizationId, sceneRevision, scene: requireVisualization(session, visualizationId, sceneRevision) };
}

export function layerAndSource(
  scene: VisualizationEnvelope['scene'],
  layerId: unknown,
): { layer: GeoLayer; source: GeoSource | undefined } | undefined {
  const layer = scene?.layers.find(({ id }) => id === layerId);
  return layer && { layer, source: scene?.sources.find(({ id }) => id === layer.sourceId) };
}

export interface LayerFeatures {
  resource: GeoResourceManifest;
  idStrategy: GeoContextProvenance['idStrategy'];
  /** A number and a text with the same digits are different keys. */
  keys: ReadonlySet<string>;
}

/** Returns the ids of all features in a layer's source. Throws unless each feature has a unique one. */
export async function stableFeatures(session: GeoSession, source: GeoResourceSource): Promise<LayerFeatures> {
  const { idField } = source;
  const idStrategy = idField ? { kind: 'id-field' as const, field: idField } : { kind: 'feature-id' as const };
  const keys = new Set<string>();
  let count = 0;
  let hasNameless = false;
  const resource = await visitFeatures(session, source, (feature) => {
    const id = featureId(feature, idStrategy);
    const isIdentity = (typeof id === 'string' && id !== '') || Number.isFinite(id);
    if (isIdentity) keys.add(featureKey(id));
    else hasNameless = true;
    count += 1;
  });
  if (hasNameless) throw conflict('unstable_feature_source', 'Geo layer has no stable feature identity.');
  if (keys.size < count) throw conflict('unstable_feature_source', 'Geo layer feature identities are not unique.');
  return { resource, idStrategy, keys };
}

/**
 * Passes each feature of a published file to the caller and returns the file's manifest. The conversation must have
 * access to it.
 */
export async function visitFeatures(
  session: GeoSession,
  { resourceId }: GeoResourceSource,
  visit: (feature: JsonRecord) => void,
): Promise<GeoResourceManifest> {
  const { manifest, buffer } = await readVerifiedGeoResource(session, resourceId);
  if (await readFeatures(buffer, visit)) return manifest;
  throw new Failure('Geo resource is not a FeatureCollection.', { status: 409 });
}

export function featureId(feature: JsonRecord, idStrategy: GeoContextProvenance['idStrategy']): unknown {
  return idStrategy.kind === 'id-field' ? asRecord(feature.properties)?.[idStrategy.field] : feature.id;
}

export function featureKey(id: unknown): string {
  return `${typeof id}:${id}`;
}

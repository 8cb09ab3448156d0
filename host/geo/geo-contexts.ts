/*
 * Turns a place picked on a published map into a stored record, and later reads that record back
 * for messages and for the agent. `createContext` parses the page's value, checks it against the
 * scene and, for picked features, against the resource behind the layer, then writes the record
 * and announces the change. `inspect` starts from the ids that the agent names, or else from the
 * session's `activeGeoContextIds`, and adds a summary and the properties of chosen features to
 * each record. Everything is kept with the session; the functions hold no state of their own.
 */
import { asRecord, type JsonRecord } from '../../contracts/common.ts';
import { accepted } from '../../contracts/diagnostic.ts';
import {
  GEO_CONTEXT_MAX_FEATURES,
  GEO_CONTEXTS_PER_MESSAGE,
  type GeoClientContext,
  parseGeoClientContextStructured,
} from '../../contracts/geo-interaction.ts';
import { conflict, Failure } from '../../node/failure.ts';
import type { GeoSession } from '../sessions/session-geo.ts';
import { malformed, refusal, requireGeo } from './geo-checks.ts';
import {
  featureId,
  featureKey,
  latestVisualization,
  layerAndSource,
  requireVisualization,
  stableFeatures,
  visitFeatures,
} from './geo-layers.ts';
import {
  type GeoContextProvenance,
  hasGeoContext,
  readGeoContext,
  type StoredGeoContext,
  writeGeoContext,
} from './geo-records.ts';

/**
 * The places that the user picks on a map and the agent examines. Each is checked against the published map and never
 * changes afterwards.
 */

export async function createContext(session: GeoSession, value: unknown) {
  requireGeo(session);
  const context = accepted(parseGeoClientContextStructured(value), malformed);
  const { contextId, visualizationId, sceneRevision, mode, visibleLayerIds } = context;
  const scene = requireVisualization(session, visualizationId, sceneRevision);
  // Called before and after the features are read. The early call saves a useless read, and the
  // late one catches an id that was stored in the meantime.
  const assertNew = () => {
    if (hasGeoContext(session, contextId)) throw refusal('Geo Context already exists and is immutable.');
  };
  assertNew();
  if (!visibleLayerIds.every((id) => scene.layers.some((layer) => layer.id === id))) {
    throw refusal('visibleLayerIds contains a layer outside this scene.');
  }
  // Undefined for every mode but `feature`, and the record then has no `provenance` key at all.
  const provenance = await verifySelection(session, context);
  // Things may have changed while the features were being read.
  requireVisualization(session, visualizationId, sceneRevision);
  // No `await` lies between this check and the write, so another call in this process can't store
  // the same id in between.
  assertNew();
  const stored: StoredGeoContext = { context, ...(provenance && { provenance }) };
  writeGeoContext(session, stored);
  session.manager.broadcastUpdated(session.id);
  const { summary, createdAt } = context;
  const reference = { contextId, sessionId: session.id, visualizationId, sceneRevision, mode, summary, createdAt };
  // `submit` in the interaction service uses only the `context` of this result. The reference is
  // the short form, without geometry or selection.
  return { reference, ...stored };
}

/** Every selected feature must exist in the published file. */
async function verifySelection(
  session: GeoSession,
  context: GeoClientContext,
): Promise<GeoContextProvenance | undefined> {
  // Points, rectangles and viewports name no features, so there is nothing to look up in a
  // resource.
  if (context.mode !== 'feature') return undefined;
  const scene = requireVisualization(session, context.visualizationId, context.sceneRevision);
  const found = layerAndSource(scene, context.selection.layerId);
  if (!found) throw refusal('Selected Geo layer does not exist.');
  // A layer without a source also ends here, because only a resource can be read again to verify
  // the ids.
  if (found.source?.type !== 'geojson-resource') {
    throw conflict('unstable_feature_source', 'Feature Context requires resource-backed GeoJSON.');
  }
  const { resource, idStrategy, keys } = await stableFeatures(session, found.source);
  // Both sides go through `featureKey`, so that ids are compared in one form. A single unknown id
  // refuses the whole selection.
  if (!context.selection.featureIds.every((id) => keys.has(featureKey(id)))) {
    throw refusal('Selected feature does not exist in the verified resource.');
  }
  // `idStrategy` is kept because `chosenFeatures` must later derive the ids in the same way in
  // order to find the features again.
  const { resourceId: geoResourceId, sha256, bytes } = resource;
  return { sourceKind: 'resource', geoResourceId, sha256, bytes, idStrategy };
}

export function getContext(session: GeoSession, contextId: string): StoredGeoContext {
  requireGeo(session);
  return readGeoContext(session, contextId);
}

/**
 * The type promises strings, but `inspect` passes on whatever the agent sent, so the list is
 * checked at run time. Duplicates show in the size of the set: `['a', 'a']` gives 1, which is less
 * than 2, and is refused. An empty list passes.
 */
export function validateMessageContexts(session: GeoSession, ids: string[]): string[] {
  requireGeo(session);
  const isList = Array.isArray(ids) && ids.every((id) => typeof id === 'string');
  if (!isList || ids.length > GEO_CONTEXTS_PER_MESSAGE || new Set(ids).size < ids.length) {
    throw new Failure(`A message may reference at most ${GEO_CONTEXTS_PER_MESSAGE} unique Geo Contexts.`);
  }
  // The records themselves aren't needed here. Reading them makes an id whose record can't be read
  // fail now, before the message refers to it.
  for (const id of ids) readGeoContext(session, id);
  return ids;
}

/** Returns to the agent the places attached to the current message, or those that it names. */
export async function inspect(session: GeoSession, { contextIds, maxFeatures, includeProvenance }: JsonRecord) {
  requireGeo(session);
  // An empty list counts as explicit. It leads to `no_geo_context` and doesn't fall back to the
  // places of the current message.
  const isExplicit = contextIds !== undefined;
  const ids = isExplicit ? validateMessageContexts(session, contextIds as string[]) : [...session.activeGeoContextIds];
  if (ids.length === 0) return { status: 'no_geo_context' as const };
  const limit = maxFeatures ?? GEO_CONTEXT_MAX_FEATURES;
  // `Number.isInteger` is false for a text such as "5", so numbers in quotes are refused and not
  // converted. A missing or null limit has already become the maximum.
  if (!Number.isInteger(limit) || Number(limit) < 1 || Number(limit) > GEO_CONTEXT_MAX_FEATURES) {
    throw new Failure(`maxFeatures must be 1-${GEO_CONTEXT_MAX_FEATURES}.`);
  }
  const contexts: object[] = [];
  for (const id of ids) {
    const { context, provenance } = readGeoContext(session, id);
    // The order matters: `summary` comes after the spread context and so replaces the text that
    // the page sent. The limit applies to each context separately, not to all of them together.
    contexts.push({
      ...context,
      summary: verifiedSummary(context),
      ...(includeProvenance === true && provenance && { provenance }),
      ...(context.mode === 'feature' &&
        provenance &&
        (await chosenFeatures(session, context, provenance.idStrategy, Number(limit)))),
    });
  }
  return { status: 'ok' as const, source: isExplicit ? 'explicit' : 'active_prompt', contexts };
}

/** The summary is written here, because the page's own text could say anything. */
function verifiedSummary(context: GeoClientContext): string {
  if (context.mode === 'feature') {
    const { featureIds, layerId } = context.selection;
    return `${featureIds.length} selected feature(s) in layer ${layerId}`;
  }
  if (context.mode === 'point') return `WGS84 point ${context.geometry.coordinates.join(', ')}`;
  if (context.mode === 'rectangle') {
    // The first and third corners of a ring are opposite each other, which is enough to describe
    // the rectangle. The ring 10,50 / 12,50 / 12,51 / 10,51 / 10,50 becomes "WGS84 rectangle 10,
    // 50 to 12, 51".
    const [first = [], , third = []] = context.geometry.coordinates[0];
    return `WGS84 rectangle ${first.join(', ')} to ${third.join(', ')}`;
  }
  return `WGS84 viewport ${context.view.bounds.join(', ')}`;
}

/**
 * Returns the selected features with the properties that the map showed. A later map may give the same ids to others.
 */
async function chosenFeatures(
  session: GeoSession,
  context: Extract<GeoClientContext, { mode: 'feature' }>,
  idStrategy: GeoContextProvenance['idStrategy'],
  maxFeatures: number,
) {
  const { visualizationId, sceneRevision, selection } = context;
  const { layerId, featureIds } = selection;
  // Looks for the revision on which the user picked, not simply the newest map. If no layer is
  // found, nothing is thrown, and the agent gets an empty list with a total of 0.
  const found = layerAndSource(latestVisualization(session, visualizationId, sceneRevision)?.scene ?? null, layerId);
  const features: { id: unknown; properties: JsonRecord }[] = [];
  let total = 0;
  if (found?.source?.type === 'geojson-resource') {
    const wanted = new Set(featureIds.map(featureKey));
    // Only fields of the layer's popup are passed on. A layer without a popup yields features with
    // ids and empty properties.
    const fields = found.layer.popup?.fields.map(({ field }) => field) ?? [];
    await visitFeatures(session, found.source, (feature) => {
      const id = featureId(feature, idStrategy);
      if (!wanted.has(featureKey(id))) return;
      // Counting goes on beyond the limit so that the agent learns how much is left out. With 5
      // chosen features and a limit of 2, the result has total 5, returned 2 and truncated true.
      total += 1;
      if (total > maxFeatures) return;
      // GeoJSON allows `properties` to be null, which is treated here as having none.
      const properties = asRecord(feature.properties) ?? {};
      // A field that the feature lacks is left out and doesn't appear as undefined.
      const shown = fields.filter((field) => Object.hasOwn(properties, field));
      features.push({ id, properties: Object.fromEntries(shown.map((field) => [field, properties[field]])) });
    });
  }
  return { features, truncation: { total, returned: features.length, truncated: total > features.length } };
}

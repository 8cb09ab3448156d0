import type { GeoFeature, GeoFeatureCollection } from '../../contracts/geo.ts';

/**
 * The map library identifies features only by numbers, or by texts that look like numbers. But data may contain the
 * number 7, the text "7" and the text "A-7" side by side. So each feature gets its id as JSON in a property of its own,
 * which the map uses instead.
 */
export const FEATURE_KEY = 'brelk-feature-key';

export type FeatureId = string | number;

const MAX_ID_LENGTH = 200;

export function featureKey(id: FeatureId): string {
  return JSON.stringify(id);
}

/** Returns nothing if the data gives the feature no id. */
export function featureIdOf({ id }: { readonly id?: unknown }): FeatureId | undefined {
  return typeof id === 'string' || typeof id === 'number' ? (JSON.parse(String(id)) as FeatureId) : undefined;
}

export function withFeatureKeys({ features }: GeoFeatureCollection, idField?: string): GeoFeatureCollection {
  return { type: 'FeatureCollection', features: features.map((feature) => withKey(feature, idField)) };
}

function withKey(feature: GeoFeature, idField: string | undefined): GeoFeature {
  const id = idField === undefined ? feature.id : feature.properties?.[idField];
  return isFeatureId(id)
    ? { ...feature, properties: { ...feature.properties, [FEATURE_KEY]: featureKey(id) } }
    : feature;
}

function isFeatureId(id: unknown): id is FeatureId {
  return typeof id === 'string' ? id.length > 0 && id.length <= MAX_ID_LENGTH : Number.isFinite(id);
}

const PROTOCOL = 'geodata';

/**
 * Returns an address from which the map's worker loads published data and adds the keys, so that the page isn't
 * blocked.
 */
export function keyedDataUrl(path: string, idField?: string): string {
  return `${PROTOCOL}://${path}${idField === undefined ? '' : `?${encodeURIComponent(idField)}`}`;
}

/** Runs once in the map's worker. */
export function serveKeyedData(
  addProtocol: (
    protocol: string,
    load: (request: { url: string }, control: AbortController) => Promise<{ data: unknown }>,
  ) => void,
): void {
  addProtocol(PROTOCOL, async ({ url }, { signal }) => {
    const [path = '', idField] = url.slice(`${PROTOCOL}://`.length).split('?');
    const response = await fetch(path, { signal });
    const answer = await response.json();
    if (!response.ok) throw new Error(answer?.error ?? `HTTP ${response.status}`);
    return { data: withFeatureKeys(answer, idField === undefined ? undefined : decodeURIComponent(idField)) };
  });
}

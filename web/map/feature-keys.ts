import { isMissingNumber } from '../../contracts/data-numbers.ts';
import type { GeoFeatureCollection } from '../../contracts/geo.ts';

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

/** What a scene does with the data of a source. */
export interface DataUse {
  /** The property that identifies each feature. */
  readonly idField?: string;
  readonly labelFields: readonly string[];
}

/**
 * Prepares data for the map. Its features get their ids, and their properties can all be drawn. A feature without a name
 * gets an empty one, because labels whose field the data doesn't know are texts of their own.
 */
export function mapData({ features }: GeoFeatureCollection, { idField, labelFields }: DataUse): GeoFeatureCollection {
  const known = labelFields.filter((field) =>
    features.some(({ properties }) => Object.hasOwn(properties ?? {}, field)),
  );
  return {
    type: 'FeatureCollection',
    features: features.map((feature) => {
      const id = idField === undefined ? feature.id : feature.properties?.[idField];
      const properties = { ...feature.properties };
      for (const name in properties) properties[name] = drawable(properties[name]);
      for (const field of known) properties[field] ??= '';
      if (isFeatureId(id)) properties[FEATURE_KEY] = featureKey(id);
      return { ...feature, properties };
    }),
  };
}

/** A single number that doesn't fit into a tile would make the whole tile disappear. */
const TOO_LARGE = 2 ** 63;

function drawable(value: unknown): unknown {
  if (typeof value === 'string') return value.trim() === '' ? null : value;
  if (typeof value !== 'number' || Math.abs(value) < TOO_LARGE) return value;
  return isMissingNumber(value) ? null : String(value);
}

function isFeatureId(id: unknown): id is FeatureId {
  return typeof id === 'string' ? id.length > 0 && id.length <= MAX_ID_LENGTH : Number.isFinite(id);
}

const PROTOCOL = 'geodata';

/**
 * Returns an address from which the map's worker loads published data and prepares it, so that the page isn't
 * blocked.
 */
export function mapDataUrl(path: string, use: DataUse): string {
  return `${PROTOCOL}://${path}?${encodeURIComponent(JSON.stringify(use))}`;
}

/** Runs once in the map's worker. */
export function serveMapData(
  addProtocol: (
    protocol: string,
    load: (request: { url: string }, control: AbortController) => Promise<{ data: unknown }>,
  ) => void,
): void {
  addProtocol(PROTOCOL, async ({ url }, { signal }) => {
    const [path = '', use = ''] = url.slice(`${PROTOCOL}://`.length).split('?');
    const response = await fetch(path, { signal });
    const answer = await response.json();
    if (!response.ok) throw new Error(answer?.error ?? `HTTP ${response.status}`);
    return { data: mapData(answer, JSON.parse(decodeURIComponent(use))) };
  });
}

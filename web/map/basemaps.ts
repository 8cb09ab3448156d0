import type { StyleSpecification } from 'maplibre-gl';
import { asRecord } from '../../contracts/common.ts';
import type { GeoScene } from '../../contracts/geo.ts';

/** The grounds that data is drawn on. A ground that can't be had never keeps anybody from the data. */

type BasemapId = GeoScene['basemap']['id'];

/** Where the styles of the streets and places come from. */
const LIGHT_BASEMAP_STYLE = 'https://tiles.openfreemap.org/styles/positron';
const DARK_BASEMAP_STYLE = 'https://tiles.openfreemap.org/styles/dark';

const STYLE_ADDRESSES: Record<BasemapId, string | null> = {
  default: LIGHT_BASEMAP_STYLE,
  light: LIGHT_BASEMAP_STYLE,
  dark: DARK_BASEMAP_STYLE,
  none: null,
};

const FETCH_LIMIT_MS = 3_000;
/** A service that didn't answer isn't waited for again with every map. */
const REST_AFTER_FAILURE_MS = 60_000;

export interface Basemap {
  readonly style: StyleSpecification;
  /** The scene asks for streets and places that couldn't be fetched. */
  readonly isMissing: boolean;
}

const styles = new Map<string, StyleSpecification>();
const failures = new Map<string, number>();

export async function loadBasemap(id: BasemapId): Promise<Basemap> {
  const address = STYLE_ADDRESSES[id];
  if (address === null) return { style: plainStyle(id), isMissing: false };
  const style = styles.get(address) ?? (await fetchStyle(address));
  return style ? { style, isMissing: false } : { style: plainStyle(id), isMissing: true };
}

async function fetchStyle(address: string): Promise<StyleSpecification | undefined> {
  if (Date.now() - (failures.get(address) ?? -Infinity) < REST_AFTER_FAILURE_MS) return undefined;
  try {
    const response = await fetch(address, { signal: AbortSignal.timeout(FETCH_LIMIT_MS) });
    const style = asRecord(response.ok ? await response.json() : undefined);
    if (style?.version !== 8 || !Array.isArray(style.layers)) throw new Error(`No map style: ${address}`);
    const localized = withLocalNames(style as unknown as StyleSpecification);
    styles.set(address, localized);
    return localized;
  } catch {
    // The map says so beside the data.
    failures.set(address, Date.now());
    return undefined;
  }
}

/** Without a server for glyphs the map draws all letters with the fonts of the machine. */
function plainStyle(id: BasemapId): StyleSpecification {
  return {
    version: 8,
    sources: {},
    layers: [{ id: 'background', type: 'background', paint: { 'background-color': groundColor(id) } }],
  };
}

/** What shows through areas, also beside the map. */
export function groundColor(id: BasemapId): string {
  return id === 'dark' ? '#161b22' : '#f7f8fa';
}

/** Places are named as they are written there, once, where a style names them in two scripts. */
function withLocalNames(style: StyleSpecification): StyleSpecification {
  const layers = style.layers.map((layer) => {
    const text = layer.type === 'symbol' ? layer.layout?.['text-field'] : undefined;
    if (layer.type !== 'symbol' || !JSON.stringify(text ?? '').includes('"name:nonlatin"')) return layer;
    // Where people write in Latin letters, the name stands in "name" alone.
    const local = ['coalesce', ['get', 'name:nonlatin'], ['get', 'name']];
    return { ...layer, layout: { ...layer.layout, 'text-field': local } } as typeof layer;
  });
  return { ...style, layers };
}

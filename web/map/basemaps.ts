import type { StyleSpecification } from 'maplibre-gl';
import { asRecord } from '../../contracts/common.ts';
import type { GeoScene } from '../../contracts/geo.ts';

/** The basemaps that data is drawn on. If one can't be loaded, the data is still shown. */

type BasemapId = GeoScene['basemap']['id'];

/** The styles with streets and places. */
const LIGHT_BASEMAP_STYLE = 'https://tiles.openfreemap.org/styles/positron';
const DARK_BASEMAP_STYLE = 'https://tiles.openfreemap.org/styles/dark';

const STYLE_ADDRESSES: Record<BasemapId, string | null> = {
  default: LIGHT_BASEMAP_STYLE,
  light: LIGHT_BASEMAP_STYLE,
  dark: DARK_BASEMAP_STYLE,
  none: null,
};

const FETCH_LIMIT_MS = 3_000;
/** After a failure, new maps don't wait for the service again for this long. */
const REST_AFTER_FAILURE_MS = 60_000;

export interface Basemap {
  readonly style: StyleSpecification;
  /** The scene asks for a basemap that couldn't be loaded. */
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
    // The map tells the user that its basemap is missing.
    failures.set(address, Date.now());
    return undefined;
  }
}

/** Has no glyph server, so the map draws all text with the machine's fonts. */
function plainStyle(id: BasemapId): StyleSpecification {
  return {
    version: 8,
    sources: {},
    layers: [{ id: 'background', type: 'background', paint: { 'background-color': groundColor(id) } }],
  };
}

/** The colour that shows through areas, on the map and in its legend. */
export function groundColor(id: BasemapId): string {
  return id === 'dark' ? '#161b22' : '#f7f8fa';
}

/** Shows only the local name of a place where the style would show it in two scripts. */
function withLocalNames(style: StyleSpecification): StyleSpecification {
  const layers = style.layers.map((layer) => {
    const text = layer.type === 'symbol' ? layer.layout?.['text-field'] : undefined;
    if (layer.type !== 'symbol' || !JSON.stringify(text ?? '').includes('"name:nonlatin"')) return layer;
    // Places whose local name is in Latin letters have it only in "name".
    const local = ['coalesce', ['get', 'name:nonlatin'], ['get', 'name']];
    return { ...layer, layout: { ...layer.layout, 'text-field': local } } as typeof layer;
  });
  return { ...style, layers };
}

import type { GeoFeature, GeoScene } from '../../../../contracts/geo.ts';
import type { GeoLayer, GeoLayerType, VisualValue } from '../../../../contracts/geo-layers.ts';

/**
 * What a map's data offers to its layers. If a layer asks for anything else, it is drawn without colours or not at all.
 * Only somebody who reads the map would notice that, so the answer tells the agent about it.
 */

export interface DataOutline {
  /** The names of all properties, or as many as there is room for. */
  fields: string[];
  geometryTypes: string[];
}

const MAXIMUM_FIELDS = 200;
const CAN_DRAW: Partial<Record<GeoLayerType, RegExp>> = {
  line: /LineString|Polygon|Collection/,
  fill: /Polygon|Collection/,
  chart: /Point|Collection/,
};

export function outlineOf(features: readonly GeoFeature[]): DataOutline {
  const fields = new Set<string>();
  const geometryTypes = new Set<string>();
  for (const { properties, geometry } of features) {
    for (const name in properties) if (fields.size < MAXIMUM_FIELDS) fields.add(name);
    if (typeof geometry?.type === 'string') geometryTypes.add(geometry.type);
  }
  return { fields: [...fields], geometryTypes: [...geometryTypes] };
}

/**
 * Returns a sentence for everything that the map requests and its data lacks. `outlines` contains what is known about
 * each source.
 */
export function gapsOf(
  { sources, layers }: GeoScene,
  outlines: ReadonlyMap<string, DataOutline | undefined>,
): string[] {
  const missing = (sourceId: string, fields: readonly string[]) => {
    const known = outlines.get(sourceId)?.fields;
    if (!known || known.length === MAXIMUM_FIELDS) return [];
    const unknown = [...new Set(fields)].filter((field) => !known.includes(field));
    const others = known.length > 0 ? `, only: ${known.join(', ')}` : '';
    return unknown.map((field) => `source "${sourceId}" has no field "${field}"${others}`);
  };
  const drawn = ({ sourceId, type }: GeoLayer) => {
    const types = outlines.get(sourceId)?.geometryTypes ?? [];
    const isDrawn = types.length === 0 || types.some((name) => CAN_DRAW[type]?.test(name) ?? true);
    return isDrawn ? [] : [`nothing is drawn, source "${sourceId}" has only: ${types.join(', ')}`];
  };
  return [
    ...sources.flatMap(({ id, idField }) => (idField === undefined ? [] : missing(id, [idField]))),
    ...layers.flatMap((layer) =>
      [...drawn(layer), ...missing(layer.sourceId, fieldsOf(layer))].map((gap) => `Layer "${layer.id}": ${gap}`),
    ),
  ];
}

function fieldsOf({ encoding, chart, popup }: GeoLayer): string[] {
  return [
    ...Object.entries(encoding).flatMap(([channel, value]) => fieldOf(channel, value)),
    ...(chart?.valueFields ?? []),
    ...(chart?.labelField === undefined ? [] : [chart.labelField]),
    ...(popup?.fields ?? []).map(({ field }) => field),
  ];
}

/** The text of a label names a field, although it is the same for all features. */
function fieldOf(channel: string, value: VisualValue): string[] {
  if (value.mode !== 'constant') return [value.field];
  return channel === 'textField' ? [String(value.value)] : [];
}

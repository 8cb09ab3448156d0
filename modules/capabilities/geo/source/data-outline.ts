import type { JsonRecord } from '../../../../contracts/common.ts';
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
  /** By field, a number that is written so that the map can't read it or misreads it, such as "1,204" or "12.500". */
  unreadNumbers?: JsonRecord;
}

/** What a map knows of its data. Only published data has bounds. */
export interface KnownData extends DataOutline {
  bounds?: readonly number[];
}

const MAXIMUM_FIELDS = 200;
/** People read a number in "1,204", "12,5", "85 %" and "40 km/h". */
const WRITTEN_NUMBER = /^[-+−]?\d[\d.,'\s]*\D{0,6}$/;
/** Where points separate thousands, this means 12500, but the map reads 12.5. */
const THOUSANDS = /^\s*[-+]?[1-9]\d{0,2}\.\d{3}\s*$/;
/** Earlier versions didn't look into collections. */
const CAN_DRAW: Partial<Record<GeoLayerType, RegExp>> = {
  circle: /Point|Collection/,
  line: /LineString|Polygon|Collection/,
  fill: /Polygon|Collection/,
  chart: /Point|Collection/,
};

export function outlineOf(features: readonly GeoFeature[]): DataOutline {
  const fields = new Set<string>();
  const geometryTypes = new Set<string>();
  const unreadNumbers: JsonRecord = {};
  const thousands: JsonRecord = {};
  const decimalFields = new Set<string>();
  for (const { properties, geometry } of features) {
    for (const name in properties) {
      if (fields.size < MAXIMUM_FIELDS) fields.add(name);
      const value = properties[name];
      if (typeof value !== 'string') continue;
      if (Number.isNaN(Number(value))) {
        if (WRITTEN_NUMBER.test(value)) unreadNumbers[name] ??= value;
      } else if (THOUSANDS.test(value)) thousands[name] ??= value;
      else if (value.includes('.')) decimalFields.add(name);
    }
    const parts = Array.isArray(geometry?.geometries) ? geometry.geometries : [geometry];
    for (const part of parts) if (part?.coordinates?.length > 0) geometryTypes.add(part.type);
  }
  for (const name in thousands) if (!decimalFields.has(name)) unreadNumbers[name] ??= thousands[name];
  const hasUnread = Object.keys(unreadNumbers).length > 0;
  return { fields: [...fields], geometryTypes: [...geometryTypes], ...(hasUnread && { unreadNumbers }) };
}

/**
 * Returns a sentence for everything that the map requests and its data lacks. `outlines` contains what is known about
 * each source.
 */
export function gapsOf(
  { view, sources, layers }: GeoScene,
  outlines: ReadonlyMap<string, KnownData | undefined>,
): string[] {
  const missing = (sourceId: string, fields: readonly string[]) => {
    const known = outlines.get(sourceId)?.fields;
    if (!known || known.length === MAXIMUM_FIELDS) return [];
    const unknown = [...new Set(fields)].filter((field) => !known.includes(field));
    const others = known.length > 0 ? `, only: ${known.join(', ')}` : '';
    return unknown.map((field) => `source "${sourceId}" has no field "${field}"${others}`);
  };
  const canDraw = ({ type }: GeoLayer, geometryType: string) => CAN_DRAW[type]?.test(geometryType) ?? true;
  const drawn = (layer: GeoLayer) => {
    const types = outlines.get(layer.sourceId)?.geometryTypes;
    if (!types || types.some((name) => canDraw(layer, name))) return [];
    const found = types.join(', ') || 'features without a geometry';
    return [`nothing is drawn, source "${layer.sourceId}" has only: ${found}`];
  };
  const dataOf = new Map(
    sources.map((source) => [source.id, 'data' in source ? JSON.stringify(source.data) : source.resourceId]),
  );
  /** Some schools may be points, and others areas. */
  const leftOut = (sourceId: string) => {
    const types = outlines.get(sourceId)?.geometryTypes ?? [];
    const users = layers.filter((layer) => dataOf.get(layer.sourceId) === dataOf.get(sourceId));
    const left = types.filter((name) => !users.some((layer) => canDraw(layer, name)));
    if (left.length === 0 || left.length === types.length) return [];
    return [
      `Source "${sourceId}": no layer draws its ${left.join(', ')} features. If that is intended, change nothing.`,
    ];
  };
  const unread = ({ sourceId, encoding, chart }: GeoLayer) => {
    const { unreadNumbers = {} } = outlines.get(sourceId) ?? {};
    const scales = Object.values(encoding).flatMap((value) =>
      value.mode === 'step' || value.mode === 'continuous' ? [value.field] : [],
    );
    return [...new Set([...scales, ...(chart?.valueFields ?? [])])]
      .filter((field) => Object.hasOwn(unreadNumbers, field))
      .map((field) => {
        const read = Number(unreadNumbers[field]) || '"no data"';
        return `"${unreadNumbers[field]}" in field "${field}" is a text and counts as ${read}; publish numbers`;
      });
  };
  const isElsewhere = (sourceId: string) => {
    const box = outlines.get(sourceId)?.bounds;
    return box !== undefined && view.mode === 'bounds' && !overlap(box, view.bounds);
  };
  const isEmpty = layers.length > 0 && layers.every(({ sourceId }) => isElsewhere(sourceId));
  return [
    ...(isEmpty ? ['The view shows none of the data. Use the bounds that publish_geodata gave.'] : []),
    ...sources.flatMap(({ id, idField }) => (idField === undefined ? [] : missing(id, [idField]))),
    ...sources.flatMap(({ id }) => leftOut(id)),
    ...layers.flatMap((layer) =>
      [...drawn(layer), ...missing(layer.sourceId, fieldsOf(layer)), ...unread(layer)].map(
        (gap) => `Layer "${layer.id}": ${gap}`,
      ),
    ),
  ];
}

function overlap(one: readonly number[], other: readonly number[]): boolean {
  const [west = 0, south = 0, east = 0, north = 0] = one;
  const [left = 0, bottom = 0, right = 0, top = 0] = other;
  return west <= right && left <= east && south <= top && bottom <= north;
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

/*
 * Reads one map layer from unknown input, checks it member by member and returns a typed GeoLayer.
 * parseGeoLayer settles id, source and type first, because the type picks the allowed channels and
 * decides whether chart settings are required or refused. A channel value then passes two checks
 * in parseVisualValue: its shape must fit its mode, and its outputs must fit the channel. Faults
 * are reported through the Fields object around the record, with the path of the member at fault.
 * The sets of known source and layer ids come from the caller.
 */
import { asFiniteNumber, asRecord, type JsonRecord } from './common.ts';
import { sourceId } from './geo-rules.ts';
import {
  boolean,
  Fields,
  type Findings,
  fault,
  finite,
  list,
  listOf,
  matching,
  oneOf,
  present,
  type Reader,
  record,
  text,
} from './parser-kit.ts';

/** How a map draws the features of its sources: layers, visual channels, small charts and popups. */

export const HEX_COLOR_RE = /^#[0-9A-Fa-f]{3,8}$/;

/**
 * Feeds both the type below and the runtime check in parseGeoLayer. The fault message there
 * repeats the names by hand, so it has to change along with this list.
 */
const LAYER_TYPES = ['circle', 'line', 'fill', 'label', 'chart'] as const;
export type GeoLayerType = (typeof LAYER_TYPES)[number];

/**
 * The Record type forces an entry for each layer type. A channel added here also needs a reader in
 * CHANNEL_OUTPUTS, or its values will all be refused. The empty set for charts means that a single
 * key in a chart layer's encoding is a fault.
 */
export const LAYER_CHANNELS: Record<GeoLayerType, ReadonlySet<string>> = {
  circle: new Set(['color', 'radius', 'opacity', 'strokeColor', 'strokeWidth']),
  line: new Set(['color', 'width', 'opacity', 'dash']),
  fill: new Set(['color', 'opacity', 'outlineColor']),
  label: new Set(['textField', 'color', 'size', 'haloColor', 'haloWidth']),
  chart: new Set(),
};

export type VisualOutput = string | number;

/** The look of one channel. It is the same for every feature or depends on a property of the feature. */
export type VisualValue =
  | { mode: 'constant'; value: VisualOutput | number[] }
  | {
      mode: 'categorical';
      field: string;
      categories: { value: string | number | boolean; output: VisualOutput }[];
      fallback: VisualOutput;
    }
  | { mode: 'step'; field: string; stops: VisualStop[]; default: VisualOutput }
  | { mode: 'continuous'; field: string; stops: VisualStop[] };

/**
 * In an accepted value there are 2 to 16 stops, and their values rise strictly.
 */
export interface VisualStop {
  value: number;
  output: VisualOutput;
}

const VALUE_FORMATS = ['text', 'integer', 'decimal', 'percent'] as const;
export type GeoValueFormat = (typeof VALUE_FORMATS)[number];

/**
 * Between 1 and 5 value fields, but at least 2 for a pie and exactly 1 for a bar. There may be
 * more colors than value fields, never fewer.
 */
export interface GeoChart {
  type: 'pie' | 'donut' | 'bar';
  valueFields: string[];
  colors: string[];
  /** In pixels. */
  size: number;
  collisionMode?: 'show-all' | 'hide-overlap';
  /**
   * Required and above 0 for a bar. For a pie or donut, a finite number is kept without a range
   * check and anything else is left out.
   */
  maxValue?: number;
  trackColor?: string;
  labelField?: string;
  labelFormat?: GeoValueFormat;
}

export interface GeoPopup {
  fields: { field: string; label: string; format?: GeoValueFormat }[];
}

/**
 * After parsing, chart is there exactly when type is 'chart', and a label layer has a textField in
 * its encoding.
 */
export interface GeoLayer {
  id: string;
  sourceId: string;
  type: GeoLayerType;
  encoding: Record<string, VisualValue>;
  chart?: GeoChart;
  title?: string;
  visible?: boolean;
  minZoom?: number;
  maxZoom?: number;
  popup?: GeoPopup;
}

/**
 * Also reads popup labels and the output of the textField channel, so another limit here changes
 * those too.
 */
const fieldName = text(100);
/**
 * The 9 is the hash sign plus at most 8 digits. Any count from 3 to 8 matches, so '#12345' is
 * accepted.
 */
const hexColor = matching(HEX_COLOR_RE, 9);
const valueFormat = oneOf(VALUE_FORMATS);

/** Reads a layer of a scene with these sources and the layers read so far. */
export function parseGeoLayer(
  value: unknown,
  index: number,
  sourceIds: ReadonlySet<string>,
  layerIds: ReadonlySet<string>,
  findings: Findings<never>,
): GeoLayer {
  const path = `scene.layers[${index}]`;
  const layer = record(value, path, findings, fault('invalid_type', 'Layer must be an object.'));
  const id = layer.required(
    'id',
    sourceId,
    fault(
      'invalid_type',
      'Layer id must start with a letter and contain only letters, numbers, underscores, or hyphens.',
    ),
  );
  // Works only if the caller adds the id of each parsed layer to the set before it parses the
  // next. The later of two equal ids gets the fault.
  if (layerIds.has(id)) return layer.fail('id', fault('duplicate_id', `Duplicate layer id: ${id}.`));
  const source = layer.required('sourceId', text(64), fault('invalid_type', 'Layer sourceId is required.'));
  // The source ids must be complete before the first layer is read, since a reference to a source
  // that isn't in the set yet is refused.
  if (!sourceIds.has(source)) {
    return layer.fail('sourceId', fault('unknown_reference', `Source not found: ${source}.`));
  }
  const type = layer.required(
    'type',
    oneOf(LAYER_TYPES),
    fault('unsupported_value', 'Layer type must be circle, line, fill, label, or chart.'),
  );
  const encoding = parseEncoding(layer, type);
  const chart = type === 'chart' ? parseChart(layer) : undefined;
  // The presence of the key is enough: a line layer with chart: null is refused too.
  if (type !== 'chart' && layer.has('chart')) {
    return layer.fail('chart', fault('unsupported_value', 'Only chart layers may define chart settings.'));
  }
  const title = layer.optional(
    'title',
    text(120),
    fault('invalid_type', 'Layer title must be a non-empty string of at most 120 characters.'),
  );
  const minZoom = parseZoom(layer, 'minZoom');
  const maxZoom = parseZoom(layer, 'maxZoom');
  // Equal zooms pass. With minZoom 5 and maxZoom 4 the fault is put on minZoom, although both are
  // in range by themselves.
  if (minZoom !== undefined && maxZoom !== undefined && minZoom > maxZoom) {
    return layer.fail('minZoom', fault('out_of_range', 'minZoom cannot be greater than maxZoom.'));
  }
  const popup = layer.has('popup') ? parsePopup(layer) : undefined;
  // Lenient, unlike title: a visible of 'no' is left out and the layer is still accepted.
  const visible = boolean(layer.raw('visible'));
  return { id, sourceId: source, type, encoding, ...present({ chart, title, visible, minZoom, maxZoom, popup }) };
}

function parseEncoding(layer: Fields<never>, type: GeoLayerType): Record<string, VisualValue> {
  const invalid = fault('invalid_type', 'Layer encoding must be an object.');
  const encoding = record(layer.raw('encoding'), layer.at('encoding'), layer.findings, invalid);
  // Goes through the keys of the input and not through the allowed channels, so that an unknown
  // channel is refused instead of silently dropped.
  const channels = Object.keys(encoding.value).map((channel) => {
    if (!LAYER_CHANNELS[type].has(channel)) {
      return encoding.fail(channel, fault('unsupported_value', `${channel} is not supported by ${type} layers.`));
    }
    const message = `Invalid ${channel} value. Check mode, field, output type, fallback (categorical), default (step), stop order, and channel limits.`;
    const read = (value: unknown) => parseVisualValue(value, channel);
    return [channel, encoding.required(channel, read, fault('unsupported_value', message))] as const;
  });
  // Runs after the given channels are checked, so a bad color on a label layer is reported before
  // a missing textField.
  if (type === 'label' && !encoding.has('textField')) {
    return encoding.fail('textField', fault('missing_text_field', 'Label layers require textField.'));
  }
  return Object.fromEntries(channels);
}

/** A zoom that isn't a number is left out instead of refused. */
function parseZoom(layer: Fields<never>, key: string): number | undefined {
  // '3' is not a number and yields undefined here, while 25 is one and goes on to fail the range
  // check below.
  const isNumber = asFiniteNumber(layer.raw(key)) !== undefined;
  return isNumber
    ? layer.required(key, finite(0, 24), fault('out_of_range', `${key} must be between 0 and 24.`))
    : undefined;
}

function parseChart(layer: Fields<never>): GeoChart {
  // A missing or malformed chart is read as an empty record. The fault then falls on chart.type
  // and tells which types are possible.
  const chart = new Fields(asRecord(layer.raw('chart')) ?? {}, layer.at('chart'), layer.findings);
  const type = chart.required(
    'type',
    oneOf(['pie', 'donut', 'bar']),
    fault('unsupported_value', 'Chart layers require pie, donut, or bar chart type.'),
  );
  const valueFields = chart.required(
    'valueFields',
    listOf(fieldName),
    fault('invalid_type', 'Chart valueFields must be non-empty field names.'),
  );
  const count = valueFields.length;
  // The count rules share one code and path. They run before the colors are read, because the
  // colors are measured against this count.
  const wrongCount = (message: string) => chart.fail('valueFields', fault('out_of_range', message));
  if (count < 1 || count > 5) return wrongCount('Chart layers require 1 to 5 value fields.');
  if (type === 'pie' && count < 2) return wrongCount('Pie charts require at least 2 value fields.');
  if (type === 'bar' && count > 1) return wrongCount('Bar charts require exactly 1 value field.');
  // One fault covers both a malformed color and too few colors. Surplus colors are kept: one value
  // field with two colors is valid.
  const colors = chart.required(
    'colors',
    (value) => {
      const colors = listOf(hexColor)(value);
      return colors && colors.length >= count ? colors : undefined;
    },
    fault('unsupported_value', 'Chart colors must provide a valid hex color for every value field.'),
  );
  const size = chart.required(
    'size',
    finite(16, 96),
    fault('out_of_range', 'Chart size must be between 16 and 96 pixels.'),
  );
  const collisionMode = chart.optional(
    'collisionMode',
    oneOf(['show-all', 'hide-overlap']),
    fault('unsupported_value', 'Chart collisionMode must be show-all or hide-overlap.'),
  );
  const maxValue = asFiniteNumber(chart.raw('maxValue'));
  // Written as a negation so that a missing maxValue, a text and 0 all end in the same fault for
  // bars.
  if (type === 'bar' && !(maxValue !== undefined && maxValue > 0)) {
    return chart.fail('maxValue', fault('out_of_range', 'Bar charts require a positive maxValue.'));
  }
  const labels = {
    trackColor: chart.optional(
      'trackColor',
      hexColor,
      fault('unsupported_value', 'Chart trackColor must be a hex color.'),
    ),
    labelField: chart.optional(
      'labelField',
      fieldName,
      fault('invalid_type', 'Chart labelField must be a non-empty field name.'),
    ),
    labelFormat: chart.optional(
      'labelFormat',
      valueFormat,
      fault('unsupported_value', 'Chart labelFormat must be text, integer, decimal, or percent.'),
    ),
  };
  return { type, valueFields, colors, size, ...present({ collisionMode, maxValue, ...labels }) };
}

function parsePopup(layer: Fields<never>): GeoPopup {
  // As with charts, popup: null becomes an empty record, and the fault is reported at
  // popup.fields.
  const popup = new Fields(asRecord(layer.raw('popup')) ?? {}, layer.at('popup'), layer.findings);
  const fields = popup.required('fields', list, fault('invalid_type', 'Popup fields must be an array.'));
  if (fields.length > 12) {
    return popup.fail('fields', fault('out_of_range', 'A popup can contain at most 12 fields.'));
  }
  const message = 'Popup field requires field and label; format may be text, integer, decimal, or percent.';
  // forEach ignores what its callback returns, so the refusal rests on the call to fail alone. The
  // index in the path shows which entry is wrong.
  fields.forEach((field, index) => {
    if (!isPopupField(field)) popup.fail(`fields[${index}]`, fault('unsupported_value', message));
  });
  // The cast holds because each entry has passed isPopupField. The entries are handed on as they
  // came, not rebuilt.
  return { fields: fields as GeoPopup['fields'] };
}

function isPopupField(value: unknown): boolean {
  const field = asRecord(value);
  if (!field || !fieldName(field.field) || !fieldName(field.label)) return false;
  // A format key with the value undefined is refused; to go without a format, the key itself must
  // be absent.
  return !Object.hasOwn(field, 'format') || valueFormat(field.format) !== undefined;
}

/** Returns the value if it is valid for its mode and the channel can draw all of its outputs. */
export function parseVisualValue(value: unknown, channel: string): VisualValue | undefined {
  const visual = asRecord(value);
  // Shape first, then outputs. A constant opacity of 1.01 is a sound visual, but fails the 0 to 1
  // range of its channel.
  const accepted = visual && soundVisual(visual);
  return accepted && visualOutputs(accepted).every((output) => outputMatchesChannel(channel, output))
    ? accepted
    : undefined;
}

function soundVisual(visual: JsonRecord): VisualValue | undefined {
  if (visual.mode === 'constant') {
    // Lists of numbers are possible in constant mode alone. The other modes demand a string or
    // number for each output, so a dash can't depend on a feature.
    const value = isVisualOutput(visual.value) ? visual.value : listOf(finite())(visual.value);
    return value === undefined ? undefined : { mode: 'constant', value };
  }
  // An empty categories list passes, since an empty array is truthy and the fallback still gives
  // an output. A step without a default fails.
  const isSound =
    fieldName(visual.field) !== undefined &&
    ((visual.mode === 'categorical' && categories(visual.categories) && isVisualOutput(visual.fallback)) ||
      (visual.mode === 'step' && risingStops(visual.stops) && isVisualOutput(visual.default)) ||
      (visual.mode === 'continuous' && risingStops(visual.stops)));
  return isSound ? (visual as unknown as VisualValue) : undefined;
}

const categories = listOf((value) => {
  const category = asRecord(value);
  const isValue = ['string', 'number', 'boolean'].includes(typeof category?.value);
  return isValue && isVisualOutput(category?.output) ? category : undefined;
}, 64);

/**
 * Relies on the list being read in order, because last carries the previous stop's value from one
 * call to the next. Stops at 1 and 2 pass: 1 is above -Infinity, 2 is above 1. Stops at 1 and 1
 * fail at the second, where 1 <= 1.
 */
function risingStops(value: unknown): boolean {
  let last = -Infinity;
  const stops = listOf((value) => {
    const stop = asRecord(value);
    const at = asFiniteNumber(stop?.value);
    if (at === undefined || at <= last || !isVisualOutput(stop?.output)) return undefined;
    last = at;
    return stop;
  }, 16)(value);
  return stops !== undefined && stops.length >= 2;
}

export function isVisualOutput(value: unknown): value is VisualOutput {
  return typeof value === 'string' || asFiniteNumber(value) !== undefined;
}

/** Returns every output that a value can pass to its channel. */
export function visualOutputs(visual: VisualValue): (VisualOutput | number[])[] {
  if (visual.mode === 'constant') return [visual.value];
  if (visual.mode === 'categorical') return [...visual.categories.map(({ output }) => output), visual.fallback];
  const outputs = visual.stops.map(({ output }) => output);
  return visual.mode === 'step' ? [visual.default, ...outputs] : outputs;
}

const size = finite(0);
/**
 * A Map has no inherited keys, so a channel called 'constructor' finds no reader, which a plain
 * object would not guarantee. The dash reader wants 2 to 8 numbers of 0 or more: [2, 1] passes,
 * [2] and [2, -1] don't.
 */
const CHANNEL_OUTPUTS = new Map<string, Reader<unknown>>([
  ['color', hexColor],
  ['strokeColor', hexColor],
  ['outlineColor', hexColor],
  ['haloColor', hexColor],
  ['textField', fieldName],
  ['dash', (value) => ((listOf(size, 8)(value)?.length ?? 0) >= 2 ? value : undefined)],
  ['radius', size],
  ['width', size],
  ['strokeWidth', size],
  ['size', size],
  ['haloWidth', size],
  ['opacity', finite(0, 1)],
]);

/**
 * An unknown channel gives undefined through the optional call and so counts as a mismatch.
 */
export function outputMatchesChannel(channel: string, output: unknown): boolean {
  return CHANNEL_OUTPUTS.get(channel)?.(output) !== undefined;
}

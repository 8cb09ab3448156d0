import type { LayerSpecification } from 'maplibre-gl';
import type { GeoChart, GeoLayer, GeoValueFormat } from '../../contracts/geo-layers.ts';
import {
  colorOfSized,
  colorValue,
  hasNumber,
  labelValue,
  numberValue,
  type StyleValue,
  sizeValue,
  USUAL_FILL_OPACITY,
  USUAL_RADIUS,
  USUAL_WIDTH,
} from './visual-values.ts';

/** How a scene's layers are drawn. Each becomes one or more layers of the map, lowest first. */

interface MapLayers {
  /** The layers that react to the pointer. */
  readonly interactiveIds: readonly string[];
  readonly specs: readonly LayerSpecification[];
}

export const CHART_IMAGE_PREFIX = 'brelk-chart-image-';

/** The font that the basemap service offers. If it can't be reached, the map uses the machine's fonts. */
const LABEL_FONT = ['Noto Sans Regular'];

type Settings = Readonly<Record<string, StyleValue>>;
type Part = readonly [
  suffix: string,
  type: LayerSpecification['type'],
  layout: Settings,
  paint: Settings,
  filter?: StyleValue,
];

/** The suffixes of the parts that react to the pointer. Halos, casings and marks don't. */
const INTERACTIVE = ['', '-lines'];
/** Several points, lines or areas in one feature count as one. */
const isOf = (type: 'Point' | 'LineString' | 'Polygon'): StyleValue => ['==', ['geometry-type'], type];
const isLine = isOf('LineString');

const flag = (name: string): StyleValue => ['boolean', ['feature-state', name], false];
const isHovered = flag('hovered');
const isSelected = ['any', flag('selectedForRequest'), flag('selectedByUser'), flag('selectedByAgent')];

function selectionColor(color: StyleValue): StyleValue {
  const marks = [
    [flag('selectedForRequest'), '#dc2626'],
    [flag('selectedByUser'), '#2563eb'],
    [flag('selectedByAgent'), '#f59e0b'],
  ];
  return ['case', ...marks.flat(), color];
}

function whenMarked(hovered: StyleValue, selected: StyleValue, otherwise: StyleValue): StyleValue {
  return ['case', isSelected, selected, isHovered, hovered, otherwise];
}

/** Outlines a selected feature, because the data may use the same colour as the selection. */
function outlined(color: StyleValue, ink: string): StyleValue {
  return ['case', isSelected, ink, color];
}

function boosted(size: StyleValue, hovered: number, selected: number): StyleValue {
  return ['+', size, whenMarked(hovered, selected, 0)];
}

export function layersForSceneLayer(layer: GeoLayer, sourceId: string, isDark: boolean): MapLayers {
  const id = `brelk-layer-${layer.id}`;
  const { minZoom: minzoom, maxZoom: maxzoom } = layer;
  const common = {
    source: sourceId,
    ...(minzoom !== undefined && { minzoom }),
    ...(maxzoom !== undefined && { maxzoom }),
  };
  const visibility = layer.visible === false ? 'none' : 'visible';
  const parts = partsOf(layer, isDark);
  const specs = parts.map(([suffix, type, layout, paint, filter]) => {
    const spec = { id: id + suffix, type, ...common, layout: { visibility, ...layout }, paint };
    return (filter === undefined ? spec : { ...spec, filter }) as LayerSpecification;
  });
  const interactiveIds = parts.flatMap(([suffix]) => (INTERACTIVE.includes(suffix) ? [id + suffix] : []));
  return { interactiveIds, specs };
}

function partsOf(layer: GeoLayer, isDark: boolean): Part[] {
  const ink = isDark ? '#f8fafc' : '#172033';
  const paper = isDark ? '#111827' : '#ffffff';
  switch (layer.type) {
    case 'circle':
      return circleParts(layer, isDark ? '#0f172a' : '#ffffff', ink);
    case 'line':
      return lineParts(layer, paper, ink);
    case 'fill':
      return fillParts(layer);
    case 'label':
      return labelParts(layer, ink, paper);
    case 'chart':
      return layer.chart ? chartParts(layer.id, layer.chart, ink, paper) : [];
  }
}

function circleParts({ encoding }: GeoLayer, strokeColor: string, ink: string): Part[] {
  const looks = { size: encoding.radius, color: encoding.color };
  const color = selectionColor(colorOfSized(looks, '#2563eb'));
  const radius = sizeValue(looks, USUAL_RADIUS);
  const halo = {
    'circle-color': color,
    'circle-radius': boosted(radius, 4, 5),
    'circle-opacity': 0.2,
    'circle-blur': 0.55,
  };
  const main = {
    'circle-color': color,
    'circle-radius': boosted(radius, 1.5, 2),
    'circle-opacity': numberValue(encoding.opacity, 0.96),
    'circle-stroke-color': outlined(colorValue(encoding.strokeColor, strokeColor), ink),
    'circle-stroke-width': boosted(numberValue(encoding.strokeWidth, 2), 0.8, 1),
  };
  // Otherwise, every bend of a road would look like a place.
  return [
    ['-halo', 'circle', {}, halo, isOf('Point')],
    ['', 'circle', {}, main, isOf('Point')],
  ];
}

function lineParts({ encoding }: GeoLayer, casingColor: string, ink: string): Part[] {
  const shape = { 'line-cap': 'round', 'line-join': 'round' };
  const looks = { size: encoding.width, color: encoding.color };
  const width = sizeValue(looks, USUAL_WIDTH);
  const casing = {
    'line-color': outlined(casingColor, ink),
    'line-width': ['+', width, whenMarked(3.2, 5.4, 3.2)],
    'line-opacity': 0.9,
  };
  const dash = encoding.dash?.mode === 'constant' ? encoding.dash.value : undefined;
  // A pattern without any length can't be repeated.
  const hasDash = Array.isArray(dash) && dash.some((length) => length > 0);
  const main = {
    'line-color': selectionColor(colorOfSized(looks, '#2563eb')),
    'line-width': boosted(width, 1.2, 1.8),
    'line-opacity': numberValue(encoding.opacity, 0.94),
    'line-blur': 0.1,
    ...(hasDash && { 'line-dasharray': dash }),
  };
  // Several points in one feature would be joined.
  const filter: StyleValue = ['!', isOf('Point')];
  return [
    ['-casing', 'line', shape, casing, filter],
    ['', 'line', shape, main, filter],
  ];
}

function fillParts({ encoding }: GeoLayer): Part[] {
  const paint = {
    'fill-color': selectionColor(colorValue(encoding.color, '#60a5fa')),
    'fill-opacity': whenMarked(0.62, 0.72, numberValue(encoding.opacity, USUAL_FILL_OPACITY)),
    'fill-outline-color': colorValue(encoding.outlineColor, '#ffffff'),
  };
  return [['', 'fill', {}, paint, isOf('Polygon')]];
}

/**
 * A street's label is placed at its middle. At its beginning, nobody could tell which street of a junction it names.
 */
function labelParts({ encoding }: GeoLayer, ink: string, paper: string): Part[] {
  const text = {
    'text-field': labelValue(encoding.textField),
    'text-font': LABEL_FONT,
    'text-size': numberValue(encoding.size, 12),
    'text-padding': 3,
    'text-max-width': 12,
  };
  const beside = {
    'text-variable-anchor': ['top', 'bottom', 'left', 'right'],
    'text-radial-offset': 0.85,
    'text-justify': 'auto',
  };
  const amid = { 'symbol-placement': 'line-center', 'text-rotation-alignment': 'viewport' };
  const paint = {
    'text-color': selectionColor(colorValue(encoding.color, ink)),
    'text-halo-color': colorValue(encoding.haloColor, paper),
    'text-halo-width': numberValue(encoding.haloWidth, 1.6),
    'text-halo-blur': 0.25,
  };
  return [
    ['', 'symbol', { ...text, ...beside }, paint, ['!', isLine]],
    ['-lines', 'symbol', { ...text, ...amid }, paint, isLine],
  ];
}

function chartParts(layerId: string, chart: GeoChart, ink: string, paper: string): Part[] {
  // A place where nobody counted has no chart, and not one that says 0.
  const isCounted = ['any', ...chart.valueFields.map(hasNumber)];
  const isShown = ['all', isOf('Point'), isCounted];
  const isBar = chart.type === 'bar';
  const anchor = isBar ? 'bottom' : 'center';
  const isFree = chart.collisionMode !== 'hide-overlap';
  const layout = {
    'icon-image': chartImageName(layerId, chart),
    'icon-anchor': anchor,
    'icon-padding': 3,
    'icon-allow-overlap': isFree,
    'icon-ignore-placement': isFree,
    'text-field': chartLabel(chart),
    'text-font': LABEL_FONT,
    'text-size': Math.max(10, Math.min(14, 0.28 * chart.size)),
    'text-anchor': anchor,
    'text-offset': [0, isBar ? -chart.size / 12 : 0],
    'text-allow-overlap': isFree,
    'text-ignore-placement': isFree,
    'text-optional': true,
  };
  const paint = { 'text-color': ink, 'text-halo-color': paper, 'text-halo-width': 1.2 };
  const marked = {
    'icon-image': `${CHART_IMAGE_PREFIX}${layerId}:active:`,
    'icon-anchor': anchor,
    'icon-allow-overlap': true,
    'icon-ignore-placement': true,
  };
  return [
    ['', 'symbol', layout, paint, isShown],
    ['-interaction', 'symbol', marked, { 'icon-opacity': whenMarked(0.72, 1, 0) }, isShown],
  ];
}

/** The image's name contains the rounded shares, so that features with equal shares use the same image. */
function chartImageName(layerId: string, chart: GeoChart): StyleValue {
  const { type, valueFields } = chart;
  const values = valueFields.map((field): StyleValue => ['max', 0, ['to-number', ['get', field], 0]]);
  const [first = 0] = values;
  const isGauge = type === 'donut' && values.length === 1;
  const whole = type === 'bar' || isGauge ? wholeOf(chart) : ['+', ...values];
  const shown = type === 'bar' ? [first] : values;
  const shares = shown.map((value) => ['to-string', shareOf(value, whole)]);
  return [
    'concat',
    `${CHART_IMAGE_PREFIX}${layerId}:normal:`,
    ...shares.flatMap((share, i) => (i ? ['_', share] : [share])),
  ];
}

/** The value of a full bar or ring. */
function wholeOf({ maxValue = 1 }: GeoChart): number {
  return maxValue > 0 ? maxValue : 1;
}

function shareOf(part: StyleValue, whole: StyleValue): StyleValue {
  return ['min', 100, ['round', ['/', ['*', 100, part], ['max', 1e-12, whole]]]];
}

function chartLabel(chart: GeoChart): StyleValue {
  const { labelField, labelFormat } = chart;
  if (labelField === undefined) return '';
  const property = ['get', labelField];
  const text = ['to-string', property];
  if (labelFormat === 'text') return text;
  const number = ['to-number', property, 0];
  // Where a full bar or ring is 100, its label is a percentage already.
  const isPercentage = wholeOf(chart) === 100 && chart.valueFields.join() === labelField;
  let shown: StyleValue = number;
  if (labelFormat === 'percent' && !isPercentage) shown = ['*', 100, number];
  // Without the sum, -0.3 would be written as "-0".
  if (labelFormat === 'integer') shown = ['+', 0, ['round', number]];
  const formatted = ['number-format', shown, { 'max-fraction-digits': digitsOf(shown, labelFormat) }];
  return [
    'case',
    ['==', ['typeof', property], 'number'],
    labelFormat === 'percent' ? ['concat', formatted, '%'] : formatted,
    text,
  ];
}

/** Returns how many decimals to write, as in popups. */
function digitsOf(number: StyleValue, format: GeoValueFormat | undefined): StyleValue {
  if (!format || format === 'integer') return 3;
  const needed = ['-', 1, ['floor', ['log10', ['abs', number]]]];
  return ['min', 6, ['max', format === 'percent' ? 1 : 2, needed]];
}

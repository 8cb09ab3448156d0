import type { GeoScene } from '../../contracts/geo.ts';
import type { GeoLayer, GeoValueFormat, VisualOutput, VisualValue } from '../../contracts/geo-layers.ts';
import { i18n } from '../i18n/i18n.ts';
import { groundColor } from './basemaps.ts';
import { drawableColor, NO_DATA_COLOR, USUAL_FILL_OPACITY } from './visual-values.ts';

/** Explains the colours and sizes of layers, in the same words beside the live map and in pictures of it. */

export interface LegendClass {
  readonly label: string;
  readonly color: string;
  /** The line's width or the circle's radius. */
  readonly size: number;
}

export interface LegendSection {
  readonly layerId: string;
  readonly channel: 'color' | 'size';
  /**
   * The layer's title, and what it shows if the title doesn't say so. A layer's second section names only what is new.
   */
  readonly title: string;
  readonly mark: LegendMark;
  readonly classes: readonly LegendClass[];
}

export type LegendMark = 'circle' | 'line' | 'fill';

const MARKS = { circle: 'circle', line: 'line', fill: 'fill', label: 'fill', chart: 'fill' } as const;
const USUAL_COLORS = { circle: '#2563eb', line: '#2563eb', fill: '#60a5fa', label: '#64748b', chart: '#64748b' };
const USUAL_SIZES: Record<LegendMark, number> = { circle: 5, line: 3.5, fill: 0 };
const SIZE_CHANNELS: Partial<Record<GeoLayer['type'], string>> = { circle: 'radius', line: 'width' };

/** Returns the mark that stands for a layer in the list of layers. */
export function layerMark({ type, encoding, chart }: GeoLayer): {
  readonly mark: LegendMark;
  readonly colors: string[];
} {
  const colors = chart?.colors.slice(0, chart.valueFields.length) ?? outputsOf(encoding.color);
  return { mark: MARKS[type], colors: (colors.length > 0 ? colors : [USUAL_COLORS[type]]).map(drawableColor) };
}

function outputsOf(visual: VisualValue | undefined): string[] {
  if (!visual) return [];
  if (visual.mode === 'constant') return [String(visual.value)];
  const outputs = (visual.mode === 'categorical' ? visual.categories : visual.stops).map(({ output }) =>
    String(output),
  );
  return visual.mode === 'step' ? [String(visual.default), ...outputs] : outputs;
}

/** Explains each visible layer, except those that look the same everywhere. */
export function legendOf({ layers, basemap }: GeoScene, isShown: (layer: GeoLayer) => boolean): LegendSection[] {
  const ground = groundColor(basemap.id);
  return layers.filter(isShown).flatMap((layer) => {
    const shade = shadeOf(layer, ground);
    return sectionsOf(layer).map((section) => ({
      ...section,
      classes: section.classes.map((entry) => ({ ...entry, color: shade(entry.color) })),
    }));
  });
}

/** Returns colours as they look on the map, where the background shows through. */
function shadeOf({ type, encoding: { opacity } }: GeoLayer, ground: string): (color: string) => string {
  const share = opacity?.mode === 'constant' ? Number(opacity.value) : type === 'fill' ? USUAL_FILL_OPACITY : 1;
  return (color) => (share < 1 ? `color-mix(in srgb, ${color} ${100 * share}%, ${ground})` : color);
}

function sectionsOf(layer: GeoLayer): LegendSection[] {
  const { id: layerId, type, encoding, chart } = layer;
  const mark = MARKS[type];
  const title = layer.title ?? layerId;
  if (chart) {
    const classes = chart.valueFields.map((field, index) => ({
      label: fieldLabel(layer, field),
      color: drawableColor(chart.colors[index] ?? ''),
      size: 0,
    }));
    return [{ layerId, channel: 'color', title, mark, classes }];
  }
  const sizeChannel = SIZE_CHANNELS[type];
  const colors = classesOf(layer, encoding.color);
  const sizes = classesOf(layer, sizeChannel ? encoding[sizeChannel] : undefined);
  const isOneScale = colors?.field === sizes?.field && colors?.labels.join('\n') === sizes?.labels.join('\n');

  const headingOf = (field: string) => {
    const label = fieldLabel(layer, field);
    return title.includes(label) ? title : `${title} · ${label}`;
  };
  const sections: LegendSection[] = [];
  if (colors) {
    const classes = colors.labels.map((label, index) => ({
      label,
      color: drawableColor(String(colors.outputs[index])),
      size: isOneScale ? Number(sizes?.outputs[index]) : USUAL_SIZES[mark],
    }));
    if (colors.isNumeric) {
      classes.push({ label: i18n.t('geo.legendNoData'), color: NO_DATA_COLOR, size: USUAL_SIZES[mark] });
    }
    sections.push({ layerId, channel: 'color', title: headingOf(colors.field), mark, classes });
  }
  if (sizes && !isOneScale) {
    const color = colors ? USUAL_COLORS.label : (layerMark(layer).colors[0] ?? '');
    const classes = sizes.labels.map((label, index) => ({ label, color, size: Number(sizes.outputs[index]) }));
    const isNew = colors?.field !== sizes.field;
    const heading = colors ? (isNew ? fieldLabel(layer, sizes.field) : '') : headingOf(sizes.field);
    sections.push({ layerId, channel: 'size', title: heading, mark, classes });
  }
  return sections;
}

interface Classes {
  readonly field: string;
  readonly isNumeric: boolean;
  readonly labels: readonly string[];
  readonly outputs: readonly VisualOutput[];
}

function classesOf(layer: GeoLayer, visual: VisualValue | undefined): Classes | undefined {
  if (!visual || visual.mode === 'constant') return undefined;
  const { field } = visual;
  if (visual.mode === 'categorical') {
    const { categories, fallback } = visual;
    const labels = [...categories.map(({ value }) => String(value)), i18n.t('geo.legendOther')];
    return { field, isNumeric: false, labels, outputs: [...categories.map(({ output }) => output), fallback] };
  }
  const format = layer.popup?.fields.find((shown) => shown.field === field)?.format;
  const numbers = visual.stops.map(({ value }) => formatNumber(value, format));
  const outputs = visual.stops.map(({ output }) => output);
  if (visual.mode === 'continuous') return { field, isNumeric: true, labels: numbers, outputs };
  const ranges = numbers.map((from, index) => {
    const to = numbers[index + 1];
    return to === undefined ? `≥ ${from}` : `${from} – ${to}`;
  });
  return { field, isNumeric: true, labels: [`< ${numbers[0]}`, ...ranges], outputs: [visual.default, ...outputs] };
}

function formatNumber(value: number, format: GeoValueFormat | undefined): string {
  const options: Intl.NumberFormatOptions =
    format === 'percent' ? { style: 'percent', maximumFractionDigits: 1 } : { maximumFractionDigits: 4 };
  return new Intl.NumberFormat(i18n.language, options).format(value);
}

/** Popups have readable names for fields. */
function fieldLabel({ popup }: GeoLayer, field: string): string {
  return popup?.fields.find((shown) => shown.field === field)?.label ?? field;
}

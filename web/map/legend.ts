import type { GeoScene } from '../../contracts/geo.ts';
import type { GeoLayer, GeoValueFormat, VisualOutput, VisualValue } from '../../contracts/geo-layers.ts';
import { i18n } from '../i18n/i18n.ts';
import { groundColor } from './basemaps.ts';
import {
  drawableColor,
  missingSize,
  NO_DATA_COLOR,
  showOtherFields,
  USUAL_FILL_OPACITY,
  USUAL_RADIUS,
  USUAL_WIDTH,
} from './visual-values.ts';

/** Explains the colours and sizes of layers, in the same words beside the live map and in pictures of it. */

export interface LegendClass {
  readonly label: string;
  readonly color: string;
  /** The line's width or the circle's diameter in pixels, as on the map. */
  readonly size: number;
}

const MAXIMUM_DIGITS = 20;
const LARGEST_SIZE = 80;
const USUAL_MARK_WIDTH = 22;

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
const SIZE_CHANNELS: Partial<Record<GeoLayer['type'], string>> = { circle: 'radius', line: 'width' };

/** Returns how much room the marks of a section take, so that their labels begin below each other. */
export function markWidth({ mark, classes }: LegendSection): number {
  return mark === 'circle' ? Math.max(USUAL_MARK_WIDTH, ...classes.map(({ size }) => size)) : USUAL_MARK_WIDTH;
}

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
  const size = encoding[SIZE_CHANNELS[type] ?? ''];
  const looks = { size, color: encoding.color };
  const colors = classesOf(layer, encoding.color);
  const sizes = classesOf(layer, size);
  const isOneScale = colors?.field === sizes?.field && colors?.labels.join('\n') === sizes?.labels.join('\n');

  const headingOf = (field: string) => {
    const label = fieldLabel(layer, field);
    return title.toLowerCase().includes(label.toLowerCase()) ? title : `${title} · ${label}`;
  };
  const usual = type === 'circle' ? USUAL_RADIUS : USUAL_WIDTH;
  const usualSize = shownSize(mark, size?.mode === 'constant' ? Number(size.value) : usual);
  const noData = {
    label: i18n.t('geo.legendNoData'),
    color: NO_DATA_COLOR,
    size: shownSize(mark, missingSize(looks, usual)),
  };
  const sections: LegendSection[] = [];
  if (colors) {
    const classes = colors.labels.map((label, index) => ({
      label,
      color: drawableColor(String(colors.outputs[index])),
      size: isOneScale ? shownSize(mark, sizes?.outputs[index]) : usualSize,
    }));
    if (colors.isNumeric) classes.push(isOneScale ? noData : { ...noData, size: usualSize });
    sections.push({ layerId, channel: 'color', title: headingOf(colors.field), mark, classes });
  }
  if (sizes && !isOneScale) {
    const color = colors ? USUAL_COLORS.label : (layerMark(layer).colors[0] ?? '');
    const classes = sizes.labels.map((label, index) => ({ label, color, size: shownSize(mark, sizes.outputs[index]) }));
    const isNew = colors?.field !== sizes.field;
    if (sizes.isNumeric && (isNew || !colors?.isNumeric)) {
      classes.push(showOtherFields(looks) ? { ...noData, color } : noData);
    }
    const heading = colors ? (isNew ? fieldLabel(layer, sizes.field) : '') : headingOf(sizes.field);
    sections.push({ layerId, channel: 'size', title: heading, mark, classes });
  }
  return sections;
}

function shownSize(mark: LegendMark, size: VisualOutput | undefined): number {
  return Math.min(LARGEST_SIZE, Math.max(1, Number(size) * (mark === 'circle' ? 2 : 1)));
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
  const numbers = formatStops(
    visual.stops.map(({ value }) => value),
    format,
  );
  const outputs = visual.stops.map(({ output }) => output);
  if (visual.mode === 'continuous') return { field, isNumeric: true, labels: numbers, outputs };
  const ranges = numbers.map((from, index) => {
    const to = numbers[index + 1];
    return to === undefined ? `≥ ${from}` : `${from} – ${to}`;
  });
  return { field, isNumeric: true, labels: [`< ${numbers[0]}`, ...ranges], outputs: [visual.default, ...outputs] };
}

/** Writes the limits of classes with as many digits as it takes to tell them apart. */
function formatStops(values: readonly number[], format: GeoValueFormat | undefined): string[] {
  const isPercent = format === 'percent';
  for (let digits = isPercent ? 1 : 4; ; digits += 1) {
    const { format: write } = new Intl.NumberFormat(i18n.language, {
      ...(isPercent && { style: 'percent' }),
      maximumFractionDigits: digits,
      // A year has no comma.
      useGrouping: 'min2',
    });
    const texts = values.map((value) => write(value));
    const isExact = values.every((value) => {
      const shown = isPercent ? 100 * value : value;
      return Math.abs(Number(shown.toFixed(digits)) - shown) <= Math.abs(shown) / 1_000;
    });
    if ((isExact && new Set(texts).size === texts.length) || digits === MAXIMUM_DIGITS) return texts;
  }
}

/** Popups have readable names for fields. */
function fieldLabel({ popup }: GeoLayer, field: string): string {
  return popup?.fields.find((shown) => shown.field === field)?.label ?? field;
}

import type { GeoLayer, GeoValueFormat, VisualOutput, VisualValue } from '../../contracts/geo-layers.ts';
import { i18n } from '../i18n/i18n.ts';
import { drawableColor } from './visual-values.ts';

/** What the colours and sizes of a layer stand for: the same words beside the live map and in its pictures. */

export interface LegendClass {
  readonly label: string;
  readonly color: string;
  /** Of a line's width or a circle's radius. */
  readonly size: number;
}

export interface LegendSection {
  readonly layerId: string;
  readonly channel: 'color' | 'size';
  /** The layer's, and what it shows where that doesn't say it; empty where the section before has said it already. */
  readonly title: string;
  readonly mark: LegendMark;
  readonly classes: readonly LegendClass[];
}

export type LegendMark = 'circle' | 'line' | 'fill';

const MARKS = { circle: 'circle', line: 'line', fill: 'fill', label: 'fill', chart: 'fill' } as const;
const USUAL_COLORS = { circle: '#2563eb', line: '#2563eb', fill: '#60a5fa', label: '#64748b', chart: '#64748b' };
const USUAL_SIZES: Record<LegendMark, number> = { circle: 5, line: 3.5, fill: 0 };
const SIZE_CHANNELS: Partial<Record<GeoLayer['type'], string>> = { circle: 'radius', line: 'width' };

/** A layer in a word: the mark that its row in the list of layers carries. */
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

/** A section for each property that a layer shows; nothing for one that looks the same everywhere. */
export function legendOf(layer: GeoLayer): LegendSection[] {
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
  const sizes = SIZE_CHANNELS[type];
  const color = layerMark(layer).colors.at(0) ?? '';
  const sections = [
    {
      channel: 'color' as const,
      visual: encoding.color,
      look: (output: VisualOutput) => ({ color: drawableColor(String(output)), size: USUAL_SIZES[mark] }),
    },
    {
      channel: 'size' as const,
      visual: sizes ? encoding[sizes] : undefined,
      look: (output: VisualOutput) => ({
        color: encoding.color?.mode === 'constant' || !encoding.color ? color : USUAL_COLORS.label,
        size: Number(output),
      }),
    },
  ];
  const titled = new Set<string>();
  return sections.flatMap(({ channel, visual, look }) => {
    if (!visual || visual.mode === 'constant') return [];
    const { field } = visual;
    const format = layer.popup?.fields.find((shown) => shown.field === field)?.format;
    const classes = classesOf(visual, format).map(([label, output]) => ({ label, ...look(output) }));
    const label = fieldLabel(layer, field);
    const heading = titled.has(field) ? '' : title.includes(label) ? title : `${title} · ${label}`;
    titled.add(field);
    return [{ layerId, channel, title: heading, mark, classes }];
  });
}

function classesOf(
  visual: Exclude<VisualValue, { mode: 'constant' }>,
  format: GeoValueFormat | undefined,
): [string, VisualOutput][] {
  const number = (value: number) => formatNumber(value, format);
  if (visual.mode === 'categorical') {
    const named = visual.categories.map(({ value, output }): [string, VisualOutput] => [String(value), output]);
    return [...named, [i18n.t('geo.legendOther'), visual.fallback]];
  }
  const { stops } = visual;
  if (visual.mode === 'continuous') return stops.map(({ value, output }) => [number(value), output]);
  const bounded = stops.map(({ value, output }, index): [string, VisualOutput] => {
    const next = stops[index + 1];
    return [next ? `${number(value)} – ${number(next.value)}` : `≥ ${number(value)}`, output];
  });
  return [[`< ${number(stops[0]?.value ?? 0)}`, visual.default], ...bounded];
}

function formatNumber(value: number, format: GeoValueFormat | undefined): string {
  const options: Intl.NumberFormatOptions =
    format === 'percent' ? { style: 'percent', maximumFractionDigits: 1 } : { maximumFractionDigits: 4 };
  return new Intl.NumberFormat(i18n.language, options).format(value);
}

/** The popup names fields for people. */
function fieldLabel({ popup }: GeoLayer, field: string): string {
  return popup?.fields.find((shown) => shown.field === field)?.label ?? field;
}

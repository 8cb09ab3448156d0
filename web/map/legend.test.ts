import { expect, test } from 'vitest';
import type { GeoLayer, GeoValueFormat, VisualValue } from '../../contracts/geo-layers.ts';
import { legendOf } from './legend.ts';

function classesOf(encoding: GeoLayer['encoding'], format?: GeoValueFormat) {
  const popup = { fields: [{ field: 'v', label: 'v', ...(format && { format }) }] };
  const layer: GeoLayer = { id: 'v', sourceId: 's', type: 'circle', encoding, popup };
  const scene = { layers: [layer], basemap: { id: 'none' }, view: {}, sources: [], metadata: { title: '' } };
  return legendOf(scene as unknown as Parameters<typeof legendOf>[0], () => true).map(({ classes }) => classes);
}

const steps = (values: readonly number[], outputs: readonly (string | number)[]): VisualValue => ({
  mode: 'step',
  field: 'v',
  default: outputs[0] ?? 0,
  stops: values.map((value, index) => ({ value, output: outputs[index + 1] ?? 0 })),
});

test.each<[number[], GeoValueFormat | undefined, string]>([
  [[0.00008, 0.00012], undefined, '0.00008 – 0.00012'],
  [[0.333333, 0.5], undefined, '0.3333 – 0.5'],
  [[1990, 12_000], undefined, '1990 – 12,000'],
  [[0.0004, 0.0005], 'percent', '0.04% – 0.05%'],
  [[1.00001, 1.00002], undefined, '1.00001 – 1.00002'],
])('the limits %j are told apart', (values, format, label) => {
  const [classes] = classesOf({ color: steps(values, ['#000', '#111', '#222']) }, format);
  expect(classes?.[1]?.label).toBe(label);
});

test('circles in the legend are as large as on the map, and grey where there is no number', () => {
  const [classes] = classesOf({ radius: steps([1, 2, 3, 4], [4, 8, 14, 22, 60]) });
  expect(classes?.map(({ size }) => size)).toEqual([8, 16, 28, 44, 80, 8]);
  expect(classes?.at(-1)?.color).toBe('#9ca3af');
});

test('a known colour stays where the size is unknown, which is then smaller than any class', () => {
  const color: VisualValue = { mode: 'categorical', field: 'level', categories: [], fallback: '#222' };
  const sizes = classesOf({ color, radius: steps([1, 2], [4, 8, 14]) }).at(-1);
  expect(sizes?.map(({ size }) => size)).toEqual([8, 16, 28, 4]);
  expect(new Set(sizes?.map(({ color }) => color)).size).toBe(1);
});

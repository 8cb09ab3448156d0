import { expect, test } from 'vitest';
import { drawChart } from './chart-drawing.ts';
import type { ChartSeries, Plot } from './chart-reader.ts';

const format = String;
const axis = {
  isRight: false,
  title: '',
  minimum: undefined,
  maximum: undefined,
  hasGrid: false,
  isHidden: false,
  format,
};

const plain = {
  ...{ name: '', color: '#c00000', categories: [], places: [], gaps: new Set<number>(), labels: [], format },
  ...{ pointColors: new Map<number, string>(), hasLine: true, hasMarks: false },
};

/** Returns where the bars of these series begin and end, in units of the value axis. */
function barsOf(stacking: Plot['stacking'], ...rows: (number | undefined)[][]): number[][] {
  const series = rows.map(
    (values, index): ChartSeries => ({ ...plain, color: `c${index}`, categories: ['<a>', 'b'], values }),
  );
  const plot: Plot = { kind: 'bar', series, axis, isHorizontal: false, stacking, hole: 0 };
  const chart = { title: '', legend: undefined, plots: [plot], categoryTitle: '', scale: 1 };
  const svg = drawChart(chart, 400, 300, ['#000000']);
  expect(svg).toContain('&lt;a&gt;');
  const ticks = [...svg.matchAll(/y="([\d.]+)" text-anchor="end"[^>]*>([-\d.]+)</g)].map(([, y, value]) => ({
    y: Number(y) - 4,
    value: Number(value),
  }));
  const [low, high] = [ticks[0], ticks.at(-1)];
  if (!low || !high) throw new Error('The chart has no axis');
  const valueAt = (y: number) =>
    Math.round((low.value + ((low.y - y) / (low.y - high.y)) * (high.value - low.value)) * 10) / 10;
  return [...svg.matchAll(/y="([\d.]+)" width="[\d.]+" height="([\d.]+)" fill="c\d"/g)].map(([, y, height]) => [
    valueAt(Number(y) + Number(height)),
    valueAt(Number(y)),
  ]);
}

test('bars reach from zero to their value, even below the axis', () => {
  expect(barsOf('none', [-18, 5])).toEqual([
    [-18, 0],
    [0, 5],
  ]);
});

test('stacked bars continue each other, both above and below the axis', () => {
  expect(barsOf('stacked', [10, undefined], [20, -4], [-5, -6])).toEqual([
    [0, 10],
    [10, 30],
    [-4, 0],
    [-5, 0],
    [-10, -4],
  ]);
});

test('a chart has all of its labels and the whole title, however narrow its bars are', () => {
  const values = Array.from({ length: 12 }, (_, index) => 1.4 + index / 10);
  const series = [1, -1].map(
    (sign): ChartSeries => ({
      ...plain,
      categories: values.map((_, index) => `Station road ${index}`),
      values: values.map((value) => sign * value),
      labels: values.map((value) => format(sign * value)),
    }),
  );
  const plot: Plot = { kind: 'bar', series, axis, isHorizontal: false, stacking: 'none', hole: 0 };
  const title = 'Delay in the evening\nbefore and after';
  const svg = drawChart({ title, legend: undefined, plots: [plot], categoryTitle: '', scale: 1 }, 800, 400, []);
  const names = ['Station', 'road 0', 'road 11'];
  for (const text of [...series.flatMap(({ labels }) => labels), ...title.split('\n'), ...names])
    expect(svg).toContain(`>${text}<`);
});

test('a chart with two axes names both, and its line stops where nothing was counted', () => {
  const line = { ...plain, values: [20, 30, undefined, 40, 50], gaps: new Set([2]) };
  const plot = { kind: 'line', series: [line], isHorizontal: false, stacking: 'none', hole: 0 } as const;
  const plots = [
    { ...plot, kind: 'bar', axis: { ...axis, title: 'Flow (veh/h)' } },
    { ...plot, axis: { ...axis, isRight: true, title: 'Delay (s)' } },
  ] as const;
  const svg = drawChart({ title: '', legend: undefined, plots, categoryTitle: '', scale: 1 }, 400, 300, []);
  for (const title of ['Flow (veh/h)', 'Delay (s)']) expect(svg).toContain(`>${title}<`);
  expect(svg).toMatch(/ d="(?:M[\d. ]+L[\d. ]+){2}"/);
});

test('a chart of rings shows every series', () => {
  const series = [10, 20].map((value) => ({ ...plain, values: [value, 30], labels: [`${value} cars`, ''] }));
  const plot: Plot = { kind: 'pie', series, axis, isHorizontal: false, stacking: 'none', hole: 0.5 };
  const svg = drawChart({ title: '', legend: undefined, plots: [plot], categoryTitle: '', scale: 1 }, 400, 300, []);
  expect(svg.match(/\d+ cars/g)).toEqual(['10 cars', '20 cars']);
});

/*
 * Draws whole charts and reads the results back from the SVG text with regular expressions. Two
 * helpers undo the drawing: one turns the edges of bars into values by means of the printed ticks,
 * the other turns marks into shares of the plot by means of its grid lines. The other tests look
 * for labels and sizes directly. The patterns rely on the order of attributes, so a different
 * order breaks them even if the picture stays the same.
 */
import { expect, test } from 'vitest';
import { drawChart } from './chart-drawing.ts';
import type { ChartSeries, Plot, ValueAxis } from './chart-model.ts';

const format = String;
/**
 * Without limits, the ticks follow from the values. Tests override single properties of this axis
 * where they need others.
 */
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
  // The colors c0, c1 and so on only mark the bars, so that the last pattern finds them and
  // nothing else. The name in angle brackets shows whether names are escaped.
  const series = rows.map(
    (values, index): ChartSeries => ({ ...plain, color: `c${index}`, categories: ['<a>', 'b'], values }),
  );
  const plot: Plot = { kind: 'bar', series, axis, isHorizontal: false, stacking, hole: 0 };
  const chart = { title: '', legend: undefined, plots: [plot], categoryTitle: '', scale: 1 };
  const svg = drawChart(chart, 400, 300, ['#000000']);
  expect(svg).toContain('&lt;a&gt;');
  // Numbers beside the axis are written 4 below their tick, which is subtracted again. Names below
  // the plot are anchored in the middle and don't match.
  const ticks = [...svg.matchAll(/y="([\d.]+)" text-anchor="end"[^>]*>([-\d.]+)</g)].map(([, y, value]) => ({
    y: Number(y) - 4,
    value: Number(value),
  }));
  const [low, high] = [ticks[0], ticks.at(-1)];
  if (!low || !high) throw new Error('The chart has no axis');
  // Interpolates between the lowest and highest tick. One decimal is enough to hide the rounding
  // of coordinates.
  const valueAt = (y: number) =>
    Math.round((low.value + ((low.y - y) / (low.y - high.y)) * (high.value - low.value)) * 10) / 10;
  // The y of a rectangle is its upper edge, so the pair is the lower value and then the upper one,
  // even for bars below zero.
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

// The missing value has no bar, which leaves five. In the second category, -6 continues from -4
// and ends at -10, while -5 in the first starts at 0 despite the 30 above it.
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
  // The brackets around the text make sure that it is complete: a shortened label would not match.
  // Names are looked for line by line, as they are broken here.
  for (const text of [...series.flatMap(({ labels }) => labels), ...title.split('\n'), ...names])
    expect(svg).toContain(`>${text}<`);
});

test('names that differ only at their end can be told apart', () => {
  const categories = ['north', 'south'].map((end) => `Station road and Market street, approach ${end}`);
  const series = categories.map((name) => ({ ...plain, name, categories, values: [1, 2] }));
  const plot: Plot = { kind: 'bar', series, axis, isHorizontal: true, stacking: 'none', hole: 0 };
  const svg = drawChart({ title: '', legend: 'r', plots: [plot], categoryTitle: '', scale: 1 }, 500, 300, []);
  // Both names occur twice, beside the bars and in the legend, and have to keep their last word
  // after the ellipsis.
  expect(svg.match(/>S[^<]*…[^<]*(?:north|south)</g)).toHaveLength(4);
});

test('the last number below horizontal bars is within the chart', () => {
  const series = [{ ...plain, color: 'c0', categories: ['Ring road'], values: [8_000_000] }];
  const plot: Plot = { kind: 'bar', series, axis, isHorizontal: true, stacking: 'none', hole: 0 };
  const svg = drawChart({ title: '', legend: undefined, plots: [plot], categoryTitle: '', scale: 1 }, 400, 300, []);
  // This is the middle of the number, so half its width has to be added to find its right end.
  const [, middle] = /x="([\d.]+)"[^>]*>8000000</.exec(svg) ?? [];
  // Seven digits are 43 wide.
  expect(Number(middle) + 22).toBeLessThan(400);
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
  // Two pieces of one M and one L each: the first two points, then the last two. A line drawn
  // across the missing value would have a single M.
  expect(svg).toMatch(/ d="(?:M[\d. ]+L[\d. ]+){2}"/);
});

/** Returns how far each mark is from the left edge and from the lower one, as shares of the plot. */
function marksOn(placeAxis: Partial<ValueAxis>, valueAxis: Partial<ValueAxis>, places = [1, 10, 1_000]): number[][] {
  const series = { ...plain, color: 'c0', places, values: [10, 100, 1], hasMarks: true };
  const plot: Plot = {
    ...{ kind: 'scatter', series: [series], isHorizontal: false, stacking: 'none', hole: 0 },
    axis: { ...axis, hasGrid: true, ...valueAxis },
    placeAxis: { ...axis, ...placeAxis },
  };
  const svg = drawChart({ title: '', legend: undefined, plots: [plot], categoryTitle: '', scale: 1 }, 400, 300, []);
  // The first item of each match is the whole text and becomes NaN, so the patterns below skip it.
  const grid = [...svg.matchAll(/<line x1="([\d.]+)" y1="([\d.]+)" x2="([\d.]+)"/g)].map((found) => found.map(Number));
  const [[, left = 0, , right = 0] = []] = grid;
  // Grid lines lie on the ticks, so the outermost ones are the upper and lower edge of the plot.
  const heights = grid.map(([, , y = 0]) => y);
  const [top, bottom] = [Math.min(...heights), Math.max(...heights)];
  const share = (part: number, whole: number) => Math.round((part / whole) * 100) / 100;
  return [...svg.matchAll(/cx="([\d.]+)" cy="([\d.]+)"/g)].map(([, x, y]) => [
    share(Number(x) - left, right - left),
    share(bottom - Number(y), bottom - top),
  ]);
}

// On logarithmic axes, 10 is a third of the way from 1 to 1000 and half of the way from 1 to 100.
// In the last case, two points exceed a maximum and vanish, and the one at 1 and 10 lies at 1/100
// and 10/50.
test.each<[string, Partial<ValueAxis>, Partial<ValueAxis>, number[][]]>([
  [
    'logarithmic axes',
    { base: 10 },
    { base: 10 },
    [
      [0, 0.5],
      [0.33, 1],
      [1, 0],
    ],
  ],
  [
    'an axis that grows to the left',
    { base: 10, isReversed: true },
    { base: 10 },
    [
      [1, 0.5],
      [0.67, 1],
      [0, 0],
    ],
  ],
  ['axes that leave out points', { minimum: 0, maximum: 100 }, { minimum: 0, maximum: 50 }, [[0.01, 0.2]]],
])('points lie at their values on %s', (_, placeAxis, valueAxis, marks) => {
  expect(marksOn(placeAxis, valueAxis)).toEqual(marks);
});

test('points that have only values lie at 1, 2 and 3', () => {
  // The axis starts at 0 and ends at 3, so the three places are thirds of its width.
  expect(marksOn({}, {}, []).map(([place]) => place)).toEqual([0.33, 0.67, 1]);
});

test('a chart of rings shows every series', () => {
  const series = [10, 20].map((value) => ({ ...plain, values: [value, 30], labels: [`${value} cars`, ''] }));
  const plot: Plot = { kind: 'pie', series, axis, isHorizontal: false, stacking: 'none', hole: 0.5 };
  const svg = drawChart({ title: '', legend: undefined, plots: [plot], categoryTitle: '', scale: 1 }, 400, 300, []);
  // The second value of each ring has an empty label, so one match for each series is expected, in
  // their order.
  expect(svg.match(/\d+ cars/g)).toEqual(['10 cars', '20 cars']);
});

test('letters leave room for the values of a small chart', () => {
  const series = [{ ...plain, color: 'c0', categories: ['January', 'February'], values: [-5, 43] }];
  const plot: Plot = { kind: 'bar', series, axis, isHorizontal: false, stacking: 'none', hole: 0 };
  const chart = { title: 'Vehicles an hour', legend: undefined, plots: [plot], categoryTitle: 'Month', scale: 3 };
  const svg = drawChart(chart, 200, 130, []);
  // The height must start with a digit other than 0, so a bar that is flatter than 1 doesn't
  // count.
  expect(svg.match(/height="[1-9][^>]*fill="c0"/g)).toHaveLength(2);
  // The numbers of its axis don't lie on each other.
  const [lowest = 0, next = 0] = [...svg.matchAll(/y="([\d.]+)" text-anchor="end"/g)].map(([, y]) => Number(y));
  expect(lowest - next).toBeGreaterThan(8);
});

test('letters leave room for the slices of a small pie', () => {
  const names = ['Private cars', 'Bus and metro', 'Bicycles'];
  const series = [{ ...plain, categories: names, values: [46, 27, 12], labels: names }];
  const plot: Plot = { kind: 'pie', series, axis, isHorizontal: false, stacking: 'none', hole: 0 };
  const svg = drawChart({ title: 'Trips', legend: 'b', plots: [plot], categoryTitle: '', scale: 2 }, 400, 300, []);
  // The radius is read from the first arc and multiplied by the scale of the drawing. If either is
  // not found, NaN makes the test fail.
  const [radius = 0, scale = 0] = [/A([\d.]+)/, /scale\(([\d.]+)/].map((pattern) => Number(pattern.exec(svg)?.[1]));
  expect(2 * radius * scale).toBeGreaterThan(100);
});

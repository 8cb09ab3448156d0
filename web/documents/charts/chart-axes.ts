/*
 * Turns a chart into SVG markup. It first chooses round ticks for the value axes, then measures
 * the letters around the plot and gives the plot what is left; scales can be built only after
 * that, because they map ticks to the edges of this box. The order matters: labels at the sides
 * set the width, the width decides whether names are broken or slanted, and that decides the
 * height. Stacked ends come from the same spans for the ticks and for the drawing, so both agree.
 * Grid lines are drawn first, then the plots, their labels and finally the zero line.
 */
import type { Chart, ChartSeries, Plot, ValueAxis } from './chart-model.ts';
import { type Box, cutApart, Labels, LINE, line, round, text, widthOf, wrap } from './chart-shapes.ts';

/** Draws bars, lines, areas and points between their axes, with labels that don't overlap. */

interface Scale {
  /** Returns the place of a value, or the nearest one on the axis. */
  at(value: number): number;
  /** Returns the place of a value even if that is beyond the axis. */
  beyond(value: number): number;
}

const GRID_COLOR = '#e1e1e1';
const AXIS_COLOR = '#bfbfbf';
/** If there are more names than this, some are left out instead of slanting them all. */
const MAXIMUM_SLANTED = 24;
/** How long slanted names may be, as a share of the chart's height. */
const SLANTED_SHARE = 0.55;
/** Names that are longer than this many lines are slanted. */
const MOST_NAME_LINES = 3;
/** More numbers than this on an axis can't be read. */
const MOST_STEPS = 50;
/** A plot that is smaller than this can't be read. */
const SMALLEST_PLOT = 40;
/** Digits are narrower than other letters, and lower than a line. */
const DIGIT_SHARE = 0.9;
const DIGIT_HEIGHT = 9;
/** How far numbers may extend beyond the plot's own room. */
const EDGE = 10;
/** How much of a category's space its bars take. */
const BAR_SHARE = 0.68;

/** Returns nothing if the letters leave no room for the values. */
export function drawAxes(chart: Chart, whole: Box): string | undefined {
  const { plots } = chart;
  const isHorizontal = plots.some(({ kind, isHorizontal }) => kind === 'bar' && isHorizontal);
  const isScattered = plots.some(({ kind }) => kind === 'scatter');
  // The first series that has names supplies them for the whole chart; names of later series are
  // ignored.
  const categories =
    plots.flatMap(({ series }) => series.map(({ categories }) => categories)).find(({ length }) => length) ?? [];
  const count = Math.max(
    categories.length,
    ...plots.flatMap(({ series }) => series.map(({ values }) => values.length)),
  );
  // Values beyond the last name are numbered: one name and three values give that name, then 2 and
  // 3.
  const names = Array.from({ length: count }, (_, index) => categories[index] ?? String(index + 1));
  const left = plots.find(({ axis }) => !axis.isRight) ?? plots[0];
  // Beside horizontal bars, this one lies above.
  const right = plots.find(({ axis }) => axis.isRight && axis !== left?.axis);
  // An empty string means that there is nothing to draw, while undefined means that there is too
  // little room.
  if (!left || count === 0) return '';

  // Plots on the same side share one scale even if each brings its own axis object, so their
  // values must be counted together when its ticks are chosen.
  const leftPlots = plots.filter((plot) => plot === left || !right || plot.axis.isRight === left.axis.isRight);
  const rightPlots = plots.filter((plot) => !leftPlots.includes(plot));
  const ticksOf = (axis: ValueAxis, own: readonly Plot[]) => niceTicks(axis, own.flatMap(extremes));
  const ticks = ticksOf(left.axis, leftPlots);
  const rightTicks = right ? ticksOf(right.axis, rightPlots) : [];
  const isPercent = left.stacking === 'percent';
  // Spans of a percent stack are shares of 1, so a tick at 0.2 is written as 20% and the format of
  // the axis is not used.
  const labelOf = (value: number) => (isPercent ? `${Math.round(value * 100)}%` : left.axis.format(value));
  // Without the 0, an empty list would give minus infinity and spoil the widths that are derived
  // from it.
  const widest = (labels: readonly string[]) => Math.max(0, ...labels.map(widthOf));

  // The labels beside the plot take their space first.
  const valueLabels = left.axis.isHidden ? [] : ticks.map(labelOf);
  const sideNames = isHorizontal ? cutApart(names, whole.width * 0.35) : [];
  const sideLabels = isHorizontal ? sideNames : valueLabels;
  const [sideTitle, lowerTitle] = isHorizontal
    ? [chart.categoryTitle, left.axis.title]
    : [left.axis.title, chart.categoryTitle];
  const leftRoom = widest(sideLabels) + 8 + (sideTitle ? LINE : 0);
  const rightTitle = right?.axis.title ?? '';
  const rightLabels = right?.axis.isHidden ? [] : rightTicks.map((value) => right?.axis.format(value) ?? '');
  const places = isScattered ? placeTicks(plots) : [];
  const placeLabels = places.map((value) => plots[0]?.placeAxis?.format(value) ?? String(value));
  // Half of the last number below the plot lies beside it.
  const lastNumber = widthOf((isHorizontal ? valueLabels : placeLabels).at(-1) ?? '') * DIGIT_SHARE;
  // For 8000000, the estimate is 44.7 wide, or 40.2 as digits. Half of that is 20.1, and 10.1 of
  // it is reserved beyond the tolerated edge.
  const rightRoom = Math.max(
    lastNumber / 2 - EDGE,
    isHorizontal ? 4 : (rightLabels.length ? widest(rightLabels) + 8 : 4) + (rightTitle ? LINE : 0),
  );
  const above = isHorizontal ? (rightLabels.length ? LINE : 0) + (rightTitle ? LINE : 0) + 4 : 4;
  const width = whole.width - leftRoom - rightRoom;
  // With 320 for 4 names, each has 80. A name of 12 Latin letters is about 76.6 wide, and with the
  // gap of 4 it is already too long for one line.
  const isLong = !isHorizontal && !isScattered && count <= MAXIMUM_SLANTED && widest(names) + 4 > width / count;
  const broken = isLong
    ? names.map((name) => wrap(name, width / count - 8, MOST_NAME_LINES))
    : names.map((name) => [name]);
  // A line that ends in an ellipsis is taken as the sign that breaking wasn't enough. One such
  // name slants them all, so that they look alike.
  const isSlanted = isLong && broken.some((lines) => lines.some((line) => line.endsWith('…')));
  const nameLines = Math.max(1, ...broken.map(({ length }) => length));
  // At 45 degrees, a text reaches down by about 0.71 of its length. Names that are 100 wide
  // therefore reserve 72 + 14 = 86.
  const slantedRoom = Math.min(widest(names), whole.height * SLANTED_SHARE) * 0.72 + 14;
  const below = (isSlanted ? slantedRoom : nameLines * LINE + 4) + (lowerTitle ? LINE : 0);
  const box = { x: whole.x + leftRoom, y: whole.y + above, width, height: whole.height - below - above };
  if (width < SMALLEST_PLOT || box.height < SMALLEST_PLOT) return undefined;

  const across = [box.x, box.x + box.width] as const;
  // In SVG, y grows downwards, so the lowest value belongs to the larger y.
  const upwards = [box.y + box.height, box.y] as const;
  const scale = scaleOf(ticks, isHorizontal ? across : upwards, left.axis);
  const rightScale = scaleOf(rightTicks, isHorizontal ? across : upwards, right?.axis);
  const placeScale = scaleOf(places, across, plots[0]?.placeAxis);
  // Areas extend from the first category to the last.
  const hasEdges = plots.every(({ kind }) => kind === 'area');
  const parts: string[] = [];

  const apart = (labels: readonly string[]) =>
    isHorizontal ? thinned(labels, widest(labels) * DIGIT_SHARE, width) : thinned(labels, DIGIT_HEIGHT, box.height);
  const leftLabels = apart(valueLabels);
  for (const [index, value] of ticks.entries()) {
    const at = scale.at(value);
    // Hidden and thinned numbers are empty here. No text is drawn for them, but their grid line
    // stays.
    const label = leftLabels[index] ?? '';
    if (isHorizontal) {
      if (left.axis.hasGrid) parts.push(line(at, box.y, at, box.y + box.height, GRID_COLOR));
      parts.push(text(label, at, box.y + box.height + 15, 'middle'));
    } else {
      if (left.axis.hasGrid) parts.push(line(box.x, at, box.x + box.width, at, GRID_COLOR));
      parts.push(text(label, box.x - 6, at + 4, 'end'));
    }
  }
  for (const [index, label] of apart(rightLabels).entries()) {
    const at = rightScale.at(rightTicks[index] ?? 0);
    parts.push(
      isHorizontal ? text(label, at, box.y - 6, 'middle') : text(label, box.x + box.width + 6, at + 4, 'start'),
    );
  }
  for (const [index, label] of thinned(placeLabels, widest(placeLabels) * DIGIT_SHARE, width).entries()) {
    parts.push(text(label, placeScale.at(places[index] ?? 0), box.y + box.height + 15, 'middle'));
  }
  if (!isScattered && !chart.hidesNames) {
    parts.push(
      drawNames(
        isHorizontal || isSlanted
          ? (isHorizontal ? sideNames : cutApart(names, whole.height * SLANTED_SHARE)).map((name) => [name])
          : broken,
        box,
        { isHorizontal, isSlanted, hasEdges },
      ),
    );
  }

  const middle = box.y + box.height / 2;
  // The title turns around its own middle, so it stays centered beside the plot however long it
  // is. An empty title adds nothing visible.
  const writeUpwards = (title: string, x: number) =>
    parts.push(text(title, x, middle, 'middle', `transform="rotate(-90 ${round(x)} ${round(middle)})"`));
  writeUpwards(sideTitle, whole.x + 8);
  if (isHorizontal) parts.push(text(rightTitle, box.x + box.width / 2, whole.y + 8, 'middle'));
  else writeUpwards(rightTitle, whole.x + whole.width - 2);
  if (lowerTitle) parts.push(text(lowerTitle, box.x + box.width / 2, whole.y + whole.height - 2, 'middle'));

  // All plots write into the same collection, which is drawn after the last of them, so that no
  // bar or line covers a number.
  const labels = new Labels();
  const order = ['area', 'bar', 'line', 'scatter'];
  // Areas lie at the back and points in front. Sorting a copy leaves the chart as it is, and plots
  // of one kind keep their order.
  for (const plot of plots.toSorted((one, other) => order.indexOf(one.kind) - order.indexOf(other.kind))) {
    const own = rightPlots.includes(plot) ? rightScale : scale;
    parts.push(
      plot.kind === 'bar'
        ? drawBars(plot, own, box, count, labels)
        : drawLines(plot, own, placeScale, box, count, hasEdges, labels),
    );
  }
  parts.push(labels.drawn());
  // If the axis doesn't contain zero, the line moves to the nearer end: to 5 for ticks from 5 to
  // 10, to -5 for ticks from -10 to -5.
  const zero = scale.at(Math.min(Math.max(0, ticks[0] ?? 0), ticks.at(-1) ?? 0));
  parts.push(
    isHorizontal
      ? line(zero, box.y, zero, box.y + box.height, AXIS_COLOR)
      : line(box.x, zero, box.x + box.width, zero, AXIS_COLOR),
  );
  return parts.join('');
}

/** Leaves out numbers of an axis that would lie on each other. */
function thinned(labels: readonly string[], needed: number, room: number): string[] {
  // The gaps between the labels share the room. Six labels that need 9 each take 45, so in a room
  // of 40 every second one stays.
  const every = Math.ceil((needed * (labels.length - 1)) / room);
  // A single label makes the divisor 0. The remainder is then NaN, which is not above 0, so the
  // label is kept.
  return labels.map((label, index) => (index % every > 0 ? '' : label));
}

/** Each name has one or several lines. */
function drawNames(
  names: readonly (readonly string[])[],
  box: Box,
  { isHorizontal, isSlanted, hasEdges }: { isHorizontal: boolean; isSlanted: boolean; hasEdges: boolean },
): string {
  // With edges, the first and last name lie on the ends of the plot, so there is one slot fewer
  // than names. The 1 prevents a division by zero for a single name.
  const slot = (isHorizontal ? box.height : box.width) / Math.max(1, names.length - Number(hasEdges));
  const needed = isHorizontal || isSlanted ? LINE - 2 : Math.max(...names.flat().map(widthOf)) + 8;
  const every = Math.max(1, Math.ceil(needed / slot));
  return names
    .map((lines, index) => {
      if (index % every > 0) return '';
      const [name = ''] = lines;
      const middle = (index + (hasEdges ? 0 : 0.5)) * slot;
      // Categories are counted from the bottom, as in drawBars. Both must change together, or
      // names would stand beside the wrong bars.
      if (isHorizontal) return text(name, box.x - 6, box.y + box.height - middle + 4, 'end');
      const [x, y] = [box.x + middle, box.y + box.height + (isSlanted ? 11 : 15)];
      if (!isSlanted) return lines.map((line, below) => text(line, x, y + below * LINE, 'middle')).join('');
      // The text ends at the point it turns around, so the end of a slanted name stays under its
      // category and the rest runs down to the left.
      return text(name, x + 3, y, 'end', `transform="rotate(-45 ${round(x + 3)} ${round(y)})"`);
    })
    .join('');
}

/** Returns the lower and upper end of each series at each category, or nothing where there is no value. */
function spansOf({ series, stacking }: Plot): (readonly [from: number, to: number] | undefined)[][] {
  // Running sums for each category, shared by the series and kept apart by sign. With 20, -4 and
  // -6, the spans are 0 to 20, 0 to -4 and -4 to -10. The series must therefore be visited in
  // their order.
  const sums: { above: number; below: number }[] = [];
  const totals = (series[0]?.values ?? []).map((_, index) =>
    series.reduce((sum, { values }) => sum + Math.abs(values[index] ?? 0), 0),
  );
  return series.map(({ values }) =>
    values.map((value, index) => {
      if (value === undefined) return undefined;
      if (stacking === 'none') return [0, value] as const;
      // Totals add up absolute values, so 30 and -10 become 0.75 and -0.25. Where all values are
      // 0, dividing by 1 gives 0 instead of NaN.
      const own = stacking === 'percent' ? value / (totals[index] || 1) : value;
      const sum = sums[index] ?? { above: 0, below: 0 };
      sums[index] = sum;
      const side = own < 0 ? 'below' : 'above';
      const from = sum[side];
      sum[side] += own;
      return [from, sum[side]] as const;
    }),
  );
}

/**
 * Returns the values that an axis has to contain. Spans of bars and areas bring in their zero as
 * well, so that their length can be compared.
 */
function extremes(plot: Plot): number[] {
  const ends = spansOf(plot)
    .flat()
    .flatMap((span) => span ?? []);
  // Lines and points needn't start from zero.
  const isFree = plot.kind !== 'bar' && plot.kind !== 'area' && plot.stacking === 'none';
  return isFree ? plot.series.flatMap(({ values }) => values.filter((value) => value !== undefined)) : ends;
}

function drawBars(plot: Plot, scale: Scale, box: Box, count: number, labels: Labels): string {
  const spans = spansOf(plot);
  const slot = (plot.isHorizontal ? box.height : box.width) / count;
  const beside = plot.stacking === 'none' ? plot.series.length : 1;
  // In a slot of 100, two series side by side get bars of 34 that start at 16 and 50, which leaves
  // 16 free at either end. A stack has one bar of 68.
  const thickness = (slot * BAR_SHARE) / beside;
  return plot.series
    .flatMap(({ color, pointColors, labels: written }, index) =>
      (spans[index] ?? []).map((span, category) => {
        if (!span) return '';
        // Bars stop at the end of the axis: with a maximum of 50, a value of 80 is drawn up to 50.
        const [from, to] = [scale.at(span[0]), scale.at(span[1])];
        const start = category * slot + (slot * (1 - BAR_SHARE)) / 2 + (beside > 1 ? index * thickness : 0);
        // A rectangle can't have a negative size, so the smaller coordinate becomes its start,
        // whichever way the bar points.
        const [low, size] = [Math.min(from, to), Math.abs(to - from)];
        const fill = pointColors.get(category) ?? color;
        const place = plot.isHorizontal
          ? { x: low, y: box.y + box.height - start - thickness, width: size, height: thickness }
          : { x: box.x + start, y: low, width: thickness, height: size };
        const bar = `<rect x="${round(place.x)}" y="${round(place.y)}" width="${round(place.width)}" height="${round(place.height)}" fill="${fill}"/>`;
        const label = written[category] ?? '';
        const [middleX, middleY] = [place.x + place.width / 2, place.y + place.height / 2 + 4];
        // The label of a 0 lies where a positive one would.
        const side = to < from || (to === from && !plot.isHorizontal) ? -1 : 1;
        // In a stack, the ends of a bar touch its neighbors, so the number goes inside, in white.
        if (beside === 1 && plot.series.length > 1) {
          labels.write(label, [middleX, middleY], 'middle', [0, 0], 'fill="#fff"');
        } else if (plot.isHorizontal) {
          labels.write(label, [to + side * 4, middleY], side < 0 ? 'end' : 'start', [side, 0]);
        } else if (side > 0 && to + 12 > box.y + box.height) {
          // Below the plot, it would cover the name.
          labels.write(label, [middleX, to - 4], 'middle', [0, -1], 'fill="#fff"');
        } else {
          labels.write(label, [middleX, side > 0 ? to + 12 : to - 4], 'middle', [0, side]);
        }
        return bar;
      }),
    )
    .join('');
}

function drawLines(
  plot: Plot,
  scale: Scale,
  places: Scale,
  box: Box,
  count: number,
  hasEdges: boolean,
  labels: Labels,
): string {
  const spans = spansOf(plot);
  // Five categories of an area chart span four slots. A single one still needs a slot, hence the
  // lower limit of 1.
  const slot = box.width / Math.max(1, hasEdges ? count - 1 : count);
  const x = (index: number) => box.x + (index + (hasEdges ? 0 : 0.5)) * slot;
  return plot.series
    .map((series, number) => {
      const { color, hasLine, hasMarks } = series;
      const points = (spans[number] ?? []).flatMap((span, index) => {
        const place = plot.kind === 'scatter' ? places.beyond(placeOf(series, index) ?? Number.NaN) : x(index);
        // Areas are flattened at the ends of the axis. Lines keep their true position beyond it,
        // because clamped points would change the slope of the visible part.
        const y = span && (plot.kind === 'area' ? scale.at(span[1]) : scale.beyond(span[1]));
        // A logarithmic axis has no place for zero.
        if (!span || !Number.isFinite(y) || !Number.isFinite(place)) return [];
        return { x: round(place), from: round(scale.at(span[0])), y: round(y ?? 0), index };
      });
      if (plot.kind === 'area') {
        // The outline runs along the upper ends and returns along the lower ones, so the second
        // half has to be reversed.
        const upper = points.map((point) => `${point.x},${point.y}`).join(' ');
        const lower = points.toReversed().map((point) => `${point.x},${point.from}`);
        return `<polygon points="${upper} ${lower.join(' ')}" fill="${color}"/>`;
      }
      // A point after a gap starts a new piece. With a gap at 2, points 0, 1, 3 and 4 become M, L,
      // M, L; a missing value that isn't listed as a gap is bridged.
      const path = points.map(
        ({ x, y, index }, order) => `${order === 0 || series.gaps.has(index - 1) ? 'M' : 'L'}${x} ${y}`,
      );
      // What the axes leave out must not be drawn at their end, where it would read as another value.
      const shown = points.filter(
        ({ x, y }) => x > box.x - 1 && x < box.x + box.width + 1 && y > box.y - 1 && y < box.y + box.height + 1,
      );
      const line = hasLine
        ? `<path d="${path.join('')}" fill="none" stroke="${color}" stroke-width="2" stroke-linejoin="round"/>`
        : '';
      // Only a line with points outside the plot needs to be cut off. Marks are filtered instead,
      // so those at the edge stay whole.
      const drawn = shown.length < points.length ? within(box, line) : line;
      const marks = hasMarks
        ? shown.map(({ x, y, index }) => {
            const size = series.sizes?.[index];
            // Sizes are shares of the shorter side: 0.1 in a plot of 300 by 200 gives a radius of
            // 20. Such marks are translucent, so overlapping ones remain visible.
            const [radius, more] =
              size === undefined ? [3, ''] : [round(size * Math.min(box.width, box.height)), ' fill-opacity="0.7"'];
            const fill = series.pointColors.get(index) ?? color;
            return `<circle cx="${x}" cy="${y}" r="${radius}" fill="${fill}"${more}/>`;
          })
        : [];
      for (const { x, y, index } of shown) {
        labels.write(series.labels[index] ?? '', [x, y - 7], 'middle', [0, -1]);
      }
      return [drawn, ...marks].join('');
    })
    .join('');
}

/** Cuts a drawing off at the edges of this box. */
function within({ x, y, width, height }: Box, drawing: string): string {
  // The view has the same origin and size as the element, so coordinates inside keep their
  // meaning. A nested svg element hides what extends beyond it.
  const [place, size] = [`${round(x)} ${round(y)}`, `${round(width)} ${round(height)}`];
  return `<svg x="${round(x)}" y="${round(y)}" width="${round(width)}" height="${round(height)}" viewBox="${place} ${size}">${drawing}</svg>`;
}

/** Only the points of a series without any places are numbered. */
function placeOf({ places }: ChartSeries, index: number): number | undefined {
  return places.length > 0 ? places[index] : index + 1;
}

function placeTicks(plots: readonly Plot[]): number[] {
  const scattered = plots.flatMap(({ kind, series }) => (kind === 'scatter' ? series : []));
  const places = scattered.flatMap((series) => series.values.flatMap((_, index) => placeOf(series, index) ?? []));
  return niceTicks(plots[0]?.placeAxis ?? { minimum: undefined, maximum: undefined }, places);
}

/** Returns round values around the given ones. They start at zero unless that would leave most of the space empty. */
function niceTicks(
  axis: Pick<ValueAxis, 'minimum' | 'maximum' | 'step' | 'base'>,
  values: readonly number[],
): number[] {
  const { minimum, maximum, base } = axis;
  if (base && base > 1) return powers(base, axis, values);
  let [low, high] = values.reduce<[number, number]>(
    ([least, most], value) => [Math.min(least, value), Math.max(most, value)],
    [Number.POSITIVE_INFINITY, Number.NEGATIVE_INFINITY],
  );
  // Without values, the limits are still infinite and in the wrong order, and the axis runs from 0
  // to 1.
  if (low > high) [low, high] = [0, 1];
  // Values from 50 to 100 start at 0, because their spread of 50 is more than a sixth of 100.
  // Values from 90 to 100 don't.
  if (low > 0 && high - low > high / 6) low = 0;
  if (high < 0 && high - low > -low / 6) high = 0;
  low = minimum ?? low;
  high = maximum ?? high;
  // Equal ends would make the step 0 and its logarithm infinite. A lone 7 gets an axis from 7 to
  // 14, a lone 0 one up to 1.
  if (high <= low) high = low + (Math.abs(low) || 1);
  const rough = (high - low) / 5;
  const magnitude = 10 ** Math.floor(Math.log10(rough));
  // For -5 to 43, the rough step is 9.6 and the magnitude 1, so the step becomes 10 and the ticks
  // run from -10 to 50.
  const usual = ([1, 2, 5, 10].find((factor) => factor * magnitude >= rough * 0.999) ?? 10) * magnitude;
  const isSensible = axis.step !== undefined && axis.step > 0 && (high - low) / axis.step < MOST_STEPS;
  const step = isSensible ? (axis.step ?? usual) : usual;
  // The tiny addition absorbs rounding errors: 0.3 / 0.1 is slightly less than 3 and would
  // otherwise start one step too low.
  const start = minimum ?? Math.floor(low / step + 1e-9) * step;
  const count = Math.max(1, Math.ceil((high - start) / step - 1e-9));
  const ticks = Array.from({ length: Math.min(count, MOST_STEPS) + 1 }, (_, index) =>
    Number((start + index * step).toPrecision(12)),
  );
  // A given maximum is the last tick even between two steps, since scaleOf takes the end of the
  // axis from there. With steps of 10 and a maximum of 45, 40 is followed by 45.
  return maximum === undefined ? ticks : [...ticks.filter((tick) => tick < maximum), maximum];
}

/** Returns the numbers of a logarithmic axis. Without a limit of its own, it begins at 1 or below. */
function powers(
  base: number,
  { minimum, maximum }: Pick<ValueAxis, 'minimum' | 'maximum'>,
  values: readonly number[],
): number[] {
  const positive = values.filter((value) => value > 0);
  const least = positive.reduce((one, other) => Math.min(one, other), 1);
  const most = maximum ?? positive.reduce((one, other) => Math.max(one, other), base);
  // The start is a whole power of the base unless a limit is given: a least value of 0.03 with
  // base 10 leads to 0.01.
  const start = minimum && minimum > 0 ? minimum : base ** Math.floor(Math.log(least) / Math.log(base) + 1e-9);
  const count = Math.max(1, Math.ceil(Math.log(most / start) / Math.log(base) - 1e-9));
  const ticks = Array.from({ length: Math.min(count, MOST_STEPS) + 1 }, (_, index) =>
    Number((start * base ** index).toPrecision(12)),
  );
  return maximum === undefined ? ticks : [...ticks.filter((tick) => tick < maximum), maximum];
}

function scaleOf(
  ticks: readonly number[],
  [from, to]: readonly [from: number, to: number],
  { isReversed = false, base = 0 }: Pick<ValueAxis, 'isReversed' | 'base'> = {},
): Scale {
  // The ticks must be in ascending order, as the first and last one are the ends of the axis.
  // Without ticks, it runs from 0 to 1.
  const [low = 0, high = 1] = [ticks[0], ticks.at(-1)];
  const placeOf = base > 1 ? Math.log : Number;
  const [start, end] = isReversed ? [to, from] : [from, to];
  const beyond = (value: number) =>
    start + ((placeOf(value) - placeOf(low)) / (placeOf(high) - placeOf(low) || 1)) * (end - start);
  // Clamping comes before the logarithm, so on a logarithmic axis a 0 lands on the lowest tick
  // instead of at infinity.
  return { beyond, at: (value) => beyond(Math.min(high, Math.max(low, value))) };
}

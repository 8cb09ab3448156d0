/*
 * Turns a chart model into an SVG group, laid out from the outside in: ground, title, legend, then
 * the plot in whatever box remains. Pies and rings are drawn here, while other plots go to
 * drawAxes with the whole chart. Layout is done in unscaled units, and one transform at the end
 * applies the chart's scale. If the plot doesn't fit, the whole drawing starts again with a
 * smaller scale, so nothing from a failed attempt is kept.
 */
import { i18n } from '../../i18n/i18n.ts';
import { drawAxes } from './chart-axes.ts';
import type { Chart, ChartSeries, Plot } from './chart-model.ts';
import { accentAt } from './chart-reader.ts';
import { type Box, cut, cutApart, FONT, Labels, LINE, round, text, widthOf, wrap } from './chart-shapes.ts';

/** Draws charts the way Office does, including stacked and negative values. */

const PADDING = 12;
const TITLE_FONT = 14;
const MOST_TITLE_LINES = 4;
/**
 * Checked before each reduction, so the last attempt may lie below it: 1 shrinks to about 0.33 and
 * then once more to 0.26.
 */
const SMALLEST_SCALE = 0.3;
/** A pie with its title, legend and labels needs this much room, so its letters are only larger where there is more. */
const PIE_ROOM = 300;
/** How wide the labels beside a pie may at least become. */
const LABEL_ROOM = 90;
const MOST_LABEL_LINES = 6;
/** The class of a ground that the file doesn't contain, but that keeps a chart readable on dark slides. */
export const CHART_GROUND = 'chart-ground';
/** Such a ground also has this class if the file says that there should be none. */
export const CLEAR_GROUND = 'clear-ground';

export function drawChart(chart: Chart, fullWidth: number, fullHeight: number, accents: readonly string[]): string {
  // A pie of 600 by 450 may have a scale of 1.5 at most. The call below passes exactly this limit,
  // so it can't repeat itself.
  const largest =
    chart.plots[0]?.kind === 'pie' ? Math.max(1, Math.min(fullWidth, fullHeight) / PIE_ROOM) : chart.scale;
  if (chart.scale > largest) return drawChart({ ...chart, scale: largest }, fullWidth, fullHeight, accents);
  // A smaller scale gives more units to lay things out in: 600 pixels are 400 units at 1.5, but
  // 750 at 0.8.
  const [width, height] = [fullWidth / chart.scale, fullHeight / chart.scale];
  const ground = chart.isOpaque ? '' : ` class="${CHART_GROUND}${chart.isClear ? ` ${CLEAR_GROUND}` : ''}"`;
  const parts = [
    `<rect${ground} width="${width}" height="${height}" fill="#fff" stroke="#d9d9d9" stroke-width="0.5"/>`,
  ];
  let [top, bottom, left, right] = [PADDING, PADDING, PADDING, PADDING];
  if (chart.title) {
    // The width is converted to that of FONT letters, as wrap isn't told that the title has larger
    // ones.
    const lines = wrap(chart.title, (width * 0.9 * FONT) / TITLE_FONT, MOST_TITLE_LINES);
    for (const line of lines) {
      parts.push(
        text(line, width / 2, top + 12, 'middle', `font-size="${TITLE_FONT}" font-weight="600" fill="#404040"`),
      );
      top += TITLE_FONT + 4;
    }
    top += 8;
  }
  const legend = drawLegend(
    chart,
    { x: left, y: top, width: width - left - right, height: height - top - bottom },
    accents,
  );
  parts.push(legend.svg);
  if (chart.legend === 'r') right += legend.size;
  if (chart.legend === 'l') left += legend.size;
  if (chart.legend === 't') top += legend.size;
  if (chart.legend === 'b') bottom += legend.size;
  const box = { x: left, y: top, width: width - left - right, height: height - top - bottom };
  // A box that is too small leaves the plot undefined, which leads to smaller letters just as a
  // refusal by drawAxes does.
  const hasRoom = box.width > 20 && box.height > 20;
  const [first] = chart.plots;
  const plot = hasRoom ? (first?.kind === 'pie' ? drawPie(first, box, accents) : drawAxes(chart, box)) : undefined;
  // Values come before letters, which become smaller until there is room for both.
  if (plot === undefined && chart.scale > SMALLEST_SCALE) {
    return drawChart({ ...chart, scale: chart.scale * 0.8 }, fullWidth, fullHeight, accents);
  }
  // At the smallest scale, a plot without room is left out, but the ground, title and legend
  // remain.
  parts.push(plot ?? '');
  return `<g font-size="${FONT}" transform="scale(${chart.scale})">${parts.join('')}</g>`;
}

function drawLegend(chart: Chart, box: Box, accents: readonly string[]): { svg: string; size: number } {
  // Series without a name are numbered across all plots, so the second plot goes on counting where
  // the first one ended.
  const all = chart.plots.flatMap(({ series }) => series);
  const entries = chart.plots.flatMap(({ kind, series }) =>
    kind === 'pie'
      ? (series[0]?.categories ?? []).map((name, index) => ({ name, color: sliceColor(series[0], index, accents) }))
      : series.map((one) => ({
          name: one.name || i18n.t('office.series', { number: all.indexOf(one) + 1 }),
          color: one.color,
        })),
  );
  // With a size of 0, the caller can add it to a side without moving the plot.
  if (!chart.legend || entries.length === 0) return { svg: '', size: 0 };
  const entry = ({ name, color }: (typeof entries)[number], x: number, y: number) =>
    `<rect x="${round(x)}" y="${round(y - 9)}" width="9" height="9" fill="${color}"/>${text(name, x + 14, y, 'start')}`;

  if (chart.legend === 'l' || chart.legend === 'r') {
    const needed = Math.max(...entries.map(({ name }) => widthOf(name))) + 26;
    // Nothing else says what the slices of a pie are.
    const isWhole = chart.plots[0]?.kind === 'pie' && needed < box.width * 0.52;
    // In a box 300 wide, a pie's legend that needs 150 gets all of it, as that is below 156. With
    // any other chart it gets 120.
    const size = isWhole ? needed : Math.min(box.width * 0.4, needed);
    const step = Math.max(FONT, Math.min(LINE, box.height / entries.length));
    // On the right, a name begins 22 units into the legend: 8 before the square and 14 up to the
    // text.
    const names = cutApart(
      entries.map(({ name }) => name),
      size - 22,
    );
    // Entries that don't fit even with the closest lines are dropped from the end. The names were
    // cut for the full list, but keep their indexes because this starts at 0.
    const shown = entries
      .slice(0, Math.floor(box.height / step))
      .map(({ color }, index) => ({ name: names[index] ?? '', color }));
    const x = chart.legend === 'l' ? box.x : box.x + box.width - size + 8;
    const y = box.y + (box.height - shown.length * step) / 2 + 12;
    return { svg: shown.map((item, index) => entry(item, x, y + index * step)).join(''), size };
  }
  const rows: (typeof entries)[] = [[]];
  let used = 0;
  for (const { name, color } of entries) {
    const item = { name: cut(name, box.width - 30), color };
    const needed = widthOf(item.name) + 30;
    // The second condition keeps an entry that is too wide by itself from leaving an empty row
    // before it.
    if (used + needed > box.width && used > 0) {
      rows.push([]);
      used = 0;
    }
    rows.at(-1)?.push(item);
    used += needed;
  }
  const size = rows.length * LINE + 4;
  const start = chart.legend === 't' ? box.y + 11 : box.y + box.height - size + 15;
  const svg = rows.map((row, index) => {
    // Each entry takes 30 units besides its name, 16 of them as a gap after it. The last one needs
    // no gap, hence the -16: two names of 40 make a row of 124.
    let x = box.x + (box.width - row.reduce((sum, { name }) => sum + widthOf(name) + 30, -16)) / 2;
    return row
      .map((item) => {
        const drawn = entry(item, x, start + index * LINE);
        x += widthOf(item.name) + 30;
        return drawn;
      })
      .join('');
  });
  return { svg: svg.join(''), size };
}

/**
 * Used by both the legend and the rings, so that a slice and its entry have the same colour.
 */
function sliceColor(series: ChartSeries | undefined, index: number, accents: readonly string[]): string {
  return series?.pointColors.get(index) ?? accentAt(accents, index);
}

/** Only charts with a hole have several series, each in a ring of its own, with the first one in the middle. */
function drawPie({ series, hole, turn = 0 }: Plot, box: Box, accents: readonly string[]): string {
  const rings = hole > 0 ? series : series.slice(0, 1);
  const labels = new Labels();
  const room = Math.min(box.width, box.height) / 2;
  // Long labels are broken, and still need some room beside the ring.
  const widest = Math.min(LABEL_ROOM, Math.max(0, ...(rings.at(-1)?.labels ?? []).map(widthOf)));
  // Only the outermost ring has labels beside it. In a box of 300 by 200 with labels 80 wide, this
  // is 150 - 80 - 13 = 57, which then limits the radius instead of 82.
  const beside = Math.max(room / 2, box.width / 2 - widest - 13);
  const outer = rings.some(({ labels }) => labels.some(Boolean)) ? Math.min(room * 0.82, beside) : room * 0.96;
  // With a hole of 0.5, two rings and an outer radius of 80, the borders are at 40, 60 and 80.
  const radius = (ring: number) => outer * (hole + ((1 - hole) * ring) / rings.length);
  const slices = rings.map((one, ring) =>
    drawRing(one, [radius(ring), radius(ring + 1)], turn, ring === rings.length - 1, box, accents, labels),
  );
  // Labels come last, so that no slice of a later ring covers them.
  return slices.join('') + labels.drawn();
}

function drawRing(
  series: ChartSeries,
  [inner, outer]: readonly [inner: number, outer: number],
  turn: number,
  isLast: boolean,
  box: Box,
  accents: readonly string[],
  labels: Labels,
): string {
  // Missing values become 0 instead of being removed, as colours and labels are found by index.
  const values = series.values.map((value) => Math.abs(value ?? 0));
  const total = values.reduce((sum, value) => sum + value, 0);
  if (total === 0) return '';
  const [x, y] = [box.x + box.width / 2, box.y + box.height / 2];
  // A share of 0 is at the top and 0.25 at the right, going clockwise.
  const point = (share: number, distance: number) => {
    const angle = share * 2 * Math.PI - Math.PI / 2;
    return [round(x + distance * Math.cos(angle)), round(y + distance * Math.sin(angle))] as const;
  };
  let done = turn;
  return values
    .map((value, index) => {
      const share = value / total;
      // An arc that ends where it starts isn't drawn in SVG, so a slice of 100% stops just short
      // of it. The running sum still takes the exact share.
      const [from, to] = [done, done + Math.min(share, 0.9999)];
      const middle = done + share / 2;
      done += share;
      const long = share > 0.5 ? 1 : 0;
      const edge =
        inner > 0 ? `L${point(to, inner)} A${inner} ${inner} 0 ${long} 0 ${point(from, inner)}` : `L${x} ${y}`;
      const path = `M${point(from, outer)} A${outer} ${outer} 0 ${long} 1 ${point(to, outer)} ${edge} Z`;
      const slice = `<path d="${path}" fill="${sliceColor(series, index, accents)}" stroke="#fff"/>`;
      const label = series.labels[index] ?? '';
      if (isLast) {
        const [labelX, labelY] = point(middle, outer + 13);
        const side = Math.sin(middle * 2 * Math.PI);
        const anchor = side > 0.3 ? 'start' : side < -0.3 ? 'end' : 'middle';
        const startX = labelX - side * 8;
        const room = anchor === 'start' ? box.x + box.width - startX : anchor === 'end' ? startX - box.x : box.width;
        const lines = wrap(label, room + PADDING, MOST_LABEL_LINES);
        // Beside the ring, the lines are centred on their point. Above it, they are moved up in
        // full so that the last one ends there, and below it they start there.
        const above = ((lines.length - 1) * FONT) / (anchor === 'middle' ? 1 : 2);
        const isLow = anchor === 'middle' && labelY > y;
        labels.write(lines, [startX, labelY + 4 - (isLow ? 0 : above)], anchor, [0, labelY > y ? 1 : -1]);
      } else {
        const [labelX, labelY] = point(middle, (inner + outer) / 2);
        labels.write(label, [labelX, labelY + 4], 'middle', [0, 0], 'fill="#fff"');
      }
      return slice;
    })
    .join('');
}

import type { ChartSeries } from './chart-model.ts';

/** Places the points of a chart on an axis that has room for each day, so that its lines are as steep as they should be. */

export interface Days {
  /** The names of all days on the axis. */
  readonly names: readonly string[];
  /** On which of them each point lies. */
  readonly places: readonly number[];
}

const SHORTEST_MONTH = 28;
/** An axis with more days than this gets a place for each point only. */
const MOST_DAYS = 5_000;

/** Returns nothing if the dates are apart by months, or if several are on the same day. */
export function daysOf(dates: readonly (number | undefined)[], format: (date: number) => string): Days | undefined {
  const days = dates.map((date) => Math.floor(date ?? Number.NaN));
  const sorted = days.toSorted((one, other) => one - other);
  const [first = 0, last = 0] = [sorted[0], sorted.at(-1)];
  const steps = sorted.slice(1).map((day, index) => day - (sorted[index] ?? 0));
  const hasDays = steps.every((step) => step > 0) && steps.some((step) => step < SHORTEST_MONTH);
  if (!hasDays || last - first > MOST_DAYS) return undefined;
  return {
    names: Array.from({ length: last - first + 1 }, (_, day) => format(first + day)),
    places: days.map((day) => day - first),
  };
}

export function placedOn({ names, places }: Days, series: ChartSeries): ChartSeries {
  const placed = <Value>(values: readonly Value[], blank: Value) => {
    const days = names.map(() => blank);
    for (const [index, place] of places.entries()) days[place] = values[index] ?? blank;
    return days;
  };
  // A gap lasts until the day before the next point.
  const gapEnd = (index: number) => {
    const later = places.filter((place) => place > (places[index] ?? 0));
    return later.reduce((one, other) => Math.min(one, other), names.length) - 1;
  };
  return {
    ...series,
    categories: names,
    values: placed(series.values, undefined),
    labels: placed(series.labels, ''),
    pointColors: new Map([...series.pointColors].map(([index, color]) => [places[index] ?? index, color])),
    gaps: new Set([...series.gaps].map(gapEnd)),
  };
}

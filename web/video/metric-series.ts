import { asRecord } from '../../contracts/common.ts';
import { anyText, finite, integer, list, members } from '../../contracts/parser-kit.ts';

/** Counts along a recording, with one value per interval. */
export interface MetricSeries {
  readonly id: string;
  readonly label: string;
  readonly unit: string;
  readonly sampleIntervalSeconds: number;
  /** By the second at which the interval starts. */
  readonly values: ReadonlyMap<number, number>;
}

const series = members({
  id: anyText,
  label: anyText,
  unit: anyText,
  sampleIntervalSeconds: integer(1),
  samples: list,
});
const sample = members({ offsetSeconds: integer(0), value: finite() });

/** Reads the host's answer and skips whatever is invalid. */
export function parseMetricSeries(answer: unknown): MetricSeries[] {
  const found = list(asRecord(answer)?.metrics) ?? [];
  return found.flatMap((value) => {
    const { samples, ...description } = series(value) ?? {};
    if (!samples) return [];
    const values = samples.flatMap((entry) => sample(entry) ?? []);
    return [
      {
        ...(description as Omit<MetricSeries, 'values'>),
        values: new Map(values.map(({ offsetSeconds, value }) => [offsetSeconds, value])),
      },
    ];
  });
}

/** Returns the value for a second of the recording, if there is one. */
export function valueAt({ sampleIntervalSeconds, values }: MetricSeries, second: number): number | undefined {
  return values.get(second - (second % sampleIntervalSeconds));
}

import { asRecord } from '../../contracts/common.ts';
import { anyText, finite, integer, list, members } from '../../contracts/parser-kit.ts';

/** What was counted along a recording, one value every so many seconds. */
export interface MetricSeries {
  readonly id: string;
  readonly label: string;
  readonly unit: string;
  readonly sampleIntervalSeconds: number;
  /** By their whole seconds from the start. */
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

/** Whatever can be read of the host's answer; the rest is left out. */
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

/** The value that stands at a second of the recording, if there is one. */
export function valueAt({ sampleIntervalSeconds, values }: MetricSeries, second: number): number | undefined {
  return values.get(second - (second % sampleIntervalSeconds));
}

import { asRecord } from '../../contracts/common.ts';
import { anyText, finite, integer, list, members } from '../../contracts/parser-kit.ts';

/** Counts along a recording, with one value per interval. */
export interface MetricSeries {
  readonly id: string;
  readonly label: string;
  readonly unit: string;
  readonly sampleIntervalSeconds: number;
  /** Each applies from its second to the end of the interval. */
  readonly samples: readonly { readonly offsetSeconds: number; readonly value: number }[];
}

const series = members({
  id: anyText,
  label: anyText,
  unit: anyText,
  sampleIntervalSeconds: integer(1),
  samples: list,
});
const sample = members({ offsetSeconds: finite(), value: finite() });

/** Reads the host's answer and skips whatever is invalid. */
export function parseMetricSeries(answer: unknown): MetricSeries[] {
  const found = list(asRecord(answer)?.metrics) ?? [];
  return found.flatMap((value) => {
    const { samples, ...description } = series(value) ?? {};
    if (!samples) return [];
    return [
      { ...(description as Omit<MetricSeries, 'samples'>), samples: samples.flatMap((entry) => sample(entry) ?? []) },
    ];
  });
}

/** Returns the value for a second of the recording, if there is one. */
export function valueAt({ sampleIntervalSeconds, samples }: MetricSeries, second: number): number | undefined {
  return samples.find(({ offsetSeconds }) => offsetSeconds <= second && second < offsetSeconds + sampleIntervalSeconds)
    ?.value;
}

import { parseVideoTimestamp } from '../../contracts/video-time.ts';

/**
 * Values measured along a recording. The data asset stores them with one line for each time, both as seconds and as
 * clock time.
 */

export interface VideoMetricSample {
  /** Seconds from the start of the resource. It is negative if a clip begins in the middle of an interval. */
  offsetSeconds: number;
  value: number;
}

export interface MetricTimes {
  /** The start of the recording that the file describes. */
  sourceStartTime: string;
  /** The start of the resource that is shown. */
  recordingStartTime: string;
  durationSeconds: number;
  sampleIntervalSeconds: number;
}

const HEADER = 'relative_second,absolute_time,value';
const MAXIMUM_SAMPLES = 20_000;

/** Returns the samples within the resource. A single invalid line makes the whole file unusable. */
export function parseVideoMetricSamples(text: string, times: MetricTimes): VideoMetricSample[] {
  const { sourceStartTime, recordingStartTime, durationSeconds, sampleIntervalSeconds } = times;
  const source = parseVideoTimestamp(sourceStartTime)?.epochMs;
  const start = parseVideoTimestamp(recordingStartTime)?.epochMs;
  if (source === undefined || start === undefined) {
    throw new Error('Video count source has invalid recording time metadata');
  }
  const [header, ...lines] = text.trim().split(/\r?\n/);
  if (header !== HEADER) throw new Error('Video metric CSV has an unsupported header');
  if (lines.length > MAXIMUM_SAMPLES) throw new Error('Video metric CSV exceeds the supported sample limit');

  let previous = -1;
  return lines.flatMap((line) => {
    const [second = '', clock, value = '', ...others] = line.split(',');
    const relative = second.trim() === '' ? Number.NaN : Number(second);
    const at = parseVideoTimestamp(clock)?.epochMs;
    const isValid =
      others.length === 0 &&
      Number.isInteger(relative) &&
      relative > previous &&
      relative % sampleIntervalSeconds === 0 &&
      at === source + relative * 1_000 &&
      Number.isFinite(Number(value));
    if (!isValid) throw new Error('Video metric CSV contains an invalid sample');
    previous = relative;
    // If a counter was out of order, its value is missing, which doesn't mean zero.
    if (value.trim() === '') return [];
    const offsetSeconds = (at - start) / 1_000;
    const isShown = offsetSeconds > -sampleIntervalSeconds && offsetSeconds <= durationSeconds;
    return isShown ? [{ offsetSeconds, value: Number(value) }] : [];
  });
}

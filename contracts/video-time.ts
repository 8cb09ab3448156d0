import { matching } from './parser-kit.ts';

/**
 * The only form for times in a recording: the wall clock at the camera, with seconds and a numeric offset from UTC.
 * Seconds from the start of a recording are used only in the player and in calls of the video programs.
 */

export const VIDEO_TIMESTAMP_RE =
  /^(\d{4})-(\d\d)-(\d\d)T(\d\d):([0-5]\d):([0-5]\d|60)(?:\.(\d{1,3}))?([+-])([01]\d|2[0-3]):([0-5]\d)$/;

const MINUTE_MS = 60_000;

export interface VideoTimestamp {
  /** The text as it was received. */
  iso: string;
  epochMs: number;
  offsetMinutes: number;
}

export function parseVideoTimestamp(value: unknown): VideoTimestamp | undefined {
  const iso = matching(VIDEO_TIMESTAMP_RE, 64)(value);
  if (iso === undefined) return undefined;
  const [, year, month, day, hour, minute, second, fraction = '', sign, offsetHours, offsetRest] =
    VIDEO_TIMESTAMP_RE.exec(iso) ?? [];
  const milliseconds = Number(fraction.padEnd(3, '0'));
  const civil = new Date(
    Date.UTC(Number(year), Number(month) - 1, Number(day), Number(hour), Number(minute), Number(second), milliseconds),
  );
  // A day that doesn't exist in its month comes out as a different day.
  if (civil.toISOString().slice(0, 10) !== `${year}-${month}-${day}`) return undefined;
  const offset = Number(offsetHours) * 60 + Number(offsetRest);
  const offsetMinutes = sign === '-' ? -offset : offset;
  return { iso, epochMs: civil.getTime() - offsetMinutes * MINUTE_MS, offsetMinutes };
}

/** Fractions of a second are dropped. */
export function formatVideoTimestamp(epochMs: number, offsetMinutes: number): string {
  const civil = new Date(epochMs + offsetMinutes * MINUTE_MS).toISOString().slice(0, 19);
  const offset = Math.abs(offsetMinutes);
  return `${civil}${offsetMinutes < 0 ? '-' : '+'}${twoDigits(Math.floor(offset / 60))}:${twoDigits(offset % 60)}`;
}

function twoDigits(value: number): string {
  return String(value).padStart(2, '0');
}

/** Returns the position of a time in a recording. It is negative before the start. */
export function videoOffsetSeconds(recordingStartTime: unknown, time: unknown): number | undefined {
  const start = parseVideoTimestamp(recordingStartTime);
  const at = parseVideoTimestamp(time);
  return start && at && (at.epochMs - start.epochMs) / 1_000;
}

/** Whether a recording shows any part of the interval. Intervals that only touch don't overlap. */
export function recordingIntervalOverlaps(
  startMs: number,
  endMs: number,
  recordingStartTime: unknown,
  recordingEndTime: unknown,
): boolean {
  const start = parseVideoTimestamp(recordingStartTime);
  const end = parseVideoTimestamp(recordingEndTime);
  return start !== undefined && end !== undefined && startMs < end.epochMs && endMs > start.epochMs;
}

/*
 * Takes single members out of a tool's input, trims them, and throws an error naming the member if
 * it can't be used.
 */
import type { JsonRecord } from '../../contracts/common.ts';
import { parseVideoTimestamp, type VideoTimestamp } from '../../contracts/video-time.ts';

/** Readers for the input of a video tool. */

const MAXIMUM_TIME = 64;

/** Returns nothing if the value is absent or empty. */
export function optionalString(body: JsonRecord, key: string, maximum: number): string | undefined {
  const value = body[key];
  if (value === undefined || value === null || value === '') return undefined;
  // Text of spaces alone is refused, not treated as absent, and the limit counts spaces at the
  // ends too.
  if (typeof value !== 'string' || value.trim() === '' || value.length > maximum) {
    throw new Error(`${key} must be a string`);
  }
  return value.trim();
}

export function requiredString(body: JsonRecord, key: string, maximum: number): string {
  const value = body[key];
  // A value of another type becomes empty text, so it fails with the same message as a missing
  // one.
  const text = typeof value === 'string' ? value.trim() : '';
  if (text === '' || text.length > maximum) throw new Error(`${key} is required`);
  return text;
}

export function requiredTimestamp(body: JsonRecord, key: string): VideoTimestamp {
  const time = parseVideoTimestamp(requiredString(body, key, MAXIMUM_TIME));
  if (time) return time;
  const example = '2026-08-16T08:32:00+08:00';
  throw new Error(`${key} must be ISO 8601 with an explicit numeric timezone offset (e.g. ${example})`);
}

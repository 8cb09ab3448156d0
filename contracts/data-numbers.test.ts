/*
 * Checks that ids too long for a number become texts in JSON, and that the extreme numbers written
 * for a missing value are told from real ones.
 */
import { expect, test } from 'vitest';
import { isMissingNumber, preciseJson } from './data-numbers.ts';

// A row with `undefined` expects its JSON back unchanged, because the default of `precise` then
// applies.
test.each([
  ['{"id": 5034234234234234111, "n": -9007199254740993}', '{"id": "5034234234234234111", "n": "-9007199254740993"}'],
  ['[9007199254740991, 121.50000000000000012, 1e20, 12345678901234567.5]', undefined],
  ['{"a \\" 5034234234234234111": "x, 5034234234234234111, NaN"}', undefined],
  ['[NaN, -Infinity, "NaN"]', '[null, null, "NaN"]'],
  // The lowest number of a format, written out
  ['[-340282346638528859811704183484516925440]', undefined],
])('long ids in %s are texts', (json, precise = json) => {
  expect(preciseJson(json)).toBe(precise);
});

test.each([
  [true, [-3.4028234663852886e38, -3.40282306073e38, 3.402823e38, -1.7976931348623157e308, -Infinity]],
  [false, [-9999, 0, -2147483648, 1e38, 2 ** 63]],
])('whether numbers mean that there is none: %s', (isMissing, numbers) => {
  expect(numbers.filter((number) => isMissingNumber(number) !== isMissing)).toEqual([]);
});

/*
 * Checks listNumber against results written out by hand: the same three numbers in several forms,
 * then a number past the limit and Chinese numbers with zeros inside or at the end.
 */
import { expect, test } from 'vitest';
import { listNumber } from './list-numbers.ts';

test.each([
  ['upperRoman', ['IV', 'X', 'XXVIII']],
  ['lowerLetter', ['d', 'j', 'bb']],
  ['ordinal', ['4th', '10th', '28th']],
  ['001', ['004', '010', '028']],
  ['chineseCountingThousand', ['四', '十', '二十八']],
  ['decimalEnclosedCircle', ['④', '⑩', '28']],
  ['ideographTraditional', ['丁', '癸', '28']],
  ['a form that nobody knows', ['4', '10', '28']],
])('%s', (form, written) => {
  expect([4, 10, 28].map((number) => listNumber(number, form))).toEqual(written);
});

test('Chinese numbers name a gap once, and endless numbers stay plain', () => {
  // In Roman signs this would take a thousand million M's.
  expect(listNumber(1e12, 'upperRoman')).toBe('1000000000000');
  const written = [105, 110, 1_005, 1_050].map((number) => listNumber(number, 'chineseCounting'));
  expect(written).toEqual(['一百零五', '一百一十', '一千零五', '一千零五十']);
});

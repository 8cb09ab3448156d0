import { expect, test } from 'vitest';
import { cellFormat, cellFormatsOf } from './number-formats.ts';

test.each([
  ['0"."0,"万"', 123_456, '12.3万'],
  ['0!.0,"万"', 123_456, '12.3万'],
  ['0.00', 44.275, '44.28'],
  ['K0+000', 12_345, 'K12+345'],
  ['0.0 %', 0.123, '12.3 %'],
  ['¥#,##0.0辆', 1234.5, '¥1,234.5辆'],
  ['#,##0.00 [$€-407]', 1234.5, '1,234.50 €'],
  ['G/通用格式"辆"', 130_203_001_234_567, '130203001234567辆'],
  ['', 130_203_001_234_567, '130203001234567'],
  ['@', 130_203_001_234_567, '130203001234567'],
  ['0;@', -5, '-5'],
  ['', 0.1 + 0.2, '0.3'],
  ['dd.mm.yyyy', 46_235, '01.08.2026'],
  ['[$-F800]dddd\\,\\ mmmm\\ dd\\,\\ yyyy', 46_235, '2026年8月1日'],
  ['aaaa "周"aaa', 46_235, '星期六 周六'],
  ['上午/下午h:mm', 0.6, '下午2:24'],
  ['yyyy/m/d', -5, '-5'],
  ['[h]:mm', -1.5, '-36:00'],
  ['h:mm', -0.1, '-2:24'],
  ['h:mm;;', -0.1, ''],
  ['no such [format', 1.5, '1.5'],
  ['B2 yyyy', 60, '60'],
  [';;;', '延误', ''],
  ['\\(@\\)', '延误', '(延误)'],
  ['_(* #,##0_);_(@_)', '延误', '延误'],
])('%s writes %s as %s', (code, value, text) => {
  expect(cellFormat(code).write(value)).toBe(text);
});

test('where days count from 1904, dates are later, but durations as long', () => {
  const write = (code: string, value: number) => cellFormat(code, true).write(value);
  expect([write('yyyy-mm-dd', 44_773), write('[h]:mm', 1.5), write('h:mm', -0.1)]).toEqual([
    '2026-08-01',
    '36:00',
    '-2:24',
  ]);
});

test('a cell is red where its format says so', () => {
  const { isRed } = cellFormat('0;[红色]-0');
  expect([isRed(5), isRed(-5)]).toEqual([false, true]);
});

test('formats are found by their number, even with an empty or an unusual one', () => {
  const styles = `<numFmts><numFmt numFmtId="0" formatCode=""/><numFmt formatCode='[>60]0" s";0' numFmtId='164'/></numFmts>
    <cellXfs><xf numFmtId="0"/><xf numFmtId="164"/><xf numFmtId="14"/><xf numFmtId="4"/></cellXfs>`;
  expect(cellFormatsOf(styles, false).map(({ write }) => write(46_235))).toEqual([
    '46235',
    '46235 s',
    '2026/8/1',
    '46,235.00',
  ]);
});

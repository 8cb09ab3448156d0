import { expect, test } from 'vitest';
import { parseDelimited } from './delimited-text.ts';

test.each([
  ['a,"b,c",d', [['a', 'b,c', 'd']]],
  ['ab"c,d"e', [['abc,de']]],
  ['"say ""hi"""', [['say "hi"']]],
  ['a\r\nb\rc\n', [['a'], ['b'], ['c']]],
  ['"a\nb"\n,,\n,c', [['a\nb'], ['', 'c']]],
  ['a,"b\nc', [['a', 'b\nc']]],
  ['', []],
])('splits the text %j into its rows', (text, rows) => {
  expect(parseDelimited(text, ',')).toEqual(rows);
});

/*
 * Fixes how `parseTable` turns a text into rows of equal length: which delimiter it takes, when a
 * quotation mark is part of a cell, and which lines disappear. Cells stay texts, so `000123` keeps
 * its zeros.
 */
import { expect, test } from 'vitest';
import { parseTable } from './delimited-text.ts';

// Rows without content are dropped before the width counts: `,,` doesn't widen its table to three
// cells. A short title is filled up at its end, but a header one cell short of numbered rows gets
// the empty name in front, or each name would stand above the wrong column. A `sep=` line sets the
// delimiter and isn't a row.
test.each([
  ['a,"b,c",d', [['a', 'b,c', 'd']]],
  ['"say ""hi""",b', [['say "hi"', 'b']]],
  ['a\r\nb\rc\n', [['a'], ['b'], ['c']]],
  [
    '"a\nb"\n,,\n,c',
    [
      ['a\nb', ''],
      ['', 'c'],
    ],
  ],
  ['a,"b\nc', [['a', 'b\nc']]],
  ['', []],
  // An inch mark
  [
    'sign,size\nR1-1,30"\nR1-2 36",x\n',
    [
      ['sign', 'size'],
      ['R1-1', '30"'],
      ['R1-2 36"', 'x'],
    ],
  ],
  // A title above the header
  [
    'Counts, 2026\n\ntime,in,out\n7:00,1,2',
    [
      ['Counts', ' 2026', ''],
      ['time', 'in', 'out'],
      ['7:00', '1', '2'],
    ],
  ],
  // An empty line of a counting device
  [
    'Station 12;;\n;;\ntime;in;out\n07:00;1;2',
    [
      ['Station 12', '', ''],
      ['time', 'in', 'out'],
      ['07:00', '1', '2'],
    ],
  ],
  // Decimal commas
  [
    '07:00;310,5;12\n08:00;290,0;9',
    [
      ['07:00', '310,5', '12'],
      ['08:00', '290,0', '9'],
    ],
  ],
  [
    'time;flow\n07:00;310,5',
    [
      ['time', 'flow'],
      ['07:00', '310,5'],
    ],
  ],
  [
    'name\tnote\nA\tb, c; d',
    [
      ['name', 'note'],
      ['A', 'b, c; d'],
    ],
  ],
  [
    'id,note\n1,a; b\n2,c',
    [
      ['id', 'note'],
      ['1', 'a; b'],
      ['2', 'c'],
    ],
  ],
  ['sep=;\r\na,b;c', [['a,b', 'c']]],
  ['"SEP=;"\na,b;c', [['a,b', 'c']]],
  [
    'station|lane|count\n000123|1|42',
    [
      ['station', 'lane', 'count'],
      ['000123', '1', '42'],
    ],
  ],
  // Numbered rows without a name for their numbers
  [
    '"time","flow"\n"1","07:00",310\n"2","08:00",290',
    [
      ['', 'time', 'flow'],
      ['1', '07:00', '310'],
      ['2', '08:00', '290'],
    ],
  ],
])('splits the text %j into its rows', (text, rows) => {
  expect(parseTable(text)).toEqual(rows);
});

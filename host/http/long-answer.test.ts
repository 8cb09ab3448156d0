/*
 * Compares the joined output of `jsonPieces` with `JSON.stringify`.
 */
import { expect, test } from 'vitest';
import { jsonPieces } from './long-answer.ts';

test.each([
  [{}],
  [[]],
  [
    {
      gone: undefined,
      none: null,
      text: 'a"b\n',
      entries: [],
      snapshot: { entries: [{ id: '1', gone: undefined }, undefined, 2] },
    },
  ],
])('%j is written in pieces that add up to its usual text', (value) => {
  // With 0 levels the value is one piece, while 9 is deeper than any value here.
  for (const levels of [0, 1, 3, 9]) expect([...jsonPieces(value, levels)].join('')).toBe(JSON.stringify(value));
});

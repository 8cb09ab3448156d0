/*
 * Checks shownPart with a table beyond its limits and one within them.
 */
import { expect, test } from 'vitest';
import { shownPart } from './table-part.ts';

test('a table with billions of cells is cut to what the page can draw, and an ordinary one is complete', () => {
  const wide = Array<string>(200_000).fill('');
  const { rows, isWhole } = shownPart(Array(90_000).fill(wide));
  expect(isWhole).toBe(false);
  // 32 rows of 16,384 columns remain, which makes 524,288 cells.
  expect(rows.flat().length).toBeLessThan(600_000);

  const counts = Array(95_000).fill(['1', '2', '3', '4', '5']);
  expect(shownPart(counts)).toEqual({ rows: counts, isWhole: true });
});

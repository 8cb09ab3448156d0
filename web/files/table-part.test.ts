import { expect, test } from 'vitest';
import { shownPart } from './table-part.ts';

test('of a table with billions of cells the page gets what it can draw, and any other is whole', () => {
  const wide = Array<string>(200_000).fill('');
  const { rows, isWhole } = shownPart(Array(90_000).fill(wide));
  expect(isWhole).toBe(false);
  expect(rows.flat().length).toBeLessThan(600_000);

  const counts = Array(95_000).fill(['1', '2', '3', '4', '5']);
  expect(shownPart(counts)).toEqual({ rows: counts, isWhole: true });
});

/*
 * Checks that dragging a corner leaves the two opposite edges where they were and keeps the size
 * within its limits. The long drags go past the limits: `ne` asks for 1500 by 1300 pixels, `sw`
 * for less than nothing.
 */
import { expect, test } from 'vitest';
import { type Corner, type Placement, resizedPlacement } from './card-placement.ts';

const start: Placement = { x: 10, y: 20, width: 600, height: 400 };
const available = { width: 1_000, height: 700 };
const edges = ({ x, y, width, height }: Placement) => ({
  w: x - width / 2,
  e: x + width / 2,
  n: y - height / 2,
  s: y + height / 2,
});

test.each<[Corner, number, number]>([
  ['se', 50, 30],
  ['nw', 50, 30],
  ['ne', 900, -900],
  ['sw', 900, -900],
])('dragging the %s corner by %i and %i moves only its two edges', (corner, x, y) => {
  const card = resizedPlacement(start, corner, { x, y }, available);
  const [vertical, horizontal] = [...corner] as ['n' | 's', 'e' | 'w'];
  const fixed = { n: 's', s: 'n', e: 'w', w: 'e' } as const;
  expect(edges(card)[fixed[vertical]]).toBe(edges(start)[fixed[vertical]]);
  expect(edges(card)[fixed[horizontal]]).toBe(edges(start)[fixed[horizontal]]);
  expect(card.width).toBeGreaterThanOrEqual(420);
  expect(card.height).toBeGreaterThanOrEqual(300);
  // The upper limits are the available 1000 and 700 less a margin of 32.
  expect(card.width).toBeLessThanOrEqual(968);
  expect(card.height).toBeLessThanOrEqual(668);
});

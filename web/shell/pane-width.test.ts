/*
 * Checks both limits of the conversation's width: in 1,600 pixels at most 1,600 - 720 - 10 = 870,
 * in 600 at least 320.
 */
import { expect, test } from 'vitest';
import { clampConversationPaneWidth } from './pane-width.ts';

test.each([
  [1_600, 0, 400],
  [1_600, 900, 870],
  [1_000, 900, 440],
  [600, 900, 320],
  [0, 440, 320],
])('in a column of %i pixels, a preferred width of %i becomes %i', (column, wanted, width) => {
  expect(clampConversationPaneWidth(column, wanted)).toBe(width);
});

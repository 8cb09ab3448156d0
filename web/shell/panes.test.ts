/*
 * Checks which panes stay open at the widths where the result changes. All three need 264 + 340 +
 * 330 + 320 = 1,254 pixels with the conversation, and files with the canvas need 990. The cases at
 * 860 and 390 follow the rules for narrow windows, where the sidebar may stay open above the
 * canvas.
 */
import { expect, test } from 'vitest';
import { type Pane, panesThatFit } from './panes.ts';

test.each<[width: number, open: Pane[], latest: Pane | undefined, left: Pane[]]>([
  [1_254, ['sidebar', 'files', 'canvas'], 'canvas', ['sidebar', 'files', 'canvas']],
  [1_253, ['sidebar', 'files', 'canvas'], 'canvas', ['files', 'canvas']],
  [1_253, ['sidebar', 'files', 'canvas'], 'sidebar', ['sidebar', 'canvas']],
  [990, ['sidebar', 'files', 'canvas'], undefined, ['files', 'canvas']],
  [989, ['files', 'canvas'], 'files', ['files']],
  [989, ['files', 'canvas'], undefined, ['canvas']],
  [900, ['sidebar', 'files'], 'files', ['files']],
  [860, ['sidebar', 'files', 'canvas'], 'canvas', ['canvas']],
  [860, ['sidebar', 'canvas'], 'sidebar', ['sidebar', 'canvas']],
  [390, ['files', 'canvas'], undefined, ['canvas']],
])('a window of %i pixels with %j open, %s last, keeps %j', (width, open, latest, left) => {
  const panes = { sidebar: open.includes('sidebar'), files: open.includes('files'), canvas: open.includes('canvas') };
  const fitting = panesThatFit(width, panes, latest);
  // The names come out in the order in which `panes` was built, so the expected lists must keep
  // the order sidebar, files, canvas.
  expect(Object.keys(fitting).filter((pane) => fitting[pane as Pane])).toEqual(left);
});

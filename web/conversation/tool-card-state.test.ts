import { expect, test, vi } from 'vitest';
import { toolCardOpenState } from './tool-card-state.ts';

test('open tool cards stay open while their calls are shown or their conversation is running', () => {
  for (const [conversation, call] of [
    ['running', 'a'],
    ['idle', 'b'],
    ['idle', 'c'],
    ['gone', 'd'],
  ] as const) {
    toolCardOpenState.set(conversation, call, true);
  }
  const changed = vi.fn();
  toolCardOpenState.subscribe(changed);
  const shown = new Map([
    ['running', null],
    ['idle', new Set(['b'])],
  ]);
  toolCardOpenState.reconcile(shown);
  toolCardOpenState.reconcile(shown);
  expect(changed).toHaveBeenCalledTimes(1);
  const open = [
    ['running', 'a'],
    ['idle', 'b'],
    ['idle', 'c'],
    ['gone', 'd'],
  ] as const;
  expect(open.map(([conversation, call]) => toolCardOpenState.get(conversation, call))).toEqual([
    true,
    true,
    undefined,
    undefined,
  ]);
});

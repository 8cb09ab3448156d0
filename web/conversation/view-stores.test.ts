/*
 * Checks the stores behind the composer and the tool cards: what they keep, what they refuse and
 * when they notify. The tests work on the imported stores themselves, so entries stay between
 * tests, and only stubbed globals are undone.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { composerDraftStore } from './composer-drafts.ts';
import { mapContextStore } from './message-contexts.ts';
import { toolCardOpenState } from './tool-card-state.ts';

afterEach(() => vi.unstubAllGlobals());

test('a draft outlives the page, together with the files that were added since', () => {
  const stored = new Map([['brelk-composer-draft:c', 'half a question']]);
  vi.stubGlobal('localStorage', {
    getItem: (key: string) => stored.get(key) ?? null,
    setItem: (key: string, value: string) => stored.set(key, value),
    removeItem: (key: string) => stored.delete(key),
  });
  // Adding a file comes before the first reading of the text, and must not hide the stored draft.
  composerDraftStore.setPending('c', (pending) => [...pending, { localId: '1', name: 'a.csv', status: 'uploading' }]);
  expect(composerDraftStore.getMessage('c')).toBe('half a question');
  // An empty draft removes its stored entry, while the pending file stays.
  composerDraftStore.setMessage('c', '');
  expect(stored.size).toBe(0);
  expect(composerDraftStore.getPending('c')).toHaveLength(1);
});

test('a message carries eight maps and refuses the ninth', () => {
  const map = (contextId: string) => ({ contextId, mode: 'viewport' as const, summary: '' });
  // The second '8' repeats an attached id. It is neither refused nor counted, so the length is
  // still eight.
  for (const id of [...'12345678', '8']) mapContextStore.attach('c', map(id));
  expect(() => mapContextStore.attach('c', map('9'))).toThrow('一条消息最多附加 8 个地图上下文。');
  expect(mapContextStore.get('c')).toHaveLength(8);
});

test('open tool cards stay open as long as their calls are shown or their conversation runs', () => {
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
  // Null keeps all cards of a conversation, and a set keeps only the calls it names. 'gone' is
  // absent and loses its card.
  const shown = new Map([
    ['running', null],
    ['idle', new Set(['b'])],
  ]);
  toolCardOpenState.reconcile(shown);
  // The second pass finds nothing left to drop, so subscribers must hear of one change only.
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

/*
 * Tests how drafts are restored, stored and extended. The draft store lives as long as its module,
 * so each test uses a conversation id of its own.
 */
import { afterEach, expect, test, vi } from 'vitest';
import { composerDraftStore } from './composer-drafts.ts';

afterEach(() => vi.unstubAllGlobals());

test('a draft outlives the page, together with files that were added later', () => {
  const stored = new Map([['brelk-composer-draft:c', 'half a question']]);
  vi.stubGlobal('localStorage', {
    getItem: (key: string) => stored.get(key) ?? null,
    setItem: (key: string, value: string) => stored.set(key, value),
    removeItem: (key: string) => stored.delete(key),
  });
  // Changes the files before the text is first read, which shows that the change keeps the stored
  // text.
  composerDraftStore.setPending('c', (pending) => [...pending, { localId: '1', name: 'a.csv', status: 'uploading' }]);
  expect(composerDraftStore.getMessage('c')).toBe('half a question');
  composerDraftStore.setMessage('c', '');
  // The empty text removes its entry, and a file that is still uploading isn't stored, so nothing
  // remains.
  expect(stored.size).toBe(0);
  expect(composerDraftStore.getPending('c')).toHaveLength(1);
});

test('a text is added to a draft once, and never taken for another one at the other end', () => {
  composerDraftStore.setMessage('d', 'North\nand south');
  // The first pass appends the text, the second finds it at the end, and the third finds it at the
  // start, so only one line is added.
  for (const place of ['last', 'last', 'first'] as const) composerDraftStore.add('d', 'North', place);
  expect(composerDraftStore.getMessage('d')).toBe('North\nand south\nNorth');
});

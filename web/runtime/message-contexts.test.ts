/*
 * Attaches nine times with one id repeated, so the repeat must neither count nor throw, and the
 * refused context must leave the list at eight.
 */
import { expect, test } from 'vitest';
import { mapContextStore } from './message-contexts.ts';

test('a message takes eight map contexts and refuses the ninth', () => {
  const map = (contextId: string) => ({ contextId, mode: 'viewport' as const, summary: '' });
  for (const id of [...'12345678', '8']) mapContextStore.attach('c', map(id));
  expect(() => mapContextStore.attach('c', map('9'))).toThrow('一条消息最多附加 8 个地图上下文。');
  expect(mapContextStore.get('c')).toHaveLength(8);
});

/*
 * Checks what the compiler can't: that the Chinese and English texts agree in their placeholders,
 * and how `i18n` fills them in at run time.
 */
import { expect, test } from 'vitest';
import { composedKey, i18n } from './i18n.ts';
import { MESSAGES_EN_US, MESSAGES_ZH_CN, type MessageKey } from './messages.ts';

test('both texts of a key have the same placeholders', () => {
  const keys = Object.keys(MESSAGES_ZH_CN) as MessageKey[];
  // Order and repetition don't count, and a text without placeholders gives an empty list.
  const placeholders = (text: string) => [...new Set(text.match(/\{\{\w+\}\}/g))].sort().join();
  expect(keys.filter((key) => placeholders(MESSAGES_ZH_CN[key]) !== placeholders(MESSAGES_EN_US[key]))).toEqual([]);
});

test('values are inserted as they are, and a key without a text is shown itself', () => {
  i18n.changeLanguage('en-US');
  expect(i18n.t('common.itemCount', { count: 1 })).toBe('1 item');
  expect(i18n.t('workspaceFlow.newIn', { name: '<b>$t(common.yes)</b> & {{name}}' })).toBe(
    'New conversation in <b>$t(common.yes)</b> & {{name}}',
  );
  expect(i18n.t(composedKey('update.phase.new:phase'), { version: '1' })).toBe('update.phase.new:phase');
  // Chinese has no singulars, so a count of 1 takes the usual text.
  i18n.changeLanguage('zh-CN');
  expect(i18n.t('common.itemCount', { count: 1 })).toBe('1 项');
});

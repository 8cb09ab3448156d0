import { expect, test } from 'vitest';
import { composedKey, i18n } from './i18n.ts';
import { MESSAGES_EN_US, MESSAGES_ZH_CN, type MessageKey } from './messages.ts';

test('both texts of a key carry the same placeholders', () => {
  const keys = Object.keys(MESSAGES_ZH_CN) as MessageKey[];
  const placeholders = (text: string) => [...new Set(text.match(/\{\{\w+\}\}/g))].sort().join();
  expect(keys.filter((key) => placeholders(MESSAGES_ZH_CN[key]) !== placeholders(MESSAGES_EN_US[key]))).toEqual([]);
});

test('values stand in a text as they are, and a key without a text shows itself', () => {
  i18n.changeLanguage('en-US');
  expect(i18n.t('common.itemCount', { count: 1 })).toBe('1 item');
  expect(i18n.t('workspaceFlow.newIn', { name: '<b>$t(common.yes)</b> & {{name}}' })).toBe(
    'New conversation in <b>$t(common.yes)</b> & {{name}}',
  );
  expect(i18n.t(composedKey('update.phase.new:phase'), { version: '1' })).toBe('update.phase.new:phase');
  i18n.changeLanguage('zh-CN');
  expect(i18n.t('common.itemCount', { count: 1 })).toBe('1 项');
});

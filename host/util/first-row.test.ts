/*
 * Runs `readFirstRow` on one temporary file, which each case overwrites with its own text, and
 * compares only the id and folder found.
 */
import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { temporaryFolder } from '../../tests/support/temporary-folder.ts';
import { readFirstRow } from './first-row.ts';

const file = join(temporaryFolder(), 'history.jsonl');
const row = (members: object = {}) => `${JSON.stringify({ type: 'session', id: 'h', cwd: '/w', ...members })}\n`;

// The limit is 65,536 bytes: a filler of 60,000 still fits after the read buffer has grown from
// 4,096 over 16,384, one of 70,000 doesn't.
test.each<[string, string, { id?: string; cwd?: string } | undefined]>([
  ['whole', `${row()}{}`, { id: 'h', cwd: '/w' }],
  ['from Windows', row({ cwd: 'C:/w' }).replace('\n', '\r\n'), { id: 'h', cwd: 'C:/w' }],
  ['long', row({ more: 'x'.repeat(60_000) }), { id: 'h', cwd: '/w' }],
  ['endless', row({ more: 'x'.repeat(70_000) }), undefined],
  ['cut short', row().trim(), undefined],
  ['behind an empty one', `\n${row()}`, undefined],
  ['behind a byte order mark', `\uFEFF${row()}`, undefined],
  ['lost, so that a message comes first', row({ type: 'message', cwd: undefined }), {}],
  ['without a name', row({ id: ' ' }), { cwd: '/w' }],
  ['without a place', row({ cwd: '' }), { id: 'h' }],
  ['with half a place', row({ cwd: '/w\0' }), { id: 'h' }],
])('the first row of a history is %s', (_, text, expected) => {
  writeFileSync(file, text);
  const found = readFirstRow(file);
  // `toEqual` ignores undefined members, so `{}` means a readable row without id and folder, while
  // `undefined` means no row.
  expect(found && { id: found.id, cwd: found.cwd }).toEqual(expected);
});

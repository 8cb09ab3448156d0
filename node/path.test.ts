/*
 * Pins down the textual path rules with fixed inputs; no file needs to exist.
 */
import { expect, test } from 'vitest';
import { isWithin, relativePosixPath, toPosixPath } from './path.ts';

// `/ab` merely shares leading characters with `/a/`, so it is outside.
test.each([
  ['/a', '/a', true],
  ['/a', '/a/b/../c', true],
  ['/a/', '/ab', false],
  ['/a', '/a/../b', false],
  ['/a/b', '/a', false],
  ['/a', '/a/..data', false],
])('%s holds %s: %s', (root, target, expected) => {
  expect(isWithin(root, target)).toBe(expected);
});

// Three leading backslashes don't count as a network prefix, so they shrink to one slash.
test.each([
  ['C:\\a\\\\b/c', 'C:/a/b/c'],
  ['\\\\server\\share', '//server/share'],
  ['\\\\\\a', '/a'],
  ['https://host//x', 'https://host//x'],
])('%s is stored as %s', (path, expected) => {
  expect(toPosixPath(path)).toBe(expected);
});

test('the relative path to a place outside its root begins with ".."', () => {
  expect(relativePosixPath('/a/b', '/a/c/d')).toBe('../c/d');
  expect(relativePosixPath('/a', '/a')).toBe('');
});

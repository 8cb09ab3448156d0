/*
 * Tests the Windows rules of `programPath` on any system, since platform, environment and the
 * check for a file are passed in.
 */
import { expect, test } from 'vitest';
import { programPath } from './search-path.ts';

const WINDOWS = { platform: 'win32', env: { SystemRoot: 'C:\\Windows', PATH: '.;C:\\Tools;work' } } as const;
const FILES = ['C:\\Windows\\explorer.exe', 'C:\\Windows\\System32\\taskkill.exe', 'C:\\Tools\\taskkill.exe'];

test.each([
  ['taskkill', 'C:\\Windows\\System32\\taskkill.exe'],
  ['explorer.exe', 'C:\\Windows\\explorer.exe'],
  ['python', 'C:\\Tools\\python.exe'],
  // Only the working directory has this one.
  ['ffmpeg', 'C:\\Windows\\System32\\ffmpeg.exe'],
  ['D:\\pi\\pi.exe', 'D:\\pi\\pi.exe'],
])('under Windows, %s is started as %s', (name, path) => {
  // The last two files are what the relative entries `.` and `work` would lead to, so both entries
  // must be ignored.
  const files = [...FILES, 'C:\\Tools\\python.exe', 'ffmpeg.exe', 'work\\ffmpeg.exe'];
  expect(programPath(name, WINDOWS, (file) => files.includes(file))).toBe(path);
});

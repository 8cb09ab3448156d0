/*
 * Checks which paths `safePath` refuses, and with which code, against a real folder that is built
 * once and only read afterwards. The refusals and the accepted paths share the same entries, so
 * renaming one in the setup affects both tests.
 */
import { mkdirSync, symlinkSync, truncateSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { beforeAll, expect, test } from 'vitest';
import { CAD_MAX_INPUT_BYTES } from '../../contracts/cad/cad.ts';
import { temporaryFolder } from '../../tests/support/temporary-folder.ts';
import { safePath } from './cad-files.ts';

let cwd: string;
beforeAll(() => {
  cwd = temporaryFolder();
  mkdirSync(join(cwd, 'plans/folder.dxf'), { recursive: true });
  symlinkSync(join(cwd, 'plans'), join(cwd, 'linked'));
  for (const [name, size] of [
    ['largest.DXF', CAD_MAX_INPUT_BYTES],
    ['larger.dxf', CAD_MAX_INPUT_BYTES + 1],
  ] as const) {
    // Truncating an empty file upwards gives it the wanted size without writing that many bytes.
    // One file is exactly at the limit and the other one byte above it.
    writeFileSync(join(cwd, 'plans', name), '');
    truncateSync(join(cwd, 'plans', name), size);
  }
});

// `plans/largest.DXF/a.dxf` goes through a regular file as if it were a folder, which `entryAt`
// reports as nothing there, hence `cad.not_found`. `plans/folder.dxf` has the right ending but is
// a directory.
test.each([
  ['', 'cad.unsafe_path'],
  ['/etc/passwd', 'cad.unsafe_path'],
  ['C:/plans/a.dxf', 'cad.unsafe_path'],
  ['plans\\a.dxf', 'cad.unsafe_path'],
  ['plans//largest.DXF', 'cad.unsafe_path'],
  ['plans/../plans/largest.DXF', 'cad.unsafe_path'],
  ['linked/largest.DXF', 'cad.unsafe_path'],
  ['plans/folder.dxf', 'cad.unsafe_path'],
  ['plans/largest.txt', 'cad.unsafe_path'],
  ['plans/largest.DXF/a.dxf', 'cad.not_found'],
  ['plans/none.dxf', 'cad.not_found'],
  ['plans/larger.dxf', 'cad.too_large'],
])('a drawing at "%s" is refused', (path, code) => {
  expect(() => safePath({ cwd }, path, ['.dxf'])).toThrow(expect.objectContaining({ code }));
});

test('a drawing may have the full permitted size, and a new one is never written into a linked folder', () => {
  expect(safePath({ cwd }, 'plans/largest.DXF', ['.dxf'])).toBe(join(cwd, 'plans/largest.DXF'));
  expect(safePath({ cwd }, 'cad/new/r1.dxf', [], false)).toBe(join(cwd, 'cad/new/r1.dxf'));
  expect(() => safePath({ cwd }, 'linked/r1.dxf', [], false)).toThrow('symbolic links');
});

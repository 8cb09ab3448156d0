/*
 * Writes small programs into a temporary folder and checks which data folder each one gets: a link
 * to a program named snap and a script that starts a snap must lead to the same place, and any
 * other script leaves the wanted folder as it is.
 */
import { mkdirSync, symlinkSync, writeFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { dirname, join } from 'node:path';
import { expect, test } from 'vitest';
import { temporaryFolder } from '../../tests/support/temporary-folder.ts';
import { browserDataFolder } from './snap-browser.ts';

test.runIf(process.platform === 'linux')('a browser from a snap keeps its data where it may write', () => {
  const folder = temporaryFolder();
  const program = (name: string, text: string) => {
    const file = join(folder, name);
    mkdirSync(dirname(file), { recursive: true });
    writeFileSync(file, text);
    return file;
  };
  const wanted = join(folder, 'data');
  const own = join(folder, 'bin', 'chromium');
  program('bin/snap', 'binary');
  // The target is named snap, so the browser's name can only come from the link.
  symlinkSync(join(folder, 'bin', 'snap'), own);
  const starter = program('chromium-browser', '#!/bin/sh\nexec /snap/bin/chromium "$@"\n');
  const inSnap = join(homedir(), 'snap', 'chromium', 'common');
  expect(dirname(browserDataFolder(own, wanted))).toBe(inSnap);
  expect(browserDataFolder(starter, wanted)).toBe(browserDataFolder(own, wanted));
  // The last part of the path is derived from the wanted folder, so two wanted folders never share
  // browser data here.
  expect(browserDataFolder(starter, join(folder, 'other data'))).not.toBe(browserDataFolder(own, wanted));
  expect(browserDataFolder(program('google-chrome', '#!/bin/sh\nexec /opt/google/chrome "$@"\n'), wanted)).toBe(wanted);
});

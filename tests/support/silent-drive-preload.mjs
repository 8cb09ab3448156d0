import fs from 'node:fs';
import { syncBuiltinESMExports } from 'node:module';

/**
 * This module is preloaded into a host (`node --import`). It makes the folder named by `ORBANQUEL_DRIVE` a drive of its
 * own. While the file named by `ORBANQUEL_SILENCE` exists, every call to that drive waits, as if its connection were
 * lost.
 */

const { ORBANQUEL_DRIVE: drive = '', ORBANQUEL_SILENCE: silence = '' } = process.env;
const { existsSync, promises } = fs;
const isSilent = (path) => String(path).startsWith(drive) && existsSync(silence);
const SERVER = /^\/server(?=\/)/;
const moment = new Int32Array(new SharedArrayBuffer(4));

for (const name of Object.keys(fs)) {
  const now = fs[name];
  if (!name.endsWith('Sync')) continue;
  fs[name] = Object.assign((path, ...others) => {
    while (isSilent(path)) Atomics.wait(moment, 0, 0, 20);
    return now(path, ...others);
  }, now);
}
for (const name of Object.keys(promises)) {
  const later = promises[name];
  if (typeof later !== 'function') continue;
  promises[name] = async (named, ...others) => {
    const path = typeof named === 'string' ? named.replace(SERVER, '') : named;
    while (isSilent(path)) await new Promise((resolve) => setTimeout(resolve, 20));
    const result = await later(path, ...others);
    if (path === '/proc/self/mountinfo') return `${result}1000000 0 0:0 / ${drive} rw - fuse drive rw\n`;
    // On Windows, this function replaces the letter of a network drive by the name of its server.
    return name === 'realpath' && String(path).startsWith(drive) ? `/server${result}` : result;
  };
}
syncBuiltinESMExports();

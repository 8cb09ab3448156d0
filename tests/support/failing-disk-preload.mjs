import fs from 'node:fs';
import { syncBuiltinESMExports } from 'node:module';

/**
 * This module is preloaded into a host (`node --import`). While the file named by `ORBANQUEL_FAILING_DISK` exists, it
 * counts all changes to the disk and follows the instructions in that file, which failing-disk.ts writes. The log isn't
 * counted, because nothing depends on it.
 */

const CHANGES =
  'appendFile chmod copyFile cp link mkdir mkdtemp open rename rm rmdir symlink truncate unlink utimes writeFile';
const planFile = process.env.ORBANQUEL_FAILING_DISK ?? '';
const { existsSync, readFileSync } = fs;
let plan = '';
let changes = 0;
/** One function of the file system may call another. */
let isInside = false;

function count(name, path, options) {
  if (isInside || !existsSync(planFile)) return;
  if (name === 'open' && (options ?? 'r') === 'r') return;
  // Neither of these changes anything.
  if (existsSync(path) ? name === 'mkdir' && options?.recursive : name === 'rm') return;
  const place = String(path).replaceAll('\\', '/');
  const text = readFileSync(planFile, 'utf8');
  if (text !== plan) changes = 0;
  plan = text;
  const { at, of, code, until } = JSON.parse(text);
  if (place.includes('/logs/') || !new RegExp(of).test(place)) return;
  changes += 1;
  if (changes < at || changes >= until) return;
  if (!code) process.kill(process.pid, 'SIGKILL');
  throw Object.assign(new Error(`${code}: refused for a test, ${name} '${place}'`), { code });
}

for (const name of CHANGES.split(' ')) {
  const { [`${name}Sync`]: now, promises } = fs;
  const { [name]: later } = promises;
  fs[`${name}Sync`] = (path, ...others) => {
    count(name, path, others[0]);
    const wasInside = isInside;
    isInside = true;
    try {
      return now(path, ...others);
    } finally {
      isInside = wasInside;
    }
  };
  promises[name] = async (path, ...others) => {
    count(name, path, others[0]);
    return later(path, ...others);
  };
}
syncBuiltinESMExports();

import fs from 'node:fs';
import { syncBuiltinESMExports } from 'node:module';

/**
 * Preloaded into a host (`node --import`), it lets the disk go wrong at an exact place. As long as the file that
 * `ORBANQUEL_FAILING_DISK` names is there, changes of the disk count, and the file says what happens:
 *
 *     {"at": 3}                                    the process ends before the third change, as by `kill -9`
 *     {"at": 1, "of": "plan\\.json"}               ... before the first one of a path that matches
 *     {"at": 3, "code": "ENOSPC", "times": 9}      the third change and the eight after it are refused
 *
 * The log, on which nothing depends, isn't counted.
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
  // Neither changes anything.
  if (existsSync(path) ? name === 'mkdir' && options?.recursive : name === 'rm') return;
  const place = String(path).replaceAll('\\', '/');
  const text = readFileSync(planFile, 'utf8');
  if (text !== plan) changes = 0;
  plan = text;
  const { at, of = '', code, times = 1 } = JSON.parse(text);
  if (place.includes('/logs/') || !new RegExp(of).test(place)) return;
  changes += 1;
  if (changes < at || changes >= at + times) return;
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

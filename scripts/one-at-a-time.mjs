import {
  mkdirSync,
  readFileSync,
  readlinkSync,
  renameSync,
  rmSync,
  statSync,
  utimesSync,
  writeFileSync,
} from 'node:fs';
import { hostname } from 'node:os';
import { dirname } from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';

const TOUCH_MS = 1_000;
/** Whoever works touches the lock every second. The bundler can keep a slow machine from it for some seconds. */
const LEFT_AFTER_MS = 15_000;
const POLL_MS = 100;
/** Most works take less time than it takes to read that somebody waits for them. */
const SILENCE_MS = 1_000;
const SETTLING_MS = 300;
const SIGNALS = ['SIGINT', 'SIGTERM', 'SIGHUP'];

/**
 * Does something that no two commands may do in one folder at the same time. If another one is at work, waits for it and
 * says so. A command that was killed blocks nobody, even if its process number belongs to another program by now.
 * @template T
 * @param {string} lock the file that exists meanwhile
 * @param {string} purpose what is done, for those who wait
 * @param {() => Promise<T>} work
 */
export async function oneAtATime(lock, purpose, work) {
  const owner = JSON.stringify({ purpose, pid: process.pid, start: startOf(process.pid), place: place() });
  if (!(await take(lock, owner))) return work();
  const touching = setInterval(() => touch(lock), TOUCH_MS);
  const release = () => {
    clearInterval(touching);
    if (read(lock)?.owner === owner) rmSync(lock, { force: true });
  };
  process.on('exit', release);
  // Only then do those who listen to the end of this process, and they end what it has started.
  for (const signal of SIGNALS) process.on(signal, exit);
  try {
    return await work();
  } finally {
    process.off('exit', release);
    for (const signal of SIGNALS) process.off(signal, exit);
    release();
  }
}

function exit() {
  process.exit(1);
}

/** Returns whether the lock is held now. In a folder that can't be written to, nobody can disturb anybody. */
async function take(lock, owner) {
  const startedAt = Date.now();
  let seen;
  let changedAt = startedAt;
  let hasSpoken = false;
  while (true) {
    try {
      mkdirSync(dirname(lock), { recursive: true });
      writeFileSync(lock, owner, { flag: 'wx' });
      return true;
    } catch (error) {
      if (error.code !== 'EEXIST') {
        // On a full disk there may be an empty file now.
        if (error.code === 'ENOSPC') rmSync(lock, { force: true });
        return false;
      }
    }
    const current = read(lock);
    if (current && (current.owner !== seen?.owner || current.touchedAt !== seen.touchedAt)) changedAt = Date.now();
    seen = current;
    if (current && isLeft(current.owner, changedAt)) {
      // Of several that do this at once, the last one has it.
      writeFileSync(`${lock}.${process.pid}`, owner);
      renameSync(`${lock}.${process.pid}`, lock);
      await delay(SETTLING_MS);
      if (read(lock)?.owner === owner) return true;
    }
    if (!hasSpoken && Date.now() - startedAt > SILENCE_MS) {
      hasSpoken = true;
      console.log(`Waiting for another command, which is ${parsed(current?.owner)?.purpose ?? 'at work'} here`);
    }
    await delay(POLL_MS);
  }
}

function isLeft(owner, changedAt) {
  if (Date.now() - changedAt > LEFT_AFTER_MS) return true;
  const { pid, start, place: itsPlace } = parsed(owner) ?? {};
  return itsPlace === place() && startOf(pid) !== start;
}

/** Process numbers mean something only on one machine, and there only within one container. */
function place() {
  try {
    return `${hostname()} ${readlinkSync('/proc/self/ns/pid')}`;
  } catch {
    return hostname();
  }
}

/**
 * Tells a process from a later one with the same number, where the system says when each began. Returns nothing if the
 * process has ended, though nobody may have collected it yet.
 */
function startOf(pid) {
  try {
    if (process.platform !== 'linux') return process.kill(pid, 0);
    const status = readFileSync(`/proc/${pid}/stat`, 'utf8');
    // The program's name, in brackets, may contain anything.
    const [state, ...numbers] = status.slice(status.lastIndexOf(')') + 2).split(' ');
    return state === 'Z' ? undefined : numbers[18];
  } catch (error) {
    return error.code === 'EPERM' ? true : undefined;
  }
}

function read(lock) {
  try {
    return { owner: readFileSync(lock, 'utf8'), touchedAt: statSync(lock).mtimeMs };
  } catch {
    return undefined;
  }
}

function touch(lock) {
  const now = new Date();
  try {
    utimesSync(lock, now, now);
  } catch {
    // Somebody has cleaned the folder up.
  }
}

function parsed(owner) {
  try {
    return JSON.parse(owner);
  } catch {
    return undefined;
  }
}

import { randomUUID } from 'node:crypto';
import {
  existsSync,
  lstatSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmdirSync,
  rmSync,
  type Stats,
  statSync,
  unlinkSync,
  utimesSync,
  writeFileSync,
} from 'node:fs';
import { stat, utimes } from 'node:fs/promises';
import { basename, dirname, join } from 'node:path';
import { setTimeout as delay } from 'node:timers/promises';
import type { DataHolder } from '../contracts/host-protocol.ts';
import { Failure, type FailureDetails, failureCode } from './failure.ts';
import {
  describeHolder,
  type FoundOwner,
  isOwnDisk,
  isOwnerName,
  ownerState,
  ownProcess,
  readOwner,
} from './lease-owner.ts';
import { isLeaseLost, LEASE_WATCH_MS } from './lease-watch.ts';
import { createRecordFolder } from './record-folder.ts';
import { renameWhenFreeSync } from './rename-when-free.ts';
import { sha256 } from './sha256.ts';

/**
 * Leases by which processes exclude each other, also those on other machines and in containers that use the same disk.
 * Nobody waits for a lease: a second holder is refused at once. A lease ends with its process. From elsewhere, that
 * process can't be seen, so its holder gives signs of life by touching its lock.
 */

/** A lease that is held. Calling it releases the lease; that never fails and may be repeated. */
export interface WriteLease {
  (): void;
  /** Fails with writer_busy if the lease was released or somebody else holds it by now. */
  assertOwned(): void;
  /** A file that exists for as long as the lease is held. */
  readonly file: string;
}

/** How long a lock with an incomplete owner file is left alone, because its creator may still be writing that file. */
export const UNFINISHED_LOCK_MS = 10_000;
const SIGN_INTERVAL_MS = 5_000;
/** After this time without a sign, the holder counts as gone. */
const SILENCE_MS = 30_000;

interface HeldLease {
  lock: string;
  file: string;
  onLost: (() => void) | undefined;
  /** The time that the lock's folder had at the last sign. Others set it when they look for one. */
  askedAt: number;
  /** Whether signs are only given when somebody looks for one. Known after the first one. */
  isAskedOnly?: boolean;
}

/**
 * Kept on the process and not in this module, because one process may load the module twice: from its source and from
 * its build.
 */
const HELD_LEASES = Symbol.for('orbanquel.held-writer-leases');
const processState = globalThis as { [HELD_LEASES]?: Map<string, HeldLease> };
processState[HELD_LEASES] ??= new Map();
const heldLeases = processState[HELD_LEASES];

/** All locks of a process name the same life. It ends when the process has lost its place to another one. */
let life = randomUUID();
let isReplaced = false;
let signs: NodeJS.Timeout | undefined;
/** When this process last saw that it still has its place. */
let checkedAt = Date.now();

/** The locks elsewhere that this process would like to have, and since when they have been silent. */
const silentLocks = new Map<string, { sign: string; since: number }>();
const endedLives = new Set<string>();
let takenOverAt = Number.NEGATIVE_INFINITY;

/**
 * Takes the lease on a path, which need not exist, or fails at once with writer_busy. It takes a lease over only if the
 * holder is gone, or if that can't be seen and it has given no sign of life for half a minute.
 *
 * A holder that was only asleep loses its lease in this way. If it has passed `onLost`, that is called when it wakes
 * up, and its process writes no more state until it holds such a lease again.
 */
export function acquireWriteLease(target: string, onLost?: () => void): WriteLease {
  const lock = `${target}.orbanquel-lock`;
  createRecordFolder(dirname(lock));
  if (existsSync(lock) && !reclaimStaleLease(lock)) throw contended(lock);
  const nonce = randomUUID();
  if (!createLock(target, lock, nonce)) throw contended(lock);

  const file = join(lock, ownerName(nonce));
  heldLeases.set(nonce, { lock, file, onLost, askedAt: 0 });
  if (onLost) isReplaced = false;
  signs ??= setInterval(giveSigns, SIGN_INTERVAL_MS).unref();

  const release = () => {
    if (heldLeases.delete(nonce)) removeLeaseOwner(lock, file);
  };
  const assertOwned = () => {
    if (!heldLeases.has(nonce) || readOwner(lock)?.nonce !== nonce) {
      throw busy(`Writer lease generation changed: ${lock}`);
    }
  };
  return Object.assign(release, { assertOwned, file });
}

/** Throws unless the agent directory is free or held by this process. */
export function assertHostWriter(agentDirectory: string): void {
  const lock = join(agentDirectory, 'host.orbanquel-lock');
  if (!existsSync(lock)) return;
  const owner = readOwner(lock);
  if (owner && heldLeases.has(owner.nonce)) return;
  throw inUse(lock, owner, 'Another Host owns this Agent directory, or its owner cannot be verified');
}

/**
 * Throws if this process was asleep for so long that another one has taken its place. This is asked before each write,
 * so the disk is only asked after a pause in which that may have happened.
 */
export function assertNotReplaced(): void {
  const now = Date.now();
  if (Math.abs(now - checkedAt) > SILENCE_MS / 2) {
    const places = [...heldLeases].filter(([, { onLost }]) => onLost);
    for (const [nonce, { file }] of places) if (isLeaseLost(file)) lose(nonce);
    if (places.every(([, { file }]) => existsSync(file))) checkedAt = now;
  }
  if (isReplaced) throw busy('Another Orbanquel Agent has taken over this data while this one was asleep.');
}

/** Returns when programs that end with a lease have had the time to do so after it was taken over by this process. */
export async function lossesNoticed(): Promise<void> {
  const rest = takenOverAt + 2 * LEASE_WATCH_MS - performance.now();
  if (rest > 0) await delay(rest);
}

async function giveSigns(): Promise<void> {
  if (heldLeases.size === 0) {
    clearInterval(signs);
    signs = undefined;
  }
  const now = Date.now();
  let isSeen = true;
  for (const [nonce, lease] of [...heldLeases]) {
    await giveSign(lease).catch((error) => {
      if (lease.onLost) isSeen = false;
      if (failureCode(error) === 'ENOENT' && isLeaseLost(lease.file)) lose(nonce);
    });
  }
  if (isSeen) checkedAt = now;
}

/**
 * On a disk that this system manages, a sign is given only when somebody has asked for one. Otherwise, an idle host
 * would keep the disk from sleeping.
 */
async function giveSign(lease: HeldLease): Promise<void> {
  const { mtimeMs } = await stat(lease.lock);
  lease.isAskedOnly ??= isOwnDisk(lease.lock);
  if (lease.isAskedOnly && mtimeMs === lease.askedAt) return;
  const now = new Date();
  await utimes(lease.file, now, now);
  lease.askedAt = mtimeMs;
}

function lose(nonce: string): void {
  const lease = heldLeases.get(nonce);
  heldLeases.delete(nonce);
  if (!lease?.onLost) return;
  isReplaced = true;
  life = randomUUID();
  lease.onLost();
}

/** The lock appears together with its owner, so that a sudden end can't leave one without the other. */
function createLock(target: string, lock: string, nonce: string): boolean {
  // Earlier versions accept only names of this form among their records.
  const name = target.endsWith('.json') ? basename(target) : `${sha256(basename(target))}.json`;
  const prepared = join(dirname(target), `${name}.${nonce}.tmp`);
  try {
    mkdirSync(prepared, { mode: 0o700 });
    const { pid, ...process } = ownProcess();
    const folder = statSync(prepared).ino;
    const owner = { pid, nonce, createdAt: new Date().toISOString(), ...process, folder, life };
    writeFileSync(join(prepared, ownerName(nonce)), JSON.stringify(owner), { flag: 'wx', mode: 0o600 });
    renameWhenFreeSync(prepared, lock);
    return true;
  } catch (error) {
    rmSync(prepared, { recursive: true, force: true });
    if (existsSync(lock)) return false;
    throw error;
  }
}

function ownerName(nonce: string): string {
  return `owner.${nonce}.json`;
}

/**
 * Removes a lock whose holder is gone. Of several contenders, only the one that manages to delete the owner file
 * succeeds.
 */
function reclaimStaleLease(lock: string): boolean {
  const owner = readOwner(lock);
  if (!owner) return reclaimUnfinishedLock(lock);
  if (heldLeases.has(owner.nonce)) return false;
  const state = ownerState(lock, owner);
  if (state === 'alive' || (state === 'unknown' && !isSilent(lock, owner))) return false;
  const file = join(lock, ownerName(owner.nonce));
  if (owner.file !== file && !moveToOwnName(lock, owner, file)) return false;
  return removeLeaseOwner(lock, file);
}

function isSilent(lock: string, { sign, life: ownerLife }: FoundOwner): boolean {
  const now = performance.now();
  const silence = silentLocks.get(lock);
  const hasEnded = ownerLife !== undefined && endedLives.has(ownerLife);
  if (hasEnded || (silence?.sign === sign && now - silence.since >= SILENCE_MS)) {
    if (ownerLife !== undefined) endedLives.add(ownerLife);
    silentLocks.delete(lock);
    takenOverAt = now;
    return true;
  }
  if (silence?.sign !== sign) {
    // This asks the holder for the next sign. If it isn't possible, neither is taking the lock.
    utimesSync(lock, new Date(), new Date());
    silentLocks.set(lock, { sign, since: now });
  }
  return false;
}

/**
 * An owner file with the older name doesn't tell one lock from its successor, so its content is read again after the
 * move.
 */
function moveToOwnName(lock: string, { file: older, pid, nonce }: FoundOwner, file: string): boolean {
  try {
    renameSync(older, file);
  } catch {
    return false;
  }
  const moved = readOwner(lock);
  if (moved?.nonce === nonce && moved.pid === pid) return true;
  try {
    renameSync(file, older);
  } catch {
    // Another contender has taken the lock and keeps it.
  }
  return false;
}

/**
 * Removes a lock without an owner. A release that was interrupted leaves an empty one, and earlier versions could leave
 * one whose owner file is incomplete.
 */
function reclaimUnfinishedLock(lock: string): boolean {
  try {
    const names = readdirSync(lock).filter(isOwnerName);
    if (!lstatSync(lock).isDirectory() || names.length > 1) return false;
    for (const file of names.map((name) => join(lock, name))) {
      const owner = lstatSync(file);
      if (!owner.isFile() || !isSettled(owner) || isJson(readFileSync(file, 'utf8'))) return false;
      unlinkSync(file);
    }
    return removeLock(lock);
  } catch {
    return false;
  }
}

/**
 * A time far in the future means that the clock was set back since. Times of fresh files can also be slightly ahead.
 */
function isSettled(info: Stats): boolean {
  return Math.abs(Date.now() - info.mtimeMs) >= UNFINISHED_LOCK_MS;
}

function isJson(text: string): boolean {
  try {
    JSON.parse(text);
    return true;
  } catch {
    return false;
  }
}

/** If the owner file can't be removed, the folder may already belong to a new holder and is left alone. */
function removeLeaseOwner(lock: string, file: string): boolean {
  try {
    unlinkSync(file);
  } catch {
    return false;
  }
  return removeLock(lock);
}

function removeLock(lock: string): boolean {
  try {
    for (const name of readdirSync(lock)) {
      if (!isOwnerName(name)) rmSync(join(lock, name), { recursive: true, force: true });
    }
    rmdirSync(lock);
    return true;
  } catch {
    return false;
  }
}

function contended(lock: string): Failure {
  const message = `${lock} doesn’t say which program is using this data. If no other Orbanquel Agent is running on it, delete that lock.`;
  return inUse(lock, readOwner(lock), message);
}

/** `message` is for a lock that doesn't say whose it is. */
function inUse(lock: string, owner: FoundOwner | undefined, message: string): Failure {
  if (!owner) return busy(message);
  const isElsewhere = ownerState(lock, owner) === 'unknown';
  const { pid, machine } = owner;
  const holder: DataHolder = { pid, isElsewhere, ...(machine !== undefined && { machine }) };
  return busy(describeHolder(owner, isElsewhere), { holder, lock });
}

function busy(message: string, details: FailureDetails = {}): Failure {
  return new Failure(message, { code: 'writer_busy', status: 409, ...details });
}

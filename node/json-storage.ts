import { randomUUID } from 'node:crypto';
import {
  closeSync,
  existsSync,
  fsyncSync,
  linkSync,
  lstatSync,
  mkdirSync,
  openSync,
  readdirSync,
  readFileSync,
  renameSync,
  rmdirSync,
  rmSync,
  type Stats,
  unlinkSync,
  writeFileSync,
} from 'node:fs';
import { dirname, join, resolve } from 'node:path';
import { asPositiveInteger, asRecord, type JsonRecord } from '../contracts/common.ts';
import { Failure, failureCode } from './failure.ts';
import { KeyedQueue } from './keyed-queue.ts';
import { hasSuccessor, processExited, systemBootId } from './process-existence.ts';
import { renameWhenFreeSync } from './rename-when-free.ts';

/**
 * The files that hold the system's state. Each is one JSON object and is replaced as a whole: a reader sees the old or
 * the new content and never a mixture, whatever happens to the writer, and `<file>.bak` keeps the previous content.
 * Writers of one file exclude each other by a lease that ends with its process. Nobody waits for a lease: a second
 * writer is refused at once.
 */

/**
 * The layout of a file: `pretty` is for people, with two spaces of indentation and a final line feed; `compact` has no
 * spare byte.
 */
export type JsonForm = 'pretty' | 'compact';

/** A writer lease that is held. Calling it releases the lease; that never fails and may be repeated. */
export interface WriteLease {
  (): void;
  /** Fails with writer_busy if the lease was released or somebody else holds it by now. */
  assertOwned(): void;
}

interface LeaseOwner {
  file: string;
  pid: number;
  nonce: string;
  /** Absent if the system has none, and in locks written by earlier versions. */
  bootId: string | undefined;
  /** When the process started, by its own clock at that time. */
  startedAt: number | undefined;
}

const NONCE_PATTERN = /^[0-9a-f]{8}-[0-9a-f]{4}-[0-9a-f]{4}-[0-9a-f]{4}-[0-9a-f]{12}$/i;
const OLDER_OWNER_NAME = 'owner.json';
/** How long a lock without an owner file is left alone, because its creator may still be writing that file. */
export const UNFINISHED_LOCK_MS = 10_000;

/**
 * Kept on the process and not in this module, because one process may load the module twice: from its source and from
 * its build.
 */
const HELD_LEASES = Symbol.for('orbanquel.held-writer-leases');
const processState = globalThis as { [HELD_LEASES]?: Set<string> };
processState[HELD_LEASES] ??= new Set();
const heldNonces = processState[HELD_LEASES];

const mutations = new KeyedQueue();

/**
 * Returns the object in the file, or `fallback` if there is no file. If the file can't be read for any other reason, it
 * counts as damaged.
 */
export function readJsonObject(file: string): JsonRecord;
export function readJsonObject<Fallback>(file: string, fallback: Fallback): JsonRecord | Fallback;
export function readJsonObject(file: string, ...fallback: unknown[]): unknown {
  return readObject(file)?.value ?? (fallback.length > 0 ? fallback[0] : {});
}

function readObject(file: string): { bytes: Buffer; value: JsonRecord } | undefined {
  let cause: unknown;
  try {
    const bytes = readFileSync(file);
    // The decoder drops the byte order mark that some Windows editors write.
    const value = asRecord(JSON.parse(new TextDecoder().decode(bytes)));
    if (value) return { bytes, value };
  } catch (error) {
    if (failureCode(error) === 'ENOENT') return undefined;
    cause = error;
  }
  throw new Failure(`JSON metadata is corrupt: ${file}. Restore a verified backup before writing.`, {
    code: 'metadata_corrupt',
    status: 409,
    cause,
  });
}

/**
 * Creates the folder of a record, but never the workspace to which the record belongs. Somebody who moved the workspace
 * away may be about to bring it back, and would find its place taken.
 */
function createFolder(folder: string): void {
  const [, workspace] = /^(.+?)[\\/]\.brelk(?:[\\/]|$)/.exec(folder) ?? [];
  if (workspace !== undefined && !existsSync(workspace)) {
    throw new Failure(`Workspace directory is missing: ${workspace}`, { code: 'workspace_missing', status: 404 });
  }
  mkdirSync(folder, { recursive: true, mode: 0o700 });
}

/** Replaces the file after saving its present content in `<file>.bak`. A damaged file is refused and left as it is. */
export function writeJsonAtomic(file: string, value: object, form: JsonForm = 'pretty'): void {
  const text = form === 'compact' ? JSON.stringify(value) : `${JSON.stringify(value, null, 2)}\n`;
  createFolder(dirname(file));
  const previous = readObject(file);
  if (previous) keepBackup(file, previous.bytes);
  replaceFileAtomic(file, text);
}

/**
 * A file of our own is already complete on the disk and is never changed in place, so a hard link is as good as a copy
 * and halves the cost of a write. Files made by people, links included, are copied.
 */
function keepBackup(file: string, content: Buffer): void {
  const backup = `${file}.bak`;
  const { mode } = lstatSync(file);
  if ((mode & 0o170777) === 0o100600) {
    const temporary = temporaryName(backup);
    try {
      linkSync(file, temporary);
      renameWhenFreeSync(temporary, backup);
      return;
    } catch {
      // Not every file system supports hard links.
    } finally {
      // If both names already refer to the same file, the system renames nothing, and the temporary name is still
      // there.
      rmSync(temporary, { force: true });
    }
  }
  replaceFileAtomic(backup, content);
}

/**
 * Writes the content to a temporary file beside the target and then moves it into place. The target's folder must
 * exist.
 */
export function replaceFileAtomic(target: string, content: string | Uint8Array): void {
  const temporary = temporaryName(target);
  try {
    const descriptor = openSync(temporary, 'wx', 0o600);
    try {
      writeFileSync(descriptor, content);
      fsyncSync(descriptor);
    } finally {
      closeSync(descriptor);
    }
    renameWhenFreeSync(temporary, target);
  } catch (error) {
    rmSync(temporary, { force: true });
    throw error;
  }
}

/** Scans of metadata folders recognise left-over files by this form. */
function temporaryName(target: string): string {
  return `${target}.${randomUUID()}.tmp`;
}

/**
 * Takes the lease on a path, which need not exist, or fails at once with writer_busy. It takes a lease over only if the
 * holder is proved to be gone.
 */
export function acquireWriteLease(target: string): WriteLease {
  const lock = `${target}.orbanquel-lock`;
  createFolder(dirname(lock));
  if (!createLock(lock) && !(reclaimStaleLease(lock) && createLock(lock))) throw contended(lock);

  const nonce = randomUUID();
  const file = join(lock, `owner.${nonce}.json`);
  try {
    const owner = {
      pid: process.pid,
      nonce,
      createdAt: new Date().toISOString(),
      bootId: systemBootId(),
      startedAt: Math.round(performance.timeOrigin),
    };
    writeFileSync(file, JSON.stringify(owner), { flag: 'wx', mode: 0o600 });
  } catch (error) {
    // Our owner file wasn't written yet, so another process took the lock for abandoned.
    if (failureCode(error) === 'ENOENT') throw contended(lock);
    rmSync(file, { force: true });
    removeLock(lock);
    throw error;
  }
  if (readLease(lock)?.nonce !== nonce) {
    removeLeaseOwner(lock, file);
    throw contended(lock);
  }
  heldNonces.add(nonce);

  const release = () => {
    if (readLease(lock)?.nonce === nonce) removeLeaseOwner(lock, file);
    heldNonces.delete(nonce);
  };
  const assertOwned = () => {
    const owner = readLease(lock);
    if (owner?.nonce !== nonce || owner.pid !== process.pid) throw busy(`Writer lease generation changed: ${lock}`);
  };
  return Object.assign(release, { assertOwned });
}

/** Throws unless the agent directory is free or held by this process. */
export function assertHostWriter(agentDirectory: string): void {
  const lock = join(agentDirectory, 'host.orbanquel-lock');
  if (existsSync(lock) && readLease(lock)?.pid !== process.pid) {
    throw busy('Another Host owns this Agent directory, or its owner cannot be verified');
  }
}

/**
 * Runs `execute` as the only writer of the file: after earlier writers in this process, and refused if another process
 * is writing.
 */
export function mutateJson<Result>(file: string, execute: () => Promise<Result> | Result): Promise<Result> {
  const key = resolve(file);
  return mutations.run(key, async () => {
    assertHostWriter(dirname(key));
    const release = acquireWriteLease(key);
    try {
      return await execute();
    } finally {
      release();
    }
  });
}

function createLock(lock: string): boolean {
  try {
    mkdirSync(lock, { mode: 0o700 });
    return true;
  } catch (error) {
    if (failureCode(error) === 'EEXIST') return false;
    throw error;
  }
}

/**
 * Returns the owner of a lock if the lock is exactly as a holder leaves it. Anything else can't be verified and gives
 * nothing.
 */
function readLease(lock: string): LeaseOwner | undefined {
  try {
    if (!lstatSync(lock).isDirectory()) return undefined;
    const [name, ...others] = readdirSync(lock);
    if (name === undefined || others.length > 0) return undefined;
    const file = join(lock, name);
    if (!lstatSync(file).isFile()) return undefined;
    const owner = asRecord(JSON.parse(readFileSync(file, 'utf8')));
    const pid = asPositiveInteger(owner?.pid);
    const nonce = owner?.nonce;
    if (pid === undefined || typeof nonce !== 'string' || !NONCE_PATTERN.test(nonce)) return undefined;
    if (name !== `owner.${nonce}.json` && name !== OLDER_OWNER_NAME) return undefined;
    const bootId = typeof owner?.bootId === 'string' ? owner.bootId : undefined;
    return { file, pid, nonce, bootId, startedAt: asPositiveInteger(owner?.startedAt) };
  } catch {
    return undefined;
  }
}

function isGone(owner: LeaseOwner): boolean {
  const currentBoot = systemBootId();
  if (owner.bootId !== undefined && currentBoot !== undefined && owner.bootId !== currentBoot) return true;
  // In a container, the process gets the same id at every start.
  if (owner.pid === process.pid) return !heldNonces.has(owner.nonce);
  return processExited(owner.pid) || (owner.startedAt !== undefined && hasSuccessor(owner.pid, owner.startedAt));
}

/**
 * Removes a lock whose holder is gone. Of several contenders, only the one that manages to delete the owner file
 * succeeds.
 */
function reclaimStaleLease(lock: string): boolean {
  const owner = readLease(lock);
  if (!owner) return reclaimUnfinishedLock(lock);
  if (!isGone(owner)) return false;
  const file = join(lock, `owner.${owner.nonce}.json`);
  if (owner.file !== file && !moveToOwnName(lock, owner, file)) return false;
  return removeLeaseOwner(lock, file);
}

/**
 * An owner file with the older name doesn't tell one lock from its successor, so its content is read again after the
 * move.
 */
function moveToOwnName(lock: string, { file: older, pid, nonce }: LeaseOwner, file: string): boolean {
  try {
    renameSync(older, file);
  } catch {
    return false;
  }
  const moved = readLease(lock);
  if (moved?.nonce === nonce && moved.pid === pid) return true;
  try {
    renameSync(file, older);
  } catch {
    // Another contender has taken the lock and keeps it.
  }
  return false;
}

/** A full disk or a sudden end can leave a lock whose owner file is missing or incomplete. */
function reclaimUnfinishedLock(lock: string): boolean {
  try {
    const info = lstatSync(lock);
    const names = readdirSync(lock);
    if (!info.isDirectory() || !isSettled(info) || names.length > 1) return false;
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
    rmdirSync(lock);
    return true;
  } catch {
    return false;
  }
}

/** `holderPid` is missing if the lock has no owner file, or none yet. */
function contended(lock: string): Failure {
  return busy(
    `Another writer owns ${lock}, or its owner cannot be verified. Stop its processes and inspect the lock before retrying.`,
    readLease(lock)?.pid,
  );
}

function busy(message: string, holderPid?: number): Failure {
  return new Failure(message, { code: 'writer_busy', status: 409, holderPid });
}

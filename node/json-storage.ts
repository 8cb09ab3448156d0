import { randomUUID } from 'node:crypto';
import {
  closeSync,
  existsSync,
  fsyncSync,
  linkSync,
  lstatSync,
  openSync,
  readFileSync,
  rmSync,
  writeFileSync,
} from 'node:fs';
import { basename, dirname, resolve } from 'node:path';
import { asRecord, type JsonRecord } from '../contracts/common.ts';
import { Failure, type FailureDetails, failureCode } from './failure.ts';
import { KeyedQueue } from './keyed-queue.ts';
import { createRecordFolder } from './record-folder.ts';
import { renameWhenFreeSync } from './rename-when-free.ts';
import { acquireWriteLease, assertHostWriter, assertNotReplaced } from './write-lease.ts';

/**
 * The files that hold the system's state. Each is one JSON object and is replaced as a whole: a reader sees the old or
 * the new content and never a mixture, whatever happens to the writer, and `<file>.bak` keeps the previous content.
 * Writers of one file exclude each other by a lease.
 */

/**
 * The layout of a file: `pretty` is for people, with two spaces of indentation and a final line feed; `compact` has no
 * spare byte.
 */
export type JsonForm = 'pretty' | 'compact';

/** What the agent directory holds besides conversations. People can enter all of it again. */
const SETTINGS_FILES = ['auth.json', 'models.json', 'settings.json'];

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
    // In the place of the folder, there may be a file by now.
    if (['ENOENT', 'ENOTDIR'].includes(failureCode(error) ?? '')) return undefined;
    cause = error;
  }
  throw damagedFile(file, { cause });
}

/**
 * Says what a person can do about a damaged file. It isn't restored automatically, because its previous version may
 * contain what was deleted since.
 */
export function damagedFile(file: string, details: FailureDetails = {}): Failure {
  const code = failureCode(details.cause);
  const backup = `${file}.bak`;
  let message = `${file} is damaged. It has no previous version. If you have a backup of your own, restore it from there.`;
  if (existsSync(backup)) {
    message = `${file} is damaged. Its previous version, which lacks the latest changes, is ${backup}. To restore that, copy it to ${file}.`;
  } else if (SETTINGS_FILES.includes(basename(file))) {
    message = `${file} is damaged. It has no previous version. If you have a backup of your own, restore it from there. Otherwise delete it and enter again what it held.`;
  }
  if (code) message = `${file} can’t be read (${code}). Check its permissions and its drive.`;
  return new Failure(message, { code: 'metadata_corrupt', status: 409, ...details });
}

/**
 * Whether the file only can't be read now: its drive fails, it is closed to this account, or too many files are open.
 * Its content may be sound, so it must be neither replaced nor put aside.
 */
export function isUnreadable(error: unknown): boolean {
  const code = failureCode(error instanceof Failure ? error.cause : error);
  return code !== undefined && code !== 'EISDIR';
}

/** Like `damagedFile`, for a file that must exist. */
export function missingFile(file: string, code = 'metadata_corrupt'): Failure {
  const message = existsSync(`${file}.bak`)
    ? `${file} is missing. Its previous version, which lacks the latest changes, is ${file}.bak. To restore that, copy it to ${file}.`
    : `${file} is missing. If you have a backup of your own, restore it from there.`;
  return new Failure(message, { code, status: 409 });
}

/** Replaces the file after saving its present content in `<file>.bak`. A damaged file is refused and left as it is. */
export function writeJsonAtomic(file: string, value: object, form: JsonForm = 'pretty'): void {
  assertNotReplaced();
  const text = form === 'compact' ? JSON.stringify(value) : `${JSON.stringify(value, null, 2)}\n`;
  createRecordFolder(dirname(file));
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
  assertNotReplaced();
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

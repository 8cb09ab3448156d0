import {
  existsSync,
  lstatSync,
  mkdirSync,
  readdirSync,
  readFileSync,
  realpathSync,
  rmdirSync,
  writeFileSync,
} from 'node:fs';
import { readdir, unlink } from 'node:fs/promises';
import { basename, dirname, join, relative, resolve } from 'node:path';
import { asRecord, type JsonRecord } from '../../../contracts/common.ts';
import { Failure, failureCode, messageOf } from '../../../node/failure.ts';
import { isSamePath, isWithin, toPosixPath } from '../../../node/path.ts';
import { cutFileName } from '../../util/file-name.ts';
import { pathInside } from '../../util/path-bytes.ts';
import { removeWhenFree } from '../../util/remove-when-free.ts';
import { containedFile } from '../../util/resource-path.ts';
import { assertNothingMounted } from './mounted-folders.ts';

/**
 * Task directories: the names of workspaces that the application creates itself, and their removal. A directory is
 * removed only if its name, its place and the record in it prove that the application created it.
 */

const METADATA = '.brelk';
const OWNER_MARKER = 'workspace-owner.json';
/** Earlier versions had no owner marker. A conversation's plan serves as one. */
export const EARLIER_PLANS = ['resolved-session-plan.v3.json', 'resolved-session-plan.json'];
const TASK_DIRECTORY_NAME = /^\d{8}-\d{6}(?:-.+)?$/;
const MAXIMUM_NAME = 80;
const FILES_AT_ONCE = 50;

export interface TaskDirectorySurroundings {
  /** The folder of the histories. A directory that contains it is never removed. */
  sessionsDirectory: string;
  /** The folders in which earlier versions created task directories. */
  taskParents: readonly string[];
  /** The history of the conversation to which the directory belongs. */
  historyFile?: string;
}

/** Returns the name for a new task directory: the local time, followed by what the user called it. */
export function taskDirectoryPrefix(name?: string): string {
  const now = new Date();
  const digits = (...fields: number[]) => fields.map((field) => String(field).padStart(2, '0')).join('');
  const date = digits(now.getFullYear(), now.getMonth() + 1, now.getDate());
  const stamp = `${date}-${digits(now.getHours(), now.getMinutes(), now.getSeconds())}`;
  return name ? `${stamp}-${safeDirectoryName(name)}` : stamp;
}

export function safeDirectoryName(name?: string): string {
  const safe = (name || 'untitled')
    .normalize('NFKC')
    .trim()
    .replace(/[\\/:*?"<>|\0-\x1f]+/g, '-')
    .replace(/\s+/g, '-');
  // Programs on Windows leave out dots at the end of a name, and then don't find the folder.
  return cutFileName(safe.replace(/^-+|-+$/g, ''), MAXIMUM_NAME).replace(/[-.]+$/, '') || 'untitled';
}

/**
 * Returns the directory's path after checking that the application created it. Returns nothing if there is no
 * directory.
 */
export function provenTaskDirectory(directory: string, surroundings: TaskDirectorySurroundings): string | undefined {
  const path = resolve(directory);
  const info = lstatSync(path, { throwIfNoEntry: false });
  if (!info) return undefined;
  const isTaskDirectory = info.isDirectory() && TASK_DIRECTORY_NAME.test(basename(path));
  if (isTaskDirectory && !holdsHistories(realpathSync(path), surroundings) && isOwned(path, surroundings)) return path;
  const message = `Nothing proves that Orbanquel Agent created ${path}, so it doesn’t delete that folder. You can delete it yourself, and then take the workspace off the list.`;
  throw new Failure(message, { status: 409 });
}

function holdsHistories(root: string, { sessionsDirectory, historyFile }: TaskDirectorySurroundings): boolean {
  const sessions = resolve(sessionsDirectory);
  const isInside = isWithin(root, existsSync(sessions) ? realpathSync(sessions) : sessions);
  return isInside || (historyFile !== undefined && isWithin(root, realpathSync(historyFile)));
}

function isOwned(path: string, { taskParents }: TaskDirectorySurroundings): boolean {
  const root = realpathSync(path);
  const marker = join(path, METADATA, OWNER_MARKER);
  if (existsSync(marker)) {
    const { directoryOwnership, version, workspace, parent } = readRecord(path, marker);
    if (directoryOwnership === 'external' || version !== 1) return false;
    if (typeof workspace !== 'string' || typeof parent !== 'string') return false;
    return isSamePath(workspace, root) && relative(resolve(parent), root) === basename(root);
  }
  const isInTaskParent = taskParents.some((parent) => {
    if (!parent || !existsSync(parent)) return false;
    const real = realpathSync(parent);
    return isWithin(real, root) && !isSamePath(real, root);
  });
  const plan = EARLIER_PLANS.map((name) => join(path, METADATA, name)).find((file) => existsSync(file));
  if (!isInTaskParent || !plan) return false;
  const { schemaVersion, platform, workspace } = readRecord(path, plan);
  if (schemaVersion !== 2 && schemaVersion !== 3) return false;
  if (asRecord(platform)?.name !== 'Orbanquel Agent') return false;
  return typeof workspace === 'string' && existsSync(workspace) && isSamePath(realpathSync(workspace), root);
}

/**
 * Removes the directory with everything in it. If this fails, enough remains for the next attempt to prove the
 * directory's origin again.
 */
export async function removeTaskDirectory(directory: string): Promise<void> {
  const path = resolve(directory);
  const root = realpathSync(path);
  await assertNothingMounted(root);
  try {
    // The proof of origin is removed last. If the host dies halfway, it is still there for the next attempt.
    await emptyBut(path, METADATA);
    await emptyBut(join(path, METADATA), OWNER_MARKER);
    await removeWhenFree(path);
    if (existsSync(path)) {
      throw Object.assign(new Error('Task directory still exists'), { code: 'ENOTEMPTY', path });
    }
  } catch (error) {
    const recovery = restoreOwnerMarker(path, root);
    const code = failureCode(error);
    const entry = asRecord(error)?.path ?? path;
    throw new Failure(
      `${entry} can’t be deleted (${code ?? 'unknown'}). Close programs that use it, check its permissions, and continue the deletion.${recovery}`,
      { status: 500, code, path: entry, cause: error },
    );
  }
}

/** Whether there is nothing in the folder, as after a removal that was interrupted in its last steps. */
export function isEmptied(directory: string): boolean {
  const metadata = join(directory, METADATA);
  return isEmptyFolder(directory, [METADATA]) && (!existsSync(metadata) || isEmptyFolder(metadata));
}

function isEmptyFolder(directory: string, ignored: readonly string[] = []): boolean {
  const info = lstatSync(directory, { throwIfNoEntry: false });
  return info?.isDirectory() === true && readdirSync(directory).every((name) => ignored.includes(name));
}

/** This never removes a file. */
export function removeEmptied(directory: string): void {
  const metadata = join(directory, METADATA);
  if (existsSync(metadata)) rmdirSync(metadata);
  rmdirSync(directory);
}

async function emptyBut(directory: string, kept: string): Promise<void> {
  // A link is removed like a file, because what it leads to isn't ours.
  if (!lstatSync(directory, { throwIfNoEntry: false })?.isDirectory()) return;
  for (const name of await readdir(directory, 'buffer')) {
    if (name.toString() === kept) continue;
    const path = pathInside(directory, name);
    // Anything that can't be removed now is tried again below, and reported there.
    await removeFiles(path).catch(() => {});
    await removeWhenFree(path);
  }
}

/**
 * Node's own removal requests everything at once. With a hundred thousand files, nobody else would be served for
 * seconds.
 */
async function removeFiles(path: Buffer): Promise<void> {
  if (!lstatSync(path).isDirectory()) return;
  const entries = await readdir(path, { withFileTypes: true, encoding: 'buffer' });
  const files = entries.filter((entry) => !entry.isDirectory());
  for (let start = 0; start < files.length; start += FILES_AT_ONCE) {
    await Promise.all(files.slice(start, start + FILES_AT_ONCE).map(({ name }) => unlink(pathInside(path, name))));
  }
  for (const entry of entries) if (entry.isDirectory()) await removeFiles(pathInside(path, entry.name));
}

/** Returns what to report if the marker couldn't be restored. */
function restoreOwnerMarker(path: string, root: string): string {
  try {
    const info = lstatSync(path, { throwIfNoEntry: false });
    if (!info || info.isSymbolicLink() || !isSamePath(realpathSync(path), root)) return '';
    const metadata = join(path, METADATA);
    mkdirSync(metadata, { recursive: true, mode: 0o700 });
    if (!isWithin(root, realpathSync(metadata))) throw new Error('Workspace metadata escapes its root');
    const marker = join(metadata, OWNER_MARKER);
    if (!existsSync(marker)) {
      const owner = { version: 1, workspace: toPosixPath(root), parent: toPosixPath(dirname(root)) };
      writeFileSync(marker, JSON.stringify(owner), { flag: 'wx', mode: 0o600 });
    }
    return '';
  } catch (error) {
    return ` Ownership recovery failed: ${messageOf(error)}.`;
  }
}

function readRecord(root: string, file: string): JsonRecord {
  return asRecord(JSON.parse(readFileSync(containedFile(root, file), 'utf8'))) ?? {};
}

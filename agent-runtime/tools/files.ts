import { randomUUID } from 'node:crypto';
import {
  accessSync,
  chmodSync,
  chownSync,
  constants,
  existsSync,
  mkdirSync,
  realpathSync,
  rmSync,
  statSync,
  writeFileSync,
} from 'node:fs';
import { homedir, tmpdir } from 'node:os';
import { basename, dirname, join, resolve } from 'node:path';
import { failureCode } from '../../node/failure.ts';
import { renameWhenFreeSync } from '../../node/rename-when-free.ts';

/** The files of the user, as the tools meet them. */

/** Nothing is made at the place of a workspace that was moved away: its user may bring it back. */
export function assertWorkspace(cwd: string): void {
  if (!existsSync(cwd)) throw new Error(`The workspace directory is missing: ${cwd}`);
}

export function resolvePath(cwd: string, path: unknown): string {
  const text = process.platform === 'win32' ? fromBash(String(path)) : String(path);
  return text === '~' || text.startsWith('~/') ? join(homedir(), text.slice(2)) : resolve(cwd, text);
}

/** On Windows, Bash tells the agent of /c/Users for C:\Users, and of its own /tmp for the user's temporary folder. */
function fromBash(path: string): string {
  if (/^\/tmp(\/|$)/.test(path)) return join(tmpdir(), path.slice('/tmp'.length));
  return path.replace(/^\/([a-z])(\/|$)/i, '$1:/');
}

/**
 * Replaces the file's content whole: a crash or a full disk leaves the old one. The file keeps its place behind a link,
 * its permissions and, where the system allows it, its owner. Missing folders are made.
 */
export function saveFile(path: string, content: string): void {
  mkdirSync(dirname(path), { recursive: true });
  const before = statSync(path, { throwIfNoEntry: false });
  if (before && !before.isFile()) throw new Error(`Not a file: ${path}`);
  const target = before ? realpathSync(path) : path;
  // Putting a new file in its place would overrule a write protection.
  if (before) accessSync(target, constants.W_OK);
  const temporary = join(dirname(target), `.${basename(target).slice(0, 100)}.${randomUUID()}.tmp`);
  try {
    // Until it has the permissions of a private file, nobody else may read it either.
    writeFileSync(temporary, content, { flag: 'wx', ...(before && { mode: 0o600 }) });
    if (before) keepOwnerAndMode(temporary, before);
    renameWhenFreeSync(temporary, target);
  } catch (error) {
    rmSync(temporary, { force: true });
    if (!before || !['EACCES', 'EPERM'].includes(failureCode(error) ?? '')) throw error;
    // The folder takes no new files, but this one may be open to changes.
    writeFileSync(target, content);
  }
}

function keepOwnerAndMode(file: string, { uid, gid, mode }: { uid: number; gid: number; mode: number }): void {
  try {
    chownSync(file, uid, gid);
  } catch {
    // Only the administrator can give a file away.
  }
  chmodSync(file, mode & 0o7777);
}

import { randomUUID } from 'node:crypto';
import {
  accessSync,
  chmodSync,
  chownSync,
  constants,
  existsSync,
  lstatSync,
  mkdirSync,
  readlinkSync,
  realpathSync,
  rmSync,
  statSync,
  writeFileSync,
} from 'node:fs';
import { open } from 'node:fs/promises';
import { homedir, tmpdir } from 'node:os';
import { basename, dirname, join, resolve } from 'node:path';
import { failureCode } from '../../node/failure.ts';
import { renameWhenFreeSync } from '../../node/rename-when-free.ts';

/** How the tools access the user's files. */

/** Enough of a text to recognise its encoding. */
export const SAMPLE_BYTES = 256 * 1024;

/**
 * The folder doesn't allow new files, the file is a colleague's, who would no longer own the new one, or its place knows
 * no owners, like some network drives. The file itself may be writable all the same.
 */
const IRREPLACEABLE = ['EACCES', 'EPERM', 'ENOSYS', 'ENOTSUP', 'EINVAL'];

/** If the workspace was moved away, nothing must be created in its place, because the user may bring it back. */
export function assertWorkspace(cwd: string): void {
  if (!existsSync(cwd)) throw new Error(`The workspace directory is missing: ${cwd}`);
}

export function resolvePath(cwd: string, path: unknown): string {
  const text = process.platform === 'win32' ? fromBash(String(path)) : String(path);
  return text === '~' || text.startsWith('~/') ? join(homedir(), text.slice(2)) : resolve(cwd, text);
}

/** On Windows, Bash shows the agent /c/Users for C:\Users, and its own /tmp for the user's temporary folder. */
function fromBash(path: string): string {
  if (/^\/tmp(\/|$)/.test(path)) return join(tmpdir(), path.slice('/tmp'.length));
  return path.replace(/^\/([a-z])(\/|$)/i, '$1:/');
}

export async function startOf(path: string): Promise<Buffer> {
  const file = await open(path);
  try {
    const { buffer, bytesRead } = await file.read(Buffer.alloc(SAMPLE_BYTES), 0, SAMPLE_BYTES, 0);
    return buffer.subarray(0, bytesRead);
  } finally {
    await file.close();
  }
}

/**
 * Replaces the file's whole content. After a crash or on a full disk, the old content is still there. Links stay links,
 * and the file keeps its permissions and its owner. Missing folders are created.
 */
export function saveFile(path: string, content: string): void {
  mkdirSync(dirname(path), { recursive: true });
  const before = statSync(path, { throwIfNoEntry: false });
  if (!before && lstatSync(path, { throwIfNoEntry: false })) {
    throw new Error(
      `${path} is a link to ${readlinkSync(path)}, which is missing. It may lie on a drive that is away.`,
    );
  }
  if (before && !before.isFile()) throw new Error(`Not a file: ${path}`);
  const target = before ? realpathSync(path) : path;
  // Replacing the file would bypass its write protection, so check that first.
  if (before) accessSync(target, constants.W_OK);
  const temporary = join(dirname(target), `.${basename(target).slice(0, 50)}.${randomUUID()}.tmp`);
  try {
    // Nobody else may read the new file before it has the permissions of the old one.
    writeFileSync(temporary, content, { flag: 'wx', ...(before && { mode: 0o600 }) });
    if (before) {
      chownSync(temporary, before.uid, before.gid);
      chmodSync(temporary, before.mode & 0o7777);
    }
    renameWhenFreeSync(temporary, target);
  } catch (error) {
    rmSync(temporary, { force: true });
    if (!before || !IRREPLACEABLE.includes(failureCode(error) ?? '')) throw error;
    writeFileSync(target, content);
  }
}

import { randomUUID } from 'node:crypto';
import { existsSync, lstatSync, readdirSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { dirname, join, resolve } from 'node:path';
import { isSilent } from '../../node/drives.ts';
import { conflict, type Failure, failureCode } from '../../node/failure.ts';
import { isSamePath } from '../../node/path.ts';
import { realPath } from './location.ts';

/** What the disk says about a path that was stored some time ago. */

/** The folders in which systems show the drives that people connect. */
const DRIVES = /^\/(?:Volumes|mnt|media|run\/media|run\/user\/\d+\/gvfs)$/;
/** Systems with several accounts give each a folder for its drives. Others show the drive itself in this place. */
const DRIVES_OF_ACCOUNT = /^\/(?:run\/)?media\/[^/]+$/;
/** Other systems show drives in places that only exist as long as the drive is there. */
const CONNECTS_ANYWHERE = process.platform === 'linux';
const SERVER_OFF = new Set(['EIO', 'ENOTCONN', 'EHOSTDOWN', 'EHOSTUNREACH', 'ETIMEDOUT']);
/** What file managers leave in a folder, also in one where a drive appears. */
const LEFT_BY_FILE_MANAGERS = /^(?:\.DS_Store|\.directory|desktop\.ini|Thumbs\.db)$/i;

/**
 * Whether something that isn't at this path may be on a drive that is away. It is certainly gone only if the folder in
 * which it would be can be seen. On Linux, an empty folder may be the place where a drive appears.
 */
export function mayBeAway(path: string): boolean {
  if (isSilent(path)) return true;
  for (let folder = resolve(path); ; folder = dirname(folder)) {
    try {
      const isEmpty = readdirSync(folder).every((name) => LEFT_BY_FILE_MANAGERS.test(name));
      return (isEmpty && CONNECTS_ANYWHERE) || DRIVES.test(folder) || isForDrives(folder);
    } catch (error) {
      // A lost connection or a missing permission hides what is there.
      if (!['ENOENT', 'ENOTDIR'].includes(failureCode(error) ?? '')) return true;
    }
    if (folder === dirname(folder)) return true;
  }
}

/** Whether nobody can say what is at this path, because its drive is silent or its server is off. */
export function isHidden(path: string): boolean {
  if (isSilent(path)) return true;
  try {
    lstatSync(path, { throwIfNoEntry: false });
    return false;
  } catch (error) {
    return SERVER_OFF.has(failureCode(error) ?? '');
  }
}

function isForDrives(folder: string): boolean {
  return DRIVES_OF_ACCOUNT.test(folder) && statSync(folder).dev === statSync(dirname(folder)).dev;
}

export function onAbsentDrive(path: string, workspaceId?: string): Failure {
  return conflict(
    'workspace_drive_away',
    `The drive with ${path} may be away. Connect it and try again. If it is gone for good, or has another name now, take that workspace off the list first, in its menu.`,
    { absent: workspaceId && { workspaceId, path } },
  );
}

/**
 * Whether both paths lead to one folder. Links aren't the only way to that: a drive may be connected twice, and some
 * number their files anew each time. So a file is written through one path and looked for through the other.
 */
export function isSameFolder(first: string, second: string): boolean {
  const [one, other] = [realPath(first), realPath(second)];
  if (one === undefined || other === undefined) return false;
  if (isSamePath(one, other)) return true;
  const name = `same-folder-${randomUUID()}.tmp`;
  for (const [written, seen] of [
    [one, other],
    [other, one],
  ] as const) {
    const marker = join(written, name);
    try {
      writeFileSync(marker, '', { flag: 'wx', mode: 0o600 });
    } catch {
      // This path may lead there for reading only.
      continue;
    }
    try {
      return existsSync(join(seen, name));
    } finally {
      rmSync(marker, { force: true });
    }
  }
  const [{ dev, ino }, found] = [statSync(one, { bigint: true }), statSync(other, { bigint: true })];
  return dev === found.dev && ino === found.ino;
}

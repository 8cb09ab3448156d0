import { type Dirent, lstatSync, readdirSync } from 'node:fs';
import { isAbsolute, join, resolve } from 'node:path';
import { asRecord, asString } from '../../contracts/common.ts';
import { conflict, failureCode, messageOf } from '../../node/failure.ts';
import { toPosixPath } from '../../node/path.ts';
import { sha256 } from '../../node/sha256.ts';
import { readFirstRow } from './first-row.ts';
import { locationOrPath } from './location.ts';
import { isHidden } from './remembered-place.ts';
import { workspaceMetadataPath } from './workspace-metadata.ts';

/** The agent's history files in a sessions directory, directly in it and one folder below. */

export interface HistorySource {
  file: string;
  /** The path of the file, relative to the sessions directory. */
  key: string;
}

export interface HistoryHeader {
  /** The real path of the working directory, with forward slashes. The directory need not exist any more. */
  cwd: string;
  id: string;
  /** The digest of the first line without its line end. */
  sha256: string;
  size: number;
  mtimeMs: number;
}

/** Whether the history belongs to a conversation that was created in the present format. */
export function isCreatedHistory(key: string): boolean {
  return /^orbanquel\/conv_[0-9a-f-]{36}\.jsonl$/.test(key);
}

const DAMAGED =
  'The first line of this history is damaged. Restore the file from a backup, or isolate it. It stays as it is.';

/** Links that can't be followed and files that can't be read are reported to `problem` and skipped. */
export function historySources(
  root: string,
  problem: (path: string, code: string, message: string) => void,
): HistorySource[] {
  return listing(root, problem).flatMap((entry) => {
    const path = join(root, entry.name);
    if (entry.name.endsWith('.jsonl') && (entry.isFile() || entry.isSymbolicLink())) {
      return [{ file: path, key: entry.name }];
    }
    if (entry.isSymbolicLink()) {
      const message = 'This is a link. Put the folder with the histories itself in its place.';
      problem(toPosixPath(path), 'history_symlink', message);
    }
    if (!entry.isDirectory()) return [];
    try {
      return readdirSync(path)
        .filter((name) => name.endsWith('.jsonl'))
        .map((name) => ({ file: join(path, name), key: `${entry.name}/${name}` }));
    } catch (error) {
      problem(toPosixPath(path), 'history_directory_unreadable', messageOf(error));
      return [];
    }
  });
}

function listing(root: string, problem: (path: string, code: string, message: string) => void): Dirent[] {
  try {
    return readdirSync(root, { withFileTypes: true });
  } catch (error) {
    if (failureCode(error) !== 'ENOENT') problem(toPosixPath(root), 'history_directory_unreadable', messageOf(error));
    return [];
  }
}

/**
 * Returns the identity of a history. If the file is refused, the failure contains the `protectedPaths` that the file
 * still names, so that nobody takes those directories for free.
 */
export function historyHeader(root: string, key: string): HistoryHeader {
  const file = workspaceMetadataPath(root, key);
  const { size, mtimeMs } = regularFile(file);
  const row = readFirstRow(file);
  if (!row) throw unusable(DAMAGED);
  const written = asString(row.cwd, 8_192);
  const cwd = written !== undefined && isAbsolute(written) ? locationOrPath(written) : undefined;
  const id = asString(row.id, 4_096);
  if (id === undefined || written === undefined || cwd === undefined) {
    throw unusable(DAMAGED, cwd === undefined ? [] : [cwd]);
  }
  if (!isHidden(written) && lstatSync(resolve(written), { throwIfNoEntry: false })?.isSymbolicLink()) {
    throw unusable(
      'The folder of this history is a link. Put the folder itself in its place, or isolate the history.',
      [cwd, toPosixPath(resolve(written))],
    );
  }
  return { cwd, id, sha256: sha256(row.bytes), size, mtimeMs };
}

function regularFile(file: string): { size: number; mtimeMs: number } {
  const info = lstatSync(file);
  if (info.isFile() && Number.isSafeInteger(info.size) && Number.isFinite(info.mtimeMs)) return info;
  throw unusable(DAMAGED);
}

function unusable(message: string, protectedPaths?: string[]) {
  return conflict('history_identity_mismatch', message, { protectedPaths });
}

/** Returns the directories named by an unusable history, or nothing if the failure has another origin. */
export function protectedPathsOf(error: unknown): string[] | undefined {
  const paths = asRecord(error)?.protectedPaths;
  return Array.isArray(paths) ? paths : undefined;
}

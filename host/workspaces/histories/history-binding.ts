import { createReadStream, existsSync, lstatSync, realpathSync } from 'node:fs';
import { open, rm, writeFile } from 'node:fs/promises';
import { dirname, resolve } from 'node:path';
import { type ConversationRecord, isWorkspaceHistoryKey } from '../../../contracts/workspace.ts';
import { isSilent } from '../../../node/drives.ts';
import { conflict, type Failure } from '../../../node/failure.ts';
import { isSamePath } from '../../../node/path.ts';
import { renameWhenFree } from '../../../node/rename-when-free.ts';
import { readFirstRow } from '../../util/first-row.ts';
import { location, realPath } from '../../util/location.ts';
import { onAbsentDrive } from '../../util/remembered-place.ts';
import { workspaceMetadataPath } from '../../util/workspace-metadata.ts';

/**
 * A conversation is bound to the agent's history file by the file's path and by the id in its first line. The host
 * never creates a history and never changes one, except for the directory in its first line when the conversation
 * moves.
 */

export interface HistoryInspection {
  /** The path at which the history is or will be. */
  file: string;
  /** The same path, but only if the file exists and belongs to the conversation. */
  sessionFile: string | null;
  headerId: string | null;
  /** The directory in the file's first line. It may be one in which the conversation once was. */
  namedDirectory: string | null;
}

type BoundConversation = Pick<ConversationRecord, 'history'>;

const COPY_CHUNK_BYTES = 1024 * 1024;

/** Returns the path of a history, whether or not it exists. */
export function historyFile(sessionsDirectory: string, key: string): string {
  const root = existsSync(sessionsDirectory) ? realpathSync(sessionsDirectory) : resolve(sessionsDirectory);
  return workspaceMetadataPath(root, key);
}

/** `isHeldBy` says whether another folder, which the history names, has the conversation. */
export function inspectHistory(
  sessionsDirectory: string,
  directory: string,
  { history }: BoundConversation,
  isHeldBy: (place: string) => boolean,
): HistoryInspection {
  if (!isWorkspaceHistoryKey(history.key)) throw mismatch('Invalid history key.');
  const file = historyFile(sessionsDirectory, history.key);
  const identity = readIdentity(file, history);
  if (!identity) return { file, sessionFile: null, headerId: null, namedDirectory: null };
  const { id, cwd } = identity;
  const named = realPath(cwd);
  const isHere = named !== undefined && isSamePath(named, realpathSync(directory));
  // The folder may have been renamed, or either side restored, since the history was written. If no other folder has
  // the conversation, nobody loses it when it stays here.
  if (!isHere && isHeldBy(cwd)) throw elsewhere(cwd);
  return { file, sessionFile: file, headerId: id, namedDirectory: cwd };
}

/** Returns nothing if there is no history yet. */
function readIdentity(
  file: string,
  { headerId }: ConversationRecord['history'],
): { id: string; cwd: string } | undefined {
  const info = lstatSync(file, { throwIfNoEntry: false });
  if (!info) {
    if (headerId === null) return undefined;
    throw missing(file);
  }
  if (!info.isFile()) throw damaged(file);
  const { id, cwd } = readFirstRow(file) ?? {};
  if (id === undefined || cwd === undefined || (headerId ?? id) !== id) throw damaged(file);
  return { id, cwd };
}

/** Makes a history name the directory. */
export async function renameDirectory(file: string, directory: string): Promise<void> {
  const row = readFirstRow(file);
  if (!row) throw damaged(file);
  const cwd = location(directory);
  await replaceFirstLine(file, row.bytes.length + 1, `${JSON.stringify({ ...row.members, cwd })}\n`);
}

/**
 * Makes the history name the target directory. This single atomic step commits a move. Returns the id of the history,
 * or null if there is no history yet.
 */
export async function relocateHistory(
  sessionsDirectory: string,
  { history }: BoundConversation,
  directories: { source: string; target: string },
  isHeldBy: (place: string) => boolean,
): Promise<string | null> {
  const file = historyFile(sessionsDirectory, history.key);
  const identity = readIdentity(file, history);
  if (!identity) return null;
  const { id, cwd } = identity;
  const current = realPath(cwd) ?? cwd;
  if (isSamePath(current, realpathSync(directories.target))) return id;
  if (!isSamePath(current, realpathSync(directories.source)) && isHeldBy(cwd)) {
    throw elsewhere(cwd);
  }
  await renameDirectory(file, directories.target);
  return id;
}

/** Removes a history, together with any copy left by a host that was killed while moving it. */
export async function removeHistory(file: string): Promise<void> {
  await discardMovedHistory(file);
  await rm(file, { force: true });
}

/** Removes the copy that was meant to replace the history and never did. */
export async function discardMovedHistory(file: string): Promise<void> {
  await rm(movedHistory(file), { force: true });
}

/**
 * All moves of a history use the same name, so that a copy of somebody's conversation is never left where nobody looks
 * for it.
 */
function movedHistory(file: string): string {
  return `${file}.moved.tmp`;
}

/** Replaces the first `length` bytes of the file and streams the rest, however large it is. */
async function replaceFirstLine(file: string, length: number, line: string): Promise<void> {
  const temporary = movedHistory(file);
  await discardMovedHistory(file);
  try {
    const target = await open(temporary, 'wx', 0o600);
    try {
      await target.writeFile(line);
      await writeFile(target, createReadStream(file, { start: length, highWaterMark: COPY_CHUNK_BYTES }));
      await target.sync();
    } finally {
      await target.close();
    }
    await renameWhenFree(temporary, file);
  } catch (error) {
    await discardMovedHistory(file);
    throw error;
  }
}

function missing(file: string): Failure {
  const folder = dirname(file);
  return conflict(
    'history_missing',
    existsSync(folder)
      ? `The history of this conversation is missing: ${file}. If it was begun in a copy of this data, open it there. Otherwise restore it from a backup, or delete the conversation.`
      : `The folder with the histories is missing: ${folder}. If it is on a drive, connect that. Otherwise restore it from a backup.`,
  );
}

function damaged(file: string): Failure {
  return mismatch(
    `The history of this conversation is damaged: ${file}. Restore it from a backup, or delete the conversation.`,
  );
}

function elsewhere(place: string): Failure {
  return !isSilent(place) && existsSync(place)
    ? mismatch(`This conversation is in ${place}. Open it there.`)
    : onAbsentDrive(place);
}

function mismatch(message: string): Failure {
  return conflict('history_identity_mismatch', message);
}

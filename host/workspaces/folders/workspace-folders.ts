import { execFileSync } from 'node:child_process';
import { existsSync, lstatSync, readdirSync, type Stats, statSync } from 'node:fs';
import { readdir } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { setTimeout as pause } from 'node:timers/promises';
import { asRecord, type JsonRecord, parseJsonRecord } from '../../../contracts/common.ts';
import {
  parseWorkspaceManifestStructured,
  type WorkspaceEntry,
  type WorkspaceManifest,
} from '../../../contracts/workspace.ts';
import { isSilent, placeOf, silentDrive } from '../../../node/drives.ts';
import { conflict, type Failure, failureCode } from '../../../node/failure.ts';
import { damagedFile, isUnreadable, missingFile } from '../../../node/json-storage.ts';
import { isSamePath, isWithin, toPosixPath } from '../../../node/path.ts';
import { readFirstRow } from '../../util/first-row.ts';
import { realPath } from '../../util/location.ts';
import { isSameFolder, mayBeAway, onAbsentDrive } from '../../util/remembered-place.ts';
import { readFolderRecord, WORKSPACE_MANIFEST, workspaceMetadataPath } from '../../util/workspace-metadata.ts';
import { historyFile } from '../histories/history-binding.ts';
import type { ClosedWorkspaces } from './closed-workspaces.ts';
import type { FormerWorkspaces } from './former-workspaces.ts';
import type { KeptLists } from './kept-lists.ts';
import type { LiveDirectories } from './live-directories.ts';
import { formerPlacesOf } from './reserved-directory.ts';

/**
 * Says which workspace a folder is. People rename, copy, clean and restore their folders, so the folder's own records
 * decide. The first line of each history says where its conversation is, and the list only remembers where a workspace
 * was last. Whoever needs to know about a folder asks here: its choice, the start of the host, the opening of a
 * conversation, and taking a workspace off the list.
 */
export type FolderIdentity =
  /** Without records there is nothing to lose. If the list still names the folder, those histories stay as they are. */
  | { kind: 'unmarked' }
  /** The conversations stay with the original, and the copied list of them is kept beside the new one. */
  | { kind: 'copy'; records: WorkspaceManifest }
  /**
   * It is this workspace, wherever it was before. Nobody else loses it, because its former place can be seen and it
   * isn't there. Without an entry, the list doesn't know the workspace, but the histories of its conversations are here.
   */
  | { kind: 'workspace'; records: WorkspaceManifest; entry: WorkspaceEntry | undefined };

type Entries = readonly WorkspaceEntry[];

/** How long the creation of a workspace may take. */
const CREATION_MS = 60_000;
/** How long somebody who chooses a folder waits for the search in it. */
const SEARCH_MS = 500;
const HIDDEN = ['EACCES', 'EPERM'];

export class WorkspaceFolders {
  private readonly sessionsDirectory: string;
  private readonly former: FormerWorkspaces;
  private readonly lists: Pick<KeptLists, 'ofFolder'>;
  private readonly closed: Pick<ClosedWorkspaces, 'all' | 'isOriginals'>;

  constructor(
    sessionsDirectory: string,
    former: FormerWorkspaces,
    lists: Pick<KeptLists, 'ofFolder'>,
    closed: Pick<ClosedWorkspaces, 'all' | 'isOriginals'>,
  ) {
    this.sessionsDirectory = sessionsDirectory;
    this.former = former;
    this.lists = lists;
    this.closed = closed;
  }

  /** Throws, and says what can be done, if somebody could lose something by using the folder. */
  identify(folder: string, entries: Entries): FolderIdentity {
    const isListed = entries.some(({ state, path }) => state === 'ready' && isSamePath(path, folder));
    const records = recordsIn(folder, isListed);
    return records ? this.identifyRecords(folder, records, entries) : this.identifyCleaned(folder, entries);
  }

  /** A folder that has lost its records is still the workspace that it was, unless somebody has moved the records. */
  private identifyCleaned(folder: string, entries: Entries): FolderIdentity {
    const records = this.lists.ofFolder(folder);
    if (!records) return { kind: 'unmarked' };
    const entry = entries.find(({ workspaceId }) => workspaceId === records.id);
    const places = [...(entry ? [entry.path] : []), ...this.namedFolders(records, entries)];
    assertAnswering(places);
    const isElsewhere = places.some((place) => idIn(place) === records.id);
    const isOver = entry ? entry.state !== 'ready' : this.former.stateOf(records.id) === 'deleted';
    return isElsewhere || isOver ? { kind: 'unmarked' } : { kind: 'workspace', records, entry };
  }

  /** Says whose records these are. They are in the folder, or were when it was copied. */
  identifyRecords(folder: string, records: WorkspaceManifest, entries: Entries): FolderIdentity {
    const { id } = records;
    if (this.closed.isOriginals(folder, id)) throw somebodyElses(folder);
    const entry = entries.find(({ workspaceId }) => workspaceId === id);
    if (entry?.state === 'creating') {
      throw conflict('workspace_migration_required', 'Workspace is not ready; open its migration report.');
    }
    if (entry ? entry.state !== 'ready' : this.former.stateOf(id) === 'deleted') return { kind: 'copy', records };
    const listed = entry ?? this.closed.all().find(({ workspaceId }) => workspaceId === id);
    if (listed && leadsTo(listed.path, id, folder)) return { kind: 'workspace', records, entry };

    const named = this.namedFolders(records, entries);
    const places = [...new Set([...(entry ? [entry.path] : []), ...named])].filter((place) => place !== folder);
    assertAnswering(places);
    // Whoever takes a workspace off the list says that its folder is gone, even if nobody can see that.
    const isGone = !entry && this.former.stateOf(id) === 'unlisted';
    const isThere = (place: string) => (isGone ? idIn(place) === id : hasRecords(place, id));
    const original = places.find((place) => isThere(place) && !leadsTo(place, id, folder));
    if (original !== undefined) {
      if (this.isInUseElsewhere(folder, id, [original, ...formerPlacesOf(original)])) throw somebodyElses(folder);
      return { kind: 'copy', records };
    }
    if (!isGone) {
      if (!entry && named.length === 0) throw somebodyElses(folder);
      const away = entry && this.hasMovedFrom(entry.path, folder, records) ? undefined : places.find(mayBeAway);
      if (away) throw onAbsentDrive(away, id);
    }
    const other = copyBeside([folder, ...places], id, folder);
    if (other) throw ambiguous(folder, other);
    return { kind: 'workspace', records, entry };
  }

  /** Whether somebody works in this copy with other data, as in a copied home. Its mark says where they do. */
  private isInUseElsewhere(folder: string, id: string, originals: readonly string[]): boolean {
    const marked = placeInMark(folder, id);
    if (marked === undefined) return false;
    // The home from which this one was copied may have renamed its folder a moment ago.
    if (this.closed.isOriginals(marked, id) && !hasRecords(marked, id)) return true;
    // Of a backup, the mark may name a place that the original has forgotten.
    const hasLeft = formerPlacesOf(folder).some((place) => originals.includes(place));
    return !originals.includes(marked) && (hasLeft || marked === folder);
  }

  /**
   * Whether the folder itself was at this place, and not one of which it is a copy. On the disk with the user's own
   * data, Linux says when a folder was created, which nobody can change: the original's records were written at once.
   */
  private hasMovedFrom(place: string, folder: string, { createdAt }: WorkspaceManifest): boolean {
    if (process.platform !== 'linux' || placeInMark(folder) !== place) return false;
    const { dev, birthtimeMs } = lstatSync(metadata(folder));
    const age = Date.parse(createdAt) - birthtimeMs;
    return age >= 0 && age < CREATION_MS && dev === statSync(this.sessionsDirectory, { throwIfNoEntry: false })?.dev;
  }

  /**
   * Returns the folders that the histories of the conversations name. A conversation that another workspace has says
   * nothing about this one, whose records may have been made by somebody else.
   */
  private namedFolders({ id: workspaceId, conversations }: WorkspaceManifest, entries: Entries): string[] {
    const held = new Map<string, ReturnType<WorkspaceFolders['historiesOf']>>();
    const isOthers = (place: string, key: string) => {
      const keys = held.get(place) ?? this.historiesOf(place, entries);
      held.set(place, keys);
      return keys !== 'any' && keys.has(key) && !hasRecords(place, workspaceId);
    };
    return conversations.flatMap(({ state, history: { key, headerId } }) => {
      if (state === 'deleted') return [];
      try {
        const { id, cwd } = readFirstRow(historyFile(this.sessionsDirectory, key)) ?? {};
        return cwd !== undefined && (headerId ?? id) === id && !isOthers(cwd, key) ? [cwd] : [];
      } catch {
        // Opening the conversation shows what is wrong with its history.
        return [];
      }
    });
  }

  /**
   * Returns the list without those workspaces that the folder replaces: they were in it, inside it or around it, and
   * are gone. If one is there, may come back or is being deleted, it needs its place, so this throws.
   */
  withRoomFor(folder: string, entries: Entries, ownId?: string): WorkspaceEntry[] {
    return entries.filter((entry) => {
      const { workspaceId, path, state } = entry;
      if (workspaceId === ownId || !areOverlapping(path, folder)) return true;
      if (state === 'deleted') return false;
      if (state === 'deleting') {
        throw conflict(
          'workspace_identity_conflict',
          `The workspace in ${path} is being deleted. Finish that first, in its menu.`,
        );
      }
      if (state === 'creating' || hasRecords(path, workspaceId)) throw overlapping(path, folder);
      if (mayBeAway(path)) throw onAbsentDrive(path);
      return false;
    });
  }

  /**
   * Throws if a workspace is around the folder or in it that isn't where the list remembers it, because somebody has
   * moved it or a folder around it. Nobody has to wait long for the search, so it may miss one deep inside.
   */
  async assertNoneMoved(folder: string, entries: Entries, live?: LiveDirectories): Promise<void> {
    const missing = entries.filter((entry) => entry.state === 'ready' && !this.isThere(entry, live));
    const moved = new Set<unknown>(missing.map(({ workspaceId }) => workspaceId));
    if (moved.size === 0) return;
    const isMoved = (place: string) => moved.has(idIn(place));
    // The folder may be one of them itself, and contain a backup.
    const own = idIn(folder);
    const isOther = (place: string) => isMoved(place) && idIn(place) !== own;
    const found = foldersAround(folder).find(isMoved) ?? (await findInside(folder, isOther));
    if (found !== undefined) throw overlapping(toPosixPath(found), folder);
  }

  /** Whether the workspace's folder is where the list remembers it. */
  isThere({ path, workspaceId }: WorkspaceEntry, live?: LiveDirectories): boolean {
    const seen = parseJsonRecord(live?.seen.get(path)?.records);
    return seen ? seen.id === workspaceId : hasRecords(path, workspaceId);
  }

  /** Whether nobody can tell whose the records are in this place: they are somebody else's, or their drive fails. */
  isClosed({ path }: WorkspaceEntry): boolean {
    if (isSilent(path)) return true;
    try {
      readFolderRecord(join(path, WORKSPACE_MANIFEST), null);
      return false;
    } catch (error) {
      return isUnreadable(error);
    }
  }

  /** Whether the workspace can be read in this folder, which the list may not know yet. */
  isIn(folder: string, { workspaceId }: WorkspaceEntry): boolean {
    return idIn(folder) === workspaceId;
  }

  /** Whether the list names the workspace's folder itself, and not a link that was left in its place. */
  isInPlace(entry: WorkspaceEntry): boolean {
    const real = realPath(entry.path);
    return real !== undefined && isSamePath(real, entry.path) && this.isThere(entry);
  }

  /**
   * Returns the keys of all histories whose conversations are in the folder, or "any" if nobody can tell because it may
   * be on a drive that is away. Every other history that names the folder follows its conversation to where that is.
   */
  historiesOf(place: string, entries: Entries): ReadonlySet<unknown> | 'any' {
    if (isSilent(place)) return 'any';
    const isListed = entries.some(({ state, path }) => state !== 'deleted' && isSamePath(path, place));
    try {
      const records = readFolderRecord(join(place, WORKSPACE_MANIFEST), null);
      if (records) {
        const conversations = Array.isArray(records.conversations) ? records.conversations : [];
        return new Set(conversations.map((record) => asRecord(asRecord(record)?.history)?.key));
      }
      return isListed && mayBeAway(place) ? 'any' : new Set();
    } catch {
      return isListed ? 'any' : new Set();
    }
  }

  /** Returns the only folder beside a workspace's former place that has its records, unless that is a copy. */
  renamedFrom({ path, workspaceId }: WorkspaceEntry): string | undefined {
    const [renamed, ...others] = foldersBeside(path).filter((folder) => idIn(folder) === workspaceId);
    return renamed === undefined || others.length > 0 || isYounger(renamed) ? undefined : renamed;
  }
}

/** Returns the folder's records, or nothing if it has none. `isListed` says whether they are certainly the user's own. */
function recordsIn(folder: string, isListed: boolean): WorkspaceManifest | undefined {
  const file = join(folder, WORKSPACE_MANIFEST);
  let content: unknown;
  try {
    content = readFolderRecord(workspaceMetadataPath(folder, WORKSPACE_MANIFEST), null);
  } catch (error) {
    // Colleagues may have made their records readable for themselves alone.
    const isHidden = HIDDEN.includes(failureCode(error) ?? failureCode(asRecord(error)?.cause) ?? '');
    if (!isHidden && (isUnreadable(error) || failureCode(error) !== 'metadata_corrupt')) throw error;
    const isOwn = isListed || (isHidden ? ownerOf(folder) === process.getuid?.() : existsSync(`${file}.bak`));
    if (isOwn) throw isHidden ? damagedFile(file, { cause: error }) : damagedRecords(file);
    throw somebodyElses(folder);
  }
  if (!content) {
    if (existsSync(`${file}.bak`)) throw missingFile(file);
    return undefined;
  }
  const { value } = parseWorkspaceManifestStructured(content);
  if (!value) throw isListed ? damagedRecords(file) : somebodyElses(folder);
  return value;
}

function damagedRecords(file: string): Failure {
  const damaged = damagedFile(file);
  if (existsSync(`${file}.bak`)) return damaged;
  return conflict(
    'metadata_corrupt',
    `${damaged.message} Or rename the hidden folder .brelk, which can be undone, and choose this folder again.`,
  );
}

/** Returns the id in the folder's records, null if they can't be read, and undefined if there are none. */
function idIn(folder: string): unknown {
  if (isSilent(folder)) return null;
  try {
    const records = readFolderRecord(join(folder, WORKSPACE_MANIFEST), undefined);
    return records && (records.id ?? null);
  } catch {
    return existsSync(metadata(folder)) ? null : undefined;
  }
}

/** Only when the drive is back can anybody tell whether the original is there. */
function assertAnswering(places: readonly string[]): void {
  const silent = places.find(isSilent);
  if (silent !== undefined) throw silentDrive(silent);
}

/** Records that can't be read count as the workspace's own, because nobody can say that they aren't. */
function hasRecords(place: string, workspaceId: string): boolean {
  const id = idIn(place);
  return id === workspaceId || id === null;
}

/** A folder around the entry's may have been renamed, with a link in its former place. */
function areOverlapping(path: string, folder: string): boolean {
  return [path, placeOf(path)].some((place) => isWithin(place, folder) || isWithin(folder, place));
}

function leadsTo(place: string, workspaceId: string, folder: string): boolean {
  return isSamePath(place, folder) || (idIn(place) === workspaceId && isSameFolder(metadata(place), metadata(folder)));
}

/** Whether the folder was created after the workspace in it, as copies are. Some systems don't tell. */
function isYounger(folder: string): boolean {
  const createdAt = Date.parse(String(readFolderRecord(join(folder, WORKSPACE_MANIFEST), undefined)?.createdAt));
  return lstatSync(metadata(folder)).birthtimeMs > createdAt + CREATION_MS;
}

function metadata(folder: string): string {
  return join(folder, '.brelk');
}

/** Returns another folder with the same records beside one of these places. */
function copyBeside(places: readonly string[], workspaceId: string, folder: string): string | undefined {
  const candidates = new Set([...new Set(places.map((place) => dirname(place)))].flatMap(foldersIn));
  return [...candidates].find((other) => idIn(other) === workspaceId && !leadsTo(other, workspaceId, folder));
}

function foldersAround(folder: string): string[] {
  const parent = dirname(folder);
  return parent === folder ? [] : [parent, ...foldersAround(parent)];
}

/** Returns a folder inside this one that has records and is wanted. Those that aren't deep inside come first. */
async function findInside(folder: string, isWanted: (place: string) => boolean): Promise<string | undefined> {
  const end = AbortSignal.timeout(SEARCH_MS);
  const search = async () => {
    const folders = [folder];
    for (const parent of folders) {
      if (end.aborted) return undefined;
      // Whoever looked there would hold one of the few threads for files until the drive is back.
      if (isSilent(parent)) continue;
      const children = await readdir(parent, { withFileTypes: true }).catch(() => []);
      for (const { name } of children.filter((child) => child.isDirectory())) {
        if (name !== '.brelk') folders.push(join(parent, name));
        else if (parent !== folder && isWanted(parent)) return parent;
      }
    }
    return undefined;
  };
  // The drive may not even answer the next question.
  return Promise.race([search(), pause(SEARCH_MS, undefined)]);
}

function foldersBeside(path: string): string[] {
  return foldersIn(dirname(path)).filter((folder) => !isSamePath(folder, path));
}

function foldersIn(parent: string): string[] {
  if (isSilent(parent)) return [];
  try {
    const folders = readdirSync(parent, { withFileTypes: true }).filter((child) => child.isDirectory());
    return folders.map(({ name }) => toPosixPath(join(parent, name)));
  } catch {
    return [];
  }
}

function overlapping(workspace: string, folder: string): Failure {
  return conflict(
    'workspace_identity_conflict',
    isWithin(workspace, folder)
      ? `This folder is in the workspace ${workspace}, and both would change the same files. Use that workspace. Or rename its hidden folder .brelk, which can be undone, or move this folder out, and choose this folder again.`
      : `The workspace ${workspace} is in this folder, and both would change the same files. Use that workspace. Or rename its hidden folder .brelk, which can be undone, or move it out, and choose this folder again.`,
  );
}

function ambiguous(folder: string, other: string): Failure {
  return conflict(
    'workspace_copy_ambiguous',
    `${folder} and ${other} have the same conversations, because one is a copy of the other. In the copy, rename the hidden folder .brelk until you have chosen the original.`,
  );
}

/**
 * A colleague may be working in the folder, and two agents in one folder would overwrite each other's work. Without the
 * histories, there are no conversations that could be continued here.
 */
function somebodyElses(folder: string): Failure {
  return conflict(
    'workspace_of_somebody_else',
    `${folder} is a workspace that isn’t in your list, and somebody may be working there. ${traces(folder)} Choose a folder inside it. Or rename its hidden folder .brelk, which can be undone, and choose it again.`,
  );
}

function traces(folder: string): string {
  const { mtimeMs, mtime } = infoOf(folder);
  const time = new Date(mtimeMs - mtime.getTimezoneOffset() * 60_000).toISOString();
  const changed = time.slice(0, 16).replace('T', ' ');
  const place = placeInMark(folder) ?? folder;
  const owner = process.platform === 'win32' ? undefined : accountName(ownerOf(folder));
  return owner === undefined
    ? `Its records were last changed on ${changed}, in ${place}.`
    : `Its records belong to ${owner} and were last changed on ${changed}, in ${place}.`;
}

function ownerOf(folder: string): number {
  return lstatSync(metadata(folder)).uid;
}

function infoOf(folder: string): Stats {
  try {
    return lstatSync(join(folder, WORKSPACE_MANIFEST));
  } catch {
    return lstatSync(metadata(folder));
  }
}

/** A killed creation leaves the mark of another workspace than the one whose records are there. */
function placeInMark(folder: string, workspaceId?: string): string | undefined {
  try {
    const mark = readFolderRecord<JsonRecord>(join(folder, '.brelk/workspace-owner.json'), {});
    const isOwn = workspaceId === undefined || mark.workspaceId === workspaceId;
    return isOwn && typeof mark.workspace === 'string' ? mark.workspace : undefined;
  } catch {
    return undefined;
  }
}

function accountName(id: number): string {
  try {
    return execFileSync('id', ['-nu', String(id)], { encoding: 'utf8', timeout: 2_000, stdio: 'pipe' }).trim();
  } catch {
    return String(id);
  }
}

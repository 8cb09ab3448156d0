import { existsSync, lstatSync, mkdirSync, readdirSync, realpathSync, rmdirSync } from 'node:fs';
import { basename, dirname, isAbsolute, join, relative } from 'node:path';
import {
  parseWorkspaceManifestStructured,
  type WorkspaceEntry,
  type WorkspaceManifest,
} from '../../../contracts/workspace.ts';
import { isSilent } from '../../../node/drives.ts';
import { conflict, failureCode } from '../../../node/failure.ts';
import { replaceFileAtomic, writeJsonAtomic } from '../../../node/json-storage.ts';
import { isSamePath, isWithin, toPosixPath } from '../../../node/path.ts';
import { removeWhenFree } from '../../util/remove-when-free.ts';
import { readFolderRecord, WORKSPACE_MANIFEST, workspaceMetadataPath } from '../../util/workspace-metadata.ts';
import { EARLIER_PLANS } from './task-directory.ts';

/** The directory of a workspace that is being created: it is created and marked, or removed again. */

const MARKER = '.brelk/workspace-owner.json';
/** The file that is left if the mark couldn't be written completely. */
const MARKER_LEFT_OVER = /^workspace-owner\.json\.[0-9a-f-]{36}\.tmp$/;
/** Other files that the metadata folder may contain before a workspace is open. */
const FIRST_RECORDS =
  /^(?:conversations|\.gitignore(?:\.[0-9a-f-]{36}\.tmp)?|workspace\.json\.(?:orbanquel-lock|[0-9a-f-]{36}\.tmp))$/;

/**
 * Creates the reserved directory and marks it. If the application's own directory already exists, it must have the mark
 * of this very request or be completely empty. In that case the host ended, or the disk was full, before the mark was
 * written. People's own folders may have the records of a former workspace, which stay.
 */
export function openDirectory(entry: WorkspaceEntry): string {
  const { path, directoryOwnership } = entry;
  const isExternal = directoryOwnership === 'external';
  if (!isExternal) makeDirectory(path);
  const info = lstatSync(path, { throwIfNoEntry: false });
  if (!info?.isDirectory() || !isSamePath(realpathSync(path), path)) {
    throw conflict('workspace_identity_conflict', 'Reserved workspace path changed.');
  }
  const metadata = workspaceMetadataPath(path, '.brelk');
  makeDirectory(metadata);

  const marker = workspaceMetadataPath(path, MARKER);
  const owner = ownerOf(entry);
  const isUnused = isUnmarked(metadata) && (isExternal || readdirSync(path).every((name) => name === '.brelk'));
  if (isUnused) writeJsonAtomic(marker, owner);
  else if (!isOwner(markIn(path), owner)) {
    if (!isExternal) {
      throw conflict(
        'workspace_creation_incomplete',
        'Workspace creation is incomplete or its directory ownership is unconfirmed; inspect its recovery report.',
      );
    }
    const formerPlaces = formerPlacesOf(path).filter((place) => place !== owner.workspace);
    replaceMark(marker, { ...owner, formerPlaces, hadRecords: true });
  }
  hideFromGit(path);
  return toPosixPath(realpathSync(path));
}

/**
 * Marks the directory of a workspace that the list has followed to a new place. If the mark says that it is there, it
 * stays: the original of copied data may need it to delete the directory.
 */
export function markDirectory(entry: WorkspaceEntry): void {
  const owner = ownerOf(entry);
  const found = markIn(entry.path);
  const { workspace, parent, workspaceId } = owner;
  if (found.workspace === workspace && found.parent === parent && found.workspaceId === workspaceId) return;
  const formerPlaces = formerPlacesOf(entry.path).filter((place) => place !== owner.workspace);
  replaceMark(workspaceMetadataPath(entry.path, MARKER), { ...found, ...owner, formerPlaces });
}

/**
 * Returns the path at which a file is now that had this path when the workspace's folder was somewhere else. What was
 * said in its conversations still names the former places.
 */
export function presentPath(directory: string, path: string): string {
  if (!isAbsolute(path) || isWithin(directory, path)) return path;
  const former = formerPlacesOf(directory).findLast((place) => isWithin(place, path));
  if (former === undefined) return path;
  const present = join(directory, relative(former, path));
  // Drives that people leave because they fail may hang for a while.
  if (isSilent(former)) return existsSync(present) ? present : path;
  // In a copied home, the original may still be there with the same files.
  const isOther = markIn(former).workspaceId !== markIn(directory).workspaceId;
  return isOther && existsSync(path) ? path : present;
}

/** Returns where the mark says that the folder was, and where it was when the mark was written. */
export function formerPlacesOf(directory: string): string[] {
  const { formerPlaces, workspace } = markIn(directory);
  const places = [...(Array.isArray(formerPlaces) ? formerPlaces : []), workspace];
  return [...new Set(places.filter((place) => typeof place === 'string'))];
}

/** Renews the mark of a directory that has moved together with all data. Its mark still names the former path. */
export function followMark(entry: WorkspaceEntry, formerPath: string): void {
  const marks = [MARKER, ...EARLIER_PLANS.map((name) => `.brelk/${name}`)];
  const mark = marks.map((name) => recordIn(entry.path, name)).find(({ workspace }) => workspace !== undefined);
  if (mark?.workspace === formerPath && formerPath !== entry.path) markDirectory(entry);
}

/** Unlike other records, a mark that can't be read is replaced, because the list says the same. */
function replaceMark(marker: string, owner: object): void {
  replaceFileAtomic(marker, `${JSON.stringify(owner, null, 2)}\n`);
}

function markIn(directory: string): Record<string, unknown> {
  return recordIn(directory, MARKER);
}

function recordIn(directory: string, name: string): Record<string, unknown> {
  try {
    return readFolderRecord(workspaceMetadataPath(directory, name), {});
  } catch {
    return {};
  }
}

/**
 * Keeps a workspace's records out of Git. Otherwise `git add -A` would publish the names and instructions of
 * conversations, and an older commit would bring back old records.
 */
export function hideFromGit(directory: string): void {
  const file = workspaceMetadataPath(directory, '.brelk/.gitignore');
  if (!existsSync(file)) replaceFileAtomic(file, '*\n');
}

/**
 * Removes what the creation has made, which is recognised by its mark. Everything else in the directory belongs to the
 * user and stays.
 */
export async function takeBackDirectory(entry: WorkspaceEntry): Promise<void> {
  const { path, directoryOwnership } = entry;
  const metadata = workspaceMetadataPath(path, '.brelk');
  if (existsSync(metadata)) await removeFirstRecords(metadata, entry);
  if (directoryOwnership !== 'external') removeIfEmpty(path);
}

async function removeFirstRecords(metadata: string, entry: WorkspaceEntry): Promise<void> {
  if (!isUnmarked(metadata)) {
    const records = readdirSync(metadata).filter((name) => name !== basename(MARKER) && !MARKER_LEFT_OVER.test(name));
    const mark = markIn(entry.path);
    const isOwn = isOwner(mark, ownerOf(entry)) && mark.hadRecords !== true;
    if (!isOwn || !records.every((name) => FIRST_RECORDS.test(name))) return;
    // The mark is removed last. Without it, nobody would know to whom the rest belongs.
    for (const name of records) await removeWhenFree(join(metadata, name));
  }
  for (const name of readdirSync(metadata)) await removeWhenFree(join(metadata, name));
  removeIfEmpty(metadata);
}

function removeIfEmpty(directory: string): void {
  try {
    rmdirSync(directory);
  } catch (error) {
    if (!['ENOENT', 'ENOTEMPTY', 'EEXIST'].includes(failureCode(error) ?? '')) throw error;
  }
}

/** Parent folders aren't created, because a missing one means that the disk isn't available. */
function makeDirectory(path: string): void {
  try {
    mkdirSync(path, { mode: 0o700 });
  } catch (error) {
    if (failureCode(error) !== 'EEXIST') throw error;
  }
}

/** Whether a creation stopped here before writing its mark. */
function isUnmarked(metadata: string): boolean {
  return readdirSync(metadata).every((name) => MARKER_LEFT_OVER.test(name));
}

function ownerOf({ path, workspaceId, creationRequestId, creationInputSha256, directoryOwnership }: WorkspaceEntry) {
  return {
    version: 1,
    workspace: toPosixPath(realpathSync(path)),
    parent: toPosixPath(realpathSync(dirname(path))),
    workspaceId,
    creationRequestId,
    creationInputSha256,
    ...(directoryOwnership && { directoryOwnership }),
  };
}

/** The parent's path isn't compared. It only says where the directory is, for use when it is deleted. */
function isOwner(
  found: Record<string, unknown>,
  { parent: _, ...owner }: { parent: string; [member: string]: unknown },
) {
  return Object.entries(owner).every(([name, value]) => found[name] === value);
}

/** Returns the manifest if the creation stopped between its last two steps. */
export function reservedManifest(
  directory: string,
  { workspaceId, directoryOwnership }: WorkspaceEntry,
): WorkspaceManifest | undefined {
  const file = workspaceMetadataPath(directory, WORKSPACE_MANIFEST);
  if (!existsSync(file)) return undefined;
  const { value: manifest } = parseWorkspaceManifestStructured(readFolderRecord(file, null));
  if (manifest?.id === workspaceId) return manifest;
  // These are the records of the workspace of which this folder is a copy.
  if (manifest && directoryOwnership === 'external') return undefined;
  throw conflict('metadata_corrupt', 'Incomplete workspace manifest is invalid.');
}

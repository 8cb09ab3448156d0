import { existsSync, lstatSync, mkdirSync, readdirSync, realpathSync, rmdirSync } from 'node:fs';
import { basename, dirname, join } from 'node:path';
import {
  parseWorkspaceManifestStructured,
  type WorkspaceEntry,
  type WorkspaceManifest,
} from '../../contracts/workspace.ts';
import { conflict, failureCode } from '../../node/failure.ts';
import { readJsonObject, writeJsonAtomic } from '../../node/json-storage.ts';
import { isSamePath, toPosixPath } from '../../node/path.ts';
import { removeWhenFree } from '../util/remove-when-free.ts';
import { WORKSPACE_MANIFEST, workspaceMetadataPath } from '../util/workspace-metadata.ts';

/** The directory of a workspace that is being created: made and marked, or taken back again. */

const MARKER = '.brelk/workspace-owner.json';
/** Of a write that didn't come to its end. */
const MARKER_LEFT_OVER = /^workspace-owner\.json\.[0-9a-f-]{36}\.tmp$/;
/** What else lies in the metadata before a workspace is open. */
const FIRST_RECORDS = /^(?:conversations|workspace\.json\.(?:orbanquel-lock|[0-9a-f-]{36}\.tmp))$/;

/**
 * Makes the reserved directory and marks it. One that is there already must carry the mark of this very request, or hold
 * nothing at all: then the host ended, or the disk was full, before the mark was written.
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
  else if (!isOwner(readJsonObject(marker), owner)) {
    throw conflict(
      'workspace_creation_incomplete',
      'Workspace creation is incomplete or its directory ownership is unconfirmed; inspect its recovery report.',
    );
  }
  return toPosixPath(realpathSync(path));
}

/**
 * Removes what the creation has made, known by its mark. What lies in the directory otherwise is the user's, and stays with
 * it.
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
    const isOwn = isOwner(readJsonObject(workspaceMetadataPath(entry.path, MARKER)), ownerOf(entry));
    if (!isOwn || !records.every((name) => FIRST_RECORDS.test(name))) return;
    // The mark goes last: without it the rest would be nobody's.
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

/** Without its parents: one that is missing now is on a disk that is away. */
function makeDirectory(path: string): void {
  try {
    mkdirSync(path, { mode: 0o700 });
  } catch (error) {
    if (failureCode(error) !== 'EEXIST') throw error;
  }
}

/** Made by a creation that didn't come to its mark. */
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

/** The parent's path plays no part: it is where the directory is, and only told for its deletion. */
function isOwner(
  found: Record<string, unknown>,
  { parent: _, ...owner }: { parent: string; [member: string]: unknown },
) {
  return Object.entries(owner).every(([name, value]) => found[name] === value);
}

/** Of a creation that stopped between its last two steps. */
export function reservedManifest(directory: string, { workspaceId }: WorkspaceEntry): WorkspaceManifest | undefined {
  const file = workspaceMetadataPath(directory, WORKSPACE_MANIFEST);
  if (!existsSync(file)) return undefined;
  const { value: manifest } = parseWorkspaceManifestStructured(readJsonObject(file));
  if (manifest?.id === workspaceId) return manifest;
  throw conflict('metadata_corrupt', 'Incomplete workspace manifest is invalid.');
}

import { constants, createReadStream, existsSync, readdirSync } from 'node:fs';
import { copyFile, mkdir } from 'node:fs/promises';
import { basename, dirname, join } from 'node:path';
import type { JsonRecord } from '../../contracts/common.ts';
import { hashFile } from '../../node/asset-integrity.ts';
import { failureCode } from '../../node/failure.ts';
import { readJsonObject, writeJsonAtomic } from '../../node/json-storage.ts';
import { renameWhenFree } from '../../node/rename-when-free.ts';
import { removeWhenFree } from '../util/remove-when-free.ts';
import { workspaceMetadataPath } from '../util/workspace-metadata.ts';
import { createStagingFolder } from './attachment-staging.ts';

/**
 * Copies what tools have made for a conversation in its workspace, such as the data of its maps, so that the
 * conversation still has it after a move. The workspace that it leaves keeps its own copy. The one that it enters keeps
 * whatever it already has under the same name.
 */

/**
 * Where a capability stores its results. Each result has a folder of its own, here `.brelk/signal-plans/<name>`:
 *
 *     export const SIGNAL_RESULTS: ResultKind = { records: '.brelk/signal-plans' };
 *
 * Results are copied once their kind is listed in `server-main`.
 */
export interface ResultKind {
  /** Contains a folder with a `manifest.json` for each result. Without that file there is no result. */
  records: string;
  /** Contains folders of the same names with the files that users see. */
  files?: string;
  /**
   * Returns the manifest for another workspace, which may already have the result. Returns nothing if there is nothing to
   * copy, and `STAYS` if something else has the result's place.
   */
  adapt?(
    manifest: JsonRecord,
    existing: JsonRecord | undefined,
    directory: string,
  ): Promise<object | undefined | typeof STAYS>;
}

export const STAYS = 'stays';

const MANIFEST = 'manifest.json';
const NAME = /[A-Za-z0-9][\w.-]*/g;
const MAXIMUM_NAME_LENGTH = 200;
/** A link leads out of the workspace, and no tool reads a damaged manifest. Results with either aren't copied. */
const UNUSABLE = new Set<string | undefined>(['workspace_identity_conflict', 'metadata_corrupt']);

/**
 * Copies the results that the history mentions. If this is interrupted, it can be repeated. Returns the titles of those
 * that stay where they are, because something else has their place.
 */
export async function copyResults(
  kinds: readonly ResultKind[],
  sourceDirectory: string,
  targetDirectory: string,
  historyFile: string,
): Promise<string[]> {
  const results = kinds.flatMap((kind) => resultNames(sourceDirectory, kind).map((name) => ({ kind, name })));
  const names = new Set(results.map(({ name }) => name));
  if (names.size === 0) return [];
  const stayed: string[] = [];
  const wanted = await namesIn(createReadStream(historyFile, 'utf8'), names);
  const staging = createStagingFolder(targetDirectory);
  try {
    // The loop also covers names that are added to the set meanwhile, because a clip needs the recording from which it
    // was cut.
    for (const wantedName of wanted) {
      for (const { kind, name } of results) {
        if (name !== wantedName) continue;
        const manifest = await copyResult(kind, name, { sourceDirectory, targetDirectory, staging, stayed });
        for (const other of await namesIn([JSON.stringify(manifest ?? {})], names)) wanted.add(other);
      }
    }
  } finally {
    await removeWhenFree(staging);
  }
  return stayed;
}

/** Returns the folders in a workspace with the result files that users see. */
export function resultFolders(kinds: readonly ResultKind[], directory: string): string[] {
  return kinds.flatMap((kind) => resultNames(directory, kind).map((name) => `${kind.files}/${name}`));
}

interface Journey {
  sourceDirectory: string;
  targetDirectory: string;
  staging: string;
  stayed: string[];
}

/** Copies a result and returns its manifest, or returns nothing if the result has to stay. */
async function copyResult(
  { records, files, adapt }: ResultKind,
  name: string,
  journey: Journey,
): Promise<JsonRecord | undefined> {
  const { sourceDirectory, targetDirectory } = journey;
  const record = `${records}/${name}`;
  const manifestPath = `${record}/${MANIFEST}`;
  try {
    const [manifest, existing] = [sourceDirectory, targetDirectory].map((directory) =>
      readJsonObject(workspaceMetadataPath(directory, manifestPath), undefined),
    );
    const unchanged = existing ? undefined : manifest;
    const adapted = adapt && manifest ? await adapt(manifest, existing, targetDirectory) : unchanged;
    const stay = () => {
      journey.stayed.push(typeof manifest?.title === 'string' ? manifest.title : name);
      return undefined;
    };
    if (adapted === STAYS) return stay();
    if (!adapted) return undefined;
    const shown = files === undefined ? [] : filesIn(sourceDirectory, `${files}/${name}`);
    const missing = shown.filter((path) => !existsSync(workspaceMetadataPath(targetDirectory, path)));
    for (const path of shown) {
      // A file that belongs to something else is never replaced.
      if (!missing.includes(path) && !(await isSameFile(path, journey))) return stay();
    }
    const hidden = filesIn(sourceDirectory, record).filter((path) => !basename(path).startsWith(MANIFEST));
    for (const path of [...missing, ...hidden]) await copyWhole(path, journey);
    // Only the manifest makes it a result, so it comes last. An unchanged manifest is copied byte for byte, because
    // evidence contains its digest.
    if (adapted === manifest) await copyWhole(manifestPath, journey);
    else writeJsonAtomic(workspaceMetadataPath(targetDirectory, manifestPath), adapted);
    return manifest;
  } catch (error) {
    if (UNUSABLE.has(failureCode(error))) return undefined;
    throw error;
  }
}

async function isSameFile(path: string, { sourceDirectory, targetDirectory }: Journey): Promise<boolean> {
  const digest = (directory: string) => hashFile(workspaceMetadataPath(directory, path));
  return (await digest(sourceDirectory)) === (await digest(targetDirectory));
}

async function copyWhole(path: string, { sourceDirectory, targetDirectory, staging }: Journey): Promise<void> {
  const staged = join(staging, basename(path));
  await copyFile(workspaceMetadataPath(sourceDirectory, path), staged, constants.COPYFILE_FICLONE);
  const target = workspaceMetadataPath(targetDirectory, path);
  await mkdir(dirname(target), { recursive: true });
  await renameWhenFree(staged, target);
}

/** Returns the names of a kind's results. Links that lead elsewhere are ignored. */
function resultNames(directory: string, { records }: ResultKind): string[] {
  return entriesIn(join(directory, records)).flatMap((entry) => (entry.isDirectory() ? [entry.name] : []));
}

function filesIn(directory: string, folder: string): string[] {
  const entries = entriesIn(workspaceMetadataPath(directory, folder));
  return entries.flatMap((entry) => (entry.isFile() ? [`${folder}/${entry.name}`] : []));
}

function entriesIn(folder: string) {
  return existsSync(folder) ? readdirSync(folder, { withFileTypes: true }) : [];
}

/** Returns those names that occur in the text, whose pieces may be split anywhere. */
async function namesIn(
  pieces: Iterable<string> | AsyncIterable<string>,
  names: ReadonlySet<string>,
): Promise<Set<string>> {
  const found = new Set<string>();
  let unfinished = '';
  for await (const piece of pieces) {
    const text = unfinished + piece;
    unfinished = '';
    for (const { 0: name, index } of text.matchAll(NAME)) {
      if (names.has(name)) found.add(name);
      else if (index + name.length === text.length && name.length < MAXIMUM_NAME_LENGTH) unfinished = name;
    }
  }
  return found;
}

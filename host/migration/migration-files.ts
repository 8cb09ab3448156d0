import { existsSync, lstatSync, readdirSync, type Stats, statSync } from 'node:fs';
import { hashFile } from '../../node/asset-integrity.ts';
import { conflict, type Failure } from '../../node/failure.ts';
import { type JsonForm, replaceFileAtomic } from '../../node/json-storage.ts';
import { sha256 } from '../../node/sha256.ts';
import { workspaceMetadataPath } from '../util/workspace-metadata.ts';

/**
 * The files that earlier versions kept in a workspace's `.brelk`, and the way in which a conversion proves that a file
 * is still the one on which it was planned.
 */

export const GEO_FOLDER = '.brelk/geo-interactions';
export const SAVED_PLANS = ['.brelk/resolved-session-plan.v3.json', '.brelk/resolved-session-plan.json'] as const;
export const OWNER_MARKER = '.brelk/workspace-owner.json';
export const ATTACHMENT_INDEX = '.brelk/attachments.json';
export const CITATION_REGISTRY = '.brelk/citations.json';
export const CANVAS_CONTEXTS = '.brelk/canvas-contexts.json';
export const TIMING_RECORDS = '.brelk/timing-metrics.v1.json';
export const GEO_MESSAGE_REFS = `${GEO_FOLDER}/message-refs.json`;

/** How the names of kept files end. */
export const EARLIER = '.earlier';

const SINGLE_FILES = [
  OWNER_MARKER,
  ATTACHMENT_INDEX,
  CITATION_REGISTRY,
  CANVAS_CONTEXTS,
  TIMING_RECORDS,
  GEO_MESSAGE_REFS,
];
/** Each folder contains one directory for each record, with the files named here in this order. */
const GEO_RECORDS = [
  { folder: 'contexts', directory: /^geoctx_[A-Za-z0-9_-]{12,64}$/, files: ['context.json', 'provenance.json'] },
  { folder: 'requests', directory: /^georeq_[A-Za-z0-9_-]{12,64}$/, files: ['request.json', 'response.json'] },
];

/** For a file without which a conversation would lack something that people have added to it. */
export function damagedMetadata(relative: string, cause?: unknown): Failure {
  return conflict(
    'metadata_corrupt',
    `${relative} of this folder is damaged. Restore it from a backup. Or rename it, and the conversations open without what it contains. Then retry.`,
    { cause },
  );
}

/** Keeps an earlier content of a file under a name of its own. */
export function keepBeside(file: string, content: Uint8Array): void {
  replaceFileAtomic(`${file}.${migrationBytesHash(content).slice(0, 8)}${EARLIER}`, content);
}

export interface FileVersion {
  bytes: number;
  /** The digest of the file's bytes, in lower-case hexadecimal. */
  sha256: string;
}

/** Returns the saved plan that counts: the newer of the two forms, if there is one. */
export function savedPlan(directory: string): string | undefined {
  return SAVED_PLANS.find((relative) => existsSync(workspaceMetadataPath(directory, relative)));
}

/** Returns the existing map records of earlier versions, folder by folder. Anything else among them isn't ours. */
export function geoRecordPaths(directory: string): string[] {
  return GEO_RECORDS.flatMap(({ folder, directory: name, files }) => {
    const parent = workspaceMetadataPath(directory, `${GEO_FOLDER}/${folder}`);
    if (!existsSync(parent)) return [];
    return readdirSync(parent, { withFileTypes: true })
      .filter((entry) => entry.isDirectory() && name.test(entry.name))
      .sort((first, second) => compareCodeUnits(first.name, second.name))
      .flatMap((entry) => files.map((file) => `${GEO_FOLDER}/${folder}/${entry.name}/${file}`))
      .filter((relative) => existsSync(workspaceMetadataPath(directory, relative)));
  });
}

/** Returns every file that a conversion of the directory reads, relative to the directory and sorted by name. */
export function legacyMetadataPaths(directory: string): string[] {
  const plan = savedPlan(directory);
  const singles = SINGLE_FILES.filter((relative) => existsSync(workspaceMetadataPath(directory, relative)));
  return [...(plan ? [plan] : []), ...singles, ...geoRecordPaths(directory)].sort(compareCodeUnits);
}

/** Throws if the file changes while it is being read. */
export async function migrationFileVersion(file: string): Promise<FileVersion> {
  const before = statSync(file);
  if (!before.isFile()) throw conflict('metadata_corrupt', 'Migration source is not a regular file.');
  const sha256 = await hashFile(file);
  if (!isSameVersion(before, statSync(file))) {
    throw conflict('migration_source_changed', 'Migration source changed while hashing.');
  }
  return { bytes: before.size, sha256 };
}

/** Returns the digest of a file, or null if there is none. */
export async function digestOf(file: string): Promise<string | null> {
  return lstatSync(file, { throwIfNoEntry: false }) ? (await migrationFileVersion(file)).sha256 : null;
}

export function isSameVersion(first: Stats, second: Stats): boolean {
  return (
    first.size === second.size &&
    first.mtimeMs === second.mtimeMs &&
    first.ino === second.ino &&
    first.dev === second.dev
  );
}

/** The size limit of the citation registry applies to the stored file, so it must contain no white space. */
export function migrationJsonForm(relative: string): JsonForm {
  return relative === CITATION_REGISTRY ? 'compact' : 'pretty';
}

/** Returns exactly the bytes that the JSON storage writes for a value. */
export function migrationJsonBytes(value: unknown, form: JsonForm = 'pretty'): Buffer {
  return Buffer.from(form === 'compact' ? JSON.stringify(value) : `${JSON.stringify(value, null, 2)}\n`, 'utf8');
}

export function migrationBytesHash(bytes: Uint8Array): string {
  return sha256(bytes);
}

export function compareCodeUnits(first: string, second: string): number {
  return first < second ? -1 : Number(first > second);
}

/** The order is the same on every machine and in every locale, because stored digests depend on it. */
const collator = new Intl.Collator('en');

export function compareSourcePaths(first: string, second: string): number {
  return collator.compare(first, second) || compareCodeUnits(first, second);
}

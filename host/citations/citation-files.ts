import type { Stats } from 'node:fs';
import { lstat, realpath, stat } from 'node:fs/promises';
import { join } from 'node:path';
import {
  type CitationFileContent,
  type CitationResourceErrorCode,
  citationRelativePath,
  type SourceVersion,
} from '../../contracts/citation.ts';
import type { ResolvedSessionPlan } from '../../contracts/session-plan.ts';
import { Failure, failureCode } from '../../node/failure.ts';
import { isWithin, relativePosixPath } from '../../node/path.ts';
import { FileDigests } from '../util/file-digests.ts';

/**
 * The files that a conversation may cite: those in its workspace, except the host's own, and those in its data and
 * knowledge assets. A cited file counts only as long as it is identical, byte for byte, to what was registered.
 */

/** Says where a conversation's files are. A live session has these members. */
export interface CitationScope {
  readonly cwd: string;
  readonly resolvedSessionPlan: {
    readonly assets: readonly Pick<ResolvedSessionPlan['assets'][number], 'id' | 'kind' | 'path'>[];
  };
}

export type CitationFileReference = Pick<CitationFileContent, 'scope' | 'assetId' | 'path'>;

export interface CitationFile {
  /** The real path. */
  resolved: string;
  stat: Stats;
}

/** How the workbench is told that a cited file can't be read. */
export interface CitationResourceFailure {
  code: CitationResourceErrorCode;
  status: number;
  error: string;
}

/** Enough for the assets of a large workspace, all of which a listing needs. */
const KNOWN_DIGESTS = 4_096;
const PRIVATE_METADATA =
  /^\.brelk\/(?:(?:conversations|migrations|geo-interactions|moving-[^/]*)(?:\/|$)|(?:workspace|workspace-owner|resolved-session-plan|resolved-session-plan\.v3|attachments|attachment-message-refs|citations|canvas-contexts|timing-metrics\.v1)\.json$)/;
const FAILURES: Record<string, readonly [CitationResourceErrorCode, number]> = {
  ENOENT: ['missing', 404],
  ENOTDIR: ['missing', 404],
  EACCES: ['forbidden', 403],
  EPERM: ['forbidden', 403],
  ECHANGED: ['content-changed', 409],
  EVERSION: ['view-mismatch', 409],
  ENOTSUP: ['unsupported', 415],
};

const digests = new FileDigests(KNOWN_DIGESTS);

/** Returns the SHA-256 digest of a file. Each version of the file is read only once. */
export function hashCitationFile(file: string): Promise<string> {
  return digests.of(file);
}

/** Whether a path in a workspace belongs to the host's own files. */
export function isPrivateMetadata(path: string): boolean {
  return PRIVATE_METADATA.test(path);
}

/** Throws with the file system's code if the file doesn't exist, and with EACCES if it may not be cited. */
export async function locateCitationFile(
  session: CitationScope,
  { scope, assetId, path }: CitationFileReference,
): Promise<CitationFile> {
  if (!citationRelativePath(path)) throw refusal('Citation path is invalid.');
  const isPrivate = (relative: string) => scope === 'session' && isPrivateMetadata(relative);
  if (isPrivate(path)) throw refusal('Private workspace metadata is not a citation source.');
  const root = scope === 'session' ? session.cwd : assetRoot(session, assetId);
  if (root === undefined) throw refusal('Citation asset is not authorized in this session.');

  const realRoot = await realpath(root);
  const file = join(realRoot, path);
  if ((await lstat(file)).isSymbolicLink()) throw refusal('Citation path is outside its authorized root.');
  const resolved = await realpath(file);
  const info = await stat(resolved);
  // A folder in the path may be a link, possibly into the private one.
  if (!isWithin(realRoot, resolved) || isPrivate(relativePosixPath(realRoot, resolved)) || !info.isFile()) {
    throw refusal('Citation source is not an authorized file.');
  }
  return { resolved, stat: info };
}

function assetRoot({ resolvedSessionPlan }: CitationScope, assetId: string | undefined): string | undefined {
  return resolvedSessionPlan.assets.find(({ id, kind }) => id === assetId && (kind === 'knowledge' || kind === 'data'))
    ?.path;
}

/**
 * Returns the file of a source after checking that it is the registered one. Only the digest counts, because a source
 * from an earlier version may lack the size.
 */
export async function verifyCitationFile(session: CitationScope, { content }: SourceVersion): Promise<CitationFile> {
  if (content.kind !== 'file') throw new Failure('Inline evidence has no original file.', { code: 'ENOTSUP' });
  const file = await locateCitationFile(session, content);
  if ((await hashCitationFile(file.resolved)) !== content.sha256) {
    throw new Failure('The cited version is unavailable: source content has changed.', { code: 'ECHANGED' });
  }
  return file;
}

export function citationResourceFailure(error: unknown): CitationResourceFailure {
  const [code, status] = FAILURES[failureCode(error) ?? ''] ?? ['read-failed', 500];
  return { code, status, error: error instanceof Error ? error.message : 'Citation resource cannot be read.' };
}

function refusal(message: string): Failure {
  return new Failure(message, { code: 'EACCES' });
}

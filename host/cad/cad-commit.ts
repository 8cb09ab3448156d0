import { mkdirSync, rmSync, statSync } from 'node:fs';
import { mkdir, open, readdir } from 'node:fs/promises';
import { dirname, extname, join } from 'node:path';
import {
  CAD_MAX_INPUT_BYTES,
  type CadDrawingManifest,
  type CadDrawingRef,
  type CadDrawRequest,
  type CadDrawResult,
  type CadRevision,
  type CadSourceRef,
  parseCadDrawingManifestStructured,
  parseCadDrawRequestStructured,
  parseCadDrawResultStructured,
} from '../../contracts/cad/cad.ts';
import { canonicalToolSchema } from '../../contracts/canonical-json.ts';
import { asRecord } from '../../contracts/common.ts';
import { diagnosticsMessage } from '../../contracts/diagnostic.ts';
import { CAD_DRAWING_PROTOCOL, CAD_DRAWING_VERSION } from '../../contracts/version.ts';
import { readJsonObject, writeJsonAtomic } from '../../node/json-storage.ts';
import { renameWhenFree, renameWhenFreeSync } from '../../node/rename-when-free.ts';
import { removeWhenFree } from '../util/remove-when-free.ts';
import { type CadDrawingStore, revisionOf, revisionPath } from './cad-drawing-store.ts';
import { type CadWorkspace, entryAt, jobArtifact, safePath, serviceError } from './cad-files.ts';

/**
 * Turns the engine's output into the next revision of a drawing. The manifest is the commit point: a revision exists
 * only once the manifest names it. A journal, written before the first file moves, later tells whether to confirm or
 * undo the commit.
 *
 * Large files are read before the decision, without blocking other work. The decision itself runs without a pause, so
 * that a commit and an undo never interfere with each other.
 */

export type CadRecovery =
  | { state: 'succeeded'; result: CadDrawResult }
  /** Nothing of the drawing is left. `wasUndone` is true if its commit had begun. */
  | { state: 'failed'; wasUndone: boolean }
  | { state: 'unknown' };

/** A file on its way from the engine's output to its final place. */
interface StagedFile {
  staged: string;
  path: string;
  sha256: string;
  bytes: number;
}

interface Journal {
  request: unknown;
  previous: unknown;
  manifest: CadDrawingManifest;
  result: CadDrawResult;
  drawing: CadDrawingRef;
  artifacts: Artifact[];
}

interface Artifact {
  path: string;
  sha256: string;
}

const JOBS_DIRECTORY = '.brelk/cad-jobs';
const JOURNAL = 'commit.json';
/** A journal gets this name when its files are removed again, so that the outcome of its operation is still known. */
const UNDONE_JOURNAL = 'undone.json';
const REVISION_NAME = /^r([0-9]+)\.(?:dxf|png|pdf)$/;
const REVISION_FILE = /^cad\/[A-Za-z0-9._-]+\/r[0-9]+\.(dxf|png|pdf)$/;
const MAXIMUM_SOURCES = 16;

export function jobDirectory(session: CadWorkspace, jobId: string): string {
  return safePath(session, `${JOBS_DIRECTORY}/${jobId}`, [], false);
}

export function hasJournal(directory: string): boolean {
  return entryAt(join(directory, JOURNAL)) !== undefined;
}

export class CadCommit {
  private readonly store: CadDrawingStore;

  constructor(store: CadDrawingStore) {
    this.store = store;
  }

  /** The drawing must be locked. If there is no journal afterwards, nothing has changed. */
  async commit(
    session: CadWorkspace,
    fileId: string,
    request: CadDrawRequest,
    previous: CadDrawingManifest | undefined,
    result: CadDrawResult,
    directory: string,
  ): Promise<CadDrawResult> {
    const drawing = expectedDrawing(fileId, request, result);
    const files = await this.stagedFiles(session, drawing, result, directory);
    const manifest = nextManifest(drawing, request, previous, result);
    const { ok, diagnostics } = parseCadDrawingManifestStructured(manifest);
    if (!ok) throw serviceError(diagnosticsMessage(diagnostics), 500, 'cad.manifest_invalid');

    const destinations = files.map(({ staged, path }) => ({ staged, target: safePath(session, path, [], false) }));
    if (destinations.some(({ target }) => entryAt(target))) throw outputExists();
    const artifacts = files.map(({ path, sha256 }): Artifact => ({ path, sha256 }));
    writeJsonAtomic(join(directory, JOURNAL), { request, previous: previous ?? null, manifest, result, artifacts });
    for (const { staged, target } of destinations) {
      if (entryAt(target)) throw outputExists();
      mkdirSync(dirname(target), { recursive: true });
      renameWhenFreeSync(staged, target);
    }
    writeJsonAtomic(this.store.manifestPath(session, fileId), manifest);
    return result;
  }

  private async stagedFiles(
    session: CadWorkspace,
    { path, sha256, bytes, fileId, revision }: CadDrawingRef,
    { preview }: CadDrawResult,
    directory: string,
  ): Promise<StagedFile[]> {
    const dxf = await this.stagedFile(directory, `r${revision}.dxf`, path);
    if (dxf.bytes !== bytes || dxf.sha256 !== sha256) {
      throw serviceError('CAD engine output failed checksum validation.', 502, 'cad.checksum');
    }
    if (entryAt(safePath(session, path, [], false))) {
      throw serviceError(`CAD revision already exists: ${path}`, 409, 'cad.file_exists');
    }
    if (!preview) return [dxf];
    if (preview.png !== revisionPath(fileId, revision, 'png')) {
      throw unexpected('CAD engine returned an unexpected preview path.');
    }
    const png = await this.stagedFile(directory, `r${revision}.png`, preview.png);
    if (png.bytes === 0) throw unexpected('CAD preview is empty.');
    if (preview.pdf === undefined) return [dxf, png];
    if (preview.pdf !== revisionPath(fileId, revision, 'pdf')) {
      throw unexpected('CAD engine returned an unexpected PDF path.');
    }
    const pdf = await this.stagedFile(directory, `r${revision}.pdf`, preview.pdf);
    if (pdf.bytes === 0) throw unexpected('CAD PDF preview is empty.');
    return [dxf, png, pdf];
  }

  /**
   * First makes sure that the file is on the disk. Otherwise a power cut could leave a manifest that names a missing
   * file.
   */
  private async stagedFile(directory: string, name: string, path: string): Promise<StagedFile> {
    const staged = jobArtifact(directory, name);
    const { size: bytes } = statSync(staged);
    // A revision that is too large to read again would make its drawing unusable.
    if (bytes > CAD_MAX_INPUT_BYTES) {
      throw serviceError(`CAD output exceeds ${CAD_MAX_INPUT_BYTES} bytes.`, 413, 'cad.too_large');
    }
    const file = await open(staged, 'r+');
    try {
      await file.sync();
    } finally {
      await file.close();
    }
    return { staged, path, sha256: await this.store.sha256(staged), bytes };
  }

  /** Returns the stored result after checking that its revision is still on the disk as it was committed. */
  async verifyCommitted(session: CadWorkspace, stored: unknown): Promise<CadDrawResult> {
    const { value: result } = parseCadDrawResultStructured(stored);
    if (!result?.ok || result.dryRun || !result.drawing) throw unknownResult('Unconfirmed CAD result.');
    const { fileId, revision, path, sha256, bytes } = result.drawing;
    const entry = revisionOf(this.store.readManifest(session, fileId), revision);
    const isListed = entry?.path === path && entry.sha256 === sha256 && entry.bytes === bytes;
    if (isListed && (await this.store.sha256(safePath(session, path, ['.dxf']))) === sha256) return result;
    throw unknownResult('CAD committed revision could not be verified.');
  }

  /** Finds out what became of an operation whose outcome wasn't recorded. An interrupted commit is undone. */
  async recover(session: CadWorkspace, operationId: string, request: unknown): Promise<CadRecovery> {
    const directory = jobDirectory(session, operationId);
    let wasUndone = entryAt(join(directory, UNDONE_JOURNAL)) !== undefined;
    if (hasJournal(directory)) {
      const journal = readJournal(directory);
      if (!journal || canonical(journal.request) !== canonical(request)) return { state: 'unknown' };
      const outcome = await this.settle(session, journal);
      if (outcome.state !== 'failed') return outcome;
      wasUndone = true;
    } else if (!wasUndone && !entryAt(directory) && this.mayBeCommitted(session, request)) {
      return { state: 'unknown' };
    }
    await removeWhenFree(directory);
    return { state: 'failed', wasUndone };
  }

  /**
   * Decides for an operation without a folder. Either it never began, or somebody removed the folder together with the
   * journal. Only if the drawing still lacks the revision is it certain that nothing was committed.
   */
  private mayBeCommitted(session: CadWorkspace, stored: unknown): boolean {
    const { value: request } = parseCadDrawRequestStructured(stored);
    if (!request?.fileId) return true;
    const revision = newRevision(request);
    return !request.dryRun && revisionOf(this.store.readManifest(session, request.fileId), revision) !== undefined;
  }

  /**
   * Clears the place of a drawing's next revision. Interrupted commits are undone. Other files are there if a folder was
   * passed on without its records: they get a folder beside the drawing's, where people can still open them. The drawing
   * must be locked.
   */
  async clearPlace(session: CadWorkspace, fileId: string, revision: number): Promise<void> {
    await this.clearInterrupted(session, fileId, revision);
    const folder = safePath(session, `cad/${fileId}`, [], false);
    if (!entryAt(folder)?.isDirectory()) return;
    const unrecorded = (await readdir(folder)).filter((name) => {
      const [, number] = REVISION_NAME.exec(name) ?? [];
      return number !== undefined && Number(number) >= revision;
    });
    if (unrecorded.length === 0) return;
    let aside = `${folder}-earlier`;
    for (let number = 2; entryAt(aside); number += 1) aside = `${folder}-earlier-${number}`;
    await mkdir(aside);
    for (const name of unrecorded) await renameWhenFree(join(folder, name), join(aside, name));
  }

  private async clearInterrupted(session: CadWorkspace, fileId: string, revision: number): Promise<void> {
    const isTaken = ['dxf', 'png', 'pdf'].some((extension) =>
      entryAt(safePath(session, revisionPath(fileId, revision, extension), [], false)),
    );
    const jobs = safePath(session, JOBS_DIRECTORY, [], false);
    if (!isTaken || !entryAt(jobs)) return;
    for (const name of await readdir(jobs)) {
      const directory = join(jobs, name);
      try {
        const journal = readJournal(directory);
        if (journal?.drawing.fileId !== fileId || journal.drawing.revision !== revision) continue;
        const { state } = await this.settle(session, journal);
        if (state === 'failed') await renameWhenFree(join(directory, JOURNAL), join(directory, UNDONE_JOURNAL));
      } catch {
        // Its files are set aside.
      }
    }
  }

  private async settle(session: CadWorkspace, journal: Journal): Promise<CadRecovery> {
    const { result, drawing, artifacts, manifest } = journal;
    if (revisionOf(this.store.readManifest(session, drawing.fileId), drawing.revision)) {
      const confirmed = await this.verifyCommitted(session, result);
      for (const { path, sha256 } of artifacts) {
        if ((await this.store.sha256(safePath(session, path))) !== sha256) return { state: 'unknown' };
      }
      return { state: 'succeeded', result: confirmed };
    }
    const isUnchanged = () =>
      canonical(this.store.readManifest(session, drawing.fileId) ?? null) === canonical(journal.previous);
    const isOwn = ({ path }: Artifact) =>
      REVISION_FILE.test(path) &&
      path === revisionPath(manifest.fileId, manifest.currentRevision, extname(path).slice(1));
    if (!isUnchanged() || !artifacts.every(isOwn)) return { state: 'unknown' };
    const targets = artifacts.map(({ path, sha256 }) => ({ target: safePath(session, path, [], false), sha256 }));
    for (const { target, sha256 } of targets) {
      if (entryAt(target) && (await this.store.sha256(target)) !== sha256) return { state: 'unknown' };
    }
    // Another commit may have replaced this one's files while they were being read.
    if (!isUnchanged()) return { state: 'unknown' };
    for (const { target } of targets) rmSync(target, { force: true });
    return { state: 'failed', wasUndone: true };
  }

  /** Called when the outcome of the operation has been recorded. */
  async finalize(session: CadWorkspace, operationId: string): Promise<void> {
    await removeWhenFree(jobDirectory(session, operationId));
  }
}

/** Returns nothing if the journal isn't valid. */
function readJournal(directory: string): Journal | undefined {
  if (!hasJournal(directory)) return undefined;
  const {
    request,
    previous,
    manifest: storedManifest,
    result: storedResult,
    artifacts,
  } = readJsonObject(join(directory, JOURNAL));
  const { value: result } = parseCadDrawResultStructured(storedResult);
  const { value: manifest } = parseCadDrawingManifestStructured(storedManifest);
  if (!result?.drawing || !manifest || !Array.isArray(artifacts)) return undefined;
  const read = artifacts.map((artifact: unknown) => {
    const { path, sha256 } = asRecord(artifact) ?? {};
    return typeof path === 'string' && typeof sha256 === 'string' ? { path, sha256 } : undefined;
  });
  const sound = read.filter((artifact) => artifact !== undefined);
  if (sound.length !== read.length) return undefined;
  return { request, previous, manifest, result, drawing: result.drawing, artifacts: sound };
}

function canonical(value: unknown): string | undefined {
  return canonicalToolSchema(value, 'data');
}

function expectedDrawing(fileId: string, request: CadDrawRequest, { drawing }: CadDrawResult): CadDrawingRef {
  if (!drawing) throw unexpected('CAD engine returned no drawing.');
  const revision = newRevision(request);
  if (drawing.fileId !== fileId || drawing.revision !== revision) {
    throw unexpected('CAD engine returned an unexpected fileId or revision.');
  }
  if (drawing.path !== revisionPath(fileId, revision)) {
    throw unexpected('CAD engine returned an unexpected drawing path.');
  }
  return drawing;
}

function newRevision(request: CadDrawRequest): number {
  return isNewRevision(request) ? request.baseRevision + 1 : 1;
}

/** Whether a request continues an existing drawing. */
export function isNewRevision(
  request: CadDrawRequest,
): request is Extract<CadDrawRequest, { kind: 'edit' | 'commit-candidate' }> {
  return request.kind === 'edit' || request.kind === 'commit-candidate';
}

function nextManifest(
  { fileId, revision, path, sha256, bytes, units }: CadDrawingRef,
  request: CadDrawRequest,
  previous: CadDrawingManifest | undefined,
  { plan, sourceRefs }: CadDrawResult,
): CadDrawingManifest {
  const now = new Date().toISOString();
  const parent = previous?.revisions.at(-1);
  const entry: CadRevision = {
    revision,
    path,
    sha256,
    bytes,
    units,
    ...(parent && { parentSha256: parent.sha256 }),
    ...(plan && { operationCount: plan.operationCount }),
    createdAt: now,
  };
  const isFromGeoJson = request.kind === 'from-geojson';
  const sourceCrs = isFromGeoJson ? request.sourceCrs : previous?.sourceCrs;
  const target = isFromGeoJson ? request.target : previous?.target;
  const sources = nextSources(request, previous?.sourceRefs, sourceRefs);
  return {
    protocol: CAD_DRAWING_PROTOCOL,
    version: CAD_DRAWING_VERSION,
    drawingId: fileId,
    fileId,
    title: previous?.title ?? ('title' in request ? request.title : undefined) ?? fileId,
    currentRevision: revision,
    revisions: [...(previous?.revisions ?? []), entry],
    units,
    ...(sourceCrs !== undefined && { sourceCrs }),
    ...(target && { target }),
    ...(sources && { sourceRefs: sources }),
    createdAt: previous?.createdAt ?? now,
    updatedAt: now,
  };
}

/**
 * Returns the files from which the next revision is made. A candidate adds its own file to the earlier ones, and a path
 * that is already listed keeps its place.
 */
function nextSources(
  { kind }: CadDrawRequest,
  earlier: CadSourceRef[] | undefined,
  added: CadSourceRef[] | undefined,
): CadSourceRef[] | undefined {
  const sources = kind === 'commit-candidate' ? [...(earlier ?? []), ...(added ?? [])] : (added ?? earlier ?? []);
  const distinct =
    kind === 'commit-candidate' ? [...new Map(sources.map((source) => [source.path, source])).values()] : sources;
  const [first] = distinct;
  if (!first) return undefined;
  return distinct.length > MAXIMUM_SOURCES ? [first, ...distinct.slice(1 - MAXIMUM_SOURCES)] : distinct;
}

function unexpected(message: string): Error {
  return serviceError(message, 502, 'cad.engine_result');
}

function outputExists(): Error {
  return serviceError('CAD output already exists.', 409, 'cad.file_exists');
}

function unknownResult(message: string): Error {
  return serviceError(message, 409, 'cad_result_unknown');
}

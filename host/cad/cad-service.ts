/*
 * Coordinates the engine, the stored drawings and the commits behind each drawing tool. Requests
 * are parsed and resolved to a file first, then the engine works in a job folder of its own, and
 * its output is parsed and checked against file digests before it is used. Draws and openings of
 * one drawing share a lock, whereas inspecting and verifying take none and rely on comparing
 * digests. Summaries found on the way are remembered by digest, so that a later opening can do
 * without the engine.
 */
import { randomBytes } from 'node:crypto';
import { mkdir } from 'node:fs/promises';
import { dirname } from 'node:path';
import {
  type CadDiagnostic,
  type CadDrawingManifest,
  type CadDrawResult,
  type CadInspectResult,
  type CadInspectSummary,
  type CadPreviewOptions,
  type CadVerifyResult,
  parseCadDrawResultStructured,
  parseCadInspectRequestStructured,
  parseCadInspectResultStructured,
  parseCadVerifyRequestStructured,
  parseCadVerifyResultStructured,
} from '../../contracts/cad/cad.ts';
import type { CanvasPresentation, PresentedResource } from '../../contracts/canvas.ts';
import { asRecord, type JsonRecord } from '../../contracts/common.ts';
import { accepted, type ContractDiagnostic, diagnosticsMessage } from '../../contracts/diagnostic.ts';
import { present } from '../../contracts/parser-kit.ts';
import { logHostError } from '../../node/diagnostic-log.ts';
import { failureCode } from '../../node/failure.ts';
import { KeyedQueue } from '../../node/keyed-queue.ts';
import { renameWhenFree } from '../../node/rename-when-free.ts';
import type { ResolvedExecutable } from '../../node/resolved-executable.ts';
import { sha256 } from '../../node/sha256.ts';
import type { CadHealth } from '../health.ts';
import { dispatchExecution, withMarks } from '../util/execution-records.ts';
import { removeWhenFree } from '../util/remove-when-free.ts';
import { CadCommit, type CadRecovery, hasJournal, isNewRevision, jobDirectory } from './cad-commit.ts';
import { CadDrawingStore, sourcePathOf } from './cad-drawing-store.ts';
import { CadEngine, type CadEngineAction } from './cad-engine.ts';
import { type CadWorkspace, entryAt, jobArtifact, safePath, serviceError } from './cad-files.ts';
import { CadOpening, isEdited, isRenamed } from './cad-opening.ts';
import { cadPresentation, type ShownSummary } from './cad-presentation.ts';
import {
  CadRequests,
  type CadSession,
  type InspectContexts,
  onlySelected,
  type PreparedCadRequest,
  type PreparedDraw,
  requestBody,
} from './cad-requests.ts';

/**
 * What an agent can do with the drawings in its workspace: inspect them, verify them and make their next revision. A
 * draw either adds a complete revision or leaves the drawing as it was, and it says which. If two draws start from the
 * same revision, at most one wins.
 */

/** The code of a draw that was stopped by the user, by the agent or because the conversation ended. */
export const CANCELLED = 'cad_cancelled';
/**
 * The id becomes the name of a job folder, so nothing but this exact form may pass.
 */
const OPERATION_ID = /^cad_[a-f0-9]{32}$/;
/**
 * The id of a drawing can't contain @, so the split is unambiguous: cad:plan@r3 gives plan and 3,
 * and cad:plan gives plan without a revision.
 */
const VIEW_ID = /^cad:([A-Za-z0-9][A-Za-z0-9._-]{0,63})(?:@r([0-9]+))?$/;
const MAXIMUM_SUMMARIES = 200;

/**
 * The locks and summaries live in memory, so draws take turns only if they go through the same
 * instance.
 */
export class CadService {
  private readonly engine: CadEngine;
  private readonly store = new CadDrawingStore();
  /**
   * Fields are initialised from top to bottom, so the store must stay above this line.
   */
  private readonly commits = new CadCommit(this.store);
  private readonly requests: CadRequests;
  private readonly locks = new KeyedQueue();
  /** Summaries by the digest of the drawing, because the engine needs many seconds to read a large one. */
  private readonly summaries = new Map<string, ShownSummary>();
  /**
   * The store and the commits are read at once, but the functions run only when a drawing is
   * opened. That is why they may use the engine and the requests, which the constructor sets after
   * this field.
   */
  private readonly opening = new CadOpening({
    store: this.store,
    commits: this.commits,
    read: (session, path, signal) => this.readSound(session, path, signal),
    // The digest stands for the content, so a copy of a known drawing under another path is also
    // found here.
    summary: async (session, { path, sha256 }, signal) =>
      this.summaries.get(sha256) ?? (await this.inspect(session, { path }, signal)).summary,
    // Uses the same key as a draw, so opening a drawing and drawing its next revision can't
    // overlap.
    withLock: (session, fileId, work, signal) => this.withLock(lockKey(session, fileId), work, signal),
  });

  constructor(python: ResolvedExecutable, scriptPath: string, inspectContexts?: InspectContexts) {
    this.engine = new CadEngine(python, scriptPath);
    this.requests = new CadRequests(this.store, inspectContexts);
  }

  get activeCount(): number {
    return this.engine.activeCount;
  }

  terminateAll(): Promise<void> {
    return this.engine.terminateAll();
  }

  health(): Promise<CadHealth> {
    return this.engine.health();
  }

  /**
   * Resolves the request to one file, lets the engine read it and returns the findings only if the
   * file still has the content that the engine read. For a drawing named by id or by selection,
   * the file must also match a stored revision.
   */
  async inspect(session: CadSession, body: JsonRecord, signal?: AbortSignal): Promise<CadInspectResult> {
    const { contextId, ...members } = requestBody(body);
    if (contextId !== undefined && typeof contextId !== 'string') {
      throw serviceError('CAD contextId must be a string.');
    }
    const attached = contextId === undefined ? undefined : await this.requests.attachedSelection(session, contextId);
    // With a selection, onlySelected swaps the fileId for the path of the attached file. The id
    // then comes from the selection again further down.
    const parsed = parseCadInspectRequestStructured(attached ? onlySelected(members, attached) : members);
    const { fileId: named, ...request } = accepted(parsed, refusal(400));
    const { relativePath, absolutePath } = await this.store.resolveInput(session, { ...request, fileId: named });
    // The selected handles narrow the inspection only if the request brings no selector of its
    // own.
    const handles = attached?.handles.length && !request.selector ? attached.handles : undefined;
    const engineRequest = { ...request, path: relativePath, ...present({ selectionHandles: handles }) };
    const inspected = await this.inJob(session, async (directory) =>
      accepted(
        parseCadInspectResultStructured(await this.runEngine(session, directory, 'inspect', engineRequest, signal)),
        refusal(422),
      ),
    );
    // Handles that are missing from the selection are reported but don't stop the inspection,
    // because only a finding with severity error does.
    const notice = attached?.notice && {
      code: 'cad.missing_handles',
      severity: 'warning' as const,
      message: attached.notice,
    };
    const result = { ...inspected, warnings: [...(notice ? [notice] : []), ...inspected.warnings] };
    const { summary, warnings } = result;
    if (warnings.some(({ severity }) => severity === 'error')) {
      throw serviceError('CAD input could not be inspected.', 422, 'cad.invalid_input');
    }
    const { sha256 } = summary;
    // The engine reports the digest of what it read. If the file differs by now, the findings
    // describe content that is no longer there, and they must not be remembered or returned.
    if (sha256 === undefined || (await this.store.sha256(absolutePath)) !== sha256) {
      throw serviceError('The drawing was saved while it was being opened. Open it again.', 409, 'cad.checksum');
    }
    this.remember(sha256, summary);

    const fileId = attached?.fileId ?? named;
    // A file that was given only by its path belongs to no known drawing, so the comparison with a
    // revision is left out.
    if (fileId === undefined) return result;
    const manifest = this.store.readManifest(session, fileId);
    const entry = manifest?.revisions.find(({ path }) => path === relativePath);
    // This also refuses a missing manifest and a path that no revision has, since the entry is
    // undefined then.
    if (entry?.sha256 !== sha256) {
      throw serviceError('CAD inspection differs from its stored revision.', 409, 'cad.checksum');
    }
    const origin = present({ sourceCrs: manifest?.sourceCrs, target: manifest?.target });
    return { ...result, drawing: { fileId, revision: entry.revision, sha256, ...origin } };
  }

  async verify(session: CadSession, body: JsonRecord, signal?: AbortSignal): Promise<CadVerifyResult> {
    const { fileId, ...request } = accepted(parseCadVerifyRequestStructured(requestBody(body)), refusal(400));
    const { relativePath, absolutePath } = await this.store.resolveInput(session, { ...request, fileId });
    const sha256 = await this.store.sha256(absolutePath);
    // The digest is taken before the engine starts, and the names of the previews derive from it.
    // Verifying the same content with the same options therefore replaces the same two files.
    const key = previewKey(sha256, request.previewOptions);
    const engineRequest = { ...request, path: relativePath, _previewKey: key };
    return this.inJob(session, async (directory) => {
      const output = await this.runEngine(session, directory, 'verify', engineRequest, signal);
      const result = accepted(parseCadVerifyResultStructured(output), refusal(422));
      // Without this second digest, previews of changed content could be published under the key
      // of the old content.
      if ((await this.store.sha256(absolutePath)) !== sha256) {
        throw serviceError('CAD input changed during verification.', 409, 'cad.checksum');
      }
      if (!result.preview) return result;
      for (const format of ['png', 'pdf'] as const) {
        const path = `cad/previews/${key}.${format}`;
        // The engine has to report exactly the paths that follow from the key, for both formats.
        // The host moves the files itself and never takes a target from the output.
        if (result.preview[format] !== path) {
          throw serviceError('CAD preview path differs.', 502, 'cad.engine_result');
        }
        const preview = jobArtifact(directory, `preview.${format}`);
        if (!entryAt(preview)?.size) throw serviceError('CAD preview is empty.', 502);
        const target = safePath(session, path, [], false);
        await mkdir(dirname(target), { recursive: true });
        // The previews must leave the job folder here, because inJob discards it as soon as this
        // work ends.
        await renameWhenFree(preview, target);
      }
      return result;
    });
  }

  /** Decides which file a draw starts from and which drawing it makes. Nothing is changed yet. */
  prepare(session: CadSession, body: JsonRecord): Promise<PreparedDraw> {
    return this.requests.prepare(session, body);
  }

  /**
   * Draws and commits. Every failure says whether anything may have been committed. The folder of a committed operation
   * stays until `finalize`, so that the outcome can still be found if the host ends before recording it.
   */
  draw(
    session: CadSession,
    body: JsonRecord,
    signal?: AbortSignal,
    operationId?: string,
    expectedInputSha256?: string,
  ): Promise<CadDrawResult> {
    // Preparation, waiting for the lock and creating the folder all come before begun, so a
    // failure in them counts as one before the draw started.
    return dispatchExecution(async (begun) => {
      const { request, inputSha256 } = await this.requests.prepare(session, body);
      // The caller may have prepared the request earlier and recorded its digest. Preparing again
      // and comparing reveals a source that was changed in the meantime.
      if (expectedInputSha256 !== undefined && expectedInputSha256 !== inputSha256) {
        throw serviceError('CAD input changed before execution.', 409, 'cad.checksum');
      }
      const { fileId } = request;
      const work = async () => {
        // The request was prepared outside the lock, so another draw may have committed during the
        // wait. The manifest is therefore read again here.
        const previous = this.currentManifest(session, request);
        // The next revision is 1 for a new drawing and, for example, 4 if the current one is 3.
        await this.commits.clearPlace(session, fileId, (previous?.currentRevision ?? 0) + 1);
        const directory = await this.createJob(session, operationId);
        begun();
        return this.drawInJob(
          session,
          { request, inputSha256 },
          previous,
          directory,
          operationId !== undefined,
          signal,
        );
      };
      return this.withLock(lockKey(session, fileId), work, signal);
    });
  }

  /**
   * Returns undefined for a drawing that is yet to be made, and the manifest for a further
   * revision. If a request is based on r3 and another draw has already made r4, it is refused with
   * 409.
   */
  private currentManifest(session: CadSession, request: PreparedCadRequest): CadDrawingManifest | undefined {
    const { fileId } = request;
    const manifest = this.store.readManifest(session, fileId);
    if (!isNewRevision(request)) {
      if (!manifest) return undefined;
      throw serviceError(`CAD fileId already exists: ${fileId}`, 409, 'cad.file_exists');
    }
    if (!manifest) throw serviceError(`CAD drawing not found: ${fileId}`, 404, 'cad.not_found');
    const { currentRevision } = manifest;
    if (currentRevision === request.baseRevision) return manifest;
    const message = `CAD revision mismatch: current r${currentRevision}, request r${request.baseRevision}`;
    throw serviceError(message, 409, 'cad.revision_mismatch');
  }

  private async drawInJob(
    session: CadSession,
    { request, inputSha256 }: PreparedDraw,
    previous: CadDrawingManifest | undefined,
    directory: string,
    isRecorded: boolean,
    signal: AbortSignal | undefined,
  ): Promise<CadDrawResult> {
    // Decides in the finally block whether the folder stays. It starts as false, so a refused
    // result or a dry run leaves no folder behind.
    let isKept = false;
    try {
      const output = await this.runEngine(session, directory, 'draw', request, signal);
      const drawn = accepted(parseCadDrawResultStructured(output), refusal(422));
      // Only an import can miss an edited drawing under a former name, as the other kinds don't
      // make a drawing from an existing DXF file.
      const earlier = request.kind === 'import' ? await this.editedEarlier(session, inputSha256) : [];
      const result = { ...drawn, warnings: [...earlier, ...drawn.warnings] };
      if (!result.ok || result.dryRun) return result;
      // The engine may have run for long, so the base revision and the source are checked once
      // more right before the commit.
      if ((await this.requests.inputDigest(session, request)) !== inputSha256) {
        throw serviceError('CAD input changed during execution.', 409, 'cad.checksum');
      }
      await this.commits.commit(session, request.fileId, request, previous, result, directory);
      // Only a recorded operation has an id with which finalize can be called later. Without one,
      // the folder would never be removed, so it goes at once.
      isKept = isRecorded;
      return { ...result, canvas: this.committedView(session, request, result) };
    } catch (error) {
      // From now on, only the journal or the end of the engine can tell whether anything was committed.
      isKept = failureCode(error) === 'process_stop_unconfirmed' || hasJournal(directory);
      // A kept folder means that a commit may have happened, so the error must not claim
      // otherwise. Without a journal and with the engine known to have stopped, nothing was
      // committed.
      const marks = isKept ? { commit: 'unknown', phase: 'commit' } : { commit: 'not_committed', phase: 'execution' };
      // The error's own code comes first. An aborted signal only explains an error that has none,
      // so a checksum conflict remains one even if the user cancels at that moment.
      const code = failureCode(error) ?? (signal?.aborted ? CANCELLED : undefined);
      throw withMarks(error, { ...marks, ...present({ code }) });
    } finally {
      if (!isKept) await discard(directory);
    }
  }

  /** Names the drawings that were made from a file with this content and edited before it got another name. */
  private async editedEarlier(session: CadSession, sha256: string): Promise<CadDiagnostic[]> {
    // Both conditions are needed: a renamed drawing without edits loses nothing if its file is
    // imported again.
    const drawings = await this.store.find(
      session,
      (manifest) => isEdited(manifest) && isRenamed(session, manifest, sha256),
    );
    return drawings.map(({ fileId, currentRevision }) => {
      const found = `${fileId}, revision ${currentRevision}, was made from this file under its former name and edited.`;
      return {
        code: 'cad.edited',
        severity: 'warning',
        message: `${found} To keep these edits, go on with that drawing.`,
      };
    });
  }

  private committedView(
    session: CadSession,
    request: PreparedCadRequest,
    { drawing, preview }: CadDrawResult,
  ): CanvasPresentation {
    // Read after the commit, so that the view shows the revision that was just added.
    const manifest = this.store.readManifest(session, request.fileId);
    if (!manifest) throw serviceError(`CAD manifest not found: ${request.fileId}`, 404, 'cad.not_found');
    // The engine has already described this revision, so opening it later needs no inspection
    // while the entry lasts.
    if (drawing) this.remember(drawing.sha256, drawing);
    return cadPresentation(manifest, drawing, isNewRevision(request) ? 'update' : 'present', preview);
  }

  /** Opens a DXF file in the workspace on the canvas. */
  present(session: CadSession, input: JsonRecord, signal?: AbortSignal): Promise<PresentedResource> {
    // If the input has no resource record, both members are undefined and the next check refuses
    // the call.
    const { scope, path } = asRecord(input.resource) ?? {};
    if (scope !== 'session-file' || typeof path !== 'string') {
      throw serviceError('CAD requires a session DXF resource.');
    }
    const file = sourcePathOf(session, safePath(session, path, ['.dxf']));
    return this.opening.open(session, file, typeof input.title === 'string' ? input.title : '', signal);
  }

  /**
   * Stricter than inspect, which returns an audit finding as a mere warning. A drawing with such a
   * finding isn't opened.
   */
  private async readSound(
    session: CadSession,
    path: string,
    signal: AbortSignal | undefined,
  ): Promise<CadInspectSummary> {
    const { summary, warnings } = await this.inspect(session, { path }, signal);
    if (!warnings.some(({ code }) => code === 'cad.audit')) return summary;
    throw serviceError(
      'The drawing is damaged. Repair it in your CAD program, for example with its audit, and save it again.',
      422,
    );
  }

  private remember(sha256: string, summary: ShownSummary): void {
    // A Map yields its keys in the order of insertion, so the first is the oldest. With 200
    // entries, that one goes before the next is added. Looking up a summary doesn't renew its
    // place.
    const [oldest] = this.summaries.keys();
    if (this.summaries.size >= MAXIMUM_SUMMARIES && oldest !== undefined) this.summaries.delete(oldest);
    this.summaries.set(sha256, summary);
  }

  /** Returns what a drawing's view shows now, or nothing if the id isn't that of such a view. */
  async resolvePresentation(session: CadWorkspace, viewId: string): Promise<CanvasPresentation | undefined> {
    // An id of another form gives an empty array here, so fileId is undefined and the caller gets
    // nothing instead of an error.
    const [, fileId, digits] = VIEW_ID.exec(viewId) ?? [];
    const manifest = fileId === undefined ? undefined : this.store.readManifest(session, fileId);
    if (!manifest) return undefined;
    const revision = digits === undefined ? undefined : Number(digits);
    // The returned path isn't needed. The call is awaited so that a revision that can't be
    // resolved fails here instead of being shown.
    await this.store.resolveInput(session, { fileId: manifest.fileId, ...present({ revision }) });
    // No summary is passed, so the units come from the stored revision or the manifest, and the
    // counts are left out.
    return cadPresentation(manifest, undefined, 'present', undefined, revision);
  }

  verifyCommitted(session: CadWorkspace, result: unknown): Promise<CadDrawResult> {
    return this.commits.verifyCommitted(session, result);
  }

  /**
   * Settles a draw whose outcome wasn't recorded, by the same operation id that named its job
   * folder. No lock is taken here.
   */
  recover(session: CadWorkspace, operationId: string, request: unknown): Promise<CadRecovery> {
    return this.commits.recover(session, operationId, request);
  }

  finalize(session: CadWorkspace, operationId: string): Promise<void> {
    return this.commits.finalize(session, operationId);
  }

  /**
   * Runs the work on one drawing in turn. Work that is cancelled while it waits stops waiting at once and never runs.
   */
  async withLock<Result>(key: string, work: () => Promise<Result>, signal?: AbortSignal): Promise<Result> {
    // The Promise constructor runs its function at once, so this placeholder is replaced before
    // anything can call it.
    let giveUp = () => {};
    const cancelled = new Promise<never>((_, reject) => {
      giveUp = () => reject(serviceError('CAD cancelled before dispatch.', 409, CANCELLED));
    });
    signal?.addEventListener('abort', giveUp);
    // A signal that was aborted earlier sends no further event, so the listener alone would miss
    // it.
    if (signal?.aborted) giveUp();
    const turn = this.locks.run(key, () => {
      // From its turn on, the work deals with the signal itself. If the listener stayed, the
      // caller could be told that the work was cancelled before dispatch while it was still
      // running.
      signal?.removeEventListener('abort', giveUp);
      return signal?.aborted ? cancelled : work();
    });
    // The caller of cancelled work is released at once, but its place in the queue remains until
    // its turn comes and passes without work. If nothing is cancelled, the second promise never
    // settles and the turn decides.
    return Promise.race([turn, cancelled]);
  }

  async createJob(session: CadWorkspace, operationId?: string): Promise<string> {
    if (operationId !== undefined && !OPERATION_ID.test(operationId)) throw serviceError('Invalid CAD operation ID.');
    // The second underscore keeps a generated id from ever matching the form of an operation id,
    // so a temporary job can't be taken for a recorded one.
    const jobId = operationId ?? `cad_${Date.now().toString(36)}_${randomBytes(5).toString('hex')}`;
    const directory = jobDirectory(session, jobId);
    // An existing folder is no error. The mode gives access to the owner alone.
    await mkdir(directory, { recursive: true, mode: 0o700 });
    return directory;
  }

  private async inJob<Result>(session: CadWorkspace, work: (directory: string) => Promise<Result>): Promise<Result> {
    const directory = await this.createJob(session);
    try {
      // The await matters: without it, the finally block would remove the folder while the work
      // was still using it.
      return await work(directory);
    } finally {
      await discard(directory);
    }
  }

  runEngine(
    session: CadWorkspace,
    directory: string,
    action: CadEngineAction,
    request: object,
    signal?: AbortSignal,
  ): Promise<unknown> {
    return this.engine.run(session, directory, action, request, signal);
  }
}

/**
 * Returns the function that accepted calls with the findings. Here, 400 stands for a bad request
 * and 422 for engine output that doesn't fit the contract.
 */
function refusal(status: number) {
  return (findings: readonly ContractDiagnostic[]) => serviceError(diagnosticsMessage(findings), status);
}

/**
 * The workspace is part of the key, so equal drawing ids in two workspaces don't wait for each
 * other.
 */
function lockKey({ cwd }: CadWorkspace, fileId: string): string {
  return `${cwd}:${fileId}`;
}

function previewKey(drawing: string, options: CadPreviewOptions | undefined): string {
  // Without options the key is the digest itself; with them, 16 hex digits of their own digest
  // follow after an underscore. The JSON text depends on the order of the members, so the same
  // options in another order give another key.
  return options ? `${drawing}_${sha256(JSON.stringify(options)).slice(0, 16)}` : drawing;
}

/** If the folder can't be removed, that doesn't change the outcome of the work. */
async function discard(directory: string): Promise<void> {
  // Callers discard in a finally block, where a thrown error would replace the result or the
  // actual failure. It is therefore logged.
  await removeWhenFree(directory).catch((error) => logHostError('cad_job_cleanup_failed', error, { directory }));
}

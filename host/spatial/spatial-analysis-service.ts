/*
 * Runs a Python script on prepared input files and publishes its answer by writing a manifest as
 * the last essential step. A caller gets a request from `prepare`, keeps it without its absolute
 * paths and hands it back to `analyze`, which prepares the request again and compares the two.
 * While the script runs and its answer is checked, an `AnalysisRun` records how far the work has
 * come. The error handling in `analyze` reads it to decide whether to remove the folders and
 * whether the outcome is known. The path, output and request checks are exported, so that a stored
 * result can later be confirmed by the same rules.
 */
import { statSync } from 'node:fs';
import { mkdir, writeFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { canonicalToolSchema } from '../../contracts/canonical-json.ts';
import type { JsonRecord } from '../../contracts/common.ts';
import { diagnosticsMessage } from '../../contracts/diagnostic.ts';
import { parseSpatialAnalysisResultStructured, type SpatialAnalysisResult } from '../../contracts/spatial.ts';
import { hashFile, isFile } from '../../node/asset-integrity.ts';
import { logHostError } from '../../node/diagnostic-log.ts';
import { conflict, Failure, failureCode } from '../../node/failure.ts';
import { writeJsonAtomic } from '../../node/json-storage.ts';
import type { ResolvedExecutable } from '../../node/resolved-executable.ts';
import { PythonRunner } from '../processes/python-runner.ts';
import type { ResultKind } from '../sessions/result-copies.ts';
import { withMarks } from '../util/execution-records.ts';
import { removeWhenFree } from '../util/remove-when-free.ts';
import { workspaceMetadataPath } from '../util/workspace-metadata.ts';
import {
  MAXIMUM_FEATURES,
  MAXIMUM_FILE_BYTES,
  type PreparedInput,
  prepareSpatialRequest,
  readCollection,
  type SpatialRequest,
  withoutPaths,
} from './spatial-request.ts';

/**
 * Runs a spatial analysis of files in a workspace. Its manifest is the commit: if it exists, there is a result that
 * fits its inputs. If it doesn't, nothing of the analysis is left, unless the outcome is uncertain.
 */

export const SPATIAL_RESULTS = {
  records: '.brelk/spatial-results',
  files: 'analysis/spatial',
} satisfies ResultKind;

/**
 * `SpatialInvocations` takes an error with this code as a cancellation even if its own signal
 * wasn't aborted.
 */
export const CANCELLED = 'spatial_cancelled';

export interface SpatialWorkspace {
  readonly cwd: string;
}

export class SpatialAnalysisService {
  private readonly runner: PythonRunner;
  private readonly scriptPath: string;

  constructor(executable: ResolvedExecutable, scriptPath: string) {
    this.runner = new PythonRunner(executable);
    this.scriptPath = scriptPath;
  }

  get activeCount(): number {
    return this.runner.activeCount;
  }

  terminateAll(): Promise<void> {
    return this.runner.terminateAll();
  }

  /**
   * Reads and hashes the inputs but creates nothing in the workspace. The request still contains
   * absolute paths, so it has to go through `withoutPaths` before it is stored or compared.
   */
  prepare({ cwd }: SpatialWorkspace, body: JsonRecord): Promise<SpatialRequest<PreparedInput>> {
    return prepareSpatialRequest(cwd, body);
  }

  /** `expected` is the request as it was reserved. If the files have changed since, nothing runs. */
  async analyze(
    { cwd }: SpatialWorkspace,
    body: JsonRecord,
    signal: AbortSignal,
    analysisId: string,
    expected: SpatialRequest,
  ): Promise<SpatialAnalysisResult> {
    // Marks both exits before the run, so that the caller knows that no folder was created and no
    // script started.
    const notStarted = { phase: 'validation', commit: 'not_started' };
    if (signal.aborted) {
      throw new Failure('Analysis cancelled before execution', { code: CANCELLED, ...notStarted });
    }
    // The files may have been edited since the reservation, so they are hashed again. Any changed
    // content gives another digest and ends in the conflict below.
    const request = await prepareSpatialRequest(cwd, body);
    if (!isSameRequest(withoutPaths(request), expected)) {
      throw conflict('spatial_operation_conflict', 'Spatial input changed before dispatch', notStarted);
    }
    // `execute` changes this object as it proceeds, because the catch block must know how far it
    // came. If the output paths are refused, `folders` is still empty and nothing is removed.
    const run: AnalysisRun = { cwd, analysisId, request, signal, phase: 'execution', folders: [] };
    try {
      return await this.execute(run);
    } catch (error) {
      // In two cases the outcome stays open: the script may not have stopped, or the error came
      // while the manifest was being written. Removing the folders then could destroy a valid
      // result.
      const isUnknown = failureCode(error) === 'process_stop_unconfirmed' || run.phase === 'commit';
      if (!isUnknown) await Promise.all(run.folders.map(remove));
      // Used only for an error without a code of its own. An unknown outcome takes precedence over
      // an abort, because calling it cancelled would suggest that nothing was left behind.
      const unsaid = isUnknown ? 'spatial_result_unknown' : signal.aborted ? CANCELLED : 'spatial_execution_failed';
      const commit = isUnknown ? 'unknown' : 'not_committed';
      throw withMarks(error, { code: failureCode(error) ?? unsaid, phase: run.phase, commit });
    }
  }

  private async execute(run: AnalysisRun): Promise<SpatialAnalysisResult> {
    const { cwd, analysisId, request, signal } = run;
    const { metadata, manifest, output, outputPath } = analysisFiles(cwd, analysisId);
    // Assigned before the folders are created, so that the first is also removed if creating the
    // second fails.
    run.folders = [metadata, dirname(output)];
    for (const folder of run.folders) await mkdir(folder, { recursive: true, mode: 0o700 });
    const requestFile = join(metadata, 'request.json');
    // The script gets the absolute input paths and both forms of the output path. Its answer must
    // repeat the relative form, which is compared below.
    const order = { analysisId, ...request, resultPath: output, resultRelativePath: outputPath };
    await writeFile(requestFile, `${JSON.stringify(order, null, 2)}\n`);
    const { stdout } = await this.runner.run(this.scriptPath, ['--request', requestFile], { cwd, signal });

    // An error in the checks from here to the commit still means that nothing was committed, so
    // both folders are removed.
    run.phase = 'result_validation';
    const { ok, value: result, diagnostics } = parseSpatialAnalysisResultStructured(JSON.parse(stdout));
    if (!ok || !result) throw new Failure(diagnosticsMessage(diagnostics));
    // The digests were taken before the script started. A file edited during the run could give a
    // result that belongs to neither version.
    for (const { absolutePath, sha256 } of request.inputs) {
      if ((await hashFile(absolutePath)) !== sha256) {
        throw new Failure('Spatial input changed during execution; no result was committed');
      }
    }
    if (result.analysisId !== analysisId || result.output.relativePath !== outputPath) {
      throw new Failure('Spatial runner returned an unexpected output path');
    }
    if (!isSameRequest(result, withoutPaths(request))) {
      throw new Failure('Spatial runner answered another request than it was given');
    }
    await assertOutput(output, result);
    // Must be set before the write: if that fails, nobody can tell whether the manifest is in
    // place. From here on, an error no longer removes anything.
    run.phase = 'commit';
    writeJsonAtomic(manifest, result);
    // A failed removal is only logged, so a leftover request file can't turn a committed result
    // into an error.
    await remove(requestFile);
    return result;
  }
}

interface AnalysisRun {
  cwd: string;
  analysisId: string;
  request: SpatialRequest<PreparedInput>;
  signal: AbortSignal;
  phase: 'execution' | 'result_validation' | 'commit';
  /** The folders that belong to this analysis alone, as soon as they are created. */
  folders: string[];
}

/** Returns all paths of an analysis. None of them leads through a link. */
export function analysisFiles(cwd: string, analysisId: string) {
  // For the id `spatial_7` this is `analysis/spatial/spatial_7/result.geojson`, and the manifest
  // is `.brelk/spatial-results/spatial_7/manifest.json`.
  const outputPath = `${SPATIAL_RESULTS.files}/${analysisId}/result.geojson`;
  try {
    const metadata = workspaceMetadataPath(cwd, `${SPATIAL_RESULTS.records}/${analysisId}`);
    const output = workspaceMetadataPath(cwd, outputPath);
    return { metadata, manifest: join(metadata, 'manifest.json'), output, outputPath };
  } catch (cause) {
    throw new Failure('Spatial output cannot use symbolic links', { cause });
  }
}

/** Throws unless the file matches its description in the result. */
export async function assertOutput(file: string, { output }: SpatialAnalysisResult): Promise<void> {
  // The size comes first, so that an oversized file is never loaded into memory. A missing or
  // oversized file leaves `found` undefined and fails the digest comparison.
  const isReadable = isFile(file) && statSync(file).size <= MAXIMUM_FILE_BYTES;
  const found = isReadable ? await readCollection(file) : undefined;
  if (found?.sha256 !== output.sha256) throw new Failure('Spatial output failed size or checksum validation');
  // A file that isn't a feature collection has no count, so it fails here even if its digest
  // matches.
  if (found.featureCount !== output.featureCount || found.featureCount > MAXIMUM_FEATURES) {
    throw new Failure('Spatial output failed GeoJSON validation');
  }
}

export function isSameRequest(first: SpatialRequest, second: SpatialRequest): boolean {
  // Picks three members, so a whole result can be compared with a request. Neither side may
  // contain absolute paths, or equal requests would differ.
  const text = ({ operation, inputs, parameters }: SpatialRequest) =>
    canonicalToolSchema({ operation, inputs, parameters }, 'data');
  return text(first) === text(second);
}

/** Files that can't be removed do no harm, because only a manifest makes a result. */
async function remove(path: string): Promise<void> {
  await removeWhenFree(path).catch((error) => logHostError('spatial_files_left', error));
}

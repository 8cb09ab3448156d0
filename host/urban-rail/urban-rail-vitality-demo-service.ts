/*
 * Prepares, executes and reports background runs of a Python script on one fixed demo dataset, and
 * keeps the state of each run in files under the session's `cwd`. `prepare` stores a run and
 * returns without starting it. A later `execute` lets the script write into a staging folder,
 * checks the output and renames that folder to the results folder. Queries go through
 * `currentRun`, which trusts a stored state only if it is an end or the run is in `active`, and
 * otherwise settles the run from its files. A prepared run therefore needs a following `execute`
 * or `abandon`, since these take it out of `active`.
 */
import { randomBytes } from 'node:crypto';
import { existsSync, mkdirSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { asRecord, type JsonRecord } from '../../contracts/common.ts';
import type { ResolvedSessionPlan } from '../../contracts/session-plan.ts';
import type { UrbanDemoCreateRunRequest, UrbanDemoRunEnvelope } from '../../contracts/urban-rail-vitality-demo.ts';
import { hashFile } from '../../node/asset-integrity.ts';
import { logHostError } from '../../node/diagnostic-log.ts';
import { conflict, failureCode, messageOf } from '../../node/failure.ts';
import { writeJsonAtomic } from '../../node/json-storage.ts';
import { KeyedQueue } from '../../node/keyed-queue.ts';
import { renameWhenFreeSync } from '../../node/rename-when-free.ts';
import type { ResolvedExecutable } from '../../node/resolved-executable.ts';
import { sha256 } from '../../node/sha256.ts';
import { PythonRunner } from '../processes/python-runner.ts';
import { type DemoDataset, demoAssetPath, invalid, readDemoDataset, readObject } from './demo-dataset.ts';
import { assertOutputs, hasResults, readResults, resultsFolder, succeeded } from './demo-results.ts';
import { loadRun, metadataFile, progressOf, runFolder, saveRun } from './demo-runs.ts';

/**
 * Runs the demo of station vitality in the background, one run for each workspace at a time. A request id always refers
 * to the same run. If the host or the session of a run ended, its outcome is determined by the files that it left, so
 * that it doesn't block others.
 */

export interface DemoSession {
  readonly cwd: string;
  readonly workspaceId: string;
  readonly conversationId: string;
  readonly resolvedSessionPlan: ResolvedSessionPlan;
}

const DATASET_ID = 'ningbo-eastern-new-city-demo-v1';
const DATASET_NAME = '宁波东部新城轨道空间活力 Demo 数据';
const ANALYSIS_TYPE = 'demo_vitality_analysis';
const RUN_TIMEOUT_MS = 60_000;
const MAXIMUM_MESSAGE_LENGTH = 500;
/**
 * "unknown" counts as an end too: such a run no longer blocks `prepare`, and `currentRun` returns
 * it without looking at its files again.
 */
const ENDED = new Set(['succeeded', 'failed', 'unknown']);

export class UrbanRailVitalityDemoService {
  private readonly runner: PythonRunner;
  private readonly configPath: string;
  private readonly scriptPath: string;
  /** The runs that are prepared or running in this host. Any other run without an end has lost its job. */
  private readonly active = new Set<string>();
  /**
   * Keyed by `cwd` in `prepare`, so that looking for an active run and storing a new one form one
   * step. Otherwise two requests at once could both find the workspace free.
   */
  private readonly turns = new KeyedQueue();

  constructor(executable: ResolvedExecutable, configPath: string, scriptPath: string) {
    this.runner = new PythonRunner(executable);
    this.configPath = configPath;
    this.scriptPath = scriptPath;
  }

  async listDatasets(session: DemoSession) {
    const { counts, studyArea, generatedFrom, warnings } = await this.dataset(session);
    const dataset = {
      datasetId: DATASET_ID,
      name: DATASET_NAME,
      studyArea,
      observationLabel: String(this.configuration().observationLabel),
      counts,
      qualityGate: 'warning',
      warnings,
      provenance: generatedFrom,
    };
    return { schemaVersion: 1, datasets: [dataset] };
  }

  private async dataset({ resolvedSessionPlan }: DemoSession): Promise<DemoDataset> {
    const dataset = await readDemoDataset(demoAssetPath(resolvedSessionPlan));
    // Called only for its check. A wrong configuration thus stops listing, preparing and executing
    // before they do any work.
    this.configuration();
    return dataset;
  }

  private configuration(): JsonRecord {
    const configuration = readObject(this.configPath);
    const { analysisCrs, outputCrs, profile } = configuration;
    if (analysisCrs === 'EPSG:4549' && outputCrs === 'EPSG:4326' && profile === 'demo') return configuration;
    throw invalid('urban_demo_config_invalid', 'Demo configuration CRS/profile is invalid.');
  }

  /** Returns the present state of the run, with its results if there are any. */
  async getRun(session: DemoSession, runId: string): Promise<UrbanDemoRunEnvelope> {
    // The returned path isn't used here. The call matters only if it throws, which ends the query
    // before a record is read.
    demoAssetPath(session.resolvedSessionPlan);
    const run = await this.currentRun(session, runId);
    if (run.executionStatus === 'succeeded') return { ...run, ...readResults(session.cwd, run.runId) };
    // Progress is merged into the answer but not saved, so the stored record of a running job
    // stays at the values that `execute` gave it.
    return ENDED.has(run.executionStatus) ? run : { ...run, ...progressOf(session.cwd, run.runId) };
  }

  /** Creates a new run, unless the request already has one. */
  prepare(session: DemoSession, request: UrbanDemoCreateRunRequest) {
    return this.turns.run(session.cwd, async () => {
      const dataset = await this.dataset(session);
      const { requestId, profile } = request;
      // The id comes from the request, so its digest serves as the file name, whatever characters
      // the id contains.
      const requestKey = sha256(requestId);
      const indexFile = metadataFile(session.cwd, `request-index/${requestKey}.json`);
      if (existsSync(indexFile)) {
        const index = readObject(indexFile);
        // The same id with another profile is a conflict, not a repetition, because the stored run
        // was made for the first profile.
        const isSame = index.requestId === requestId && index.profile === profile && typeof index.runId === 'string';
        if (!isSame)
          throw conflict('urban_demo_request_conflict', 'requestId conflicts with an existing request.', HOST);
        return answer(await this.currentRun(session, String(index.runId)), true);
      }
      // This check follows the one for the request. A client that repeats the request of the
      // active run gets that run back, while a different request id gets the conflict. Looking at
      // the latest run is enough, since a new one is stored only after the previous one has ended.
      const latest = await this.getLatestRun(session);
      if (latest && !ENDED.has(latest.executionStatus)) {
        throw conflict('urban_demo_run_active', `Urban Demo run ${latest.runId} is already active.`, HOST);
      }
      // Everything that is hashed or read for the record happens before the first write, so a
      // failure here leaves no trace of the run.
      const run = await this.newRun(session, request, dataset);
      const { operationId, runId, createdAt } = run;
      writeJsonAtomic(join(runFolder(session.cwd, runId), 'request.json'), request);
      // The record is saved before the pointer and the index, so neither names a run that has no
      // record. If a later write fails, the run isn't in `active`, and the next `prepare` settles
      // it as "unknown" instead of reporting a conflict.
      saveRun(session, run);
      writeJsonAtomic(metadataFile(session.cwd, 'latest.json'), { schemaVersion: 1, runId, updatedAt: createdAt });
      writeJsonAtomic(indexFile, { schemaVersion: 1, requestId, profile, operationId, runId });
      // This comes last, because a run for which the disk had no room must not block the next one.
      this.active.add(runId);
      return answer(run, false);
    });
  }

  private async newRun(
    { workspaceId, conversationId }: DemoSession,
    { requestId, profile }: UrbanDemoCreateRunRequest,
    { files }: DemoDataset,
  ): Promise<UrbanDemoRunEnvelope> {
    const { schemaVersion = 1, analysisCrs, outputCrs, activityAssignment } = this.configuration();
    const { command, version } = this.runner.executable;
    return {
      schemaVersion: 1,
      operationId: `urban_demo_${randomBytes(16).toString('hex')}`,
      runId: `urban_demo_run_${randomBytes(16).toString('hex')}`,
      requestId,
      profile,
      executionStatus: 'prepared',
      qualityGate: 'warning',
      stage: 'prepared',
      progress: 0,
      warnings: [],
      createdAt: now(),
      workspaceId,
      conversationId,
      analysisType: ANALYSIS_TYPE,
      inputDatasetIds: [DATASET_ID],
      inputDatasetHashes: {
        stations: await hashFile(files.stations),
        activity: await hashFile(files.activity),
        poi: await hashFile(files.poi),
      },
      configVersion: `demo-config-${schemaVersion}`,
      codeVersion: await hashFile(this.scriptPath),
      pythonEnvironment: version ?? command,
      analysisCrs,
      outputCrs,
      assignmentMethod: asRecord(activityAssignment)?.method ?? 'nearest_station_unique',
    };
  }

  private async getLatestRun(session: DemoSession): Promise<UrbanDemoRunEnvelope | undefined> {
    const pointer = metadataFile(session.cwd, 'latest.json');
    // No pointer means that nothing has run yet. A pointer without a run id throws instead, so
    // `prepare` fails rather than start beside a run that it can't identify.
    if (!existsSync(pointer)) return undefined;
    const { runId } = readObject(pointer);
    if (typeof runId === 'string') return this.currentRun(session, runId);
    throw invalid('urban_demo_latest_corrupt', 'Urban Demo latest pointer is corrupt.');
  }

  /**
   * Returns the stored run. If it lost its job, it counts as succeeded if its results are complete, and as ended
   * otherwise.
   */
  private async currentRun(session: DemoSession, runId: string): Promise<UrbanDemoRunEnvelope> {
    const run = loadRun(session.cwd, runId);
    if (ENDED.has(run.executionStatus) || this.active.has(runId)) return run;
    // The results folder appears by a rename after the outputs were checked. If the host ended
    // between that rename and the last save, the record still says "running" although the work is
    // complete, and this corrects it.
    if (hasResults(session.cwd, runId)) {
      return saveRun(session, await succeeded(session.cwd, run, await this.dataset(session)));
    }
    const message = 'Host 已重启，且无法确认后台任务的最终提交状态。';
    // The order of the members matters: the last progress replaces the stored values, and the
    // state, stage and error below replace both.
    return saveRun(session, {
      ...run,
      ...progressOf(session.cwd, runId),
      executionStatus: 'unknown',
      stage: 'recovery_required',
      error: { code: 'urban_demo_job_state_lost', phase: 'recovery', message },
    });
  }

  /** Executes a prepared run. The outcome is stored in its record, and a failure is also thrown. */
  async execute(session: DemoSession, runId: string, signal: AbortSignal): Promise<void> {
    const prepared = loadRun(session.cwd, runId);
    // A second call for the same run returns silently, so a running or ended run isn't executed
    // again.
    if (prepared.executionStatus !== 'prepared') return;
    this.active.add(runId);
    // Follows the last saved record, because the handler below builds the failure from it. A
    // failure before the script starts keeps progress 0, and a later one keeps 5 and the start
    // time.
    let run = prepared;
    try {
      const dataset = await this.dataset(session);
      const results = resultsFolder(session.cwd, runId);
      // Existing results are never overwritten. The phase given here ends up in the stored error,
      // where it replaces the default "python".
      if (existsSync(results)) {
        const phase = { phase: 'commit' };
        throw conflict('urban_demo_result_exists', 'Urban Demo result directory already exists.', phase);
      }
      const folder = runFolder(session.cwd, runId);
      // The script writes here and not into the results folder, because `currentRun` may take
      // results that it finds there for a success.
      const stagingDirectory = join(folder, 'staging');
      mkdirSync(stagingDirectory, { recursive: true });
      const order = {
        schemaVersion: 1,
        runId,
        operationId: run.operationId,
        stationsPath: dataset.files.stations,
        activityPath: dataset.files.activity,
        poiPath: dataset.files.poi,
        configPath: this.configPath,
        configHash: await hashFile(this.configPath),
        scriptHash: await hashFile(this.scriptPath),
        stagingDirectory,
        progressPath: join(folder, 'progress.json'),
      };
      const requestFile = join(folder, 'python-request.json');
      writeJsonAtomic(requestFile, order);
      // Saved before the script starts. If the host ends during the run, the record says
      // "running", and `execute` won't take it up a second time.
      run = saveRun(session, {
        ...run,
        executionStatus: 'running',
        stage: 'loading_inputs',
        progress: 5,
        startedAt: now(),
      });
      const options = { cwd: folder, signal, timeoutMs: RUN_TIMEOUT_MS };
      await this.runner.run(this.scriptPath, ['--request', requestFile], options);
      // The check must come before the rename, which is the step that commits the run. It gets the
      // same order that the script received, and the number of stations in the input.
      await assertOutputs(stagingDirectory, order, dataset.counts.stations);
      // Creates only the parent folder, because the results folder itself has to come from the
      // rename.
      mkdirSync(dirname(results), { recursive: true });
      renameWhenFreeSync(stagingDirectory, results);
      run = saveRun(session, await succeeded(session.cwd, run, dataset));
    } catch (error) {
      saveRun(session, failed(run, error, signal.aborted));
      throw error;
    } finally {
      // Comes after the attempt to save the outcome. If the run left `active` earlier, a query in
      // between could settle it as lost.
      this.active.delete(runId);
    }
  }

  /** Called if a prepared run got no job, so that it doesn't block the next one. */
  abandon(session: DemoSession, runId: string, reason: unknown): void {
    // Comes first, so that the run stops counting as active even if its record can't be read or
    // saved. `currentRun` can then still settle it.
    this.active.delete(runId);
    try {
      const run = loadRun(session.cwd, runId);
      // Once the state has moved on from "prepared", the record belongs to `execute` and isn't
      // touched.
      if (run.executionStatus === 'prepared') saveRun(session, failed(run, reason, false));
    } catch (error) {
      logHostError('urban_demo_run_unrecorded', error, { runId });
    }
  }
}

/**
 * Marks the conflicts raised by `prepare`. It may stand below the class, because methods read it
 * only when they are called.
 */
const HOST = { phase: 'host' };

function answer(run: UrbanDemoRunEnvelope, idempotent: boolean) {
  const { operationId, runId } = run;
  // A repeated request only learns that the run exists. Its outcome is reported by the query.
  const executionStatus = run.executionStatus === 'prepared' ? 'prepared' : 'running';
  return { run, idempotent, response: { schemaVersion: 1, operationId, runId, executionStatus, idempotent } };
}

function failed(run: UrbanDemoRunEnvelope, error: unknown, wasCancelled: boolean): UrbanDemoRunEnvelope {
  // Used only if the error has no code of its own.
  const unsaid = wasCancelled ? 'urban_demo_cancelled' : 'urban_demo_execution_failed';
  const phase = asRecord(error)?.phase;
  // A cancelled run is stored as "unknown", not as "failed". Progress is capped, so 100 becomes 99
  // and 5 stays 5, and a run without success never looks complete.
  return {
    ...run,
    executionStatus: wasCancelled ? 'unknown' : 'failed',
    qualityGate: 'blocked',
    stage: wasCancelled ? 'cancelled_unconfirmed' : 'failed',
    progress: Math.min(99, Number(run.progress)),
    error: {
      code: failureCode(error) ?? unsaid,
      phase: typeof phase === 'string' ? phase : 'python',
      message: messageOf(error).slice(0, MAXIMUM_MESSAGE_LENGTH),
    },
    completedAt: now(),
  };
}

function now(): string {
  return new Date().toISOString();
}

import { createHash, randomBytes } from 'node:crypto';
import { existsSync, mkdirSync, renameSync, statSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { asRecord, type JsonRecord } from '../../contracts/common.ts';
import type { ResolvedSessionPlan } from '../../contracts/session-plan.ts';
import {
  isUrbanDemoRunEnvelope,
  type UrbanDemoCreateRunRequest,
  type UrbanDemoRunEnvelope,
} from '../../contracts/urban-rail-vitality-demo.ts';
import { PythonRunner } from '../processes/python-runner.ts';
import { hashFile, isFile } from '../util/asset-integrity.ts';
import { logHostError } from '../util/diagnostic-log.ts';
import { conflict, Failure, failureCode, messageOf } from '../util/failure.ts';
import { writeJsonAtomic } from '../util/json-storage.ts';
import { KeyedQueue } from '../util/keyed-queue.ts';
import type { ResolvedExecutable } from '../util/resolved-executable.ts';
import { workspaceMetadataPath } from '../util/workspace-metadata.ts';
import { type DemoDataset, demoAssetPath, invalid, readDemoDataset, readObject } from './demo-dataset.ts';

/**
 * Runs the demo of station vitality in the background, one run of a workspace at a time. A request id names one run for
 * ever, and a run whose host or session ended is settled by what it left, so that nobody waits for it.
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
const RUN_ID = /^urban_demo_run_[a-f0-9]{32}$/;
const METADATA = '.brelk/urban-rail-vitality';
const RUN_TIMEOUT_MS = 60_000;
const MAXIMUM_OUTPUT_BYTES = 5 * 1024 * 1024;
const MAXIMUM_MAP_FEATURES = 1_000;
const MAXIMUM_MESSAGE_LENGTH = 500;
const STATION_RESULTS = 'station_results.json';
const MAP_LAYERS = 'map_layers.geojson';
const RESULT_MANIFEST = 'result-manifest.json';
const ENDED = new Set(['succeeded', 'failed', 'unknown']);

/** What a run may leave for its readers: file, media type and kind. */
const ARTIFACTS = [
  [STATION_RESULTS, 'application/json', 'station-results'],
  [MAP_LAYERS, 'application/geo+json', 'map'],
  ['demo_stations.geojson', 'application/geo+json', 'stations'],
  ['station_buffers.geojson', 'application/geo+json', 'station-buffers'],
  ['station_results.csv', 'text/csv', 'station-table'],
  ['activity_assignment.csv', 'text/csv', 'activity-assignment'],
  ['quality_report.json', 'application/json', 'quality-report'],
  ['report.md', 'text/markdown', 'report'],
  ['run-summary.json', 'application/json', 'run-summary'],
  [RESULT_MANIFEST, 'application/json', 'manifest'],
] as const;

export class UrbanRailVitalityDemoService {
  private readonly runner: PythonRunner;
  private readonly configPath: string;
  private readonly scriptPath: string;
  /** Prepared or running in this host: any other run that isn't ended has lost its job. */
  private readonly active = new Set<string>();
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
    this.configuration();
    return dataset;
  }

  private configuration(): JsonRecord {
    const configuration = readObject(this.configPath);
    const { analysisCrs, outputCrs, profile } = configuration;
    if (analysisCrs === 'EPSG:4549' && outputCrs === 'EPSG:4326' && profile === 'demo') return configuration;
    throw invalid('urban_demo_config_invalid', 'Demo configuration CRS/profile is invalid.');
  }

  /** The run as it stands now, with its results once there are any. */
  async getRun(session: DemoSession, runId: string): Promise<UrbanDemoRunEnvelope> {
    demoAssetPath(session.resolvedSessionPlan);
    const run = await this.loadRun(session, runId);
    const folder = runFolder(session.cwd, run.runId);
    if (run.executionStatus === 'succeeded') {
      const results = resultsFolder(session.cwd, run.runId);
      return {
        ...run,
        results: readObject(join(results, STATION_RESULTS)),
        mapLayers: readObject(join(results, MAP_LAYERS)),
      };
    }
    return ENDED.has(run.executionStatus) ? run : { ...run, ...progressOf(folder) };
  }

  /** A new run, unless the request has one already. */
  prepare(session: DemoSession, request: UrbanDemoCreateRunRequest) {
    return this.turns.run(session.cwd, async () => {
      const dataset = await this.dataset(session);
      const { requestId, profile } = request;
      const requestKey = createHash('sha256').update(requestId).digest('hex');
      const indexFile = metadataFile(session.cwd, `request-index/${requestKey}.json`);
      if (existsSync(indexFile)) {
        const index = readObject(indexFile);
        const isSame = index.requestId === requestId && index.profile === profile && typeof index.runId === 'string';
        if (!isSame)
          throw conflict('urban_demo_request_conflict', 'requestId conflicts with an existing request.', HOST);
        return answer(await this.loadRun(session, String(index.runId)), true);
      }
      const latest = await this.getLatestRun(session);
      if (latest && !ENDED.has(latest.executionStatus)) {
        throw conflict('urban_demo_run_active', `Urban Demo run ${latest.runId} is already active.`, HOST);
      }
      const run = await this.newRun(session, request, dataset);
      const { operationId, runId, createdAt } = run;
      writeJsonAtomic(join(runFolder(session.cwd, runId), 'request.json'), request);
      save(session, run);
      writeJsonAtomic(metadataFile(session.cwd, 'latest.json'), { schemaVersion: 1, runId, updatedAt: createdAt });
      writeJsonAtomic(indexFile, { schemaVersion: 1, requestId, profile, operationId, runId });
      // Only now: a run that the disk had no room for must not keep the next one waiting.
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
    if (!existsSync(pointer)) return undefined;
    const { runId } = readObject(pointer);
    if (typeof runId === 'string') return this.loadRun(session, runId);
    throw invalid('urban_demo_latest_corrupt', 'Urban Demo latest pointer is corrupt.');
  }

  /** The stored run. One that lost its job counts as succeeded when its results were complete, and as ended otherwise. */
  private async loadRun(session: DemoSession, runId: string): Promise<UrbanDemoRunEnvelope> {
    const run = load(session.cwd, runId);
    if (ENDED.has(run.executionStatus) || this.active.has(runId)) return run;
    if (isFile(join(resultsFolder(session.cwd, runId), RESULT_MANIFEST))) {
      return save(session, await succeeded(session.cwd, run, await this.dataset(session)));
    }
    const message = 'Host 已重启，且无法确认后台任务的最终提交状态。';
    return save(session, {
      ...run,
      ...progressOf(runFolder(session.cwd, runId)),
      executionStatus: 'unknown',
      stage: 'recovery_required',
      error: { code: 'urban_demo_job_state_lost', phase: 'recovery', message },
    });
  }

  /** Carries out a prepared run. Its outcome stands in its record; a failure is passed on as well. */
  async execute(session: DemoSession, runId: string, signal: AbortSignal): Promise<void> {
    const prepared = load(session.cwd, runId);
    if (prepared.executionStatus !== 'prepared') return;
    this.active.add(runId);
    let run = prepared;
    try {
      const dataset = await this.dataset(session);
      const results = resultsFolder(session.cwd, runId);
      if (existsSync(results)) {
        const phase = { phase: 'commit' };
        throw conflict('urban_demo_result_exists', 'Urban Demo result directory already exists.', phase);
      }
      const folder = runFolder(session.cwd, runId);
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
      run = save(session, {
        ...run,
        executionStatus: 'running',
        stage: 'loading_inputs',
        progress: 5,
        startedAt: now(),
      });
      const options = { cwd: folder, signal, timeoutMs: RUN_TIMEOUT_MS };
      await this.runner.run(this.scriptPath, ['--request', requestFile], options);
      await assertOutputs(stagingDirectory, order, dataset.counts.stations);
      mkdirSync(dirname(results), { recursive: true });
      renameSync(stagingDirectory, results);
      run = save(session, await succeeded(session.cwd, run, dataset));
    } catch (error) {
      save(session, failed(run, error, signal.aborted));
      throw error;
    } finally {
      this.active.delete(runId);
    }
  }

  /** For a prepared run that got no job: it must not keep the next one waiting. */
  abandon(session: DemoSession, runId: string, reason: unknown): void {
    this.active.delete(runId);
    try {
      const run = load(session.cwd, runId);
      if (run.executionStatus === 'prepared') save(session, failed(run, reason, false));
    } catch (error) {
      logHostError('urban_demo_run_unrecorded', error, { runId });
    }
  }
}

const HOST = { phase: 'host' };

function answer(run: UrbanDemoRunEnvelope, idempotent: boolean) {
  const { operationId, runId } = run;
  // Whoever asks again learns that there is a run; how it ended is for its query to tell.
  const executionStatus = run.executionStatus === 'prepared' ? 'prepared' : 'running';
  return { run, idempotent, response: { schemaVersion: 1, operationId, runId, executionStatus, idempotent } };
}

async function assertOutputs(staging: string, order: JsonRecord, stationCount: number): Promise<void> {
  const manifest = readObject(join(staging, RESULT_MANIFEST));
  const isOfRun = ['runId', 'operationId', 'configHash', 'scriptHash'].every((name) => manifest[name] === order[name]);
  if (!isOfRun || !Array.isArray(manifest.outputs)) {
    throw invalid('urban_demo_manifest_mismatch', 'Python result manifest does not match the run.');
  }
  const outputs = manifest.outputs.map(asRecord);
  for (const [type, file] of [
    ['station_results', STATION_RESULTS],
    ['map_layers', MAP_LAYERS],
  ] as const) {
    const path = join(staging, file);
    const output = outputs.find((entry) => entry?.type === type && entry.file === file);
    const isSound =
      output && isFile(path) && statSync(path).size <= MAXIMUM_OUTPUT_BYTES && (await hashFile(path)) === output.sha256;
    if (!isSound) throw invalid('urban_demo_output_invalid', `Invalid ${type} output.`);
  }
  const { schemaVersion, stations } = readObject(join(staging, STATION_RESULTS));
  const { type, features } = readObject(join(staging, MAP_LAYERS));
  const isSound =
    schemaVersion === 1 &&
    Array.isArray(stations) &&
    stations.length === stationCount &&
    type === 'FeatureCollection' &&
    Array.isArray(features) &&
    features.length <= MAXIMUM_MAP_FEATURES;
  if (!isSound) throw invalid('urban_demo_output_invalid', 'Result content failed semantic validation.');
}

/** The record of a run whose results lie in their folder. */
async function succeeded(
  cwd: string,
  run: UrbanDemoRunEnvelope,
  { warnings }: DemoDataset,
): Promise<UrbanDemoRunEnvelope> {
  const folder = resultsFolder(cwd, run.runId);
  const resultArtifacts = [];
  for (const [file, mediaType, kind] of ARTIFACTS) {
    const path = join(folder, file);
    const relativePath = `${resultsPath(run.runId)}/${file}`;
    if (isFile(path)) resultArtifacts.push({ relativePath, mediaType, kind, sha256: await hashFile(path) });
  }
  const digests = [await hashFile(join(folder, STATION_RESULTS)), await hashFile(join(folder, MAP_LAYERS))];
  return {
    ...run,
    executionStatus: 'succeeded',
    qualityGate: 'warning',
    stage: 'completed',
    progress: 100,
    warnings,
    qualitySummary: readObject(join(folder, STATION_RESULTS)).summary,
    resultArtifacts,
    resultFingerprint: createHash('sha256').update(digests.join(':')).digest('hex'),
    completedAt: now(),
  };
}

function failed(run: UrbanDemoRunEnvelope, error: unknown, wasCancelled: boolean): UrbanDemoRunEnvelope {
  const unsaid = wasCancelled ? 'urban_demo_cancelled' : 'urban_demo_execution_failed';
  const phase = asRecord(error)?.phase;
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

function load(cwd: string, runId: string): UrbanDemoRunEnvelope {
  if (!RUN_ID.test(runId)) {
    throw new Failure('Invalid Urban Demo run id.', { code: 'urban_demo_run_id_invalid', status: 400, ...HOST });
  }
  const file = join(runFolder(cwd, runId), 'run.json');
  if (!existsSync(file)) {
    throw new Failure('Urban Demo run not found.', { code: 'urban_demo_run_not_found', status: 404, ...HOST });
  }
  const run = readObject(file);
  if (isUrbanDemoRunEnvelope(run)) return run;
  throw invalid('urban_demo_run_corrupt', 'Urban Demo run metadata is corrupt.');
}

function save({ cwd }: DemoSession, run: UrbanDemoRunEnvelope): UrbanDemoRunEnvelope {
  writeJsonAtomic(join(runFolder(cwd, run.runId), 'run.json'), run);
  return run;
}

/** How far the script says that it is. */
function progressOf(folder: string): { stage?: string; progress?: number } {
  const file = join(folder, 'progress.json');
  if (!existsSync(file)) return {};
  const { stage, progress } = readObject(file);
  if (typeof stage !== 'string' || !Number.isInteger(progress)) return {};
  return { stage, progress: Math.min(100, Math.max(0, Number(progress))) };
}

function metadataFile(cwd: string, name: string): string {
  return workspaceMetadataPath(cwd, `${METADATA}/${name}`);
}

function runFolder(cwd: string, runId: string): string {
  return metadataFile(cwd, `runs/${runId}`);
}

export function resultsPath(runId: string): string {
  return `results/demo-vitality/${runId}`;
}

function resultsFolder(cwd: string, runId: string): string {
  return workspaceMetadataPath(cwd, resultsPath(runId));
}

function now(): string {
  return new Date().toISOString();
}

import { randomUUID } from 'node:crypto';
import { canonicalToolSchema } from '../../contracts/canonical-json.ts';
import type { JsonRecord } from '../../contracts/common.ts';
import { parseSpatialAnalysisResultStructured, type SpatialAnalysisResult } from '../../contracts/spatial.ts';
import { Failure, failureCode } from '../../node/failure.ts';
import { readJsonObject } from '../../node/json-storage.ts';
import { KeyedQueue } from '../../node/keyed-queue.ts';
import { sha256 } from '../../node/sha256.ts';
import type { ExecutionContext } from '../util/execution-owner.ts';
import {
  type ExecutionError,
  type ExecutionRecord,
  ExecutionRecords,
  type ExecutionReference,
  failedExecution,
  type RecordRefusal,
  withMarks,
} from '../util/execution-records.ts';
import { containedFile } from '../util/resource-path.ts';
import {
  analysisFiles,
  assertOutput,
  CANCELLED,
  isSameRequest,
  type SpatialAnalysisService,
} from './spatial-analysis-service.ts';
import { type SpatialRequest, withoutPaths } from './spatial-request.ts';

/**
 * Records every analysis before it runs and answers repeated calls from that record. If a host ended during an
 * analysis, its outcome is determined by what is in the workspace. Nothing is ever run again automatically.
 */

const STATES = ['prepared', 'running', 'succeeded', 'failed', 'cancelled', 'unknown'] as const;
export type SpatialExecutionState = (typeof STATES)[number];

export interface SpatialExecution extends ExecutionRecord {
  request: SpatialRequest;
  requestHash: string;
  /** The version of the tool's meaning. If the same input means something else, it is a different request. */
  semanticVersion: string;
  state: SpatialExecutionState;
  createdAt: string;
  updatedAt: string;
  /** The session job that runs the analysis. */
  jobId?: string;
  result?: SpatialAnalysisResult;
  error?: ExecutionError;
}

/** An analysis as the agent requested it. */
export interface SpatialAnalysisCall {
  input: JsonRecord;
  toolCallId: string | undefined;
  /** The operation reserved by an earlier call. */
  operationId: string | undefined;
}

/** Runs a reserved analysis. Reports the id of its job as soon as that is admitted. */
export type DispatchAnalysis = (
  signal: AbortSignal,
  operationId: string,
  onJob: (jobId: string) => void,
  request: SpatialRequest,
) => Promise<SpatialAnalysisResult>;

export class SpatialInvocations {
  private readonly records: ExecutionRecords<SpatialExecution>;
  private readonly spatial: SpatialAnalysisService;
  private readonly semanticVersion: () => string;
  /** The analyses that are running in this host. */
  private readonly running = new Map<string, AbortController>();
  /** The keys are calls for analyses that begin, and operations for those that are being settled. */
  private readonly turns = new KeyedQueue();

  constructor(root: string, sessionsDirectory: string, spatial: SpatialAnalysisService, semanticVersion: () => string) {
    this.spatial = spatial;
    this.semanticVersion = semanticVersion;
    this.records = new ExecutionRecords({
      root,
      sessionsDirectory,
      prefix: 'spatial',
      parse,
      refuse,
      indexMembers: { schemaVersion: 1 },
    });
  }

  /** Reserves an operation for the call, or returns the one that it already has. Nothing runs yet. */
  async prepare(session: ExecutionContext, call: SpatialAnalysisCall): Promise<SpatialExecution> {
    const request = withoutPaths(await this.spatial.prepare(session, call.input));
    const semanticVersion = this.semanticVersion();
    const requestHash = sha256(JSON.stringify([semanticVersion, canonicalToolSchema({ ...request }, 'data')]));
    const { toolCallId = `legacy-${randomUUID()}` } = call;
    const existing =
      call.operationId === undefined
        ? this.records.find(session, toolCallId)
        : this.records.load(session, call.operationId);
    if (existing) {
      if (existing.requestHash === requestHash && existing.semanticVersion === semanticVersion) return existing;
      const message = 'This operationId belongs to different parameters or input versions';
      throw failure(message, 'spatial_operation_conflict');
    }
    // Nothing is awaited between the search for an earlier record and this point, so equal calls share one record.
    const createdAt = new Date().toISOString();
    const record: SpatialExecution = {
      schemaVersion: 1,
      operationId: this.records.newOperationId(),
      owner: this.records.owner(session),
      toolCallId,
      request,
      requestHash,
      semanticVersion,
      state: 'prepared',
      createdAt,
      updatedAt: createdAt,
    };
    this.records.add(record);
    return record;
  }

  async execute(
    session: ExecutionContext,
    call: SpatialAnalysisCall,
    callerSignal: AbortSignal,
    dispatch: DispatchAnalysis,
  ): Promise<{ result: SpatialAnalysisResult; operationId: string; reused: boolean }> {
    const { operationId, state } = await this.prepare(session, call);
    // Another call may have started the operation in the meantime.
    const record = state === 'prepared' ? this.records.load(session, operationId) : undefined;
    if (record?.state !== 'prepared') return this.replay(session, operationId);

    const cancellation = new AbortController();
    const signal = AbortSignal.any([callerSignal, cancellation.signal]);
    let current = this.save({ ...record, state: 'running' });
    this.running.set(operationId, cancellation);
    const noteJob = (jobId: string) => {
      current = this.save({ ...current, jobId });
    };
    try {
      const result = await dispatch(signal, operationId, noteJob, record.request).catch((error) => {
        const wasCancelled = signal.aborted || failureCode(error) === CANCELLED;
        this.records.trySave(
          updated({ ...current, ...failedExecution(error, wasCancelled, 'spatial_result_unknown') }),
        );
        throw error;
      });
      // The result counts even if its record can't be saved. The next query then finds it in the workspace.
      this.records.trySave(updated({ ...current, state: 'succeeded', result }));
      return { result, operationId, reused: false };
    } catch (error) {
      throw withMarks(error, { operationId });
    } finally {
      this.running.delete(operationId);
    }
  }

  private async replay(session: ExecutionContext, operationId: string) {
    const { state, result, error } = await this.query(session, { operationId });
    if (state === 'succeeded' && result) return { result, operationId, reused: true };
    if ((state === 'failed' || state === 'cancelled') && error) {
      const { message, code, commit } = error;
      throw new Failure(message, { code, commit, phase: 'confirmation', operationId });
    }
    const advice = 'query it and preserve its outputs. Do not start a replacement automatically.';
    const message = `Spatial operation ${operationId} is ${state}; ${advice}`;
    throw failure(message, 'spatial_result_unknown', { operationId });
  }

  /** Returns the record after bringing it up to date. */
  async query(session: ExecutionContext, reference: ExecutionReference): Promise<SpatialExecution> {
    const { operationId } = this.records.named(session, reference);
    return this.turns.run(operationId, async () => {
      const record = this.records.load(session, operationId);
      const isOpen = ['running', 'unknown', 'succeeded'].includes(record.state);
      if (!isOpen || this.running.has(operationId)) return record;
      const { result: _, error, ...rest } = record;
      const result = await this.confirmed(session, record);
      if (result) return this.save({ ...rest, state: 'succeeded', result });
      return this.save({ ...rest, state: 'unknown', ...(error && { error }) });
    });
  }

  /** Returns the committed result if it still answers the request and its file is intact. */
  private async confirmed(
    { cwd }: ExecutionContext,
    { operationId, request }: SpatialExecution,
  ): Promise<SpatialAnalysisResult | undefined> {
    try {
      const { manifest, output, outputPath } = analysisFiles(cwd, operationId);
      const { value: result } = parseSpatialAnalysisResultStructured(readJsonObject(containedFile(cwd, manifest)));
      const isOwn = result?.analysisId === operationId && result.output.relativePath === outputPath;
      if (!isOwn || !isSameRequest(result, request)) return undefined;
      await assertOutput(containedFile(cwd, output), result);
      return result;
    } catch {
      // If the result can't be read for any reason, it can't be confirmed either.
      return undefined;
    }
  }

  /** Asks a running analysis to stop. The answer never claims that it has stopped. */
  async cancel(
    session: ExecutionContext,
    reference: ExecutionReference,
  ): Promise<SpatialExecution & { cancellationRequested: boolean }> {
    let record = await this.query(session, reference);
    if (record.state === 'prepared') {
      const error = { code: CANCELLED, message: 'Cancelled before dispatch', commit: 'not_started' };
      record = this.save({ ...record, state: 'cancelled', error });
    }
    this.running.get(record.operationId)?.abort();
    return { ...record, cancellationRequested: record.state === 'running' };
  }

  private save(record: SpatialExecution): SpatialExecution {
    const saved = updated(record);
    this.records.save(saved);
    return saved;
  }
}

function updated(record: SpatialExecution): SpatialExecution {
  return { ...record, updatedAt: new Date().toISOString() };
}

function parse(record: JsonRecord): SpatialExecution | undefined {
  return STATES.some((state) => state === record.state) ? (record as unknown as SpatialExecution) : undefined;
}

function refuse(reason: RecordRefusal): Failure {
  switch (reason) {
    case 'invalid-id':
      return failure('Invalid Spatial operationId', 'spatial_operation_invalid', { status: 400 });
    case 'unavailable': {
      const message = 'Spatial operation is unavailable to this owner';
      return failure(message, 'spatial_operation_unavailable', { status: 404 });
    }
    case 'other-call':
      return failure('Spatial call association is corrupt', 'spatial_operation_conflict');
    case 'not-one-name': {
      const message = 'Supply exactly one existing operationId or lookupToolCallId';
      return failure(message, 'spatial_operation_invalid', { status: 400 });
    }
    case 'unknown-call': {
      const message =
        'No operation is confirmed for this owner. Absence is not proof that a legacy execution never ran.';
      return failure(message, 'spatial_operation_unavailable', { status: 404 });
    }
  }
}

function failure(message: string, code: string, details: JsonRecord = {}): Failure {
  return new Failure(message, { code, status: 409, phase: 'confirmation', commit: 'unknown', ...details });
}

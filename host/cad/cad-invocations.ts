/*
 * Keeps a persistent record for each draw and lets that record decide whether a call may reach
 * `dispatch`. The first call with a `toolCallId` goes through `begin`, which saves a running
 * record, and then `run`, which draws and saves the outcome. A later call with the same ID goes to
 * `replay`, which answers through `query`. The `running` map separates a draw that is live in this
 * host from a record that was left open, and only the latter is settled through the CAD service.
 * The record and its controller must both exist before the turn for the call ends.
 */
import type { CadDrawResult } from '../../contracts/cad/cad.ts';
import { canonicalToolSchema } from '../../contracts/canonical-json.ts';
import { asRecord, type JsonRecord } from '../../contracts/common.ts';
import { logHostError } from '../../node/diagnostic-log.ts';
import { Failure, failureCode } from '../../node/failure.ts';
import { KeyedQueue } from '../../node/keyed-queue.ts';
import { sha256 } from '../../node/sha256.ts';
import type { ExecutionContext } from '../util/execution-owner.ts';
import {
  type ExecutionError,
  type ExecutionRecord,
  ExecutionRecords,
  type ExecutionReference,
  failedExecution,
  MAXIMUM_CALL_ID,
  type RecordRefusal,
  withMarks,
} from '../util/execution-records.ts';
import type { CadSession } from './cad-requests.ts';
import { CANCELLED, type CadService } from './cad-service.ts';

/**
 * Makes sure that each `cad_draw` call results in at most one drawing. A repeated call is answered from its record.
 * Operations left open by a host that ended are settled when somebody asks for them. Nothing is ever drawn again
 * automatically.
 */

const STATES = ['running', 'succeeded', 'failed', 'cancelled', 'unknown'] as const;
/**
 * `failed` and `cancelled` are final. `settled` checks the other three again, so an `unknown`
 * operation can still become `succeeded` or `failed` on a later query.
 */
export type CadExecutionState = (typeof STATES)[number];

export interface CadExecution extends ExecutionRecord {
  /** The digest of the call as the agent made it. */
  requestHash: string;
  /** The prepared request, in which the drawing has been decided. */
  request: JsonRecord;
  /**
   * Comes from `prepare` together with `request`, whereas `requestHash` covers the input before
   * preparation.
   */
  inputSha256: string;
  state: CadExecutionState;
  /**
   * Also saved for a draw that returned `ok: false`, so its presence alone doesn't mean success.
   */
  result?: object;
  error?: ExecutionError;
}

export type CadInvocationSession = CadSession & ExecutionContext;

/** Runs a recorded draw. The signal is aborted when the caller goes away or somebody cancels the draw. */
export type DispatchDraw = (signal: AbortSignal, record: CadExecution) => Promise<CadDrawResult>;

/** A draw as the agent requested it. */
export interface CadDrawCall {
  input: JsonRecord;
  toolCallId?: string | undefined;
  /**
   * Part of the request digest, so the same input under another contract version counts as a
   * different call.
   */
  contractVersion?: string | undefined;
}

export interface CadAnswer {
  result: object;
  operationId: string;
  reused: boolean;
}

export class CadInvocations {
  private readonly records: ExecutionRecords<CadExecution>;
  private readonly cad: CadService;
  /** The draws that are running in this host. */
  private readonly running = new Map<string, AbortController>();
  /** The keys are calls for draws that begin, and operations for those that are being settled. */
  private readonly turns = new KeyedQueue();

  constructor(root: string, sessionsDirectory: string, cad: CadService) {
    this.cad = cad;
    this.records = new ExecutionRecords({ root, sessionsDirectory, prefix: 'cad', parse, refuse });
  }

  async execute(
    session: CadInvocationSession,
    { input, toolCallId, contractVersion }: CadDrawCall,
    signal: AbortSignal,
    dispatch: DispatchDraw,
  ): Promise<CadAnswer> {
    // This precedes any lookup or preparation, so `not_started` is certain here. An empty ID is
    // refused like a missing one, since neither could identify a repeat.
    if (!toolCallId || toolCallId.length > MAXIMUM_CALL_ID) {
      throw failure('CAD writes require a toolCallId.', 'cad.invalid_request', 'not_started');
    }
    // Hashes the input as received, so a repeat can be compared without preparing it again.
    const requestHash = digest({ contractVersion, input });
    // Preparing a draw means reading large files. An equal call that arrives meanwhile must wait and find this one's
    // record.
    const turn = JSON.stringify([session.sessionFile, toolCallId]);
    // The turn covers only the lookup and `begin`, not the drawing. A repeat that arrives while
    // the first call draws therefore gets an answer at once, namely that the execution is running.
    const { record, isNew } = await this.turns.run(turn, async () => {
      const existing = this.records.find(session, toolCallId);
      if (existing) return { record: existing, isNew: false };
      return { record: await this.begin(session, input, toolCallId, requestHash), isNew: true };
    });
    // An existing record is accepted above whatever its parameters are. `replay` is where
    // different ones are refused.
    return isNew ? this.run(session, record, signal, dispatch) : this.replay(session, record, requestHash);
  }

  private async begin(
    session: CadInvocationSession,
    input: JsonRecord,
    toolCallId: string,
    requestHash: string,
  ): Promise<CadExecution> {
    const owner = this.records.owner(session);
    // A failure here leaves no record behind, so the same `toolCallId` can be used for another
    // attempt.
    const { request, inputSha256 } = await this.cad.prepare(session, input).catch((error) => {
      throw withMarks(error, { commit: 'not_started', phase: 'validation' });
    });
    const record: CadExecution = {
      schemaVersion: 1,
      operationId: this.records.newOperationId(),
      owner,
      toolCallId,
      requestHash,
      request: { ...request },
      inputSha256,
      state: 'running',
    };
    // The record has to be added before anything is dispatched. If the host ends during the
    // drawing, it is what tells the next host that the call had begun.
    this.records.add(record);
    // No await may come between adding the record and this line. Otherwise a query could see a
    // running record without a controller, take it for a left-over and start recovery beside the
    // live draw.
    this.running.set(record.operationId, new AbortController());
    return record;
  }

  private async replay(
    session: CadInvocationSession,
    { operationId, requestHash }: CadExecution,
    askedHash: string,
  ): Promise<CadAnswer> {
    if (requestHash !== askedHash) {
      throw failure('CAD call was already associated with different parameters.', 'cad_operation_conflict');
    }
    // The record that was found may be out of date, for example `running` from a host that has
    // ended, so it is settled before it is used.
    const { state, result, error } = await this.query(session, { operationId });
    if (state === 'succeeded' && result) return { result, operationId, reused: true };
    const message = `CAD execution is ${state}; query it instead of repeating the drawing.`;
    // A running record has no error, so both values are undefined and `failure` falls back to
    // `cad_result_unknown` and `unknown`.
    throw failure(message, error?.code, error?.commit);
  }

  private async run(
    session: CadInvocationSession,
    record: CadExecution,
    callerSignal: AbortSignal,
    dispatch: DispatchDraw,
  ): Promise<CadAnswer> {
    const { operationId } = record;
    const cancellation = this.running.get(operationId) ?? new AbortController();
    // Either side can stop the draw: the caller through its own signal, or `cancel` through the
    // controller in `running`.
    const signal = AbortSignal.any([callerSignal, cancellation.signal]);
    try {
      // This inner catch covers the dispatch alone. An error raised after the drawing must not
      // overwrite its outcome with a failure.
      const result = await dispatch(signal, record).catch((error) => {
        // Once the signal is aborted, every error counts as a cancellation, whatever its code.
        const wasCancelled = signal.aborted || failureCode(error) === CANCELLED;
        this.records.trySave({ ...record, ...failedExecution(error, wasCancelled, 'cad_result_unknown') });
        throw error;
      });
      // The drawing counts even if its record can't be saved. The next query then settles the operation by its journal.
      if (this.records.trySave({ ...record, ...outcomeOf(result), result })) await this.finalize(session, operationId);
      // A result with `ok: false` is returned here too, although its record says `failed`. A
      // repeat of that call gets an error with the code `cad_draw_failed` instead.
      return { result, operationId, reused: false };
    } catch (error) {
      // The operation ID lets the caller query the outcome after an error.
      throw withMarks(error, { operationId });
    } finally {
      // Comes after the outcome is saved. Removed earlier, the operation would look abandoned to
      // `query` while its record still said `running`.
      this.running.delete(operationId);
    }
  }

  /** Returns the record after bringing it up to date. */
  async query(session: CadInvocationSession, reference: ExecutionReference): Promise<CadExecution> {
    const { operationId } = this.records.named(session, reference);
    return this.turns.run(operationId, async () => {
      // Loaded inside the turn, because an earlier query for this operation may just have settled
      // it.
      const record = this.records.load(session, operationId);
      if (this.running.has(operationId)) return record;
      const settled = await this.settled(session, record);
      // A successful operation is finalized on every query, so a cleanup that failed before is
      // tried again.
      if (this.records.trySave(settled) && settled.state === 'succeeded') await this.finalize(session, operationId);
      return settled;
    });
  }

  private async settled(session: CadInvocationSession, record: CadExecution): Promise<CadExecution> {
    const { state, operationId, request } = record;
    if (state === 'failed' || state === 'cancelled') return record;
    // An operation that turns out to have succeeded must not keep the error of an earlier,
    // uncertain outcome.
    const { error: _, ...confirmed } = record;
    const result = asRecord(record.result);
    try {
      if (result?.ok === true && state !== 'running') {
        // A dry run is confirmed from its record alone. Any other result has to pass
        // `verifyCommitted`, and what that returns replaces the stored one.
        const current = result.dryRun === true ? result : await this.cad.verifyCommitted(session, result);
        return { ...confirmed, state: 'succeeded', result: current };
      }
      const recovery = await this.cad.recover(session, operationId, request);
      if (recovery.state === 'succeeded') return { ...confirmed, ...recovery };
      if (recovery.state === 'failed') {
        return { ...record, state: 'failed', error: recovery.wasUndone ? ROLLED_BACK : INTERRUPTED };
      }
    } catch (error) {
      // A check that throws proves nothing about the drawing, so the operation becomes `unknown`
      // rather than `failed`. The stored result is kept, and the next query can verify it again.
      logHostError('cad_execution_unconfirmed', error, { operationId });
    }
    return { ...record, state: 'unknown' };
  }

  /** Asks a running draw to stop. The answer never claims that it has stopped. */
  async cancel(
    session: CadInvocationSession,
    reference: ExecutionReference,
  ): Promise<CadExecution & { cancellationRequested: boolean }> {
    const record = await this.query(session, reference);
    // Does nothing for an operation that isn't in `running`, such as one that `query` has just
    // settled.
    this.running.get(record.operationId)?.abort();
    // `settled` never returns `running`, so this state means that the draw was live here when its
    // record was read.
    return { ...record, cancellationRequested: record.state === 'running' };
  }

  private async finalize(session: CadInvocationSession, operationId: string): Promise<void> {
    // Left-over files of a job don't change its recorded success.
    await this.cad.finalize(session, operationId).catch((error) => {
      logHostError('cad_job_cleanup_failed', error, { operationId });
    });
  }
}

/**
 * Used when recovery reports a failure with `wasUndone`; `INTERRUPTED` is used for a failure
 * without it.
 */
const ROLLED_BACK: ExecutionError = {
  code: 'cad_not_committed',
  message: 'Interrupted CAD commit was rolled back to its parent manifest.',
  commit: 'not_committed',
};

const INTERRUPTED: ExecutionError = {
  code: 'cad_not_committed',
  message: 'CAD drawing was interrupted before anything was committed.',
  commit: 'not_committed',
};

/**
 * Joins the messages of a refused draw: diagnostics "A" and "B" give "A; B", and an empty list
 * gives an empty message.
 */
function outcomeOf({ ok, diagnostics }: CadDrawResult): Pick<CadExecution, 'state' | 'error'> {
  if (ok) return { state: 'succeeded' };
  const message = diagnostics.map((finding) => finding.message).join('; ');
  return { state: 'failed', error: { code: 'cad_draw_failed', message, commit: 'not_committed' } };
}

/**
 * Checks the required fields that this file adds to a record. `result` and `error` are not
 * checked, which is why `settled` passes the result through `asRecord`.
 */
function parse(record: JsonRecord): CadExecution | undefined {
  const { requestHash, inputSha256, request } = record;
  const isOwn =
    typeof requestHash === 'string' &&
    typeof inputSha256 === 'string' &&
    asRecord(request) !== undefined &&
    STATES.some((state) => state === record.state);
  return isOwn ? (record as unknown as CadExecution) : undefined;
}

/**
 * There is no default case, so under strict checking a new refusal reason fails to compile until
 * it gets a message.
 */
function refuse(reason: RecordRefusal): Failure {
  switch (reason) {
    case 'invalid-id':
      return failure('Invalid CAD operation ID.');
    case 'unavailable':
      return failure('CAD operation is unavailable to this task.');
    case 'other-call':
      return failure('CAD call association differs.');
    case 'not-one-name': {
      const message = 'Supply exactly one operationId or lookupToolCallId.';
      return failure(message, 'cad.invalid_request', 'not_started');
    }
    case 'unknown-call':
      return failure('No CAD execution is confirmed. Absence does not prove non-execution.');
  }
}

/**
 * Recorded digests are compared with new ones. A change to this form would make repeats of
 * recorded calls look like conflicts.
 */
function digest(value: object): string {
  return sha256(canonicalToolSchema(value, 'data'));
}

/**
 * The defaults claim the least: unless a caller knows better, it stays open whether anything was
 * committed.
 */
function failure(message: string, code = 'cad_result_unknown', commit = 'unknown'): Failure {
  return new Failure(message, { status: 409, code, phase: 'confirmation', commit });
}

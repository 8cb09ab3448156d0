import { randomBytes } from 'node:crypto';
import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { canonicalToolSchema } from '../../contracts/canonical-json.ts';
import { asRecord, type JsonRecord } from '../../contracts/common.ts';
import { logHostError } from '../../node/diagnostic-log.ts';
import { Failure, failureCode, messageOf } from '../../node/failure.ts';
import { readJsonObject, writeJsonAtomic } from '../../node/json-storage.ts';
import { sha256 } from '../../node/sha256.ts';
import { type ExecutionContext, type ExecutionOwner, executionOwner, executionOwnerKey } from './execution-owner.ts';
import { containedFile } from './resource-path.ts';

/**
 * The files of an execution ledger. Each operation has one record and each tool call one index file, in a folder for
 * the conversation that made the call. Records of other conversations can't be found, and nothing here ever removes
 * one.
 */

/** The members of every record, in addition to those of its capability. */
export interface ExecutionRecord {
  schemaVersion: 1;
  operationId: string;
  owner: ExecutionOwner;
  toolCallId: string;
}

/** The reason why an execution didn't succeed, as stored in its record. */
export interface ExecutionError {
  code: string;
  message: string;
  /** "not_started", "not_committed" or "unknown". */
  commit: string;
}

export type RecordRefusal = 'invalid-id' | 'unavailable' | 'other-call' | 'not-one-name' | 'unknown-call';

/** An execution is identified by exactly one of these two. */
export interface ExecutionReference {
  operationId?: unknown;
  lookupToolCallId?: unknown;
}

export interface ExecutionRecordsOptions<Stored extends ExecutionRecord> {
  root: string;
  sessionsDirectory: string;
  /** The beginning of every operation id. */
  prefix: string;
  /**
   * Returns the record after checking the members that the capability adds, or nothing if it isn't one of its records.
   */
  parse(record: JsonRecord): Stored | undefined;
  refuse(reason: RecordRefusal): Failure;
  /** Additional members of an index file, besides the id of the operation. */
  indexMembers?: JsonRecord;
}

export const MAXIMUM_CALL_ID = 200;
const MAXIMUM_MESSAGE_LENGTH = 1_500;
const UNCHANGED = new Set<unknown>(['not_started', 'not_committed']);

export class ExecutionRecords<Stored extends ExecutionRecord> {
  private readonly options: ExecutionRecordsOptions<Stored>;
  private readonly operationId: RegExp;

  constructor(options: ExecutionRecordsOptions<Stored>) {
    this.options = options;
    this.operationId = new RegExp(`^${options.prefix}_[a-f0-9]{32}$`);
  }

  newOperationId(): string {
    return `${this.options.prefix}_${randomBytes(16).toString('hex')}`;
  }

  owner(context: ExecutionContext): ExecutionOwner {
    return executionOwner(context, this.options.sessionsDirectory);
  }

  /** Stores a new record first and its index file second, so that an index never names a missing record. */
  add(record: Stored): void {
    const { owner, toolCallId, operationId } = record;
    this.save(record);
    writeJsonAtomic(this.indexFile(owner, toolCallId), { ...this.options.indexMembers, operationId });
  }

  save(record: Stored): void {
    writeJsonAtomic(this.recordFile(record.owner, record.operationId), record);
  }

  /**
   * Stores the outcome of work. Even on a full disk the caller must learn the outcome, so this doesn't throw, but
   * returns whether the record was saved.
   */
  trySave(record: Stored): boolean {
    try {
      this.save(record);
      return true;
    } catch (error) {
      logHostError(`${this.options.prefix}_execution_unrecorded`, error, { operationId: record.operationId });
      return false;
    }
  }

  load(context: ExecutionContext, operationId: string): Stored {
    if (!this.operationId.test(operationId)) throw this.options.refuse('invalid-id');
    const owner = this.owner(context);
    const value = this.read(this.recordFile(owner, operationId));
    const isOwn =
      value?.schemaVersion === 1 &&
      value.operationId === operationId &&
      canonicalToolSchema(asRecord(value.owner), 'data') === canonicalToolSchema({ ...owner }, 'data');
    const record = isOwn ? this.options.parse(value) : undefined;
    if (record) return record;
    throw this.options.refuse('unavailable');
  }

  /** Returns the record created by a tool call, or nothing if there is none. */
  find(context: ExecutionContext, toolCallId: string): Stored | undefined {
    const index = this.read(this.indexFile(this.owner(context), toolCallId));
    if (typeof index?.operationId !== 'string') return undefined;
    const record = this.load(context, index.operationId);
    if (record.toolCallId === toolCallId) return record;
    throw this.options.refuse('other-call');
  }

  /** Returns the record to which a request refers. */
  named(context: ExecutionContext, { operationId, lookupToolCallId }: ExecutionReference): Stored {
    if (Boolean(operationId) === Boolean(lookupToolCallId)) throw this.options.refuse('not-one-name');
    if (operationId) return this.load(context, String(operationId));
    const isCallId = typeof lookupToolCallId === 'string' && lookupToolCallId.length <= MAXIMUM_CALL_ID;
    const record = isCallId ? this.find(context, lookupToolCallId) : undefined;
    if (record) return record;
    throw this.options.refuse('unknown-call');
  }

  private read(file: string): JsonRecord | undefined {
    try {
      return existsSync(file) ? readJsonObject(containedFile(this.options.root, file)) : undefined;
    } catch (error) {
      // An unreadable record may belong to something that was done.
      throw withMarks(error, { phase: 'confirmation', commit: 'unknown' });
    }
  }

  private recordFile(owner: ExecutionOwner, operationId: string): string {
    return join(this.options.root, executionOwnerKey(owner), `${operationId}.json`);
  }

  private indexFile(owner: ExecutionOwner, toolCallId: string): string {
    const digest = sha256(JSON.stringify(toolCallId));
    return join(this.options.root, executionOwnerKey(owner), `call_${digest}.json`);
  }
}

/**
 * Returns what to record about a failed execution. It counts as failed or cancelled only if it certainly changed
 * nothing.
 */
export function failedExecution(
  failure: unknown,
  wasCancelled: boolean,
  unsaidCode: string,
): { state: 'cancelled' | 'failed' | 'unknown'; error: ExecutionError } {
  const commit = asRecord(failure)?.commit;
  const changedNothing = UNCHANGED.has(commit);
  return {
    state: changedNothing ? (wasCancelled ? 'cancelled' : 'failed') : 'unknown',
    error: {
      code: failureCode(failure) ?? unsaidCode,
      message: messageOf(failure).slice(0, MAXIMUM_MESSAGE_LENGTH),
      commit: typeof commit === 'string' ? commit : 'unknown',
    },
  };
}

/** Returns the same failure with further members, such as its phase and whether anything was committed. */
export function withMarks(failure: unknown, marks: JsonRecord): Error {
  return failure instanceof Error ? Object.assign(failure, marks) : new Failure(messageOf(failure), marks);
}

/**
 * Runs work that reports when it begins. If it is refused before that, for example for lack of a free job slot, the
 * failure says that nothing was started.
 */
export async function dispatchExecution<Result>(dispatch: (begun: () => void) => Promise<Result>): Promise<Result> {
  let hasBegun = false;
  try {
    return await dispatch(() => {
      hasBegun = true;
    });
  } catch (error) {
    throw hasBegun ? error : withMarks(error, { commit: 'not_started' });
  }
}

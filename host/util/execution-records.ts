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
 * The files of an execution ledger: one record an operation and one index file a tool call, in a folder of the conversation
 * that asked. Nobody finds the records of another conversation, and nothing here ever removes one.
 */

/** What every record carries beside what its capability adds. */
export interface ExecutionRecord {
  schemaVersion: 1;
  operationId: string;
  owner: ExecutionOwner;
  toolCallId: string;
}

/** Why an execution did not succeed, as its record keeps it. */
export interface ExecutionError {
  code: string;
  message: string;
  /** "not_started", "not_committed" or "unknown". */
  commit: string;
}

export type RecordRefusal = 'invalid-id' | 'unavailable' | 'other-call' | 'not-one-name' | 'unknown-call';

/** Exactly one of the two names an execution. */
export interface ExecutionReference {
  operationId?: unknown;
  lookupToolCallId?: unknown;
}

export interface ExecutionRecordsOptions<Stored extends ExecutionRecord> {
  root: string;
  sessionsDirectory: string;
  /** Begins every operation id. */
  prefix: string;
  /** The members that the capability adds, checked; nothing for a record that is none of its own. */
  parse(record: JsonRecord): Stored | undefined;
  refuse(reason: RecordRefusal): Failure;
  /** What an index file holds beside the operation's id. */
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

  /** Keeps a new record and then lets its tool call find it: an index never names a record that isn't there. */
  add(record: Stored): void {
    const { owner, toolCallId, operationId } = record;
    this.save(record);
    writeJsonAtomic(this.indexFile(owner, toolCallId), { ...this.options.indexMembers, operationId });
  }

  save(record: Stored): void {
    writeJsonAtomic(this.recordFile(record.owner, record.operationId), record);
  }

  /** For what became of the work: its caller must hear of that, also when the disk is full. Says whether it was saved. */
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

  /** The record that a tool call made; nothing when it made none. */
  find(context: ExecutionContext, toolCallId: string): Stored | undefined {
    const index = this.read(this.indexFile(this.owner(context), toolCallId));
    if (typeof index?.operationId !== 'string') return undefined;
    const record = this.load(context, index.operationId);
    if (record.toolCallId === toolCallId) return record;
    throw this.options.refuse('other-call');
  }

  /** The record that somebody asks for. */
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
      // A record that can't be read may be one of something that was done.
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

/** What a record says of an execution that failed: only one that surely changed nothing counts as failed or cancelled. */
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

/** The same failure with further members, such as its phase and whether anything was committed. */
export function withMarks(failure: unknown, marks: JsonRecord): Error {
  return failure instanceof Error ? Object.assign(failure, marks) : new Failure(messageOf(failure), marks);
}

/**
 * Dispatches work that says when it begins. A refusal before that, such as for want of a free job slot, says of itself that
 * nothing was started.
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

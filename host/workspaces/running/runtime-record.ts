import { lstatSync, rmSync } from 'node:fs';
import {
  anyText,
  digest,
  integer,
  listOf,
  matching,
  nullable,
  oneOf,
  shape,
  text,
} from '../../../contracts/parser-kit.ts';
import { CONVERSATION_ID, WORKSPACE_ID } from '../../../contracts/workspace.ts';
import { conflict } from '../../../node/failure.ts';
import { readJsonObject, writeJsonAtomic } from '../../../node/json-storage.ts';
import { sha256 } from '../../../node/sha256.ts';
import type { ProcessIdentity } from '../../processes/process-inspection.ts';

/**
 * What is known about the latest runtime of a directory. The record outlives its host, so that a later host can decide
 * whether anything may still be running there.
 */
export interface RuntimeRecord {
  schemaVersion: 1;
  /** Every runtime has a new one. */
  generation: string;
  workspaceId: string;
  /** Null for maintenance and deletion. */
  conversationId: string | null;
  directory: string;
  host: ProcessIdentity;
  phase: RuntimePhase;
  processes: RuntimeProcess[];
  createdAt: string;
  updatedAt: string;
  /** The folder with the log of the host that holds the directory. */
  logDirectory: string;
}

/** In every phase except "stopped", no other runtime can use the directory or any that overlaps it. */
export type RuntimePhase = 'starting' | 'running' | 'stopping' | 'stop-unconfirmed' | 'stopped';

export interface RuntimeProcess {
  id: string;
  /** The agent itself, or a job that the host runs in the directory. */
  kind: 'pi' | 'managed';
  state: 'starting' | 'running' | 'stopped';
  /** Null until the process has been started. */
  pid: number | null;
  /** As confirmed by the operating system. */
  identity: ProcessIdentity | null;
}

const identity = shape<ProcessIdentity>({
  pid: integer(1),
  startedAt: text(),
  executableSha256: digest,
  bootId: digest,
});

const runtimeProcess = shape<RuntimeProcess>({
  id: text(),
  kind: oneOf(['pi', 'managed']),
  state: oneOf(['starting', 'running', 'stopped']),
  pid: nullable(integer(1)),
  identity: nullable(identity),
});

const runtimeRecord = shape<RuntimeRecord>({
  schemaVersion: oneOf([1]),
  generation: matching(/^[0-9a-f]{8}(?:-[0-9a-f]{4}){3}-[0-9a-f]{12}$/, 36),
  workspaceId: matching(WORKSPACE_ID, 100),
  conversationId: nullable(matching(CONVERSATION_ID, 100)),
  directory: anyText,
  host: identity,
  phase: oneOf(['starting', 'running', 'stopping', 'stop-unconfirmed', 'stopped']),
  processes: listOf(runtimeProcess),
  createdAt: anyText,
  updatedAt: anyText,
  logDirectory: anyText,
});

/** Returns the record in the file, or nothing if there has never been a runtime in its directory. */
export function readRuntime(file: string): RuntimeRecord | undefined {
  const info = lstatSync(file, { throwIfNoEntry: false });
  if (!info) return undefined;
  if (info.isSymbolicLink()) {
    throw conflict('metadata_corrupt', 'Runtime coordination metadata cannot be a symbolic link.');
  }
  const record = runtimeRecord(readJsonObject(file));
  if (!record || !areConsistent(record.processes)) {
    throw conflict('metadata_corrupt', 'Workspace runtime record is corrupt; inspect its backup and log.');
  }
  if (record.phase === 'stopped' && !areStopped(record)) {
    throw conflict('metadata_corrupt', 'Stopped runtime still contains unconfirmed processes.');
  }
  return record;
}

/**
 * Only the holder of a directory may call this. If somebody has damaged or replaced the record meanwhile, it is written
 * anew.
 */
export function writeRuntime(file: string, record: RuntimeRecord): void {
  try {
    readRuntime(file);
  } catch {
    rmSync(file, { force: true });
  }
  writeJsonAtomic(file, record);
}

export function areStopped({ processes }: RuntimeRecord): boolean {
  return processes.every(({ state }) => state === 'stopped');
}

/** Returns the name of a directory's record. The path must have forward slashes. */
export function runtimeKey(directory: string): string {
  return sha256(directory);
}

function areConsistent(processes: readonly RuntimeProcess[]): boolean {
  return (
    new Set(processes.map(({ id }) => id)).size === processes.length &&
    processes.every(({ state, pid, identity }) => (identity ? identity.pid === pid : state !== 'running'))
  );
}

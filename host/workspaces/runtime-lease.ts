import { randomUUID } from 'node:crypto';
import { existsSync, realpathSync } from 'node:fs';
import { logHostError } from '../../node/diagnostic-log.ts';
import { conflict } from '../../node/failure.ts';
import { type WriteLease, writeJsonAtomic } from '../../node/json-storage.ts';
import type { RuntimeProcessIntent } from '../processes/managed-process.ts';
import { observeProcess } from '../processes/process-inspection.ts';
import {
  areStopped,
  type RuntimePhase,
  type RuntimeProcess,
  type RuntimeRecord,
  readRuntime,
} from './runtime-record.ts';

/** The whole record is written with each process, and a conversation may stay open for thousands of them. */
const KEPT_ENDED = 50;

/** Every lease that this process holds, by canonical directory, whichever gate gave it. */
export const activeLeases = new Map<string, WorkspaceRuntimeLease>();

/**
 * Tries again to end the leases whose work is over and whose end the disk didn't take. They would keep their directories, and
 * all that overlap them, closed until this process ends.
 */
export function finishOverdueLeases(): void {
  for (const lease of activeLeases.values()) if (lease.isOver) lease.finishWhenPossible();
}

/** One held runtime. Every change proves first that the directory is still this lease's. */
export class WorkspaceRuntimeLease {
  /** The canonical directory. */
  readonly directory: string;
  readonly file: string;
  readonly pythonCommand: string;
  record: RuntimeRecord;
  active = true;
  /** Nobody needs the lease any more; only its end is still to be recorded. */
  isOver = false;
  private readonly release: WriteLease;

  constructor(held: {
    directory: string;
    file: string;
    record: RuntimeRecord;
    release: WriteLease;
    pythonCommand: string;
  }) {
    this.directory = held.directory;
    this.file = held.file;
    this.record = held.record;
    this.release = held.release;
    this.pythonCommand = held.pythonCommand;
  }

  get generation(): string {
    return this.record.generation;
  }

  /** Must be called before the process is started, so that a crash in between can't leave an unrecorded one. */
  processIntent(kind: RuntimeProcess['kind']): RuntimeProcessIntent {
    const id = randomUUID();
    this.change((record) => {
      const ended = record.processes.filter(({ state }) => state === 'stopped');
      const forgotten = ended.slice(0, -KEPT_ENDED);
      record.processes = record.processes.filter((process) => !forgotten.includes(process));
      record.processes.push({ id, kind, state: 'starting', pid: null, identity: null });
    });
    const entryOf = (record: RuntimeRecord) => record.processes.find((process) => process.id === id);
    const changeProcess = (changes: Partial<RuntimeProcess>) =>
      this.change((record) => {
        Object.assign(entryOf(record) ?? {}, changes);
      });
    return {
      started: async ({ pid }) => {
        if (pid === undefined) return;
        changeProcess({ pid });
        const observation = await observeProcess(pid, this.pythonCommand);
        // Short work is over before the system has answered.
        if (entryOf(this.record)?.state !== 'starting') return;
        if (observation.state === 'unknown') throw conflict('process_stop_unconfirmed', observation.reason);
        changeProcess(
          observation.state === 'running'
            ? { state: 'running', identity: observation.identity }
            : { state: 'stopped', identity: null },
        );
      },
      stopped: () => changeProcess({ state: 'stopped' }),
    };
  }

  running(): void {
    this.setPhase('running');
  }

  stopping(): void {
    this.setPhase('stopping');
  }

  /** The lease stays held: nobody may start here until the stop is confirmed. */
  unconfirmed(): void {
    this.setPhase('stop-unconfirmed');
  }

  /** Records the stop and keeps the directory. */
  checkpointStopped(): void {
    this.setPhase('stopped');
  }

  finish(): void {
    // A stop that is recorded already must not be refused by a disk that is full by now.
    if (this.record.phase !== 'stopped') this.checkpointStopped();
    this.active = false;
    activeLeases.delete(this.directory);
    this.release();
  }

  /** For a holder who has nothing left to decide: never fails, and is made up for when the disk doesn't take it now. */
  finishWhenPossible(): void {
    this.isOver = true;
    try {
      if (this.active) this.finish();
    } catch (error) {
      logHostError('runtime_release_failed', error, { directory: this.directory });
    }
  }

  /** Gives the directory back once `commit` has succeeded; after a failure the lease is still held. */
  async finishWithCommit<Result>(commit: () => Promise<Result> | Result): Promise<Result> {
    this.change((record) => {
      assertStopped(record);
      record.phase = 'stopping';
    });
    const result = await commit();
    this.finish();
    return result;
  }

  private setPhase(phase: RuntimePhase): void {
    this.change((record) => {
      if (phase === 'stopped') assertStopped(record);
      record.phase = phase;
    });
  }

  private change(update: (record: RuntimeRecord) => void): void {
    this.release.assertOwned();
    if (!this.active || activeLeases.get(this.directory) !== this) {
      throw conflict('workspace_revision_conflict', 'Runtime generation is no longer active.');
    }
    if (readRuntime(this.file)?.generation !== this.generation) {
      throw conflict('workspace_revision_conflict', 'Runtime generation changed.');
    }
    const record = structuredClone(this.record);
    update(record);
    record.updatedAt = new Date().toISOString();
    writeJsonAtomic(this.file, record);
    this.record = record;
  }
}

/** The entry for a new job in exactly this directory, when this host holds a runtime there. */
export function managedRuntimeProcess(directory: string | undefined): RuntimeProcessIntent | undefined {
  if (!directory || !existsSync(directory)) return undefined;
  return activeLeases.get(realpathSync(directory))?.processIntent('managed');
}

function assertStopped(record: RuntimeRecord): void {
  if (!areStopped(record)) {
    throw conflict('process_stop_unconfirmed', 'Pi or managed process stop is not confirmed.');
  }
}

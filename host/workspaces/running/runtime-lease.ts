import { randomUUID } from 'node:crypto';
import { existsSync, realpathSync } from 'node:fs';
import { logHostError } from '../../../node/diagnostic-log.ts';
import { conflict } from '../../../node/failure.ts';
import type { WriteLease } from '../../../node/write-lease.ts';
import type { RuntimeProcessIntent } from '../../processes/managed-process.ts';
import { observeProcess } from '../../processes/process-inspection.ts';
import {
  areStopped,
  type RuntimePhase,
  type RuntimeProcess,
  type RuntimeRecord,
  writeRuntime,
} from './runtime-record.ts';

/** The whole record is written for each process, and a conversation may stay open for thousands of them. */
const KEPT_ENDED = 50;

/** All leases that this process holds, by canonical directory, whichever gate created them. */
export const activeLeases = new Map<string, WorkspaceRuntimeLease>();

/**
 * Tries again to end leases whose work is over and whose end couldn't be written to the disk. Otherwise their
 * directories, and all that overlap them, would stay closed until this process ends.
 */
export function finishOverdueLeases(): void {
  for (const lease of activeLeases.values()) if (lease.state === 'over') lease.finishWhenPossible();
}

/**
 * A lease that is over is no longer needed, so that only its end must still be recorded. The records of a lost one belong
 * to another host by now, and nothing is recorded there any more.
 */
type LeaseState = 'held' | 'over' | 'lost';

/**
 * The hold on one directory, for as long as `activeLeases` names it. Before every change, it checks that the directory
 * still belongs to this lease.
 */
export class WorkspaceRuntimeLease {
  /** The canonical path. */
  readonly directory: string;
  readonly file: string;
  readonly pythonCommand: string;
  record: RuntimeRecord;
  state: LeaseState = 'held';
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

  private get isActive(): boolean {
    return activeLeases.get(this.directory) === this;
  }

  get lockFile(): string {
    return this.release.file;
  }

  /** Must be called before the process is started, so that a crash in between can't leave an unrecorded process. */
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
        // A short job may have ended before the system answers.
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

  /** The lease stays held, and nobody can start here until the stop has been confirmed. */
  unconfirmed(): void {
    this.setPhase('stop-unconfirmed');
  }

  /** Records the stop, but keeps the directory. */
  checkpointStopped(): void {
    this.setPhase('stopped');
  }

  /** Ending it again changes nothing. By then, the directory may have its next lease. */
  finish(): void {
    if (!this.isActive) return;
    // If the stop is already recorded, a disk that is full by now must not prevent the end. If the lock is gone, the
    // record belongs to somebody else.
    if (this.record.phase !== 'stopped' && existsSync(this.lockFile)) this.checkpointStopped();
    activeLeases.delete(this.directory);
    this.release();
  }

  /** Called when another host has taken over, so that the work in the directory can only be ended. */
  abandon(): void {
    this.state = 'lost';
  }

  /**
   * Used if the holder can't do anything about a failure. It never throws; if the disk refuses the end now, it is
   * recorded later.
   */
  finishWhenPossible(): void {
    if (this.state === 'held') this.state = 'over';
    try {
      this.finish();
    } catch (error) {
      logHostError('runtime_release_failed', error, { directory: this.directory });
    }
  }

  /** Releases the directory after `commit` has succeeded. If it fails, the lease is still held. */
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
    if (this.state === 'lost') return;
    this.release.assertOwned();
    if (!this.isActive) {
      throw conflict('workspace_revision_conflict', 'Runtime generation is no longer active.');
    }
    const record = structuredClone(this.record);
    update(record);
    record.updatedAt = new Date().toISOString();
    writeRuntime(this.file, record);
    this.record = record;
  }
}

/**
 * Returns the record for a new job in exactly this directory if this host holds a runtime there, and nothing otherwise.
 */
export function managedRuntimeProcess(directory: string | undefined): RuntimeProcessIntent | undefined {
  if (!directory || !existsSync(directory)) return undefined;
  return activeLeases.get(realpathSync(directory))?.processIntent('managed');
}

function assertStopped(record: RuntimeRecord): void {
  if (!areStopped(record)) {
    throw conflict('process_stop_unconfirmed', 'Pi or managed process stop is not confirmed.');
  }
}

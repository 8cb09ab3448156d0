import { randomUUID } from 'node:crypto';
import { existsSync, lstatSync, mkdirSync, readdirSync, realpathSync, statSync } from 'node:fs';
import { userInfo } from 'node:os';
import { basename, dirname, join, resolve } from 'node:path';
import { CONVERSATION_ID, WORKSPACE_ID } from '../../contracts/workspace.ts';
import { conflict, Failure, failureCode, messageOf } from '../../node/failure.ts';
import { platformDataRoot } from '../../node/host-platform.ts';
import { acquireWriteLease, type WriteLease, writeJsonAtomic } from '../../node/json-storage.ts';
import { KeyedQueue } from '../../node/keyed-queue.ts';
import { isWithin, toPosixPath } from '../../node/path.ts';
import { processExited } from '../../node/process-existence.ts';
import { registerManagedRuntimeProcess } from '../processes/managed-process.ts';
import {
  currentBootId,
  inspectProcess,
  inspectRecordedProcess,
  observeProcess,
  type ProcessIdentity,
  type ProcessObservation,
  stopRecordedProcess,
  workspaceProcessInventory,
} from '../processes/process-inspection.ts';
import { preparePythonInterpreter, pythonInterpreter } from '../processes/python-interpreter.ts';
import { workspaceMetadataPath } from '../util/workspace-metadata.ts';
import { activeLeases, finishOverdueLeases, managedRuntimeProcess, WorkspaceRuntimeLease } from './runtime-lease.ts';
import { type RuntimeProcess, type RuntimeRecord, readRuntime, runtimeKey } from './runtime-record.ts';

/**
 * Ensures that there is only one runtime at a time in a directory and all that overlap it, among all hosts of this
 * account. A runtime is held as a lease, with a record on the disk that outlives a crash. The directory then stays
 * closed until everything in the record is proved to be gone.
 */

/** What users see of a directory's runtime: the record, and what the system reports about every process in it. */
export type RuntimeDiagnostics =
  | { generation: null; phase: 'available'; directory: string; logDirectory: string; processes: [] }
  | (Omit<RuntimeRecord, 'processes'> & {
      hostObservation: ProcessObservation;
      processes: (RuntimeProcess & { observation: ProcessObservation })[];
    });

/** "recheck" only checks the processes. "stop-owned" also ends recorded ones whose identity is confirmed. */
export type RuntimeRecovery = 'recheck' | 'stop-owned';

/** What the coordination directory may contain besides the records themselves. */
const KNOWN_NAMES =
  /^(?:[0-9a-f]{64}\.json\.bak|(?:[0-9a-f]{64}|coordinator)\.orbanquel-lock|[0-9a-f]{64}\.json(?:\.bak)?\.[0-9a-f-]{36}\.tmp)$/;
const RECORD_NAME = /^[0-9a-f]{64}\.json$/;

export class WorkspaceRuntimeGate {
  readonly coordinationDirectory: string;
  private readonly pythonCommand: string;
  private readonly logDirectory: string;
  private readonly queue = new KeyedQueue();
  private preparation: Promise<boolean> | undefined;

  constructor(pythonCommand: string, logDirectory: string, coordinationDirectory?: string) {
    this.pythonCommand = pythonCommand;
    this.logDirectory = logDirectory;
    // All hosts of the account use the same place, whatever their environment and their user data are.
    this.coordinationDirectory =
      coordinationDirectory ?? join(platformDataRoot(process.platform, {}, userInfo().homedir), 'runtime-guards');
    registerManagedRuntimeProcess(managedRuntimeProcess);
  }

  /**
   * Asks the system for what every runtime must know about this host. This is done before the first one needs it,
   * because asking then would block everybody. Returns whether Python works at all.
   */
  prepare(): Promise<boolean> {
    this.preparation ??= this.learnIdentity();
    return this.preparation;
  }

  private async learnIdentity(): Promise<boolean> {
    if (!(await preparePythonInterpreter(this.pythonCommand))) return false;
    const observation = await observeProcess(process.pid, this.pythonCommand);
    // If this fails, whoever needs the identity asks again and reports the result.
    if (observation.state === 'running') hostIdentity = observation.identity;
    return true;
  }

  /** Runs the operations on one directory one after another in this host. A failure doesn't hold up the next one. */
  serialize<Result>(directory: string, operation: () => Promise<Result> | Result): Promise<Result> {
    return this.queue.run(canonicalDirectory(directory), async () => {
      await this.prepare();
      return operation();
    });
  }

  /** For a conversation's agent and the jobs that run beside it. */
  take(directory: string, workspaceId: string, conversationId: string): WorkspaceRuntimeLease {
    if (!CONVERSATION_ID.test(conversationId)) {
      throw conflict('workspace_identity_conflict', 'Invalid conversation identity.');
    }
    return this.acquire(directory, workspaceId, conversationId);
  }

  takeMaintenance(directory: string, workspaceId: string): WorkspaceRuntimeLease {
    return this.acquire(directory, workspaceId, null);
  }

  /** The directory may already be gone. */
  takeDeletion(directory: string, workspaceId: string): WorkspaceRuntimeLease {
    if (isWithin(directory, this.coordinationDirectory)) {
      throw conflict('workspace_identity_conflict', 'Deletion cannot contain its runtime coordination directory.');
    }
    return this.acquire(directory, workspaceId, null, true);
  }

  acquire(
    requested: string,
    workspaceId: string,
    conversationId: string | null,
    allowMissing = false,
  ): WorkspaceRuntimeLease {
    if (!WORKSPACE_ID.test(workspaceId)) throw conflict('workspace_identity_conflict', 'Invalid workspace identity.');
    const info = statSync(requested, { throwIfNoEntry: false });
    // If the parent folder is missing too, the directory isn't gone but on a disk that isn't available.
    const mayBeMissing = allowMissing && existsSync(dirname(resolve(requested)));
    if (info ? !info.isDirectory() : !mayBeMissing) {
      throw conflict('workspace_missing', 'Workspace directory is missing.');
    }
    const directory = canonicalDirectory(requested);
    finishOverdueLeases();
    if (activeLeases.has(directory)) {
      throw conflict('workspace_busy', 'Another conversation owns this workspace runtime.');
    }
    mkdirSync(this.coordinationDirectory, { recursive: true, mode: 0o700 });
    if (lstatSync(this.coordinationDirectory).isSymbolicLink()) {
      throw conflict('metadata_corrupt', 'Runtime coordination root is not canonical.');
    }
    // Only one acquisition at a time may read the records of all directories and add its own.
    const releaseCoordinator = acquireWriteLease(join(this.coordinationDirectory, 'coordinator'));
    try {
      this.assertNoOverlap(toPosixPath(directory));
      const release = this.lockDirectory(directory);
      try {
        const lease = this.beginGeneration(directory, workspaceId, conversationId, release);
        activeLeases.set(directory, lease);
        return lease;
      } catch (error) {
        release();
        throw error;
      }
    } finally {
      releaseCoordinator();
    }
  }

  /** Throws if the directory is inside another one with a runtime, or around it. */
  private assertNoOverlap(directory: string): void {
    const names = new Set(readdirSync(this.coordinationDirectory));
    for (const name of names) {
      if (name.endsWith('.json.bak') && !names.has(name.slice(0, -'.bak'.length))) {
        throw conflict(
          'metadata_corrupt',
          'A runtime record is missing while its backup survives. Restore its verified coordination record.',
        );
      }
      if (!RECORD_NAME.test(name)) {
        if (KNOWN_NAMES.test(name)) continue;
        throw conflict('metadata_corrupt', 'Runtime coordination contains unknown metadata.');
      }
      const record = readRuntime(workspaceMetadataPath(this.coordinationDirectory, name));
      if (!record || `${runtimeKey(record.directory)}.json` !== name) {
        throw conflict('metadata_corrupt', 'Runtime coordination index is corrupt.');
      }
      const isOther = record.directory !== directory && record.phase !== 'stopped';
      if (isOther && (isWithin(directory, record.directory) || isWithin(record.directory, directory))) {
        throw conflict('workspace_busy', 'An overlapping workspace runtime has not confirmed its stop.');
      }
    }
  }

  private lockDirectory(directory: string): WriteLease {
    try {
      return acquireWriteLease(join(this.coordinationDirectory, runtimeKey(toPosixPath(directory))));
    } catch (error) {
      // The user must be told if the disk is full, because then there is nobody whose work they could stop.
      if (failureCode(error) !== 'writer_busy') throw error;
      throw conflict('workspace_busy', messageOf(error), { cause: error });
    }
  }

  private beginGeneration(
    directory: string,
    workspaceId: string,
    conversationId: string | null,
    release: WriteLease,
  ): WorkspaceRuntimeLease {
    const file = this.recordFile(directory);
    const previous = readRuntime(file);
    if (previous && (previous.directory !== toPosixPath(directory) || previous.workspaceId !== workspaceId)) {
      throw conflict('workspace_identity_conflict', 'Runtime workspace identity changed.');
    }
    if (previous && previous.phase !== 'stopped') {
      throw conflict(
        'process_stop_unconfirmed',
        'Previous Host/Pi/job stop is unconfirmed; open runtime diagnostics.',
        { generation: previous.generation },
      );
    }
    const now = new Date().toISOString();
    const record: RuntimeRecord = {
      schemaVersion: 1,
      generation: randomUUID(),
      workspaceId,
      conversationId,
      directory: toPosixPath(directory),
      host: ownIdentity(this.pythonCommand),
      phase: 'starting',
      processes: [],
      createdAt: now,
      updatedAt: now,
      logDirectory: toPosixPath(this.logDirectory),
    };
    writeJsonAtomic(file, record);
    return new WorkspaceRuntimeLease({ directory, file, record, release, pythonCommand: this.pythonCommand });
  }

  diagnostics(requested: string): RuntimeDiagnostics {
    const directory = canonicalDirectory(requested);
    const record = readRuntime(this.recordFile(directory));
    if (!record) {
      return {
        generation: null,
        phase: 'available',
        directory: toPosixPath(directory),
        logDirectory: toPosixPath(this.logDirectory),
        processes: [],
      };
    }
    assertSameDirectory(record, directory);
    return {
      ...record,
      hostObservation: inspectRecordedProcess(record.host, this.pythonCommand),
      processes: record.processes.map((process) => ({ ...process, observation: this.observe(process) })),
    };
  }

  private observe({ state, pid, identity }: RuntimeProcess): ProcessObservation {
    if (state === 'stopped' || (pid !== null && processExited(pid))) return { state: 'exited' };
    if (identity) return inspectRecordedProcess(identity, this.pythonCommand);
    const reason =
      pid === null
        ? 'Spawn PID was not committed. Recheck after a system restart if its processes cannot otherwise be identified.'
        : 'PID exists but its spawn identity was not committed; inspect the process manually before stopping it.';
    return { state: 'unknown', reason };
  }

  /**
   * Opens a directory again after its host has gone: checks that every recorded process has ended, and records the
   * stop. Nothing is written unless all of them have ended. Only recorded processes whose identity is confirmed are
   * ever signalled.
   */
  async recover(directory: string, generation: string, action: RuntimeRecovery): Promise<RuntimeDiagnostics> {
    if (action !== 'recheck' && action !== 'stop-owned') {
      throw conflict('invalid_runtime_action', 'Unsupported runtime recovery action.');
    }
    return this.serialize(directory, async () => {
      const canonical = canonicalDirectory(directory);
      finishOverdueLeases();
      if (activeLeases.has(canonical)) {
        throw conflict('workspace_busy', 'This Host still owns an active runtime; close it through the conversation.');
      }
      const release = acquireWriteLease(join(this.coordinationDirectory, runtimeKey(toPosixPath(canonical))));
      try {
        await this.confirmStop(canonical, generation, action);
        return this.diagnostics(canonical);
      } finally {
        release();
      }
    });
  }

  private async confirmStop(directory: string, generation: string, action: RuntimeRecovery): Promise<void> {
    const file = this.recordFile(directory);
    const record = readRuntime(file);
    if (record?.generation !== generation) {
      throw conflict('workspace_revision_conflict', 'Runtime generation changed; reload diagnostics.');
    }
    assertSameDirectory(record, directory);
    if (record.phase === 'stopped') return;

    const host = inspectRecordedProcess(record.host, this.pythonCommand);
    if (host.state === 'running') {
      throw conflict('workspace_busy', 'The recorded Host is still running; it must confirm its own stop.');
    }
    if (host.state === 'unknown') throw conflict('process_stop_unconfirmed', host.reason);

    const hasRebooted = record.host.bootId !== currentBootId();
    for (const process of record.processes) {
      if (process.state !== 'stopped' && !hasRebooted) await this.confirmExit(process, directory, action);
    }
    writeJsonAtomic(file, {
      ...record,
      phase: 'stopped',
      processes: record.processes.map((process) => ({ ...process, state: 'stopped' })),
      updatedAt: new Date().toISOString(),
    });
  }

  private async confirmExit(
    { pid, identity }: RuntimeProcess,
    directory: string,
    action: RuntimeRecovery,
  ): Promise<void> {
    if (!identity) {
      if (pid !== null && processExited(pid)) return;
      // The host died between starting a process and recording it. If that process exists, it is working in this
      // directory.
      if (pid === null && (await this.isDeserted(directory))) return;
      throw conflict(
        'process_stop_unconfirmed',
        'A spawn was interrupted before its identity was committed; inspect it manually, or recheck after a system restart when no PID was recorded.',
      );
    }
    let observation = inspectRecordedProcess(identity, this.pythonCommand);
    if (observation.state === 'running' && action === 'stop-owned') {
      await stopRecordedProcess(identity, this.pythonCommand);
      observation = inspectRecordedProcess(identity, this.pythonCommand);
    }
    if (observation.state === 'running') {
      throw conflict('process_stop_unconfirmed', 'A recorded Pi or managed job is still running.');
    }
    if (observation.state === 'unknown') throw conflict('process_stop_unconfirmed', observation.reason);
  }

  private async isDeserted(directory: string): Promise<boolean> {
    if (!existsSync(directory)) return false;
    const { processes } = await workspaceProcessInventory(directory, this.pythonCommand);
    return processes.length === 0;
  }

  private recordFile(directory: string): string {
    return workspaceMetadataPath(this.coordinationDirectory, `${runtimeKey(toPosixPath(directory))}.json`);
  }
}

let hostIdentity: ProcessIdentity | undefined;

/**
 * Asks the system only once, because that takes a child process, and the answer never changes while this process is
 * alive.
 */
function ownIdentity(pythonCommand: string): ProcessIdentity {
  if (hostIdentity) return hostIdentity;
  const observation = inspectProcess(process.pid, pythonCommand);
  if (observation.state !== 'running') {
    if (!pythonInterpreter(pythonCommand)) {
      const message = `Python 3 does not run as '${pythonCommand}'. No conversation opens without it. "npm start" names the command that installs it.`;
      throw new Failure(message, { code: 'python_missing', status: 503 });
    }
    const reason = observation.state === 'unknown' ? observation.reason : 'Host identity is unavailable.';
    throw conflict('process_stop_unconfirmed', reason);
  }
  hostIdentity = observation.identity;
  return hostIdentity;
}

/**
 * Returns the real path. If the directory doesn't exist, its name is added to its parent's real path, if there is one.
 */
function canonicalDirectory(directory: string): string {
  if (existsSync(directory)) return realpathSync(directory);
  const path = resolve(directory);
  const parent = dirname(path);
  return existsSync(parent) ? join(realpathSync(parent), basename(path)) : path;
}

function assertSameDirectory(record: RuntimeRecord, directory: string): void {
  if (record.directory === toPosixPath(directory)) return;
  throw conflict('workspace_identity_conflict', 'Runtime workspace path changed.');
}

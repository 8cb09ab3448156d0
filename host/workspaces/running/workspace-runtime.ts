import { randomUUID } from 'node:crypto';
import { existsSync, lstatSync, mkdirSync, readdirSync, realpathSync, rmSync, statSync } from 'node:fs';
import { userInfo } from 'node:os';
import { basename, dirname, join, resolve } from 'node:path';
import { CONVERSATION_ID, WORKSPACE_ID } from '../../../contracts/workspace.ts';
import { isSilent } from '../../../node/drives.ts';
import { conflict, Failure } from '../../../node/failure.ts';
import { platformDataRoot } from '../../../node/host-platform.ts';
import { KeyedQueue } from '../../../node/keyed-queue.ts';
import { isWithin, toPosixPath } from '../../../node/path.ts';
import { processExited } from '../../../node/process-existence.ts';
import { acquireWriteLease, lossesNoticed, type WriteLease } from '../../../node/write-lease.ts';
import { registerManagedRuntimeProcess } from '../../processes/managed-process.ts';
import {
  currentBootId,
  inspectProcess,
  inspectRecordedProcess,
  observeProcess,
  type ProcessIdentity,
  type ProcessObservation,
  stopRecordedProcess,
  workspaceProcessInventory,
} from '../../processes/process-inspection.ts';
import { preparePythonInterpreter, pythonInterpreter } from '../../processes/python-interpreter.ts';
import { workspaceMetadataPath } from '../../util/workspace-metadata.ts';
import { activeLeases, finishOverdueLeases, managedRuntimeProcess, WorkspaceRuntimeLease } from './runtime-lease.ts';
import { type RuntimeProcess, type RuntimeRecord, readRuntime, runtimeKey, writeRuntime } from './runtime-record.ts';

/**
 * Ensures that there is only one runtime at a time in a directory and all that overlap it, among all hosts of this
 * account. A runtime is held as a lease, with a record on the disk that outlives a crash. The directory then stays
 * closed until everything in the record is proved to be gone.
 */

/** What users see of a directory's runtime: the record, and what the system reports about every process in it. */
export type RuntimeDiagnostics =
  | { generation: null; phase: 'available'; directory: string; logDirectory: string; processes: [] }
  | {
      generation: typeof LOST_GENERATION;
      phase: 'stop-unconfirmed';
      workspaceId: null;
      conversationId: null;
      directory: string;
      logDirectory: string;
      processes: [];
    }
  | (Omit<RuntimeRecord, 'processes'> & {
      hostObservation: ProcessObservation;
      processes: (RuntimeProcess & { observation: ProcessObservation })[];
    });

/** "recheck" only checks the processes. "stop-owned" also ends recorded ones whose identity is confirmed. */
export type RuntimeRecovery = 'recheck' | 'stop-owned';

/** Stands for a runtime whose record is damaged, or gone while its backup is still there. */
const LOST_GENERATION = 'lost';
const RECORD_NAME = /^[0-9a-f]{64}\.json$/;

/** In a container, the account may have neither an entry nor a home. */
function accountData(): string | undefined {
  try {
    return platformDataRoot(process.platform, {}, userInfo().homedir);
  } catch {
    return undefined;
  }
}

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
      coordinationDirectory ?? join(accountData() ?? dirname(logDirectory), 'runtime-guards');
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
      throw conflict(
        'workspace_missing',
        `${requested} isn’t available. If it is on a drive, connect that and try again.`,
      );
    }
    const directory = canonicalDirectory(requested);
    finishOverdueLeases();
    if (activeLeases.has(directory)) {
      throw conflict('workspace_busy', 'Another conversation is at work in this workspace. Close it first.');
    }
    mkdirSync(this.coordinationDirectory, { recursive: true, mode: 0o700 });
    if (lstatSync(this.coordinationDirectory).isSymbolicLink()) {
      throw conflict('metadata_corrupt', `${this.coordinationDirectory} must be a folder of its own, not a link.`);
    }
    // Only one acquisition at a time may read the records of all directories and add its own.
    const releaseCoordinator = acquireWriteLease(join(this.coordinationDirectory, 'coordinator'));
    try {
      this.assertNoOverlap(toPosixPath(directory));
      const release = acquireWriteLease(join(this.coordinationDirectory, runtimeKey(toPosixPath(directory))));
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

  /** Throws if something may still be running in another directory that is inside this one or around it. */
  private assertNoOverlap(directory: string): void {
    for (const name of readdirSync(this.coordinationDirectory)) {
      const record = RECORD_NAME.test(name) ? this.readableRecord(name) : undefined;
      if (!record || record.directory === directory || record.phase === 'stopped') continue;
      const isNested = isWithin(directory, record.directory) || isWithin(record.directory, directory);
      if (!isNested || this.hasEnded(record)) continue;
      throw conflict(
        'workspace_busy',
        `Orbanquel Agent is still at work in ${record.directory}, which overlaps this workspace. End that work first.`,
      );
    }
  }

  /** A damaged record only closes its own directory, which it can't even name. */
  private readableRecord(name: string): RuntimeRecord | undefined {
    try {
      const record = readRuntime(workspaceMetadataPath(this.coordinationDirectory, name));
      return record && `${runtimeKey(record.directory)}.json` === name ? record : undefined;
    } catch {
      return undefined;
    }
  }

  /** Whether all that a killed host has recorded is certainly gone. Nobody else would ever record that. */
  private hasEnded(record: RuntimeRecord): boolean {
    const { directory, host, processes } = record;
    try {
      // If the host is on another machine, only its lock tells whether it is still there.
      acquireWriteLease(join(this.coordinationDirectory, runtimeKey(directory)))();
    } catch {
      return false;
    }
    if (host.bootId !== currentBootId()) return true;
    const observations = [this.observeHost(record), ...processes.map((process) => this.observe(process))];
    return observations.every(({ state }) => state === 'exited' || state === 'replaced');
  }

  private beginGeneration(
    directory: string,
    workspaceId: string,
    conversationId: string | null,
    release: WriteLease,
  ): WorkspaceRuntimeLease {
    const file = this.recordFile(directory);
    const previous = this.latestRuntime(directory);
    if (previous && (previous === LOST_GENERATION || previous.phase !== 'stopped')) {
      throw conflict(
        'process_stop_unconfirmed',
        'Previous Host/Pi/job stop is unconfirmed; open runtime diagnostics.',
        { generation: previous === LOST_GENERATION ? previous : previous.generation },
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
    writeRuntime(file, record);
    return new WorkspaceRuntimeLease({ directory, file, record, release, pythonCommand: this.pythonCommand });
  }

  diagnostics(requested: string): RuntimeDiagnostics {
    const directory = canonicalDirectory(requested);
    const record = this.latestRuntime(directory);
    const place = { directory: toPosixPath(directory), logDirectory: toPosixPath(this.logDirectory) };
    if (!record) return { generation: null, phase: 'available', ...place, processes: [] };
    if (record === LOST_GENERATION) {
      const unknown = { workspaceId: null, conversationId: null, processes: [] as [] };
      return { generation: record, phase: 'stop-unconfirmed', ...place, ...unknown };
    }
    return {
      ...record,
      hostObservation: this.observeHost(record),
      processes: record.processes.map((process) => ({ ...process, observation: this.observe(process) })),
    };
  }

  /** A host that was asleep may have lost the directory to another one, and counts as gone there. */
  private observeHost({ host, generation }: RuntimeRecord): ProcessObservation {
    const isHeld = [...activeLeases.values()].some((lease) => lease.generation === generation);
    if (host.pid === process.pid && !isHeld) return { state: 'exited' };
    return inspectRecordedProcess(host, this.pythonCommand);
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
        // The last host may have been on another machine, where only its agents themselves can tell that they must end.
        await lossesNoticed();
        await this.confirmStop(canonical, generation, action);
        return this.diagnostics(canonical);
      } finally {
        release();
      }
    });
  }

  private async confirmStop(directory: string, generation: string, action: RuntimeRecovery): Promise<void> {
    const record = this.latestRuntime(directory);
    if ((record === LOST_GENERATION ? record : record?.generation) !== generation) {
      throw conflict('workspace_revision_conflict', 'Runtime generation changed; reload diagnostics.');
    }
    if (!record || record === LOST_GENERATION) return this.replaceLost(directory);
    if (record.phase === 'stopped') return;

    const host = this.observeHost(record);
    if (host.state === 'running') {
      throw conflict(
        'workspace_busy',
        'Another Orbanquel Agent is still at work in this workspace. Close its conversation there first.',
      );
    }
    if (host.state === 'unknown') throw conflict('process_stop_unconfirmed', host.reason);

    const hasRebooted = record.host.bootId !== currentBootId();
    for (const process of record.processes) {
      if (process.state !== 'stopped' && !hasRebooted) await this.confirmExit(process, directory, action);
    }
    writeRuntime(this.recordFile(directory), {
      ...record,
      phase: 'stopped',
      processes: record.processes.map((process) => ({ ...process, state: 'stopped' })),
      updatedAt: new Date().toISOString(),
    });
  }

  /** If nobody is working in the directory, it doesn't matter what the record said. */
  private async replaceLost(directory: string): Promise<void> {
    if (!(await this.isDeserted(directory))) {
      throw conflict(
        'process_stop_unconfirmed',
        `The record of what was started in ${directory} is damaged, and programs are still running there. Close them, terminals included, and try again.`,
      );
    }
    const file = this.recordName(directory);
    for (const lost of [file, `${file}.bak`]) rmSync(lost, { force: true, recursive: true });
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
    if (!existsSync(directory)) return true;
    const { processes } = await workspaceProcessInventory(directory, this.pythonCommand);
    return processes.length === 0;
  }

  private latestRuntime(directory: string): RuntimeRecord | typeof LOST_GENERATION | undefined {
    try {
      const record = readRuntime(this.recordFile(directory));
      if (record?.directory === toPosixPath(directory)) return record;
      return record || existsSync(`${this.recordName(directory)}.bak`) ? LOST_GENERATION : undefined;
    } catch {
      return LOST_GENERATION;
    }
  }

  private recordFile(directory: string): string {
    return workspaceMetadataPath(this.coordinationDirectory, basename(this.recordName(directory)));
  }

  private recordName(directory: string): string {
    return join(this.coordinationDirectory, `${runtimeKey(toPosixPath(directory))}.json`);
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
  if (isSilent(directory)) return resolve(directory);
  if (existsSync(directory)) return realpathSync(directory);
  const path = resolve(directory);
  const parent = dirname(path);
  return existsSync(parent) ? join(realpathSync(parent), basename(path)) : path;
}

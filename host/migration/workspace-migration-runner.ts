import { setTimeout as delay, setImmediate as nextTurn } from 'node:timers/promises';
import { asRecord, type JsonRecord } from '../../contracts/common.ts';
import type { MigrationItem } from '../../contracts/workspace-migration.ts';
import { askDrives, isSilent } from '../../node/drives.ts';
import { conflict, failureCode } from '../../node/failure.ts';
import { UNFINISHED_LOCK_MS } from '../../node/write-lease.ts';
import { deleteIsolatedSource } from './isolated-deletion.ts';
import { takeLateHistory } from './late-histories.ts';
import {
  type MigrationCollaborators,
  type MigrationContext,
  migrationItem,
  recordFailure,
} from './migration-context.ts';
import { decidePrivateState, decideSource } from './migration-decisions.ts';
import { type SourceReport, sourceReport } from './source-report.ts';
import { convertWorkspace } from './workspace-conversion.ts';

export type ConversionOutcome = { id: string; state: MigrationItem['state']; error?: string };

/** A full disk needs no decision. Once there is room again, the conversion should continue. */
const NO_ROOM = ['ENOSPC', 'EDQUOT', 'migration_space_insufficient'];

/** If a host was killed before it signed its lock, this is long enough for the lock to be released. */
const LOCK_PATIENCE_MS = UNFINISHED_LOCK_MS + 5_000;
const LOCK_PAUSE_MS = 500;

/**
 * Converts what earlier versions left into workspaces of the present form, and carries out the user's decisions if a
 * conversion needs any. Only one attempt at a time converts a source. Whoever asks for the same source meanwhile gets
 * the result of that attempt.
 */
export class WorkspaceMigrationRunner {
  /** Whether some conversions wait for room on the disk or for a drive, and should then continue. */
  isWaiting = false;
  /** Whether sources without an error are being converted, or will be at once. */
  isConverting = true;
  private readonly context: MigrationContext;
  private readonly end = new AbortController();
  private readonly pending = new Map<string, Promise<MigrationItem>>();
  private readonly operations = new Set<Promise<unknown>>();

  constructor(collaborators: MigrationCollaborators) {
    this.context = { ...collaborators, ending: this.end.signal };
  }

  convert(id: string): Promise<MigrationItem> {
    const running = this.pending.get(id);
    if (running) return running;
    const attempt = this.run(() => this.start(id)).finally(() => this.pending.delete(id));
    this.pending.set(id, attempt);
    return attempt;
  }

  private async start(id: string): Promise<MigrationItem> {
    const { gate, ending } = this.context;
    const item = await this.context.migration.betweenRuns(() => migrationItem(this.context, id));
    if (isLate(item)) return this.takeLate(item);
    if (item.kind !== 'workspace') {
      const message = 'This source needs repair or explicit isolation; it is not a convertible workspace.';
      throw conflict('workspace_migration_required', message);
    }
    const deadline = Date.now() + LOCK_PATIENCE_MS;
    for (;;) {
      const isLast = Date.now() >= deadline;
      const isPassing = (error: unknown) => isLocked(error) && !isLast;
      await this.confirmLastAttempt(item);
      try {
        return await gate.serialize(item.path, () => convertWorkspace(this.context, id, isPassing));
      } catch (error) {
        if (!isPassing(error)) throw error;
        await delay(LOCK_PAUSE_MS, undefined, { signal: ending });
      }
    }
  }

  private async takeLate(item: MigrationItem): Promise<MigrationItem> {
    try {
      return await takeLateHistory(this.context, item);
    } catch (error) {
      await recordFailure(this.context, item.id, error);
      throw error;
    }
  }

  /**
   * If the host was killed during an attempt, the directory is still held. Any other work in it has to be checked
   * first.
   */
  private async confirmLastAttempt({ path, workspaceId }: MigrationItem): Promise<void> {
    const { gate } = this.context;
    const last = gate.diagnostics(path);
    if (last.generation === null || last.phase === 'stopped') return;
    if (last.conversationId !== null || last.workspaceId !== workspaceId) return;
    // If this can't be confirmed, the attempt is refused and reports it.
    await gate.recover(path, last.generation, 'recheck').catch(() => {});
  }

  /**
   * Converts everything that needs no decision, including conversions during which the host was killed. If a source
   * fails, that is recorded on it and doesn't hold up the others.
   */
  convertPending(): Promise<ConversionOutcome[]> {
    this.isConverting = true;
    return this.convertAll().finally(() => {
      this.isConverting = false;
    });
  }

  private async convertAll(): Promise<ConversionOutcome[]> {
    const outcomes = new Map<string, ConversionOutcome>();
    // Some drives answer late each time.
    if (this.isWaiting) await askDrives(this.waiting().map(({ path }) => path));
    // The loop also includes what another search finds meanwhile.
    for (let id = this.nextPending(outcomes); id && !this.end.signal.aborted; id = this.nextPending(outcomes)) {
      try {
        outcomes.set(id, { id, state: (await this.convert(id)).state });
      } catch (error) {
        outcomes.set(id, { id, state: 'failed', error: failureCode(error) ?? 'migration_failed' });
      }
      await nextTurn();
    }
    this.isWaiting =
      [...outcomes.values()].some(({ error }) => lacksRoom(error)) || this.waiting().some(({ path }) => isSilent(path));
    return [...outcomes.values()];
  }

  private nextPending(tried: ReadonlyMap<string, unknown>): string | undefined {
    return this.waiting().find(({ id, path }) => !isSilent(path) && !tried.has(id))?.id;
  }

  private waiting(): MigrationItem[] {
    const { items } = this.context.migration.inventoryFile.committed();
    const isSource = (item: MigrationItem) => item.kind === 'workspace' || isLate(item);
    return items.filter(
      (item) =>
        isSource(item) && (item.state === 'pending' || item.state === 'converting' || lacksRoom(item.error?.code)),
    );
  }

  report(id: string): Promise<SourceReport> {
    return sourceReport(this.context, id);
  }

  resolveSource(id: string, decision: JsonRecord): Promise<MigrationItem> {
    return this.run(() => decideSource(this.context, id, decision, (workspace) => this.convert(workspace)));
  }

  resolvePrivate(id: string, decision: JsonRecord): Promise<MigrationItem> {
    return this.run(() => decidePrivateState(this.context, id, decision, (workspace) => this.convert(workspace)));
  }

  deleteIsolated(id: string, input: JsonRecord): Promise<{ deleted: true; id: string }> {
    return this.run(() => deleteIsolatedSource(this.context, id, input));
  }

  get activeCount(): number {
    return this.operations.size;
  }

  /**
   * Called when the host ends. If a conversion still held its directory at the end of the process, the directory would
   * stay closed until somebody had checked it. So conversions stop in order and continue at the next start.
   */
  async terminateAll(): Promise<void> {
    this.end.abort();
    await Promise.allSettled(this.operations);
  }

  private run<Result>(work: () => Promise<Result>): Promise<Result> {
    const operation = work();
    this.operations.add(operation);
    const forget = () => this.operations.delete(operation);
    operation.then(forget, forget);
    return operation;
  }
}

/** Whether the item is a conversation that was begun with the earlier version in a folder already taken over. */
function isLate({ kind, histories }: MigrationItem): boolean {
  return kind === 'history' && histories.length > 0;
}

function lacksRoom(code = ''): boolean {
  return NO_ROOM.includes(code);
}

function isLocked(error: unknown): boolean {
  return [error, asRecord(error)?.cause].some((reason) => failureCode(reason) === 'writer_busy');
}

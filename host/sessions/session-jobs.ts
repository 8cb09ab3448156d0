import { randomUUID } from 'node:crypto';
import { setImmediate as nextTurn } from 'node:timers/promises';
import type { boundedDiagnostics } from '../../contracts/diagnostics.ts';
import { Failure, failureCode } from '../../node/failure.ts';

const JOBS_PER_SESSION = 2;
const JOBS_IN_ALL = 4;
/** Longer than the time that a child process has to stop. */
const STOP_LIMIT_MS = 5_500;

interface Job {
  id: string;
  cancellation: AbortController;
  completion: Promise<unknown>;
}

type JobsBySession = Map<string, Set<Job>>;

/**
 * The slots for background work of live sessions. Work without a free slot is refused and never queued, and no session
 * ends before its work has stopped.
 */
export class SessionJobs {
  private readonly jobs: JobsBySession = new Map();
  private readonly asides: JobsBySession = new Map();
  private readonly diagnose: ReturnType<typeof boundedDiagnostics>;

  constructor(diagnose: ReturnType<typeof boundedDiagnostics>) {
    this.diagnose = diagnose;
  }

  has(sessionId: string): boolean {
    return this.jobs.has(sessionId);
  }

  async run<Result>(
    sessionId: string,
    execute: (signal: AbortSignal) => Promise<Result>,
    callerSignal?: AbortSignal,
    onJob?: (jobId: string) => void,
  ): Promise<Result> {
    const running = this.jobs.get(sessionId)?.size ?? 0;
    const runningInAll = [...this.jobs.values()].reduce((count, jobs) => count + jobs.size, 0);
    if (running >= JOBS_PER_SESSION || runningInAll >= JOBS_IN_ALL) {
      throw new Failure('Analysis job capacity reached', { status: 503 });
    }
    return this.track(this.jobs, sessionId, execute, callerSignal, onJob);
  }

  /**
   * Runs work that nobody would miss, such as opening a file that the user leaves again. It needs no slot and doesn't
   * make the session busy, but like all other work it ends with its session.
   */
  runAside<Result>(sessionId: string, execute: (signal: AbortSignal) => Promise<Result>): Promise<Result> {
    return this.track(this.asides, sessionId, execute);
  }

  private async track<Result>(
    jobs: JobsBySession,
    sessionId: string,
    execute: (signal: AbortSignal) => Promise<Result>,
    callerSignal?: AbortSignal,
    onJob?: (jobId: string) => void,
  ): Promise<Result> {
    const running = jobs.get(sessionId) ?? new Set<Job>();
    const id = randomUUID();
    onJob?.(id);
    const cancellation = new AbortController();
    const cancel = () => cancellation.abort();
    if (callerSignal?.aborted) cancel();
    callerSignal?.addEventListener('abort', cancel);

    const completion = (async () => {
      await nextTurn();
      if (cancellation.signal.aborted) throw new Failure('Analysis cancelled');
      return execute(cancellation.signal);
    })();
    const job = { id, cancellation, completion };
    jobs.set(sessionId, running.add(job));
    try {
      return await completion;
    } catch (error) {
      this.diagnose('analysis_job_failed', { sessionId, jobId: id });
      throw error;
    } finally {
      callerSignal?.removeEventListener('abort', cancel);
      running.delete(job);
      if (running.size === 0) jobs.delete(sessionId);
    }
  }

  /**
   * Returns when everything that runs for the session has ended. Throws if something can't be confirmed to have
   * stopped.
   */
  cancel(sessionId: string): Promise<void> {
    return this.cancelAll(sessionId, [this.jobs, this.asides]);
  }

  /** Like `cancel`, but leaves alone what the user is opening. */
  cancelAgentWork(sessionId: string): Promise<void> {
    return this.cancelAll(sessionId, [this.jobs]);
  }

  private async cancelAll(sessionId: string, kinds: readonly JobsBySession[]): Promise<void> {
    const jobs = kinds.flatMap((kind) => [...(kind.get(sessionId) ?? [])]);
    if (jobs.length === 0) return;
    for (const { cancellation } of jobs) cancellation.abort();
    const outcomes = await settledWithin(
      STOP_LIMIT_MS,
      jobs.map(({ completion }) => completion),
    );
    if (!outcomes) {
      throw new Failure('Analysis jobs did not stop', { code: 'process_stop_unconfirmed', status: 503 });
    }
    const failures = outcomes.flatMap((outcome) => (outcome.status === 'rejected' ? [outcome.reason] : []));
    const unconfirmed = failures.find((reason) => failureCode(reason) === 'process_stop_unconfirmed');
    if (unconfirmed === undefined) return;
    for (const { id: jobId } of jobs) this.diagnose('job_stop_unconfirmed', { sessionId, jobId });
    throw unconfirmed;
  }
}

async function settledWithin(
  limitMs: number,
  promises: readonly Promise<unknown>[],
): Promise<PromiseSettledResult<unknown>[] | undefined> {
  let timer: NodeJS.Timeout | undefined;
  const limit = new Promise<undefined>((resolve) => {
    timer = setTimeout(() => resolve(undefined), limitMs);
  });
  const outcomes = await Promise.race([Promise.allSettled(promises), limit]);
  clearTimeout(timer);
  return outcomes;
}

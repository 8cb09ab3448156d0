import { setTimeout as delay } from 'node:timers/promises';
import type { JsonRecord } from '../contracts/common.ts';
import { REFUSALS } from './concessions.ts';
import { ModelFailure } from './wire/model-failure.ts';

const MAX_RETRIES = 3;
const FIRST_RETRY_MS = 2_000;
/** If a service wants to be left alone for longer, the user has to know. */
const LONGEST_RETRY_MS = 15 * 60_000;
/** How many times a request that is too long is shortened. */
const MAX_SHORTENINGS = 4;
/** How often a server is asked whether its model is loaded, which may take minutes. */
const LOADING_MS = 2_000;
const LONGEST_LOADING_MS = 3_600_000;
/** A filter that reads complete answers makes the search for what it refuses a long one. */
const LONGEST_SEARCH_MS = 3 * 60_000;

/** The model ended its turn without a word. */
export class NoAnswer extends ModelFailure {
  constructor() {
    super('The model gave no answer', { isTemporary: true });
  }
}

/** Limits the attempts at one answer, waits between them, and tells the user about it. */
export class Attempts {
  /** Whether a filter has refused an answer after its first words. */
  isFilteredLate = false;
  private readonly announce: (event: JsonRecord) => void;
  private readonly mostSilent: number;
  private retries = 0;
  private shortenings = 0;
  private concessions = 0;
  private searchedSince: number | undefined;
  private loadingSince: number | undefined;
  private refusal: ModelFailure | undefined;
  private isAnnounced = false;

  constructor(announce: (event: JsonRecord) => void, { isAfterResults }: { isAfterResults: boolean }) {
    this.announce = announce;
    // Some models end their work silently.
    this.mostSilent = isAfterResults ? 1 : MAX_RETRIES;
  }

  /** Whether the request may be changed after this failure. */
  canConcede(failure: ModelFailure, isBegun: boolean): boolean {
    // The service's first words about a cause were about the complete request, so they say best what is wrong.
    if (isRefused(failure) && this.refusal?.refused !== failure.refused) this.refusal = failure;
    this.searchedSince ??= performance.now();
    const isInTime = performance.now() - this.searchedSince < LONGEST_SEARCH_MS;
    return isInTime && (!isBegun || failure.refused === 'content');
  }

  /** Called when the request was changed. */
  conceded(failure: ModelFailure, isBegun: boolean): void {
    this.isFilteredLate ||= isBegun;
    this.concessions += 1;
    // The search for a refused text may take a while.
    if (failure.refused === 'content' && this.concessions > 1) this.announceOnce(failure, 0);
  }

  canShorten(): boolean {
    this.shortenings += 1;
    return this.shortenings <= MAX_SHORTENINGS;
  }

  /** Whether the same request may succeed a little later. */
  canRetry(failure: ModelFailure): boolean {
    if (failure.refused === 'loading') {
      this.loadingSince ??= performance.now();
      return performance.now() - this.loadingSince < LONGEST_LOADING_MS;
    }
    const most = failure instanceof NoAnswer ? this.mostSilent : MAX_RETRIES;
    return failure.isTemporary && this.retries < most && (failure.retryAfterMs ?? 0) <= LONGEST_RETRY_MS;
  }

  async wait(failure: ModelFailure, signal: AbortSignal): Promise<void> {
    const isLoading = failure.refused === 'loading';
    if (!isLoading) {
      this.retries += 1;
      this.isAnnounced = false;
    }
    const usualMs = isLoading ? LOADING_MS : FIRST_RETRY_MS * 2 ** (this.retries - 1);
    const delayMs = Math.min(LONGEST_RETRY_MS, failure.retryAfterMs ?? usualMs);
    this.announceOnce(failure, delayMs);
    // An abort ends the wait, and the next attempt notices it.
    await delay(delayMs, undefined, { signal }).catch(() => {});
  }

  /** Returns what the user is told in the end. */
  reason(failure: ModelFailure): string {
    return (isRefused(failure) && this.refusal ? this.refusal : failure).message;
  }

  end(outcome: { success: boolean; finalError?: string }): void {
    if (this.isAnnounced) this.announce({ type: 'auto_retry_end', ...outcome });
    this.isAnnounced = false;
  }

  private announceOnce({ message: errorMessage }: ModelFailure, delayMs: number): void {
    if (this.isAnnounced) return;
    this.isAnnounced = true;
    const attempt = Math.max(1, this.retries);
    this.announce({ type: 'auto_retry_start', attempt, maxAttempts: MAX_RETRIES, delayMs, errorMessage });
  }
}

/** Whether the service objects to something in the request itself, other than its length. */
function isRefused({ refused, status = 0 }: ModelFailure): boolean {
  return refused === 'content' || (refused !== 'length' && REFUSALS.includes(status));
}

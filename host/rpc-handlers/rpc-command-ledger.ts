import { Failure } from '../../node/failure.ts';

interface Entry<Outcome> {
  fingerprint: string;
  outcome: Promise<Outcome>;
  isPending: boolean;
  /** Whether it is uncertain that the command took effect. */
  isUnknown: boolean;
  settledAt: number;
}

export interface LedgerOptions<Outcome> {
  capacity: number;
  /** How long a known outcome is kept for repetitions. */
  lifeMs: number;
  isUnknown(outcome: Outcome): boolean;
  now?: () => number;
}

/**
 * Runs each command once for its key, however often it is requested, and returns the same outcome to every caller.
 * Pending and unknown outcomes are never dropped, because a repetition could then do the work a second time.
 */
export class RpcCommandLedger<Outcome> {
  private readonly entries = new Map<string, Entry<Outcome>>();
  private readonly options: LedgerOptions<Outcome>;
  private readonly now: () => number;

  constructor(options: LedgerOptions<Outcome>) {
    this.options = options;
    this.now = options.now ?? Date.now;
  }

  async run(key: string, execute: () => Promise<Outcome>, fingerprint: string): Promise<Outcome> {
    this.prune();
    const known = this.entries.get(key);
    if (known) {
      if (known.fingerprint === fingerprint) return known.outcome;
      throw new Failure('Command ID payload conflict', { code: 'command_conflict' });
    }
    if (this.entries.size >= this.options.capacity) this.evictOldest();

    const entry: Entry<Outcome> = {
      fingerprint,
      // The command starts after its entry is stored, so that a repetition arriving meanwhile finds it.
      outcome: Promise.resolve().then(execute),
      isPending: true,
      isUnknown: false,
      settledAt: 0,
    };
    this.entries.set(key, entry);
    entry.outcome.then(
      (outcome) => this.close(entry, this.options.isUnknown(outcome)),
      () => this.close(entry, true),
    );
    return entry.outcome;
  }

  /** Replaces the outcome of a command by an answer that arrived late. */
  settle(key: string, outcome: Outcome): void {
    const entry = this.entries.get(key);
    if (!entry || entry.isPending) return;
    entry.outcome = Promise.resolve(outcome);
    this.close(entry, this.options.isUnknown(outcome));
  }

  /** Lets the unknown outcomes of keys that begin with `prefix` expire, because nobody can settle them any more. */
  release(prefix: string): void {
    for (const [key, entry] of this.entries) {
      if (!key.startsWith(prefix)) continue;
      if (entry.isPending) entry.outcome.catch(() => {}).finally(() => this.close(entry, false));
      else if (entry.isUnknown) this.close(entry, false);
    }
  }

  private close(entry: Entry<Outcome>, isUnknown: boolean): void {
    entry.isPending = false;
    entry.isUnknown = isUnknown;
    entry.settledAt = this.now();
  }

  private prune(): void {
    const oldest = this.now() - this.options.lifeMs;
    for (const [key, entry] of this.entries) {
      if (isSettled(entry) && entry.settledAt < oldest) this.entries.delete(key);
    }
  }

  private evictOldest(): void {
    for (const [key, entry] of this.entries) {
      if (!isSettled(entry)) continue;
      this.entries.delete(key);
      return;
    }
    throw new Failure('Command ledger capacity reached', { code: 'command_capacity' });
  }
}

function isSettled(entry: Entry<unknown>): boolean {
  return !entry.isPending && !entry.isUnknown;
}

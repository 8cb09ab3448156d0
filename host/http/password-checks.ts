import { setTimeout as delay } from 'node:timers/promises';
import { logHostEvent } from '../../node/diagnostic-log.ts';

const FREE_FAILURES = 5;
const PAUSE_MS = 1_000;
/** A caller is trusted again after this time without a wrong password. */
const FORGIVEN_AFTER_MS = 15 * 60_000;
const MAXIMUM_WAITING = 20;

interface Caller {
  failures: number;
  failedAt: number;
  waiting: number;
  /** Resolves when the next check may run. */
  turn: Promise<unknown>;
}

/**
 * Prevents passwords from being guessed: after a few wrong ones, those from the same caller are checked one after
 * another, about one a second. The right password has to wait too, because a fast answer would give it away.
 */
export class PasswordChecks {
  private readonly callers = new Map<string, Caller>();

  /**
   * Waits for the caller's turn and returns the answer of `isRight`. If too many are already waiting, it returns
   * nothing at once.
   */
  async check(address: string, isRight: () => boolean): Promise<boolean | undefined> {
    const name = network(address);
    const caller = this.callers.get(name);
    if (caller && Date.now() - caller.failedAt < FORGIVEN_AFTER_MS && caller.failures >= FREE_FAILURES) {
      if (caller.waiting >= MAXIMUM_WAITING) return undefined;
      await this.wait(caller);
    }
    const answer = isRight();
    if (!answer) this.recordFailure(name, address);
    return answer;
  }

  private async wait(caller: Caller): Promise<void> {
    caller.waiting += 1;
    caller.turn = caller.turn.then(() => delay(PAUSE_MS, undefined, { ref: false }));
    await caller.turn;
    caller.waiting -= 1;
  }

  private recordFailure(name: string, address: string): void {
    const now = Date.now();
    for (const [other, { failedAt, waiting }] of this.callers) {
      if (waiting === 0 && now - failedAt >= FORGIVEN_AFTER_MS) this.callers.delete(other);
    }
    const caller = this.callers.get(name) ?? { failures: 0, failedAt: now, waiting: 0, turn: Promise.resolve() };
    this.callers.set(name, caller);
    caller.failures += 1;
    caller.failedAt = now;
    // Logged more and more rarely, so that an attack lasting for days doesn't fill the log.
    if (Number.isInteger(Math.log2(caller.failures))) {
      logHostEvent('warn', 'login_failed', { address, failures: caller.failures });
    }
  }
}

/** A single customer of an internet provider has 2^64 IPv6 addresses. */
function network(address: string): string {
  if (address.includes('.')) return address;
  const [start = ''] = address.split('::', 1);
  return [...start.split(':'), '0', '0', '0'].slice(0, 4).join(':');
}

import type { IncomingMessage } from 'node:http';
import { setTimeout as delay } from 'node:timers/promises';
import { logHostEvent } from '../../node/diagnostic-log.ts';
import { userOf } from './peer-user.ts';

const FREE_FAILURES = 5;
const PAUSE_MS = 1_000;
/** Passwords are checked at once again after this time without a wrong one. */
const FORGIVEN_AFTER_MS = 15 * 60_000;
const MAXIMUM_WAITING = 20;
const LONGEST_ADDRESS = 45;

interface Check {
  caller: string[];
  /** Called with false if there is no room to wait. */
  begin(isTurn: boolean): void;
}

/**
 * Prevents passwords from being guessed: after a few wrong ones, only one a second is checked, whoever asks. The right
 * password has to wait too, because a fast answer would give it away. But the next turn always goes to the caller whose
 * last wrong password is the longest ago, so nobody can keep others out by guessing all day.
 */
export class PasswordChecks {
  private failures = 0;
  private failedAt = 0;
  /** When each caller last had a wrong password. */
  private readonly guessedAt = new Map<string, number>();
  private readonly waiting: Check[] = [];
  private isServing = false;

  /** Waits for the caller's turn and returns the answer of `isRight`, or nothing if too many others are waiting. */
  async check(req: IncomingMessage, isRight: () => boolean): Promise<boolean | undefined> {
    const caller = await callerOf(req);
    if (Date.now() - this.failedAt >= FORGIVEN_AFTER_MS) this.failures = 0;
    if (this.failures >= FREE_FAILURES && !(await this.turn(caller))) return undefined;
    const answer = isRight();
    if (!answer) this.recordFailure(caller);
    return answer;
  }

  private turn(caller: string[]): Promise<boolean> {
    return new Promise((begin) => {
      this.waiting.push({ caller, begin });
      if (this.waiting.length > MAXIMUM_WAITING) this.inOrder().pop()?.begin(false);
      void this.serve();
    });
  }

  private async serve(): Promise<void> {
    if (this.isServing) return;
    this.isServing = true;
    while (this.waiting.length > 0) {
      await delay(PAUSE_MS, undefined, { ref: false });
      this.inOrder().shift()?.begin(true);
    }
    this.isServing = false;
  }

  /** Whoever came first stays first among equals. */
  private inOrder(): Check[] {
    const times = ({ caller }: Check) => caller.map((name) => this.guessedAt.get(name) ?? 0);
    return this.waiting.sort((one, other) => {
      const others = times(other);
      return times(one).reduce((order, time, index) => order || time - (others[index] ?? 0), 0);
    });
  }

  private recordFailure(caller: string[]): void {
    const now = Date.now();
    for (const [name, time] of this.guessedAt) if (now - time >= FORGIVEN_AFTER_MS) this.guessedAt.delete(name);
    for (const name of caller) this.guessedAt.set(name, now);
    this.failures += 1;
    this.failedAt = now;
    // Logged more and more rarely, so that an attack lasting for days doesn't fill the log.
    if (Number.isInteger(Math.log2(this.failures))) {
      logHostEvent('warn', 'login_failed', { caller: caller.at(-1), failures: this.failures });
    }
  }
}

/**
 * Names the caller, from the outside in: first the account of this machine that opened the connection, or the network
 * from which it comes. A proxy adds the address of its visitor as the last one to this header. Everybody else can write
 * there what they like, and gets no more by it than one turn among the accounts and networks.
 */
async function callerOf({ socket, headers }: IncomingMessage): Promise<string[]> {
  const address = plainAddress(socket.remoteAddress ?? '');
  const visitor = plainAddress(
    String(headers['x-forwarded-for'] ?? address)
      .split(',')
      .at(-1) ?? '',
  );
  const user = await userOf(socket);
  const peer = user === undefined ? network(address) : `account ${user}`;
  const visitors = `${peer}, ${network(visitor)}`;
  return [peer, visitors, `${visitors}, ${visitor}`];
}

/** Returns an address without its port. Every account of a machine has 16 million addresses that begin with 127. */
function plainAddress(text: string): string {
  const [older] = /\d+(?:\.\d+){3}/.exec(text) ?? [];
  if (older) return older.startsWith('127.') ? '127.0.0.1' : older;
  return text
    .trim()
    .replace(/^\[|\].*$/g, '')
    .slice(0, LONGEST_ADDRESS);
}

/** A single customer of an internet provider has 2^64 IPv6 addresses. */
function network(address: string): string {
  const [start = ''] = address.split('::', 1);
  return address.includes('.') ? address : [...start.split(':'), '0', '0', '0'].slice(0, 4).join(':');
}

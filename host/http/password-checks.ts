import type { IncomingMessage } from 'node:http';
import { setTimeout as delay } from 'node:timers/promises';
import { logHostEvent } from '../../node/diagnostic-log.ts';
import { userOf } from './peer-user.ts';

const FREE_FAILURES = 5;
const PAUSE_MS = 1_000;
/** Passwords are checked at once again after this time without a wrong one. */
const FORGIVEN_AFTER_MS = 15 * 60_000;
const MAXIMUM_WAITING = 20;
const LONGEST_NAME = 200;

interface Caller {
  /** The account of this machine or the network that opened the connection. */
  peer: string;
  /** What else tells one visitor from another, for example behind a proxy. */
  traits: string[];
}

interface Check {
  caller: Caller;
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

  /**
   * Waits for the caller's turn and returns the answer of `isRight`, or nothing if too many others are waiting.
   * `isKnown` says whether the right password has been entered in the caller's browser before.
   */
  async check(req: IncomingMessage, isKnown: boolean, isRight: () => boolean): Promise<boolean | undefined> {
    const caller = await callerOf(req);
    // A guesser may have the same address as everybody else in an office.
    if (isKnown) caller.peer = 'known browser';
    if (Date.now() - this.failedAt >= FORGIVEN_AFTER_MS) this.failures = 0;
    if (this.failures >= FREE_FAILURES && !(await this.turn(caller))) return undefined;
    const answer = isRight();
    if (!answer) this.recordFailure(caller);
    return answer;
  }

  private turn(caller: Caller): Promise<boolean> {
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
    const times = ({ caller }: Check) => namesOf(caller).map((name) => this.guessedAt.get(name) ?? 0);
    return this.waiting.sort((one, other) => {
      const [peer = 0, ...traits] = times(one);
      const [otherPeer = 0, ...otherTraits] = times(other);
      // Somebody of whom nothing is known from wrong passwords comes before those who share much with a guesser.
      return peer - otherPeer || sum(traits) - sum(otherTraits);
    });
  }

  private recordFailure(caller: Caller): void {
    const now = Date.now();
    for (const [name, time] of this.guessedAt) if (now - time >= FORGIVEN_AFTER_MS) this.guessedAt.delete(name);
    for (const name of namesOf(caller)) this.guessedAt.set(name, now);
    this.failures += 1;
    this.failedAt = now;
    // Logged more and more rarely, so that an attack lasting for days doesn't fill the log.
    if (Number.isInteger(Math.log2(this.failures))) {
      logHostEvent('warn', 'login_failed', { ...caller, failures: this.failures });
    }
  }
}

/**
 * A proxy adds the address of its visitor as the last one to a header. Whoever invents that address, or the name of the
 * program, still has only one turn among the accounts and networks.
 */
async function callerOf({ socket, headers }: IncomingMessage): Promise<Caller> {
  const address = plainAddress(socket.remoteAddress);
  const visitor = plainAddress(
    String(headers['x-forwarded-for'] ?? address)
      .split(',')
      .at(-1),
  );
  const user = await userOf(socket);
  const peer = user === undefined ? network(address, SITE) : `account ${user}`;
  const program = headers['user-agent']?.slice(0, LONGEST_NAME);
  return { peer, traits: [network(visitor, SITE), network(visitor, HOUSEHOLD), visitor, `program ${program}`] };
}

function namesOf({ peer, traits }: Caller): string[] {
  return [peer, ...traits.map((trait) => `${peer}: ${trait}`)];
}

function sum(numbers: readonly number[]): number {
  return numbers.reduce((total, number) => total + number, 0);
}

/** Returns an address without its port, and an IPv4 address always in its own form. */
function plainAddress(text = ''): string {
  const [older] = /\d+(?:\.\d+){3}/.exec(text) ?? [];
  return (
    older ??
    text
      .trim()
      .replace(/^\[|\].*$/g, '')
      .slice(0, LONGEST_NAME)
  );
}

/**
 * The groups of an IPv6 address that all addresses of one customer have in common. Every household has 2^64 of them, and
 * offices and rented servers have 65,536 times as many.
 */
const HOUSEHOLD = 4;
const SITE = 3;

/** Every account of a machine has 16 million addresses that begin with 127. */
function network(address: string, groups: number): string {
  if (address.startsWith('127.')) return 'this machine';
  if (address.includes('.')) return address;
  const [start = ''] = address.split('::', 1);
  return [...start.split(':'), '0', '0', '0'].slice(0, groups).join(':');
}

import { randomBytes } from 'node:crypto';

/** An agent's call that is answered when something ends its request: the user's page, its time limit or its caller. */
interface HeldCall<Outcome> {
  complete(outcome: Outcome): void;
  /** Ends its time limit and its look at the caller. */
  release(): void;
}

/** The calls of agents that wait for the user, by the request's id. */
export class HeldCalls<Outcome> {
  private readonly calls = new Map<string, HeldCall<Outcome>>();

  /** Gives what `complete` is told. `end` must bring that about when the time is over or the caller has gone. */
  wait(
    { requestId, expiresAt }: { requestId: string; expiresAt: string },
    signal: AbortSignal,
    end: (reason: 'timeout' | 'agent_aborted') => void,
  ): Promise<Outcome> {
    return new Promise((resolve) => {
      const timer = setTimeout(() => end('timeout'), Date.parse(expiresAt) - Date.now());
      const leave = () => end('agent_aborted');
      signal.addEventListener('abort', leave);
      this.calls.set(requestId, {
        complete: resolve,
        release() {
          clearTimeout(timer);
          signal.removeEventListener('abort', leave);
        },
      });
      if (signal.aborted) leave();
    });
  }

  complete(requestId: string, outcome: Outcome): void {
    const call = this.calls.get(requestId);
    this.calls.delete(requestId);
    call?.release();
    call?.complete(outcome);
  }
}

/** The members that say how long a request waits. */
export function lifetime(seconds: unknown): { createdAt: string; expiresAt: string } {
  const now = Date.now();
  // A limit that is no number is refused by the record's own parser.
  const end = typeof seconds === 'number' && Math.abs(seconds) < 1e9 ? now + seconds * 1_000 : now;
  return { createdAt: new Date(now).toISOString(), expiresAt: new Date(end).toISOString() };
}

export function randomId(prefix: string): string {
  return prefix + randomBytes(12).toString('hex');
}

import { randomBytes } from 'node:crypto';

/** An agent's call that stays open until its request ends: by the user's page, its time limit or its caller. */
interface HeldCall<Outcome> {
  complete(outcome: Outcome): void;
  /** Stops watching the time limit and the caller. */
  release(): void;
}

/** The agents' calls that are waiting for the user, by the id of the request. */
export class HeldCalls<Outcome> {
  private readonly calls = new Map<string, HeldCall<Outcome>>();

  /**
   * Returns the outcome that is passed to `complete`. `end` is called when the time is up or the caller has gone, and
   * must then call `complete`.
   */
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

/** Returns the two members that say how long a request waits. */
export function lifetime(seconds: unknown): { createdAt: string; expiresAt: string } {
  const now = Date.now();
  // If the limit isn't a number, the record's own parser refuses it.
  const end = typeof seconds === 'number' && Math.abs(seconds) < 1e9 ? now + seconds * 1_000 : now;
  return { createdAt: new Date(now).toISOString(), expiresAt: new Date(end).toISOString() };
}

export function randomId(prefix: string): string {
  return prefix + randomBytes(12).toString('hex');
}

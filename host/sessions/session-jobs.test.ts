/*
 * Checks when `SessionJobs` accepts work, how cancelling ends it, and which failures reach the
 * caller who cancels. The work here runs until its signal aborts, so a slot stays taken until the
 * test releases it. Accepted work begins one turn later, which is why tests wait for
 * `setImmediate` before they cancel.
 */
import { beforeEach, expect, it } from 'vitest';
import { Failure } from '../../node/failure.ts';
import { SessionJobs } from './session-jobs.ts';

let jobs: SessionJobs;
beforeEach(() => {
  jobs = new SessionJobs(() => {});
});

/** Works until it is cancelled, and then ends with `outcome`. */
function untilCancelled(outcome: unknown = 'stopped') {
  return (signal: AbortSignal) =>
    new Promise<unknown>((resolve, reject) => {
      const end = () => (outcome instanceof Error ? reject(outcome) : resolve(outcome));
      signal.addEventListener('abort', end);
    });
}

it('refuses work without a free slot, and releases slots', async () => {
  // Two jobs for each of two sessions reach both limits, two for a session and four in all. `a` is
  // refused for either reason, `c` only for the second.
  const running = ['a', 'a', 'b', 'b'].map((session) => jobs.run(session, untilCancelled()));
  for (const session of ['a', 'c']) {
    await expect(jobs.run(session, async () => 1)).rejects.toMatchObject({ status: 503 });
  }
  // Work cancelled before it begins would reject with "Analysis cancelled" instead of ending with
  // "stopped".
  await new Promise(setImmediate);
  await jobs.cancel('a');
  expect(await Promise.all(running.slice(0, 2))).toEqual(['stopped', 'stopped']);
  expect([jobs.has('a'), jobs.has('b')]).toEqual([false, true]);
  expect(await jobs.run('c', async () => 1)).toBe(1);
  await jobs.cancel('b');
});

it('ends work without a slot together with its session, which it never makes busy', async () => {
  const opening = jobs.runAside('a', untilCancelled());
  expect(jobs.has('a')).toBe(false);
  const running = ['a', 'a'].map((session) => jobs.run(session, untilCancelled()));
  await new Promise(setImmediate);
  await jobs.cancelAgentWork('a');
  expect(await Promise.all(running)).toEqual(['stopped', 'stopped']);
  // `opening` comes first in the race, so it would win if it had already ended.
  expect(await Promise.race([opening, 'goes on'])).toBe('goes on');
  await jobs.cancel('a');
  expect(await opening).toBe('stopped');
});

it('never begins work whose caller has already gone', async () => {
  const caller = new AbortController();
  caller.abort();
  let hasBegun = false;
  const work = async () => {
    hasBegun = true;
  };
  await expect(jobs.run('a', work, caller.signal)).rejects.toThrow('Analysis cancelled');
  expect([hasBegun, jobs.has('a')]).toEqual([false, false]);
});

it('closing a session fails if a process may still be running, and for no other fault of its work', async () => {
  const outcomes = [new Error('Wrong input'), new Failure('Still there', { code: 'process_stop_unconfirmed' })];
  // Catching at once turns each rejection into a value, so none goes unhandled while `cancel`
  // waits.
  const [failed, unconfirmed] = outcomes.map((outcome) =>
    jobs.run('a', untilCancelled(outcome)).catch((error) => error),
  );
  await new Promise(setImmediate);
  // The ordinary error comes first in the list, yet `cancel` throws the one whose code says that
  // the stop is unconfirmed.
  await expect(jobs.cancel('a')).rejects.toBe(outcomes[1]);
  expect([await failed, await unconfirmed]).toEqual(outcomes);
});

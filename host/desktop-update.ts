import { asRecord } from '../contracts/common.ts';
import type { RunningWork } from '../contracts/running-work.ts';
import { logHostError } from '../node/diagnostic-log.ts';
import { Failure, failureCode } from '../node/failure.ts';
import type { DesktopMessageChannel } from './desktop-messages.ts';
import type { HostLifecycle } from './host-lifecycle.ts';
import type { LiveSessionManager } from './sessions/live-session-manager.ts';
import type { PiRpcSession } from './sessions/pi-rpc-session.ts';
import type { UpdatePreparation } from './update-preparation.ts';

/**
 * Answers the requests of the desktop shell.
 *
 * - `orbanquel-running-work` asks what would end together with the host. The shell asks before it closes its window, so
 *   that it can name everything in one question.
 * - `orbanquel-update-stop` stops the host for an update, but only if no work is in progress. The refusal names it, like
 *   the answer to the first request. With `stopCurrent`, the user has agreed that the work of the conversations ends.
 *   The host confirms only after closing every conversation as in an ordinary stop, so that the new version can open it
 *   again.
 */

export interface DesktopUpdateOptions {
  preparation: UpdatePreparation;
  lifecycle: HostLifecycle;
  sessions: LiveSessionManager;
  capabilities: readonly { readonly activeCount: number }[];
  runningWork(): Promise<RunningWork[]>;
}

export function attachDesktopUpdateChannel(channel: DesktopMessageChannel, options: DesktopUpdateOptions): void {
  const { preparation, lifecycle } = options;
  channel.onMessage(({ type, id, stopCurrent }) => {
    if (type === 'orbanquel-agent-host-stop') lifecycle.shutdown('desktop_stop');
    if (typeof id !== 'string') return;
    if (type === 'orbanquel-update-cancel') preparation.cancel(id);
    if (type === 'orbanquel-running-work') tellRunningWork(id, channel, options);
    if (type === 'orbanquel-update-stop') stopForUpdate(id, stopCurrent === true, channel, options);
  });
}

async function tellRunningWork(
  id: string,
  channel: DesktopMessageChannel,
  { runningWork }: DesktopUpdateOptions,
): Promise<void> {
  const work = await runningWork();
  await channel.send({ type: 'orbanquel-running-work', id, work }).catch(() => {}); // The shell has gone.
}

async function stopForUpdate(
  id: string,
  stopCurrent: boolean,
  channel: DesktopMessageChannel,
  options: DesktopUpdateOptions,
): Promise<void> {
  const { preparation, lifecycle } = options;
  const answer = { type: 'orbanquel-update-stopped', id };
  try {
    await preparation.prepare(id, () => verifyIdleAndSave(options, stopCurrent));
    await closeSessions(options.sessions);
    preparation.assertPrepared(id);
  } catch (error) {
    logHostError('update_stop_refused', error);
    preparation.cancel(id);
    const code = failureCode(error) === 'host_busy' ? 'host_busy' : 'prepare_failed';
    const refusal = { ...answer, ok: false, code, work: asRecord(error)?.work };
    await channel.send(refusal).catch(() => {}); // The shell has gone and asks no more.
    return;
  }
  lifecycle.exitForUpdate(() => channel.send({ ...answer, ok: true }));
}

/** Throws if any work is in progress. Also makes sure that every conversation's name is in its history. */
async function verifyIdleAndSave(
  { lifecycle, sessions, capabilities, runningWork }: DesktopUpdateOptions,
  stopCurrent: boolean,
): Promise<void> {
  const live = [...sessions.sessions.values()];
  const isBusy = lifecycle.isStopping || capabilities.some(({ activeCount }) => activeCount > 0);
  if (isBusy || live.some(({ terminating }) => terminating)) throw hostBusy();
  const work = stopCurrent ? [] : await runningWork();
  if (work.length > 0) throw hostBusy(work);
  for (const session of live) {
    session.persistPendingSessionName();
    assertNameSaved(session, 'Session name could not be saved');
  }
}

function assertNameSaved({ pendingSessionNamePersistence, userMessages }: PiRpcSession, message: string): void {
  if (pendingSessionNamePersistence && userMessages.length > 0) throw new Error(message);
}

/** Returns when every agent has ended and this is recorded for its conversation. */
async function closeSessions(manager: LiveSessionManager): Promise<void> {
  const sessions = [...manager.sessions.values()];
  const stops = await Promise.allSettled(
    sessions.map(async (session) => {
      await session.stopForUpdate();
      // The agent's exit has already started the closing; this call waits for it.
      await manager.delete(session.id, 'server_shutdown');
    }),
  );
  const failures = stops.flatMap((stop) => (stop.status === 'rejected' ? [stop.reason] : []));
  if (failures.length > 0) throw new AggregateError(failures, 'Pi stop was not confirmed');
  for (const session of sessions) assertNameSaved(session, 'Session save was not confirmed');
}

function hostBusy(work?: RunningWork[]): Failure {
  return new Failure('Host is busy', { code: 'host_busy', work });
}

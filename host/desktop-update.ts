import { logHostError } from '../node/diagnostic-log.ts';
import { Failure, failureCode } from '../node/failure.ts';
import type { DesktopMessageChannel } from './desktop-messages.ts';
import type { HostLifecycle } from './host-lifecycle.ts';
import type { LiveSessionManager } from './sessions/live-session-manager.ts';
import type { PiRpcSession } from './sessions/pi-rpc-session.ts';
import type { UpdatePreparation } from './update-preparation.ts';
import { agentState } from './workspaces/conversation-runtime.ts';

/**
 * Answers the requests of the desktop shell. Before an update, the host stops only if no work is in progress, and
 * confirms only after closing every conversation as in an ordinary stop, so that the new version can open it again.
 */

const IDLE_CHECK_MS = 5_000;

export interface DesktopUpdateOptions {
  preparation: UpdatePreparation;
  lifecycle: HostLifecycle;
  sessions: LiveSessionManager;
  capabilities: readonly { readonly activeCount: number }[];
}

export function attachDesktopUpdateChannel(channel: DesktopMessageChannel, options: DesktopUpdateOptions): void {
  const { preparation, lifecycle } = options;
  channel.onMessage(({ type, id }) => {
    if (type === 'orbanquel-agent-host-stop') lifecycle.shutdown('desktop_stop');
    if (typeof id !== 'string') return;
    if (type === 'orbanquel-update-cancel') preparation.cancel(id);
    if (type === 'orbanquel-update-stop') stopForUpdate(id, channel, options);
  });
}

async function stopForUpdate(id: string, channel: DesktopMessageChannel, options: DesktopUpdateOptions): Promise<void> {
  const { preparation, lifecycle } = options;
  const answer = { type: 'orbanquel-update-stopped', id };
  try {
    await preparation.prepare(id, () => verifyIdleAndSave(options));
    await closeSessions(options.sessions);
    preparation.assertPrepared(id);
  } catch (error) {
    logHostError('update_stop_refused', error);
    preparation.cancel(id);
    const code = failureCode(error) === 'host_busy' ? 'host_busy' : 'prepare_failed';
    await channel.send({ ...answer, ok: false, code }).catch(() => {}); // The shell has gone and asks no more.
    return;
  }
  lifecycle.exitForUpdate(() => channel.send({ ...answer, ok: true }));
}

/** Throws if any work is in progress. Also makes sure that every conversation's name is in its history. */
async function verifyIdleAndSave({ lifecycle, sessions, capabilities }: DesktopUpdateOptions): Promise<void> {
  if (lifecycle.isStopping || capabilities.some(({ activeCount }) => activeCount > 0)) throw hostBusy();
  for (const session of sessions.sessions.values()) {
    if (isBusy(session)) throw hostBusy();
    if (session.child) await verifyAgentIdle(session);
    session.persistPendingSessionName();
    assertNameSaved(session, 'Session name could not be saved');
  }
}

function isBusy(session: PiRpcSession): boolean {
  return (
    session.isStreaming ||
    session.isCompacting ||
    session.terminating ||
    session.transport.pendingCount > 0 ||
    session.pendingExtensionUiRequests.size > 0
  );
}

async function verifyAgentIdle(session: PiRpcSession): Promise<void> {
  const { success, data } = await session.send({ type: 'get_state' }, { timeoutMs: IDLE_CHECK_MS });
  const state = agentState(success ? data : undefined);
  if (!state) throw new Error('Pi idle state could not be confirmed');
  if (state.isBusy) throw hostBusy();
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

function hostBusy(): Failure {
  return new Failure('Host is busy', { code: 'host_busy' });
}

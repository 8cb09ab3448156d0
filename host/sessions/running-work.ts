import { asRecord, textsIn } from '../../contracts/common.ts';
import type { RunningWork } from '../../contracts/running-work.ts';
import { conflict } from '../../node/failure.ts';
import type { PiRpcSession } from './pi-rpc-session.ts';

/**
 * The one rule of what counts as running work. Whoever is about to end an agent asks here, and goes on only if there is
 * nothing or if the user has agreed: to start another conversation of the workspace, to close, move or delete one, or
 * to stop the host for an update.
 */

const ANSWER_MS = 5_000;

/** Returns nothing if the agent may end at any time. Throws if the agent itself can't say. */
export async function runningWork(
  session: PiRpcSession,
  hasJobs: (sessionId: string) => boolean,
): Promise<RunningWork | undefined> {
  const wasBusy = isBusy(session, hasJobs);
  // The agent may be working on something that the host doesn't know about yet.
  const answer = await session.send({ type: 'get_state' }, { timeoutMs: ANSWER_MS }).catch(() => undefined);
  const state = agentState(answer?.success ? answer.data : undefined);
  if (!state && !wasBusy) throw conflict('process_stop_unconfirmed', 'Pi idle state could not be verified.');
  const work = {
    conversationId: session.conversationId,
    conversationName: session.sessionName,
    isBusy: wasBusy || state?.isBusy === true || isBusy(session, hasJobs),
    commands: state?.commands ?? session.backgroundCommands,
  };
  return work.isBusy || work.commands.length > 0 ? work : undefined;
}

/** Whether stopping the session now would interrupt or lose something, as far as the host knows. */
function isBusy(session: PiRpcSession, hasJobs: (sessionId: string) => boolean): boolean {
  return (
    session.isStreaming ||
    session.isCompacting ||
    session.pendingExtensionUiRequests.size > 0 ||
    session.piQueue.steering.length > 0 ||
    session.piQueue.followUp.length > 0 ||
    session.pendingMessages.length > 0 ||
    hasJobs(session.id) ||
    session.transport.isAwaited
  );
}

/** Returns what the agent reports of its work, or nothing if its report is incomplete. */
function agentState(data: unknown): { isBusy: boolean; commands: string[] } | undefined {
  const { isStreaming, isCompacting, pendingMessageCount, runningCommands } = asRecord(data) ?? {};
  if (typeof isStreaming !== 'boolean' || typeof isCompacting !== 'boolean') return undefined;
  if (typeof pendingMessageCount !== 'number') return undefined;
  return { isBusy: isStreaming || isCompacting || pendingMessageCount !== 0, commands: textsIn(runningCommands) };
}

import { failureCode } from '../i18n/failure-text.ts';
import { i18n } from '../i18n/i18n.ts';
import type { SessionCommands } from '../runtime/session-commands.ts';
import { askUser } from './question-dialog.tsx';

const UNCONFIRMED = 'process_stop_unconfirmed';

interface RecordedRun {
  readonly phase: string;
  /** Null if nothing has ever run there. */
  readonly generation: string | null;
}

/** Parts of the last run are still there and can't be stopped from here. The diagnostics show more. */
export class LastRunRemains extends Error {}

/**
 * Runs `work`, even if the host refuses it at first because a workspace's last run never ended properly. That happens
 * when the host is killed during a run. Usually nothing is left of it, and it is enough to let the host check again. If
 * something is still running, it is stopped with the user's consent.
 */
export async function afterLastRun<Result>(
  session: SessionCommands,
  workspaceIds: readonly string[],
  work: () => Promise<Result>,
): Promise<Result> {
  try {
    return await work();
  } catch (cause) {
    if (failureCode(cause) !== UNCONFIRMED) throw cause;
    for (const id of workspaceIds) await endLastRun(session, id);
    return await work();
  }
}

async function endLastRun(session: SessionCommands, workspaceId: string): Promise<void> {
  const { t } = i18n;
  const path = `/api/workspaces/${encodeURIComponent(workspaceId)}`;
  const { phase, generation } = await session.migration<RecordedRun>(`${path}/runtime-diagnostics`);
  if (!generation || phase === 'stopped') return;
  const recover = (action: string) => session.migration(`${path}/runtime-recovery`, { generation, action });
  try {
    await recover('recheck');
  } catch (cause) {
    // Another host is at work there.
    if (failureCode(cause) === 'writer_busy') throw cause;
    const question = {
      title: t('workspaceFlow.lastRun'),
      text: t('workspaceFlow.stopLastRun'),
      consent: t('workspaceFlow.stopAndContinue'),
    };
    const isAtWork = failureCode(cause) === UNCONFIRMED;
    if (isAtWork && !(await askUser(question))) throw new Error(t('workspaceFlow.lastRunGoesOn'));
    const hasEnded = isAtWork && (await recover('stop-owned').then(Boolean, () => false));
    if (!hasEnded) throw new LastRunRemains(t('workspaceFlow.lastRunRemains'));
  }
}

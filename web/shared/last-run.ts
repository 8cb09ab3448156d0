import { failureCode } from '../i18n/failure-text.ts';
import { i18n } from '../i18n/i18n.ts';
import type { SessionCommands } from '../runtime/session-commands.ts';
import { askUser } from './question-dialog.tsx';

const UNCONFIRMED = 'process_stop_unconfirmed';

interface RecordedRun {
  readonly phase: string;
  /** Null when nothing ever ran there. */
  readonly generation: string | null;
}

/** What is left of the last run can't be stopped from here; its diagnostics tell more. */
export class LastRunRemains extends Error {}

/**
 * Does what the host refuses in a workspace whose last run was never seen to end, because the host was killed with it.
 * Mostly nothing of it is left, and having the host look again is enough; what still works is stopped if the user agrees.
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

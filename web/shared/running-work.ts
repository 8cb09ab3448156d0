import { asRecord } from '../../contracts/common.ts';
import type { RunningWork } from '../../contracts/running-work.ts';
import { failureCode } from '../i18n/failure-text.ts';
import { i18n } from '../i18n/i18n.ts';
import { askUser, type Question } from './question-dialog.tsx';

/** The user wants to keep what is running, so nothing has changed. */
export class WorkGoesOn extends Error {
  /** Whether an agent would have been interrupted, and not just programs that it had left running. */
  readonly isBusy: boolean;

  constructor(isBusy: boolean) {
    super(i18n.t('workspaceFlow.workGoesOn'));
    this.isBusy = isBusy;
  }
}

/**
 * Does something that may end what agents are doing. If the host refuses for that reason, the user is asked once, about
 * everything that would end. The question's own text is for agents that are working or waiting for their user. After a
 * yes, `carryOut` is also told what the user has agreed to end.
 */
export async function endingWork<Result>(
  carryOut: (stopCurrent: boolean, work: readonly RunningWork[]) => Promise<Result>,
  question: Question,
  ask = askUser,
): Promise<Result> {
  try {
    return await carryOut(false, []);
  } catch (cause) {
    const work = workIn(cause);
    // A workspace may also be busy in ways that nobody's consent would end.
    if (failureCode(cause) !== 'workspace_busy' || work.length === 0) throw cause;
    const isBusy = work.some((agent) => agent.isBusy);
    const text = isBusy ? question.text : i18n.t('workspaceFlow.stopCommands');
    if (!(await ask({ ...question, text, work }))) throw new WorkGoesOn(isBusy);
    return carryOut(true, work);
  }
}

function workIn(cause: unknown): readonly RunningWork[] {
  const work = asRecord(asRecord(cause)?.diagnostics)?.work;
  return Array.isArray(work) ? work : [];
}

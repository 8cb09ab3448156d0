import { asRecord } from '../../contracts/common.ts';
import type { RunningWork } from '../../contracts/running-work.ts';
import { failureCode } from '../i18n/failure-text.ts';
import { i18n } from '../i18n/i18n.ts';
import { askUser, type Question } from './question-dialog.tsx';

/** The user wants to keep what is running, so nothing has changed. */
export class WorkGoesOn extends Error {
  /** Whether programs would have ended, and not just an agent's answer. */
  readonly hasCommands: boolean;

  constructor(hasCommands: boolean) {
    super(i18n.t('workspaceFlow.workGoesOn'));
    this.hasCommands = hasCommands;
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
    const hasCommands = work.some(({ commands }) => commands.length > 0);
    const text = hasCommands ? i18n.t('workspaceFlow.stopCommands') : question.text;
    if (!(await ask({ ...question, text, work }))) throw new WorkGoesOn(hasCommands);
    return carryOut(true, work);
  }
}

function workIn(cause: unknown): readonly RunningWork[] {
  const work = asRecord(asRecord(cause)?.diagnostics)?.work;
  return Array.isArray(work) ? work : [];
}

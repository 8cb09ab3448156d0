import type { ConversationRecord } from '../../contracts/workspace.ts';
import type { WorkspaceIndexEntry } from '../../contracts/workspace-index.ts';
import { failureText } from '../i18n/failure-text.ts';
import { i18n } from '../i18n/i18n.ts';
import type { BrowserKernel } from '../runtime/browser-kernel.ts';
import { createStore } from '../runtime/create-store.ts';
import { forgetDrafts } from '../runtime/forget-drafts.ts';
import { randomUuid } from '../runtime/identity.ts';
import type { DeletionInput } from '../runtime/session-commands.ts';
import { afterLastRun } from '../shared/last-run.ts';
import { askUser, type Question } from '../shared/question-dialog.tsx';
import { endingWork, WorkGoesOn } from '../shared/running-work.ts';
import { isAbsent } from '../sidebar/workspace-groups.ts';

/**
 * What the user wants to delete: a conversation or, without a record, its whole workspace. A workspace whose folder is
 * missing is only taken off the list.
 */
export interface PendingDeletion {
  readonly workspace: WorkspaceIndexEntry;
  readonly record: ConversationRecord | undefined;
  readonly requestId: string;
  /** The user has already agreed that agents at work are stopped. */
  readonly isStopping: boolean;
  readonly isBusy: boolean;
  readonly error: string;
}

export type Deletion = ReturnType<typeof createDeletion>;

/**
 * Deletes conversations and workspaces, but only after asking. An interrupted deletion continues under its original id.
 */
export function createDeletion({ commands, dispatch, stores }: BrowserKernel) {
  const { session } = commands;
  const pending = createStore<PendingDeletion | null>(null);
  /** Rises after every deletion. */
  const count = createStore(0);
  const change = (changed: Partial<PendingDeletion>) => pending.set((former) => former && { ...former, ...changed });

  async function carryOut(wanted: PendingDeletion, stopCurrent: boolean): Promise<void> {
    const { workspace, record } = wanted;
    const input = { ...inputOf(wanted), ...(stopCurrent && { stopCurrent }) };
    if (record) {
      await session.deleteConversation(record.id, input);
      dispatch({ type: 'session/closed', sessionId: record.id });
      forgetDrafts(record.id);
      return;
    }
    if (isAbsent(workspace)) await session.unlistWorkspace(workspace.id, input.stopCurrent);
    else if (workspace.availability === 'isolated') await session.deleteIsolatedWorkspace(workspace.id, input);
    else await session.deleteWorkspace(workspace.id, input);
    // What was only taken off the list may come back.
    if (!isAbsent(workspace)) for (const entry of workspace.conversations) forgetDrafts(entry.record.id);
    for (const { id, workspaceId } of stores.session.get().sessions) {
      if (workspaceId === workspace.id) dispatch({ type: 'session/closed', sessionId: id });
    }
  }

  /** Updates the revisions for the next try, because the host would always refuse the old ones. */
  async function readAgain({ workspace, record }: PendingDeletion): Promise<void> {
    const index = await session.list().catch(() => undefined);
    const current = index?.workspaces.find(({ id }) => id === workspace.id);
    if (!current) return;
    const entries: readonly { readonly record: ConversationRecord }[] = current.conversations;
    change({ workspace: current, record: entries.find((entry) => entry.record.id === record?.id)?.record ?? record });
  }

  return {
    pending,
    count,
    request(workspace: WorkspaceIndexEntry, record?: ConversationRecord): void {
      pending.set({ workspace, record, requestId: randomUuid(), isStopping: false, isBusy: false, error: '' });
    },
    setStopping(isStopping: boolean): void {
      change({ isStopping });
    },
    cancel(): void {
      if (!pending.get()?.isBusy) pending.set(null);
    },
    async confirm(): Promise<void> {
      const wanted = pending.get();
      if (!wanted || wanted.isBusy) return;
      change({ isBusy: true, error: '' });
      try {
        const end = (stopCurrent: boolean) => carryOut(wanted, stopCurrent);
        const remove = () => endingWork(end, endingQuestion(), wanted.isStopping ? askAboutPrograms : askUser);
        await afterLastRun(session, [wanted.workspace.id], remove);
        pending.set(null);
        count.set((former) => former + 1);
      } catch (cause) {
        if (cause instanceof WorkGoesOn) return pending.set(null);
        change({ error: failureText(cause) });
        await readAgain(wanted);
        change({ isBusy: false });
      }
    },
  };
}

function endingQuestion(): Question {
  const { t } = i18n;
  return {
    title: t('workspaceFlow.confirmDelete'),
    text: t('workspaceFlow.deleteBusy'),
    consent: t('workspaceFlow.stopAndDelete'),
  };
}

/** For users who have agreed to everything except the end of programs that they may not know of. */
async function askAboutPrograms(question: Question): Promise<boolean> {
  const isAsked = question.work?.some(({ commands }) => commands.length > 0);
  return !isAsked || askUser({ ...question, text: i18n.t('workspaceFlow.stopCommands') });
}

function inputOf({ workspace, record, requestId }: PendingDeletion): DeletionInput {
  const begun = record ? record.deletion : workspace.deletion;
  return {
    requestId: begun?.requestId ?? requestId,
    expectedRevision: workspace.revision ?? workspace.deletion?.manifestRevision ?? 0,
    confirm: true,
  };
}

import type { ConversationRecord } from '../../contracts/workspace.ts';
import type { WorkspaceIndexEntry } from '../../contracts/workspace-index.ts';
import { i18n } from '../i18n/i18n.ts';
import type { BrowserKernel } from '../runtime/browser-kernel.ts';
import { createStore } from '../runtime/create-store.ts';
import type { DeletionInput } from '../runtime/session-commands.ts';
import { failureCode, failureText } from '../shared/failure-text.ts';
import { randomUuid } from '../shared/identity.ts';

/** What the user wants to delete: one conversation, or without a record its whole workspace. */
export interface PendingDeletion {
  readonly workspace: WorkspaceIndexEntry;
  readonly record: ConversationRecord | undefined;
  readonly input: DeletionInput;
  readonly isBusy: boolean;
  readonly error: string;
}

export type Deletion = ReturnType<typeof createDeletion>;

/** Deletes nothing without a question. A deletion that was interrupted is taken up under the id that it began with. */
export function createDeletion({ commands, dispatch, stores }: BrowserKernel) {
  const pending = createStore<PendingDeletion | null>(null);
  /** Rises after every deletion. */
  const count = createStore(0);
  const change = (changed: Partial<PendingDeletion>) => pending.set((former) => former && { ...former, ...changed });

  async function carryOut({ workspace, record, input }: PendingDeletion): Promise<void> {
    if (record) {
      await commands.session.deleteConversation(record.id, input);
      dispatch({ type: 'session/closed', sessionId: record.id });
      return;
    }
    if (workspace.availability === 'isolated') await commands.session.deleteIsolatedWorkspace(workspace.id, input);
    else await commands.session.deleteWorkspace(workspace.id, input);
    for (const { id, workspaceId } of stores.session.get().sessions) {
      if (workspaceId === workspace.id) dispatch({ type: 'session/closed', sessionId: id });
    }
  }

  return {
    pending,
    count,
    request(workspace: WorkspaceIndexEntry, record?: ConversationRecord): void {
      const begun = record ? record.deletion : workspace.deletion;
      const input = {
        requestId: begun?.requestId ?? randomUuid(),
        expectedRevision: workspace.revision ?? workspace.deletion?.manifestRevision ?? 0,
        confirm: true,
      };
      pending.set({ workspace, record, input, isBusy: false, error: '' });
    },
    setStopCurrent(isWanted: boolean): void {
      const { stopCurrent: _, ...input } = pending.get()?.input ?? {};
      change({ input: { ...(input as DeletionInput), ...(isWanted && { stopCurrent: true }) } });
    },
    cancel(): void {
      if (!pending.get()?.isBusy) pending.set(null);
    },
    async confirm(): Promise<void> {
      const wanted = pending.get();
      if (!wanted || wanted.isBusy) return;
      change({ isBusy: true, error: '' });
      try {
        await carryOut(wanted);
        pending.set(null);
        count.set((former) => former + 1);
      } catch (cause) {
        const isWorking = failureCode(cause) === 'workspace_busy';
        change({ isBusy: false, error: isWorking ? i18n.t('workspaceFlow.deleteBusy') : failureText(cause) });
        commands.session.list().catch(() => undefined);
      }
    },
  };
}

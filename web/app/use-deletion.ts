/*
 * Holds a deletion between the user's question and the answer. `request` stores the target
 * together with a finished input, `setStopCurrent` amends that input, and `confirm` hands both to
 * `carryOut`, which runs the matching session command and then dispatches `session/closed`. A
 * failure leaves the pending deletion in place, so confirming again repeats it under the same
 * request id.
 */
import { useState } from 'react';
import type { ConversationRecord } from '../../contracts/workspace.ts';
import type { WorkspaceIndexEntry } from '../../contracts/workspace-index.ts';
import { useTranslation } from '../i18n/use-translation.ts';
import { browserKernel } from '../runtime/page.ts';
import type { DeletionInput } from '../runtime/session-commands.ts';
import { failureCode, failureText } from '../shared/failure-text.ts';
import { randomUuid } from '../shared/identity.ts';

/** What the user wants to delete: one conversation, or without a record its whole workspace. */
export interface PendingDeletion {
  readonly workspace: WorkspaceIndexEntry;
  readonly record: ConversationRecord | undefined;
  readonly input: DeletionInput;
}

export interface Deletion {
  readonly pending: PendingDeletion | undefined;
  readonly error: string;
  readonly isBusy: boolean;
  /** Rises after every deletion. */
  readonly count: number;
  request(workspace: WorkspaceIndexEntry, record?: ConversationRecord): void;
  setStopCurrent(stopCurrent: boolean): void;
  cancel(): void;
  confirm(): Promise<void>;
}

/** Deletes nothing without a question. A deletion that was interrupted is taken up under the id that it began with. */
export function useDeletion(): Deletion {
  const { t } = useTranslation();
  const [pending, setPending] = useState<PendingDeletion>();
  const [error, setError] = useState('');
  const [isBusy, setBusy] = useState(false);
  const [count, setCount] = useState(0);

  return {
    pending,
    error,
    isBusy,
    count,
    request(workspace, record) {
      // For a conversation only its own begun deletion counts, even if the workspace has one too.
      const begun = record ? record.deletion : workspace.deletion;
      // Without `workspace.revision`, a begun workspace deletion with manifest revision 7 gives 7;
      // with neither, the expected revision is 0.
      const input = {
        requestId: begun?.requestId ?? randomUuid(),
        expectedRevision: workspace.revision ?? workspace.deletion?.manifestRevision ?? 0,
        confirm: true,
      };
      setError('');
      setPending({ workspace, record, input });
    },
    setStopCurrent(stopCurrent) {
      setPending((former) => {
        if (!former) return former;
        // Takes the key out instead of setting it to false, so an input without this wish has no
        // `stopCurrent` at all.
        const { stopCurrent: _, ...input } = former.input;
        return { ...former, input: stopCurrent ? { ...input, stopCurrent } : input };
      });
    },
    cancel() {
      // While the command runs, the question stays until `confirm` has settled it.
      if (!isBusy) setPending(undefined);
    },
    async confirm() {
      if (!pending || isBusy) return;
      setBusy(true);
      setError('');
      try {
        await carryOut(pending);
        setPending(undefined);
        setCount((former) => former + 1);
      } catch (cause) {
        const isWorking = failureCode(cause) === 'workspace_busy';
        setError(isWorking ? t('workspaceFlow.deleteBusy') : failureText(cause));
        // Nobody waits for this request, and its own failure is dropped, so the message set above
        // stays.
        browserKernel.commands.session.list().catch(() => undefined);
      } finally {
        setBusy(false);
      }
    },
  };
}

async function carryOut({ workspace, record, input }: PendingDeletion): Promise<void> {
  const { commands, stores, dispatch } = browserKernel;
  if (record) {
    await commands.session.deleteConversation(record.id, input);
    // Comes after the await, so a deletion that fails closes nothing here.
    dispatch({ type: 'session/closed', sessionId: record.id });
    return;
  }
  if (workspace.availability === 'isolated') await commands.session.deleteIsolatedWorkspace(workspace.id, input);
  else await commands.session.deleteWorkspace(workspace.id, input);
  for (const { id, workspaceId } of stores.session.get().sessions) {
    if (workspaceId === workspace.id) dispatch({ type: 'session/closed', sessionId: id });
  }
}

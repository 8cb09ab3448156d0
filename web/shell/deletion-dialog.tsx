/*
 * Asks for consent before a conversation or workspace is deleted, drawing only what the deletion
 * store holds. A value in `deletion.pending` makes the dialog appear; the checkbox and both
 * answers go back through `deletion`, whose changes to that store render the dialog again. The
 * kind of target selects the wording, and after a failed attempt the dialog stays open with the
 * error.
 */
import { failureText } from '../i18n/failure-text.ts';
import { useTranslation } from '../i18n/use-translation.ts';
import { useStore } from '../runtime/use-store.ts';
import { Alert } from '../shared/alert.tsx';
import { ConfirmationDialog } from '../shared/modal-dialog.tsx';
import { isAbsent } from '../sidebar/workspace-groups.ts';
import type { Deletion, PendingDeletion } from './deletion.ts';

export function DeletionDialog({ deletion }: { deletion: Deletion }) {
  const { t } = useTranslation();
  const pending = useStore(deletion.pending);
  if (!pending) return null;
  const { workspace, record, isStopping, isBusy, error } = pending;
  const texts = textsOf(pending);
  // Repeats the first two choices of `textsOf`, so both must change together. A conversation in a
  // missing folder has a record and therefore still gets the path, the checkbox and the wording
  // for a deletion.
  const isOnlyUnlisted = !record && isAbsent(workspace);
  const description = t(texts.description, { name: record?.name ?? workspace.name });
  return (
    <ConfirmationDialog
      open
      title={t(texts.title)}
      // People first want to know where the workspace is.
      description={isOnlyUnlisted ? failureText(workspace.error?.message) : description}
      confirmLabel={t(texts.confirm)}
      isBusy={isBusy}
      isHarmless={isOnlyUnlisted}
      onOpenChange={(isOpen) => !isOpen && deletion.cancel()}
      onConfirm={() => void deletion.confirm()}
    >
      {isOnlyUnlisted ? (
        <p>{description}</p>
      ) : (
        <>
          <code>{workspace.path}</code>
          <label className="check-field">
            <input
              type="checkbox"
              checked={isStopping}
              disabled={isBusy}
              onChange={({ target }) => deletion.setStopping(target.checked)}
            />
            {t('workspaceFlow.stopBeforeDelete')}
          </label>
        </>
      )}
      <Alert>{error}</Alert>
    </ConfirmationDialog>
  );
}

/**
 * The order of the checks matters. A pending conversation also carries its workspace, whose
 * absence or isolation would choose the wrong text if it were looked at before the record.
 */
function textsOf({ workspace, record }: PendingDeletion) {
  const confirm = 'workspaceFlow.confirmDelete';
  if (record) {
    const description = 'workspaceFlow.deleteConversationCopy';
    return { title: 'workspaceFlow.deleteConversation', description, confirm } as const;
  }
  if (isAbsent(workspace)) {
    const title = 'workspaceFlow.unlist';
    return { title, description: 'workspaceFlow.unlistCopy', confirm: title } as const;
  }
  if (workspace.availability === 'isolated') {
    return { title: 'workspaceFlow.deleteIsolated', description: 'workspaceFlow.deleteIsolatedCopy', confirm } as const;
  }
  return { title: 'workspaceFlow.deleteWorkspace', description: 'workspaceFlow.deleteWorkspaceCopy', confirm } as const;
}

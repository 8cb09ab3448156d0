import { useTranslation } from '../i18n/use-translation.ts';
import { useStore } from '../runtime/use-store.ts';
import { Alert } from '../shared/alert.tsx';
import { ConfirmationDialog } from '../shared/modal-dialog.tsx';
import type { Deletion, PendingDeletion } from './deletion.ts';

export function DeletionDialog({ deletion }: { deletion: Deletion }) {
  const { t } = useTranslation();
  const pending = useStore(deletion.pending);
  if (!pending) return null;
  const { workspace, record, isBusy, error } = pending;
  const texts = textsOf(pending);
  return (
    <ConfirmationDialog
      open
      title={t(texts.title)}
      description={t(texts.description, { name: record?.name ?? workspace.name })}
      confirmLabel={t('workspaceFlow.confirmDelete')}
      isBusy={isBusy}
      onOpenChange={(isOpen) => !isOpen && deletion.cancel()}
      onConfirm={() => void deletion.confirm()}
    >
      <code>{workspace.path}</code>
      <Alert>{error}</Alert>
    </ConfirmationDialog>
  );
}

function textsOf({ workspace, record }: PendingDeletion) {
  if (record) {
    return { title: 'workspaceFlow.deleteConversation', description: 'workspaceFlow.deleteConversationCopy' } as const;
  }
  if (workspace.availability === 'isolated') {
    return { title: 'workspaceFlow.deleteIsolated', description: 'workspaceFlow.deleteIsolatedCopy' } as const;
  }
  return { title: 'workspaceFlow.deleteWorkspace', description: 'workspaceFlow.deleteWorkspaceCopy' } as const;
}

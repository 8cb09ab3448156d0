/*
 * Renames a workspace or one of its conversations in a small form. Whether the target has an
 * `entry` decides the title, the initial name and the command that is sent. Both commands carry
 * the revision of the workspace, which is looked up in the current list on each render and not
 * taken from the target as it was when the dialog opened. Errors appear through the shared
 * `index`.
 */
import { type FormEvent, useId, useState } from 'react';
import { MAXIMUM_NAME_LENGTH } from '../../contracts/workspace.ts';
import type { WorkspaceIndexEntry } from '../../contracts/workspace-index.ts';
import { useTranslation } from '../i18n/use-translation.ts';
import { browserKernel } from '../runtime/page.ts';
import { Alert } from '../shared/alert.tsx';
import { Button } from '../shared/button.tsx';
import { ModalDialog } from '../shared/modal-dialog.tsx';
import { useIndexChange, type WorkspaceIndexReload } from './use-workspace-index.ts';
import type { SidebarConversation } from './workspace-groups.ts';

/**
 * Without an `entry` the target is the workspace itself; with one, it is that conversation in the
 * workspace.
 */
export type RenameTarget = { readonly workspace: WorkspaceIndexEntry } & Partial<SidebarConversation>;

export function RenameDialog({
  target: { workspace: opened, entry },
  workspaces,
  index,
  onClose,
}: {
  target: RenameTarget;
  workspaces: readonly WorkspaceIndexEntry[];
  index: WorkspaceIndexReload;
  onClose: () => void;
}) {
  const { t } = useTranslation();
  // Ties the save button in the footer to the form in the body. The button lies outside the form
  // and couldn't submit it without this id.
  const id = useId();
  // The initial value counts only on the first render, so a reload of the index doesn't overwrite
  // what the user has typed.
  const [name, setName] = useState(entry?.record.name ?? opened.name);
  const { isBusy, carryOut } = useIndexChange(index, onClose);
  // After a conflict the index is loaded again, so that the next try uses the new revision.
  const workspace = workspaces.find((candidate) => candidate.id === opened.id) ?? opened;

  function rename(event: FormEvent) {
    event.preventDefault();
    // A workspace whose revision is null can't state what it expects, so nothing is sent.
    if (workspace.revision === null || isBusy) return;
    // The revision is the workspace's even when a conversation is renamed. Spaces around the name
    // are dropped, and the save button is disabled for a name that consists only of them.
    const change = { name: name.trim(), expectedRevision: workspace.revision };
    const { session } = browserKernel.commands;
    void carryOut(() =>
      entry
        ? session.rename({ conversationId: entry.record.id, ...change })
        : session.updateWorkspace(workspace.id, change),
    );
  }

  return (
    <ModalDialog
      open
      onOpenChange={(isOpen) => !isOpen && !isBusy && onClose()}
      title={t(entry ? 'workspaceFlow.renameConversation' : 'workspaceFlow.renameWorkspace')}
      footer={
        <>
          <Button variant="quiet" disabled={isBusy} onClick={onClose}>
            {t('common.cancel')}
          </Button>
          <Button type="submit" form={id} disabled={isBusy || !name.trim()}>
            {t('common.save')}
          </Button>
        </>
      }
    >
      <form id={id} onSubmit={rename}>
        <label>
          <span className="field-label">{t('workspaceFlow.fieldName')}</span>
          <input
            className="text-field"
            value={name}
            maxLength={MAXIMUM_NAME_LENGTH}
            // biome-ignore lint/a11y/noAutofocus: the dialog is only about this field.
            autoFocus
            onFocus={({ currentTarget }) => currentTarget.select()}
            onChange={({ target }) => setName(target.value)}
          />
        </label>
      </form>
      <Alert>{index.error}</Alert>
    </ModalDialog>
  );
}

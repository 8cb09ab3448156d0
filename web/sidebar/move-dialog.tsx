/*
 * Lets the user move a conversation into another workspace, or out of its workspace to the
 * standalone ones. The destinations are worked out again on each render from the current index,
 * and the choice is looked up among them. Confirming sends the move through three wrappers:
 * `carryOut` for the dialog's busy state and closing, `afterLastRun` for the workspaces concerned,
 * and `endingWork` for the question about stopping work. While a change is under way, the dialog
 * can't be dismissed.
 */
import { useState } from 'react';
import type { WorkspaceIndexEntry } from '../../contracts/workspace-index.ts';
import { useTranslation } from '../i18n/use-translation.ts';
import { browserKernel } from '../runtime/page.ts';
import { Alert } from '../shared/alert.tsx';
import { Button } from '../shared/button.tsx';
import { afterLastRun } from '../shared/last-run.ts';
import { ListboxSelect, type SelectOption } from '../shared/listbox-select.tsx';
import { ModalDialog } from '../shared/modal-dialog.tsx';
import { notify } from '../shared/notices.ts';
import { endingWork, WorkGoesOn } from '../shared/running-work.ts';
import { useIndexChange, type WorkspaceIndexReload } from './use-workspace-index.ts';
import { isStandalone, type SidebarConversation, STANDALONE_KEY } from './workspace-groups.ts';

export function MoveDialog({
  conversation: { workspace, entry },
  workspaces,
  index,
  onClose,
}: {
  conversation: SidebarConversation;
  workspaces: readonly WorkspaceIndexEntry[];
  index: WorkspaceIndexReload;
  onClose: () => void;
}) {
  const { t } = useTranslation();
  // Stays undefined until the user picks something; the first destination is used until then.
  const [chosen, setChosen] = useState<string>();
  const { isBusy, carryOut } = useIndexChange(index, onClose);
  // From workspace A, with B ready and C not ready, this gives the option to move out and then B.
  // A standalone conversation isn't offered the way out, as it is already there.
  const destinations = [
    ...(isStandalone(workspace) ? [] : [{ value: STANDALONE_KEY, label: t('workspaceFlow.moveOutOption') }]),
    ...workspaces
      .filter((other) => other.id !== workspace.id && other.availability === 'ready' && !isStandalone(other))
      .map((other): SelectOption => ({ value: other.id, label: other.name, metadata: other.path })),
  ];
  // If the chosen workspace drops out of the list after a reload, this falls back to the first
  // one. With no destinations it is undefined, which disables the confirm button.
  const destination = destinations.find(({ value }) => value === chosen) ?? destinations[0];

  function move(target: string) {
    const question = {
      title: t('workspaceFlow.moveConversation'),
      text: t('workspaceFlow.stopMove'),
      consent: t('workspaceFlow.moveConfirm'),
    };
    const { session } = browserKernel.commands;
    // Moving from `a` to `b` touches both. Moving out touches only `a`, because STANDALONE_KEY is
    // an option's value and not the id of a workspace.
    const touched = [workspace.id, ...(target === STANDALONE_KEY ? [] : [target])];
    // Only a WorkGoesOn is swallowed, so a refusal reaches `carryOut` as a normal end. Other
    // failures are thrown again so that `carryOut` still sees them.
    void carryOut(() =>
      afterLastRun(session, touched, () =>
        endingWork(async (stopCurrent) => {
          const { id } = entry.record;
          // `stopCurrent` is left out of the request altogether unless it is truthy.
          const stayed = await session.moveConversation(id, { target, ...(stopCurrent && { stopCurrent }) });
          if (stayed.length > 0) notify(t('workspaceFlow.moveStayed', { names: stayed.join(', ') }), false, id);
        }, question),
      ).catch((cause) => {
        // After a no, there is nothing left to do here.
        if (!(cause instanceof WorkGoesOn)) throw cause;
      }),
    );
  }

  return (
    <ModalDialog
      open
      onOpenChange={(isOpen) => !isOpen && !isBusy && onClose()}
      title={t(isStandalone(workspace) ? 'workspaceFlow.moveIntoWorkspace' : 'workspaceFlow.moveConversation')}
      footer={
        <>
          <Button variant="quiet" disabled={isBusy} onClick={onClose}>
            {t('common.cancel')}
          </Button>
          <Button disabled={isBusy || !destination} onClick={() => destination && move(destination.value)}>
            {t(isBusy ? 'common.saving' : 'workspaceFlow.moveConfirm')}
          </Button>
        </>
      }
    >
      <strong>{entry.record.name}</strong>
      {destination ? (
        <ListboxSelect
          portal
          label={t('workspaceFlow.moveTarget')}
          value={destination.value}
          options={destinations}
          disabled={isBusy}
          onChange={setChosen}
        />
      ) : (
        <p>{t('workspaceFlow.noMoveTarget')}</p>
      )}
      <p className="note">{t('workspaceFlow.moveHelp')}</p>
      <Alert>{index.error}</Alert>
    </ModalDialog>
  );
}

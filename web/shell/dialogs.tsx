/*
 * Mounts the workbench's dialogs side by side and connects each to the state that opens it. The
 * form for new conversations follows the `creation` store, while the others follow `dialogs`.
 * Model setup can be reached from two of them: `modelSetupFrom` remembers which one, hides it
 * meanwhile and lets it show again once it is cleared.
 */
import type { WorkspaceIndexEntry } from '../../contracts/workspace-index.ts';
import { setSubmissionError } from '../conversation/submissions.ts';
import { useTranslation } from '../i18n/use-translation.ts';
import { NewConversationDialog } from '../new-conversation/new-conversation-dialog.tsx';
import type { ConversationView } from '../runtime/conversation-view.ts';
import { useStore } from '../runtime/use-store.ts';
import { lazyDialog } from '../shared/lazy-dialog.tsx';
import { notifyBriefly } from '../shared/notices.ts';
import { type Command, CommandPalette } from './command-palette.tsx';
import type { ConversationCreation } from './conversation-creation.ts';
import type { OpenDialogs } from './use-dialogs.ts';

/**
 * The dynamic imports keep the code of these three dialogs out of the static imports. Each loader
 * picks the named export, because `import()` yields the whole module.
 */
const ModelReasoningDialog = lazyDialog(
  async () => (await import('../settings/model-reasoning-dialog.tsx')).ModelReasoningDialog,
);
const ModelSetupDialog = lazyDialog(async () => (await import('../settings/model-setup-dialog.tsx')).ModelSetupDialog);
const MigrationDiagnosticsDialog = lazyDialog(
  async () => (await import('../settings/migration-diagnostics-dialog.tsx')).MigrationDiagnosticsDialog,
);

/** The dialogs that the user can open from the workbench. */
export function Dialogs({
  dialogs,
  creation,
  workspaces,
  session,
  commands,
}: {
  dialogs: OpenDialogs;
  creation: ConversationCreation;
  workspaces: readonly WorkspaceIndexEntry[];
  /** The conversation in view. */
  session: ConversationView | undefined;
  commands: readonly Command[];
}) {
  const { t } = useTranslation();
  // `form.opening` serves as the React key below, so a new value discards the dialog's component
  // state and starts afresh. Hiding the dialog for model setup changes only `open` and leaves the
  // key alone.
  const form = useStore(creation.form);
  // `undefined` means that model setup is closed. With 'new-conversation', for example,
  // `form.isOpen` can stay true while the form gets `open={false}`; setting `undefined` again
  // closes the setup and brings the form back without another request to open it.
  const { diagnosed, modelSetupFrom, setModelSetupFrom } = dialogs;
  return (
    <>
      <NewConversationDialog
        key={form.opening}
        open={form.isOpen && modelSetupFrom !== 'new-conversation'}
        mode={form.mode}
        workspace={form.workspace}
        workspaces={workspaces}
        confirmationId={form.confirmationId}
        quickCreate={form.isQuick}
        onWorkspaceChange={creation.changeWorkspace}
        onOpenChange={(isOpen) => !isOpen && creation.close()}
        onCreated={creation.created}
        onAddModel={() => setModelSetupFrom('new-conversation')}
        onQuickCreateFinished={creation.quickCreationEnded}
      />
      <MigrationDiagnosticsDialog
        open={diagnosed !== undefined}
        workspace={diagnosed?.workspace}
        onOpenChange={(isOpen) => !isOpen && dialogs.closeDiagnostics()}
      />
      <ModelReasoningDialog
        open={dialogs.isModelChoiceOpen && modelSetupFrom !== 'model-choice'}
        session={session}
        onOpenChange={dialogs.setModelChoiceOpen}
        // The last message may have been refused because its model is gone.
        onChosen={() => session && setSubmissionError(session.id, '')}
        onAddModel={() => setModelSetupFrom('model-choice')}
      />
      <ModelSetupDialog
        open={modelSetupFrom !== undefined}
        onOpenChange={(isOpen) => !isOpen && setModelSetupFrom(undefined)}
        onConfigured={(reference) => {
          notifyBriefly(t('app.notice.modelAdded', { reference }));
          setModelSetupFrom(undefined);
        }}
      />
      <CommandPalette open={dialogs.isPaletteOpen} onOpenChange={dialogs.setPaletteOpen} commands={commands} />
    </>
  );
}

import { type ComponentProps, useCallback, useRef, useState } from 'react';
import type { WorkspaceIndexEntry } from '../../contracts/workspace-index.ts';
import { useTranslation } from '../i18n/use-translation.ts';
import type { NewConversationDialog, NewConversationMode } from '../new-conversation/new-conversation-dialog.tsx';

type DialogProps = ComponentProps<typeof NewConversationDialog>;

interface DialogState {
  readonly isOpen: boolean;
  /** Every opening has a form of its own. */
  readonly opening: number;
  readonly mode: NewConversationMode;
  readonly workspace: WorkspaceIndexEntry | undefined;
  readonly confirmationId: string | undefined;
  readonly isQuick: boolean;
}

const CLOSED: DialogState = {
  isOpen: false,
  opening: 0,
  mode: 'create',
  workspace: undefined,
  confirmationId: undefined,
  isQuick: false,
};

export interface NewConversation {
  /** With a workspace: at once, where its defaults say everything. */
  open(workspace?: WorkspaceIndexEntry): void;
  editDefaults(workspace: WorkspaceIndexEntry): void;
  /** Lets the user confirm what an old conversation starts with; settles when it runs, or when they don't want it. */
  confirm(conversationId: string, workspace: WorkspaceIndexEntry): Promise<void>;
  /** Ends a confirmation that waits, with this reason. */
  abandon(reason: string): void;
  readonly dialog: Omit<DialogProps, 'workspaces' | 'onAddModel'> & { readonly key: number };
}

/** The form of a new conversation, and who waits for it. */
export function useNewConversation({
  selectionCount,
  select,
  notify,
}: {
  /** Rises whenever the user goes to another conversation, or home. */
  selectionCount: () => number;
  select: (conversationId: string) => void;
  /** Shows a notice, or takes this one away again. */
  notify: (notice: string, isOver?: boolean) => void;
}): NewConversation {
  const { t } = useTranslation();
  const [state, setState] = useState(CLOSED);
  /** A conversation that is made unseen, and where the user was when it began. */
  const creation = useRef<{ readonly selection: number }>(undefined);
  const waiting = useRef<{ readonly id: string; resolve: () => void; reject: (reason: Error) => void }>(undefined);

  const abandon = useCallback((reason: string) => {
    const former = waiting.current;
    if (!former) return;
    waiting.current = undefined;
    former.reject(new Error(reason));
    setState((current) => ({ ...current, isOpen: false }));
  }, []);

  function show(change: Partial<DialogState>) {
    // Nobody answers the former form any more.
    abandon(t('conversation.activationCancelled'));
    setState(({ opening }) => ({ ...CLOSED, isOpen: true, opening: opening + 1, ...change }));
  }

  return {
    abandon,
    open(workspace) {
      if (creation.current) return;
      if (workspace) {
        creation.current = { selection: selectionCount() };
        notify(t('workspaceFlow.creating'));
      }
      show({ workspace, isQuick: workspace !== undefined });
    },
    editDefaults(workspace) {
      if (!creation.current) show({ workspace, mode: 'defaults' });
    },
    async confirm(id, workspace) {
      if (creation.current) throw new Error(t('workspaceFlow.creating'));
      show({ workspace, mode: 'confirmation', confirmationId: id });
      await new Promise<void>((resolve, reject) => {
        waiting.current = { id, resolve, reject };
      });
    },
    dialog: {
      key: state.opening,
      open: state.isOpen,
      mode: state.mode,
      workspace: state.workspace,
      confirmationId: state.confirmationId,
      quickCreate: state.isQuick,
      onWorkspaceChange: (workspace) => setState((former) => ({ ...former, workspace })),
      onOpenChange(isOpen) {
        setState((former) => ({ ...former, isOpen }));
        if (!isOpen) abandon(t('conversation.activationCancelled'));
      },
      onCreated(id, isQuick) {
        if (waiting.current?.id === id) {
          waiting.current.resolve();
          waiting.current = undefined;
        } else if (!isQuick || creation.current?.selection === selectionCount()) select(id);
      },
      onQuickCreateFinished() {
        creation.current = undefined;
        notify(t('workspaceFlow.creating'), true);
      },
    },
  };
}

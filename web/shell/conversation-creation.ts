import type { WorkspaceIndexEntry } from '../../contracts/workspace-index.ts';
import { i18n } from '../i18n/i18n.ts';
import type { NewConversationMode } from '../new-conversation/new-conversation-dialog.tsx';
import { createStore } from '../runtime/create-store.ts';

interface Form {
  readonly isOpen: boolean;
  /** Changes with every opening, so that each one gets a new form. */
  readonly opening: number;
  readonly mode: NewConversationMode;
  readonly workspace: WorkspaceIndexEntry | undefined;
  readonly confirmationId: string | undefined;
  readonly isQuick: boolean;
}

const CLOSED: Form = {
  isOpen: false,
  opening: 0,
  mode: 'create',
  workspace: undefined,
  confirmationId: undefined,
  isQuick: false,
};

interface CreationOptions {
  /** Rises whenever the user goes to another conversation or to the start page. */
  selectionCount(): number;
  select(conversationId: string): void;
  notify(notice: string, isOver?: boolean): void;
}

export type ConversationCreation = ReturnType<typeof createConversationCreation>;

/** The form for new conversations, and the callers that wait for its result. */
export function createConversationCreation({ selectionCount, select, notify }: CreationOptions) {
  const { t } = i18n;
  const form = createStore(CLOSED);
  /** Set while a conversation is created without showing the form. Remembers where the user was at the time. */
  let quick: { readonly selection: number } | undefined;
  let waiting: { readonly id: string; resolve: () => void; reject: (reason: Error) => void } | undefined;

  function show(change: Partial<Form>): void {
    // This form replaces the previous one, which nobody can answer any more.
    abandon(t('conversation.activationCancelled'));
    form.set(({ opening }) => ({ ...CLOSED, isOpen: true, opening: opening + 1, ...change }));
  }

  /** Ends a waiting confirmation with this reason. */
  function abandon(reason: string): void {
    if (!waiting) return;
    waiting.reject(new Error(reason));
    waiting = undefined;
    form.set((former) => ({ ...former, isOpen: false }));
  }

  return {
    form,
    abandon,
    /** With a workspace, creates the conversation at once if the workspace's defaults are complete. */
    open(workspace?: WorkspaceIndexEntry): void {
      if (quick) return;
      if (workspace) {
        quick = { selection: selectionCount() };
        notify(t('workspaceFlow.creating'));
      }
      show({ workspace, isQuick: workspace !== undefined });
    },
    editDefaults(workspace: WorkspaceIndexEntry): void {
      if (!quick) show({ workspace, mode: 'defaults' });
    },
    /**
     * Asks the user to confirm an old conversation's configuration. Resolves when the conversation is running, and
     * fails if the user cancels.
     */
    async confirm(id: string, workspace: WorkspaceIndexEntry): Promise<void> {
      if (quick) throw new Error(t('workspaceFlow.creating'));
      show({ workspace, mode: 'confirmation', confirmationId: id });
      await new Promise<void>((resolve, reject) => {
        waiting = { id, resolve, reject };
      });
    },
    changeWorkspace(workspace: WorkspaceIndexEntry | undefined): void {
      form.set((former) => ({ ...former, workspace }));
    },
    close(): void {
      form.set((former) => ({ ...former, isOpen: false }));
      abandon(t('conversation.activationCancelled'));
    },
    created(id: string, isQuick: boolean): void {
      if (waiting?.id === id) {
        waiting.resolve();
        waiting = undefined;
      } else if (!isQuick || quick?.selection === selectionCount()) select(id);
    },
    quickCreationEnded(): void {
      quick = undefined;
      notify(t('workspaceFlow.creating'), true);
    },
  };
}

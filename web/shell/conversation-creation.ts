import type { WorkspaceIndexEntry } from '../../contracts/workspace-index.ts';
import { i18n } from '../i18n/i18n.ts';
import type { NewConversationMode } from '../new-conversation/new-conversation-dialog.tsx';
import { createStore } from '../runtime/create-store.ts';

interface Form {
  readonly isOpen: boolean;
  /** Every opening has a form of its own. */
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
  /** Rises whenever the user goes to another conversation, or home. */
  selectionCount(): number;
  select(conversationId: string): void;
  notify(notice: string, isOver?: boolean): void;
}

export type ConversationCreation = ReturnType<typeof createConversationCreation>;

/** The form of new conversations, and who waits for what comes out of it. */
export function createConversationCreation({ selectionCount, select, notify }: CreationOptions) {
  const { t } = i18n;
  const form = createStore(CLOSED);
  /** A conversation that is made unseen, and where the user was when it began. */
  let quick: { readonly selection: number } | undefined;
  let waiting: { readonly id: string; resolve: () => void; reject: (reason: Error) => void } | undefined;

  function show(change: Partial<Form>): void {
    // Nobody answers the former form any more.
    abandon(t('conversation.activationCancelled'));
    form.set(({ opening }) => ({ ...CLOSED, isOpen: true, opening: opening + 1, ...change }));
  }

  /** Ends a confirmation that waits, with this reason. */
  function abandon(reason: string): void {
    if (!waiting) return;
    waiting.reject(new Error(reason));
    waiting = undefined;
    form.set((former) => ({ ...former, isOpen: false }));
  }

  return {
    form,
    abandon,
    /** With a workspace: at once, where its defaults say everything. */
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
    /** Lets the user confirm what an old conversation starts with; settles when it runs, or when they don't want it. */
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

import { browserKernel } from './page.ts';
import { useStore, useStoreSelector } from './use-store.ts';

/** The kernel's stores as views read them; each hook draws its view anew when what it returns has changed. */

const { stores } = browserKernel;

export const useRuntimeState = () => useStore(stores.runtime);
export const useSessionState = () => useStore(stores.session);
export const useExtensionUiState = () => useStore(stores.extensionUi);

export function useConversationState(id: string | null | undefined) {
  return useStoreSelector(stores.conversation, ({ bySession }) => (id ? bySession[id] : undefined));
}

/** The tool calls of a conversation that the page has followed, by their ids. */
export function useToolExecutions(id: string | null | undefined) {
  return useStoreSelector(stores.toolExecution, ({ bySession }) => (id ? bySession[id] : undefined));
}

export function useConversationRecord(id: string | null | undefined) {
  return useStoreSelector(stores.session, ({ sessions }) => sessions.find((session) => session.id === id));
}

export function useAttachments(id: string | null | undefined) {
  return useStoreSelector(stores.session, ({ attachmentsBySession }) => (id ? attachmentsBySession[id] : undefined));
}

export function useIsCompacting(id: string | null | undefined): boolean {
  return useStoreSelector(stores.session, ({ compactingBySession }) => Boolean(id && compactingBySession[id]));
}

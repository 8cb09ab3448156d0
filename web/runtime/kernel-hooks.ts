import { useEffect, useEffectEvent } from 'react';
import { browserKernel } from './page.ts';
import { useStore, useStoreSelector } from './use-store.ts';

/**
 * Hooks that read the kernel's stores. Each one renders its component again only when the returned value has changed.
 */

const { stores } = browserKernel;

export const useRuntimeState = () => useStore(stores.runtime);
export const useSessionState = () => useStore(stores.session);
export const useExtensionUiState = () => useStore(stores.extensionUi);

export function useConversationState(id: string | null | undefined) {
  return useStoreSelector(stores.conversation, ({ bySession }) => (id ? bySession[id] : undefined));
}

/** Returns the tool calls that the page has followed in a conversation, by their ids. */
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

/** For what a view couldn't read while the host was away. Nothing that changes anything may be repeated like this. */
export function useHostReturn(readAgain: () => void): void {
  const read = useEffectEvent(readAgain);
  useEffect(() => stores.runtime.onReturn(() => read()), []);
}

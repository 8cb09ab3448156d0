import { createStore } from '../runtime/create-store.ts';

const CONFIRMATION_MS = 6_000;

/** What the workbench's notice bar shows, by the conversation that it concerns. The key of all others is empty. */
export const notices = createStore<Readonly<Record<string, string>>>({});

/**
 * Shows a notice until the user closes it, another one replaces it, or it is reported as over. If it concerns a
 * conversation, it waits until that is in view.
 */
export function notify(text: string, isOver = false, conversationId = ''): void {
  if (!isOver) notices.set((all) => ({ ...all, [conversationId]: text }));
  else if (text && notices.get()[conversationId] === text) notify('', false, conversationId);
}

/** Confirms that something has been done. The notice disappears by itself. */
export function notifyBriefly(text: string, conversationId = ''): void {
  notify(text, false, conversationId);
  setTimeout(() => notify(text, true, conversationId), CONFIRMATION_MS);
}

import { createStore, watchChanges } from '../runtime/create-store.ts';

type OpenCards = ReadonlyMap<string, boolean>;

const cards = createStore<ReadonlyMap<string, OpenCards>>(new Map());

/**
 * Remembers which tool cards are unfolded. The cards can't do this themselves, because a run keeps redrawing and
 * regrouping them.
 */
export const toolCardOpenState = {
  subscribe: (listener: () => void) => watchChanges(cards, listener),

  get: (conversationId: string, toolCallId: string): boolean | undefined =>
    cards.get().get(conversationId)?.get(toolCallId),

  set(conversationId: string, toolCallId: string, isOpen: boolean): void {
    const open = new Map(cards.get().get(conversationId)).set(toolCallId, isOpen);
    cards.set((all) => new Map(all).set(conversationId, open));
  },

  hasCards: (conversationId: string): boolean => cards.get().has(conversationId),

  /** Forgets the cards that are no longer shown. A conversation with null keeps all its cards. */
  reconcile(shown: ReadonlyMap<string, ReadonlySet<string> | null>): void {
    const before = cards.get();
    const after = new Map<string, OpenCards>();
    for (const [conversationId, open] of before) {
      const calls = shown.get(conversationId);
      if (calls === null) after.set(conversationId, open);
      if (!calls) continue;
      const left = [...open].filter(([toolCallId]) => calls.has(toolCallId));
      if (left.length > 0) after.set(conversationId, left.length === open.size ? open : new Map(left));
    }
    const isUnchanged = [...before].every(([conversationId, open]) => after.get(conversationId) === open);
    if (!isUnchanged) cards.set(after);
  },
};

import type { AttachmentRecord } from '../../contracts/attachments.ts';
import { readStored, store } from '../i18n/stored-value.ts';
import { createStore } from './create-store.ts';

/** A file to be sent with the next message. It may still be uploading. */
export interface PendingAttachment {
  readonly localId: string;
  readonly name: string;
  readonly status: 'uploading' | 'ready' | 'error';
  readonly attachment?: AttachmentRecord;
  readonly error?: string;
}

interface Draft {
  readonly message: string;
  readonly pending: readonly PendingAttachment[];
}

const STORAGE_PREFIX = 'brelk-composer-draft:';
const NOTHING_PENDING: readonly PendingAttachment[] = [];

const drafts = createStore<Readonly<Record<string, Draft>>>({});

/** Where the page has last put the cursor. */
const cursor = createStore<{ readonly conversationId: string; readonly position: number } | null>(null);

/**
 * The message that the user is preparing in each conversation. It stays while other conversations are in view, and its
 * text survives a reload of the page.
 */
export const composerDraftStore = {
  subscribe: drafts.subscribe,

  getMessage(conversationId: string): string {
    return drafts.get()[conversationId]?.message ?? readStored(STORAGE_PREFIX + conversationId) ?? '';
  },

  getPending(conversationId: string): readonly PendingAttachment[] {
    return drafts.get()[conversationId]?.pending ?? NOTHING_PENDING;
  },

  setMessage(conversationId: string, message: string): void {
    const pending = composerDraftStore.getPending(conversationId);
    drafts.set((all) => ({ ...all, [conversationId]: { message, pending } }));
    store(STORAGE_PREFIX + conversationId, message || null);
  },

  /**
   * Adds a text before or after what the user has written, which is never replaced. A text that is already there isn't
   * added again. Returns where the text ends.
   */
  add(conversationId: string, text: string, place: 'first' | 'last'): number {
    const written = composerDraftStore.getMessage(conversationId);
    if (written === text || written.startsWith(`${text}\n`)) return text.length;
    const parts = place === 'first' ? [text, written] : [written, text];
    const message = parts.filter((part) => part.trim()).join('\n');
    composerDraftStore.setMessage(conversationId, message);
    return place === 'first' ? text.length : message.length;
  },

  /** Adds a text and lets the user go on at its end. */
  hand(conversationId: string, text: string, place: 'first' | 'last'): void {
    composerDraftStore.goOn(conversationId, composerDraftStore.add(conversationId, text, place));
  },

  /** Puts the cursor into the message field, after this many characters. */
  goOn(conversationId: string, position: number): void {
    cursor.set({ conversationId, position });
  },

  cursor,

  setPending(
    conversationId: string,
    next: readonly PendingAttachment[] | ((current: readonly PendingAttachment[]) => readonly PendingAttachment[]),
  ): void {
    const message = composerDraftStore.getMessage(conversationId);
    const pending = typeof next === 'function' ? next(composerDraftStore.getPending(conversationId)) : next;
    drafts.set((all) => ({ ...all, [conversationId]: { message, pending } }));
  },
};

import type { AttachmentRecord } from '../../contracts/attachments.ts';
import { readOwn, readOwnList, storeOwn, storeOwnList } from '../i18n/stored-value.ts';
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

const TEXT_PREFIX = 'brelk-composer-draft:';
const FILES_PREFIX = 'brelk-composer-files:';
/** The message on its way, in case the page is loaded again before the host has answered. */
export const SENDING_PREFIX = 'brelk-composer-sending:';

const drafts = createStore<Readonly<Record<string, Draft>>>({});
/** The drafts that the page had when it was closed. */
const earlier = new Map<string, Draft>();
/** Where the page has last put the cursor. */
const cursor = createStore<{ readonly conversationId: string; readonly position: number } | null>(null);

function draftOf(conversationId: string): Draft {
  const known = drafts.get()[conversationId] ?? earlier.get(conversationId);
  if (known) return known;
  const pending = readOwnList<PendingAttachment>(FILES_PREFIX + conversationId);
  const draft = { message: readOwn(TEXT_PREFIX + conversationId) ?? '', pending };
  earlier.set(conversationId, draft);
  return draft;
}

function change(conversationId: string, changed: Partial<Draft>): void {
  const draft = { ...draftOf(conversationId), ...changed };
  drafts.set((all) => ({ ...all, [conversationId]: draft }));
  storeOwn(TEXT_PREFIX + conversationId, draft.message || null);
  // An upload ends with the page.
  storeOwnList(
    FILES_PREFIX + conversationId,
    draft.pending.filter(({ status }) => status === 'ready'),
  );
}

/**
 * The message that the user is preparing in each conversation. It stays while other conversations are in view, and
 * survives a reload of the page.
 */
export const composerDraftStore = {
  subscribe: drafts.subscribe,

  getMessage: (conversationId: string): string => draftOf(conversationId).message,

  getPending: (conversationId: string): readonly PendingAttachment[] => draftOf(conversationId).pending,

  setMessage: (conversationId: string, message: string): void => change(conversationId, { message }),

  setPending(
    conversationId: string,
    next: readonly PendingAttachment[] | ((current: readonly PendingAttachment[]) => readonly PendingAttachment[]),
  ): void {
    change(conversationId, {
      pending: typeof next === 'function' ? next(composerDraftStore.getPending(conversationId)) : next,
    });
  },

  /**
   * Adds a text before or after what the user has written, which is never replaced. A text that is already there isn't
   * added again. Returns where the text ends.
   */
  add(conversationId: string, text: string, place: 'first' | 'last'): number {
    const written = composerDraftStore.getMessage(conversationId);
    const isFirst = place === 'first';
    const isThere = written === text || (isFirst ? written.startsWith(`${text}\n`) : written.endsWith(`\n${text}`));
    const parts = isFirst ? [text, written] : [written, text];
    const message = isThere ? written : parts.filter((part) => part.trim()).join('\n');
    composerDraftStore.setMessage(conversationId, message);
    return isFirst ? text.length : message.length;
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
};

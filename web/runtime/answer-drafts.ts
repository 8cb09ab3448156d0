import { readOwn, storeOwn } from '../i18n/stored-value.ts';

const STORAGE_PREFIX = 'brelk-answer-draft:';

interface AnswerDraft {
  readonly requestId: string;
  readonly text: string;
}

/** What was written in this window. Others share the browser's storage, and may answer the same question. */
const drafts = new Map<string, string>();

function set(conversationId: string, draft: string): void {
  drafts.set(conversationId, draft);
  storeOwn(STORAGE_PREFIX + conversationId, draft || null);
}

/** What the user is writing into the open question of each conversation. It survives a reload of the page. */
export const answerDraftStore = {
  get(conversationId: string): AnswerDraft | undefined {
    const draft = drafts.get(conversationId) ?? readOwn(STORAGE_PREFIX + conversationId) ?? '';
    const [requestId, ...lines] = draft.split('\n');
    return requestId ? { requestId, text: lines.join('\n') } : undefined;
  },

  set(conversationId: string, requestId: string, text: string): void {
    set(conversationId, text.trim() ? `${requestId}\n${text}` : '');
  },

  forget(conversationId: string): void {
    set(conversationId, '');
  },
};

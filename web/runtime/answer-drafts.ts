import { readStored, store } from '../i18n/stored-value.ts';

const STORAGE_PREFIX = 'brelk-answer-draft:';

interface AnswerDraft {
  readonly requestId: string;
  readonly text: string;
}

/** What the user is writing into the open question of each conversation. It survives a reload of the page. */
export const answerDraftStore = {
  get(conversationId: string): AnswerDraft | undefined {
    const [requestId, ...lines] = (readStored(STORAGE_PREFIX + conversationId) ?? '').split('\n');
    return requestId ? { requestId, text: lines.join('\n') } : undefined;
  },

  set(conversationId: string, requestId: string, text: string): void {
    store(STORAGE_PREFIX + conversationId, text.trim() ? `${requestId}\n${text}` : null);
  },

  forget(conversationId: string): void {
    store(STORAGE_PREFIX + conversationId, null);
  },
};

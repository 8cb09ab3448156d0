import { storeOwnList } from '../i18n/stored-value.ts';
import { answerDraftStore } from './answer-drafts.ts';
import { composerDraftStore, SENDING_PREFIX } from './composer-drafts.ts';
import { canvasContextStore, mapContextStore } from './message-contexts.ts';

/** Removes everything that was being written in a conversation that has been deleted. */
export function forgetDrafts(conversationId: string): void {
  composerDraftStore.setMessage(conversationId, '');
  composerDraftStore.setPending(conversationId, []);
  storeOwnList(SENDING_PREFIX + conversationId, []);
  mapContextStore.clear(conversationId);
  canvasContextStore.clear(conversationId);
  answerDraftStore.forget(conversationId);
}

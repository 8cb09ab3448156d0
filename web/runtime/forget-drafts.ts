import { answerDraftStore } from './answer-drafts.ts';
import { composerDraftStore } from './composer-drafts.ts';
import { canvasContextStore, mapContextStore } from './message-contexts.ts';

/** Removes everything that was being written in a conversation that has been deleted. */
export function forgetDrafts(conversationId: string): void {
  composerDraftStore.setMessage(conversationId, '');
  composerDraftStore.setPending(conversationId, []);
  mapContextStore.clear(conversationId);
  canvasContextStore.clear(conversationId);
  answerDraftStore.forget(conversationId);
}

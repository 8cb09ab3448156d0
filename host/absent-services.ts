import { Failure } from './util/failure.ts';

/**
 * What stands in the place of services that this build does not have yet. Each one says so as the service itself would
 * for something that it does not know: nothing runs and nothing exists.
 */

/** For a capability that runs programs of its own. */
export const noWork = {
  activeCount: 0,
  async terminateAll(): Promise<void> {},
};

export const noCadEngine = {
  ...noWork,
  async health(): Promise<{ ok: boolean; reason: string }> {
    return { ok: false, reason: 'The CAD engine is not part of this build' };
  },
};

export const noConversations = {
  async shutdown(): Promise<void> {},
  target: unknownConversation,
  live: unknownConversation,
};

function unknownConversation(_conversationId: string): never {
  const message = 'Conversation is unavailable; inspect the workspace list and migration report.';
  throw new Failure(message, { code: 'conversation_missing', status: 404 });
}

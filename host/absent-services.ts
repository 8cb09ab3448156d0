import { Failure, failureCode, messageOf } from './util/failure.ts';
import { assertHostWriter } from './util/json-storage.ts';

/**
 * What stands in the place of services that this build does not have yet. Each one says so as the service itself would
 * for something that it does not know: nothing runs, nothing exists, and the data is never called ready.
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

export function noInventory(agentDir: string) {
  function status() {
    const counts = { pending: null, blocked: null };
    try {
      assertHostWriter(agentDir);
      return { dataState: 'initializing', phase: 'inventory', ...counts, code: 'system_not_ready' };
    } catch (error) {
      const problem = { code: failureCode(error), message: messageOf(error) };
      return { dataState: 'blocked', phase: 'needs-attention', ...counts, ...problem };
    }
  }
  return {
    status,
    async initialize(): Promise<void> {},
    assertSystemReady(): void {
      throw new Failure('Workspace inventory is not globally safe. Open migration diagnostics.', {
        code: 'system_not_ready',
        status: 409,
        migration: status(),
      });
    },
  };
}

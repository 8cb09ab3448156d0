import type { JsonRecord } from '../../contracts/common.ts';
import { type CommandContext, commandData } from './command-context.ts';
import type { QueuedPrompt, SentPrompt } from './conversation-store.ts';
import { isAppError } from './host-request.ts';
import { randomUuid } from './identity.ts';

export type Prompt = SentPrompt & { readonly sessionId: string };

export interface AgentCommands {
  /** Sends a prompt, or queues it in the page while the agent is busy. */
  sendPrompt(prompt: Prompt & { readonly clientCommandId?: string }): Promise<void>;
  abort(conversationId: string): Promise<void>;
  /** Adds a message to the current run. */
  steer(prompt: Prompt): Promise<void>;
  followUp(prompt: { readonly sessionId: string; readonly message: string }): Promise<void>;
  compact(conversationId: string): Promise<void>;
  setAutoCompaction(conversationId: string, enabled: boolean): Promise<void>;
  getState(conversationId: string): Promise<JsonRecord>;
  /** `model` is "provider/id". */
  setModel(choice: { readonly sessionId: string; readonly model: string }): Promise<void>;
  setThinkingLevel(choice: { readonly sessionId: string; readonly level: string }): Promise<void>;
}

interface UncertainPrompt {
  readonly sessionId: string;
  readonly clientCommandId: string;
  /** How often the conversation had these words before. */
  readonly earlierCount: number;
}

/**
 * These errors leave open whether the agent got the prompt. Sending it again under the same id is safe, because it
 * counts only once.
 */
export const UNCERTAIN_DELIVERY: readonly string[] = ['delivery_unknown', 'http_network_error'];

export function createAgentCommands(context: CommandContext): AgentCommands {
  /** The prompts of which nobody knows yet whether the agent got them. */
  const uncertain = new Map<string, UncertainPrompt>();

  /** An id stands for one message. Whoever writes the same words again later wants them to be sent again. */
  function idOfRepetition(content: string, { sessionId, message }: Prompt): string | undefined {
    const { clientCommandId, earlierCount = 0 } = uncertain.get(content) ?? {};
    return context.countUserMessages(sessionId, message) > earlierCount ? undefined : clientCommandId;
  }

  function settle(sessionId: string): void {
    for (const [content, prompt] of uncertain) if (prompt.sessionId === sessionId) uncertain.delete(content);
  }

  return {
    async sendPrompt({ sessionId, clientCommandId: givenId, ...prompt }) {
      const content = contentKey(sessionId, prompt);
      const clientCommandId = givenId ?? idOfRepetition(content, { sessionId, ...prompt }) ?? randomUuid();
      const earlierCount = context.countUserMessages(sessionId, prompt.message);
      uncertain.delete(content);
      const sent = { sessionId, ...withoutEmptyLists(prompt), clientCommandId };
      if (context.isBusy(sessionId)) {
        context.dispatch({ type: 'conversation/promptQueued', ...sent });
        return;
      }
      try {
        await deliverPrompt(context, sent);
        settle(sessionId);
      } catch (error) {
        if (isAppError(error) && UNCERTAIN_DELIVERY.includes(error.code)) {
          uncertain.set(content, { sessionId, clientCommandId, earlierCount });
        }
        throw error;
      }
    },
    async abort(conversationId) {
      await commandData(context, 'abort', { sessionId: conversationId, clientCommandId: randomUuid() });
    },
    async steer({ sessionId, ...prompt }) {
      await commandData(context, 'steer', { sessionId, clientCommandId: randomUuid(), ...withoutEmptyLists(prompt) });
    },
    async followUp({ sessionId, message }) {
      await commandData(context, 'follow_up', { sessionId, message, clientCommandId: randomUuid() });
    },
    async compact(conversationId) {
      await commandData(context, 'compact', { sessionId: conversationId });
    },
    async setAutoCompaction(conversationId, enabled) {
      await commandData(context, 'set_auto_compaction', { sessionId: conversationId, enabled });
    },
    async getState(conversationId) {
      return (await commandData<JsonRecord | undefined>(context, 'get_state', { sessionId: conversationId })) ?? {};
    },
    async setModel({ sessionId, model }) {
      await commandData(context, 'set_model', { sessionId, model });
    },
    async setThinkingLevel({ sessionId, level }) {
      await commandData(context, 'set_thinking_level', { sessionId, level });
    },
  };
}

/** Sends a prompt to the agent now, and shows it until the agent's own record of it arrives. */
export async function deliverPrompt(
  context: CommandContext,
  { sessionId, clientCommandId, ...prompt }: QueuedPrompt & { readonly sessionId: string },
): Promise<void> {
  const earlierCount = context.countUserMessages(sessionId, prompt.message);
  await commandData(context, 'prompt', { sessionId, clientCommandId, ...withoutEmptyLists(prompt) });
  context.dispatch({ type: 'conversation/promptSent', sessionId, earlierCount, ...prompt });
}

function contentKey(sessionId: string, prompt: SentPrompt): string {
  const { message, attachmentIds = [], geoContextIds = [], canvasContextIds = [] } = prompt;
  return JSON.stringify([sessionId, message, attachmentIds, geoContextIds, canvasContextIds]);
}

function withoutEmptyLists({ message, ...lists }: SentPrompt): SentPrompt {
  const { attachmentIds, geoContextIds, canvasContextIds } = lists;
  const filled = Object.entries({ attachmentIds, geoContextIds, canvasContextIds }).filter(([, ids]) => ids?.length);
  return { message, ...Object.fromEntries(filled) };
}

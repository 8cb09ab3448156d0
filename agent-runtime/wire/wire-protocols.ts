import { anthropicMessages } from './anthropic-messages.ts';
import { chatCompletions } from './chat-completions.ts';
import { generativeAi } from './generative-ai.ts';
import type { WireProtocol } from './protocol.ts';
import { responses } from './responses.ts';

const PROTOCOLS = new Map<string, WireProtocol>([
  ['openai-completions', chatCompletions],
  ['openai-responses', responses],
  ['anthropic-messages', anthropicMessages],
  ['google-generative-ai', generativeAi],
]);

/** Returns the protocol that a model's record names, if this build supports it. */
export function wireProtocol(api: string): WireProtocol | undefined {
  return PROTOCOLS.get(api);
}

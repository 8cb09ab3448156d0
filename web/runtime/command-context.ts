import type { JsonRecord } from '../../contracts/common.ts';
import type { AppAction } from './actions.ts';
import { type RequestOptions, type RpcContext, requestJson, sendRpcCommand } from './host-request.ts';

/** What the page's commands work with. */
export interface CommandContext extends RpcContext {
  dispatch(action: AppAction): void;
  /** Whether a new prompt has to wait, because the agent is working or earlier prompts are still on their way to it. */
  isBusy(conversationId: string): boolean;
  /** How often the user has sent exactly this text in the conversation. */
  countUserMessages(conversationId: string, text: string): number;
}

/** Returns the answer to a request. `conversationId` is the conversation that it concerns, if any. */
export function requestAnswer<Answer>(
  { http }: CommandContext,
  path: string,
  { conversationId, ...options }: RequestOptions & { readonly conversationId?: string } = {},
): Promise<Answer> {
  return requestJson(http, path, options, { category: 'session', sessionId: conversationId });
}

/** Returns the data in the answer to a command. */
export async function commandData<Data>(
  context: CommandContext,
  type: string,
  fields: JsonRecord & { readonly sessionId?: string } = {},
): Promise<Data> {
  const { data } = await sendRpcCommand(context, { ...fields, type });
  return data as Data;
}

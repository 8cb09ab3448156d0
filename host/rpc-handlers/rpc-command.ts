import type { RpcCommand, RpcResponse } from '../../contracts/rpc.ts';

/** How a handler answers: each call builds the whole answer of its command. */
export interface RpcReply {
  success(data?: unknown): RpcResponse;
  /** Also writes the refusal into the diagnostic log. */
  failure(message: string): RpcResponse;
}

export interface RpcHandler {
  handle(command: RpcCommand, reply: RpcReply): RpcResponse | Promise<RpcResponse>;
  /** Runs at most once per session and client command id; a repetition gets the first run's answer. */
  reliable?: boolean;
}

/** The handlers of one group of commands by command type. */
export type RpcHandlerTable = Record<string, RpcHandler>;

import { asRecord, type JsonRecord } from '../../contracts/common.ts';
import type { RpcCommand, RpcResponse } from '../../contracts/rpc.ts';
import { Failure } from '../../node/failure.ts';
import { errorMessage } from '../http/answers.ts';

/** The ways in which a handler can answer. Each call builds the complete answer to its command. */
export interface RpcReply {
  success(data?: unknown): RpcResponse;
  /** Also writes the refusal to the diagnostic log. */
  failure(message: string): RpcResponse;
}

export interface RpcHandler {
  handle(command: RpcCommand, reply: RpcReply): RpcResponse | Promise<RpcResponse>;
  /**
   * If true, the command runs at most once for each session and client command id, and a repetition gets the answer of
   * the first run.
   */
  reliable?: boolean;
}

/** The handlers of one group of commands, by type of command. */
export type RpcHandlerTable = Record<string, RpcHandler>;

/** Returns a handler that answers with the result of `run`, or with the message of its failure. */
export function answering(run: (command: RpcCommand) => unknown): RpcHandler {
  return {
    async handle(command, reply): Promise<RpcResponse> {
      try {
        return reply.success(await run(command));
      } catch (error) {
        return reply.failure(errorMessage(error));
      }
    },
  };
}

/** Commands must never name a path on the host to read or write. */
const REFUSED = ['filePath', 'outputPath', 'cwd'];
const TEXTS =
  'id clientCommandId sessionId model provider modelId api baseUrl apiKey level name sourcePath importId kind moduleId message';
const BOOLEANS = ['enabled', 'reasoning'];
const TEXT_LISTS = ['attachmentIds', 'geoContextIds', 'canvasContextIds'];

/** Checks the members on which every handler relies. A member with the value null counts as present. */
export function parseRpcCommand(value: unknown): RpcCommand {
  const command = asRecord(value);
  if (!command) throw invalidField('command');
  const { type } = command;
  if (typeof type !== 'string' || type.trim() === '') throw invalidField('type');
  refuse(command, REFUSED, () => false);
  refuse(command, TEXTS.split(' '), (member) => typeof member === 'string');
  refuse(command, BOOLEANS, (member) => typeof member === 'boolean');
  refuse(command, TEXT_LISTS, (member) => Array.isArray(member) && member.every((id) => id && typeof id === 'string'));
  return { ...command, type };
}

function refuse(command: JsonRecord, names: string[], isAccepted: (member: unknown) => boolean): void {
  const invalid = names.find((name) => command[name] !== undefined && !isAccepted(command[name]));
  if (invalid) throw invalidField(invalid);
}

function invalidField(name: string): Failure {
  return new Failure(`Invalid RPC field: ${name}`, { code: 'invalid_command', status: 400 });
}

import { asRecord, type JsonRecord } from '../../contracts/common.ts';
import type { RpcCommand, RpcResponse } from '../../contracts/rpc.ts';
import { Failure } from '../../node/failure.ts';
import { errorMessage } from '../http/answers.ts';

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

/** Answers with what `run` gives, or with the text of its failure. */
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

/** No command names a path of the host to read or write. */
const REFUSED = ['filePath', 'outputPath', 'cwd'];
const TEXTS =
  'id clientCommandId sessionId model provider modelId api baseUrl apiKey level name sourcePath importId kind moduleId message';
const BOOLEANS = ['enabled', 'reasoning'];
const TEXT_LISTS = ['attachmentIds', 'geoContextIds', 'canvasContextIds'];

/** Checks the members that every handler may rely on. A member that is there with null counts as present. */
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

import { canonicalToolSchema } from '../../contracts/canonical-json.ts';
import type { RpcCommand, RpcResponse } from '../../contracts/rpc.ts';
import { logHostEvent } from '../../node/diagnostic-log.ts';
import { failureCode, messageOf } from '../../node/failure.ts';
import { sha256 } from '../../node/sha256.ts';
import { errorMessage } from '../http/answers.ts';
import type { UpdatePreparation } from '../update-preparation.ts';
import { parseRpcCommand, type RpcHandler, type RpcHandlerTable, type RpcReply } from './rpc-command.ts';
import { RpcCommandLedger } from './rpc-command-ledger.ts';

const LEDGER_CAPACITY = 200;
const LEDGER_LIFE_MS = 10 * 60 * 1000;
const MAXIMUM_COMMAND_ID_LENGTH = 200;
/** People must be able to reach the login and the logs even while the data isn't ready. */
const ALWAYS_OPEN = ['get_auth', 'set_auth', 'open_logs_directory'];
/** A question covers the page until it is answered, so these must work even if the workspace's folder has been renamed. */
const NEED_ONLY_THE_AGENT = ['abort', 'extension_ui_response'];

export interface RpcDispatchOptions {
  /** Each type of command is in exactly one of them. */
  handlers: readonly RpcHandlerTable[];
  preparation: UpdatePreparation;
  assertSystemReady(): void;
  /**
   * Throws unless the live session is still its conversation's current one. Its workspace must be usable too, if the
   * command needs that.
   */
  assertCurrentSession(sessionId: string, needsWorkspace: boolean): void | Promise<void>;
  /** Warns that a reliable command may not have reached the agent. */
  diagnose(code: string, fields: Record<string, unknown>): void;
}

/**
 * Handles commands sent to `/api/rpc`. It checks each command and whether it may run now. Reliable commands run at most
 * once for each command id.
 */
export class RpcDispatch {
  private readonly options: RpcDispatchOptions;
  private readonly handlers: ReadonlyMap<string, RpcHandler>;
  private readonly ledger = new RpcCommandLedger<RpcResponse>({
    capacity: LEDGER_CAPACITY,
    lifeMs: LEDGER_LIFE_MS,
    isUnknown: (answer) => answer.delivery === 'unknown',
  });

  constructor(options: RpcDispatchOptions) {
    this.options = options;
    this.handlers = new Map(options.handlers.flatMap((table) => Object.entries(table)));
  }

  /** Returns the answer to the parsed body of a request. Throws if the command doesn't reach any handler. */
  async handleRpcCommand(body: unknown): Promise<RpcResponse> {
    const command = parseRpcCommand(body);
    const clientCommandId = command.clientCommandId?.trim();
    if (!clientCommandId || !this.handlers.get(command.type)?.reliable) return this.handleRpcCommandOnce(command);
    if (clientCommandId.length > MAXIMUM_COMMAND_ID_LENGTH) {
      return { success: false, error: 'clientCommandId is too long', delivery: 'rejected' };
    }
    try {
      return await this.ledger.run(
        ledgerKey(command.sessionId, clientCommandId),
        () => this.runReliable(command, clientCommandId),
        sha256(canonicalToolSchema({ ...command, clientCommandId }, 'data')),
      );
    } catch (error) {
      return rejected(error, clientCommandId);
    }
  }

  /** Takes the agent's answer to a reliable command that had already been given up as unknown. */
  settleLate(command: RpcCommand, answer: RpcResponse): void {
    const clientCommandId = command.clientCommandId?.trim();
    if (!clientCommandId || !this.handlers.get(command.type)?.reliable) return;
    const delivery = answer.success ? 'accepted' : 'rejected';
    this.ledger.settle(ledgerKey(command.sessionId, clientCommandId), { ...answer, delivery, clientCommandId });
  }

  /** Must be called when a live session has closed. */
  forgetSession(sessionId: string): void {
    this.ledger.release(ledgerKey(sessionId, ''));
  }

  private async runReliable(command: RpcCommand, clientCommandId: string): Promise<RpcResponse> {
    const answer = await this.handleRpcCommandOnce(command, (refusal) => rejected(refusal, clientCommandId));
    if (answer.delivery === 'unknown' || !answer.success) {
      this.options.diagnose('command_delivery_unconfirmed', {
        sessionId: sha256(command.sessionId ?? '').slice(0, 16),
        commandId: sha256(clientCommandId).slice(0, 16),
      });
    }
    if (!answer.success) return { ...answer, clientCommandId };
    return { ...answer, clientCommandId, delivery: 'accepted', acceptedAt: new Date().toISOString() };
  }

  /** Runs a command as one operation of the host. If it may not run now, `refuse` creates the answer. */
  async handleRpcCommandOnce(
    command: RpcCommand,
    refuse: (refusal: unknown) => RpcResponse = rethrow,
  ): Promise<RpcResponse> {
    let endOperation: () => void;
    try {
      endOperation = this.options.preparation.beginOperation();
    } catch (error) {
      return { type: 'response', command: command.type, success: false, ...idOf(command), error: messageOf(error) };
    }
    try {
      try {
        await this.assertOpen(command);
      } catch (refusal) {
        return refuse(refusal);
      }
      const reply = replyTo(command);
      const handler = this.handlers.get(command.type);
      return await (handler?.handle(command, reply) ?? reply.failure(`Unknown command: ${command.type}`));
    } finally {
      endOperation();
    }
  }

  private async assertOpen(command: RpcCommand): Promise<void> {
    if (!ALWAYS_OPEN.includes(command.type)) this.options.assertSystemReady();
    const needsWorkspace = !NEED_ONLY_THE_AGENT.includes(command.type);
    if (command.sessionId) await this.options.assertCurrentSession(command.sessionId, needsWorkspace);
  }
}

function replyTo(command: RpcCommand): RpcReply {
  const head = { type: 'response', command: command.type } as const;
  return {
    success: (data) => ({ ...head, success: true, ...idOf(command), ...(data === undefined ? {} : { data }) }),
    failure(message) {
      logHostEvent('warn', 'rpc_failed', { command: command.type, sessionId: command.sessionId, message });
      return { ...head, success: false, error: message, ...idOf(command) };
    },
  };
}

function idOf(command: RpcCommand): { id?: string } {
  return command.id === undefined ? {} : { id: command.id };
}

function rejected(error: unknown, clientCommandId: string): RpcResponse {
  const code = failureCode(error);
  return {
    success: false,
    error: errorMessage(error),
    ...(code === undefined ? {} : { code }),
    delivery: 'rejected',
    clientCommandId,
  };
}

function rethrow(refusal: unknown): never {
  throw refusal;
}

function ledgerKey(sessionId: string | undefined, clientCommandId: string): string {
  return `${sessionId ?? ''}:${clientCommandId}`;
}

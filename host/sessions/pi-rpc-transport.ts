import type { Writable } from 'node:stream';
import type { JsonRecord } from '../../contracts/common.ts';
import type { RpcResponse } from '../../contracts/rpc.ts';
import { Failure, failureCode, messageOf } from '../../node/failure.ts';

const DEFAULT_TIMEOUT_MS = 60_000;
const MAXIMUM_LATE_HANDLERS = 200;
/** A pipe breaks when its process ends. The exit, which says more about the reason, follows within this time. */
const EXIT_GRACE_MS = 1_000;

/** One line for the agent. `sessionId` is only meant for the host and isn't sent. */
export type PiCommand = JsonRecord & { type: string; id?: string; sessionId?: string };

/** The agent's answer as it was received. It is a refusal only if `success` is false. */
export type PiResponse = JsonRecord & RpcResponse;

export interface SendOptions {
  timeoutMs?: number;
  /**
   * Marks the host's own housekeeping, for which nobody waits. The conversation may be closed while it is in progress.
   */
  isUpkeep?: boolean;
  /** Called with an answer that arrives after the command has been given up. */
  onLateResponse?(response: PiResponse): void;
}

interface WaitingCommand {
  type: string;
  isUpkeep: boolean;
  timer: NodeJS.Timeout;
  resolve(response: PiResponse): void;
  reject(error: unknown): void;
}

/**
 * Sends commands to the agent as JSON lines. Every command ends exactly once: by its answer, a timeout, a failed write
 * or the end of the session. If the `delivery` of a failure is "unknown", the command may still have reached the agent.
 */
export class PiRpcTransport {
  private readonly waiting = new Map<string, WaitingCommand>();
  private readonly lateHandlers = new Map<string, (response: PiResponse) => void>();

  get pendingCount(): number {
    return this.waiting.size;
  }

  /** Whether anybody is waiting for an answer. */
  get isAwaited(): boolean {
    return [...this.waiting.values()].some(({ isUpkeep }) => !isUpkeep);
  }

  send(input: Writable, command: PiCommand, options: SendOptions = {}): Promise<PiResponse> {
    const { sessionId: _, ...members } = command;
    const id = command.id || makeCommandId();
    const line = `${JSON.stringify({ ...members, id })}\n`;
    if (command.type === 'extension_ui_response') return writeAnswer(input, line, id);
    // The answers to two commands with the same id couldn't be told apart.
    if (this.waiting.has(id)) return Promise.reject(new Failure(`RPC command is already waiting: ${id}`));
    return new Promise((resolve, reject) => {
      const timer = setTimeout(() => this.giveUp(id, options), options.timeoutMs ?? DEFAULT_TIMEOUT_MS);
      this.waiting.set(id, { type: command.type, isUpkeep: options.isUpkeep === true, timer, resolve, reject });
      try {
        input.write(line, (error) => {
          if (error) setTimeout(() => this.take(id)?.reject(undelivered(error)), EXIT_GRACE_MS);
        });
      } catch (error) {
        this.take(id)?.reject(error);
      }
    });
  }

  /** Returns whether anybody was waiting for this answer. */
  resolve(response: PiResponse): boolean {
    const { id } = response;
    if (typeof id !== 'string') return false;
    const command = this.take(id);
    if (command) {
      command.resolve(response);
      return true;
    }
    const onLateResponse = this.lateHandlers.get(id);
    this.lateHandlers.delete(id);
    onLateResponse?.(response);
    return onLateResponse !== undefined;
  }

  rejectAll(error: unknown): void {
    for (const id of [...this.waiting.keys()]) this.take(id)?.reject(undelivered(error));
    this.lateHandlers.clear();
  }

  private giveUp(id: string, { onLateResponse }: SendOptions): void {
    const command = this.take(id);
    if (onLateResponse && this.lateHandlers.size < MAXIMUM_LATE_HANDLERS) this.lateHandlers.set(id, onLateResponse);
    command?.reject(undelivered(new Error(`RPC command timed out: ${command.type}`)));
  }

  private take(id: string): WaitingCommand | undefined {
    const command = this.waiting.get(id);
    clearTimeout(command?.timer);
    this.waiting.delete(id);
    return command;
  }
}

/** The agent doesn't acknowledge the answer to a dialog, so the command is complete once it is written. */
function writeAnswer(input: Writable, line: string, id: string): Promise<PiResponse> {
  return new Promise((resolve, reject) => {
    input.write(line, (error) => {
      if (error) reject(error);
      else resolve({ type: 'response', command: 'extension_ui_response', success: true, id });
    });
  });
}

function undelivered(error: unknown): Failure {
  const status = error instanceof Failure ? error.status : undefined;
  return new Failure(messageOf(error), { delivery: 'unknown', code: failureCode(error), status, cause: error });
}

function makeCommandId(): string {
  return `cmd_${Date.now().toString(36)}_${Math.random().toString(36).slice(2, 8)}`;
}

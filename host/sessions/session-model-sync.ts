import { randomUUID } from 'node:crypto';
import { asRecord, type JsonRecord } from '../../contracts/common.ts';
import {
  MODEL_SYNC_STATUS,
  type ModelSyncReceipt,
  parseModelSyncReceipt,
  RELOAD_MODELS_COMMAND,
} from '../../contracts/model.ts';
import { Failure } from '../../node/failure.ts';

const COMMANDS_TIMEOUT_MS = 10_000;
const RELOAD_TIMEOUT_MS = 15_000;

/** The live session whose agent process is to be updated. */
export interface ModelSyncSession {
  readonly isStreaming: boolean;
  readonly isCompacting: boolean;
  send(command: { type: string; message?: string }, options: { timeoutMs: number }): Promise<JsonRecord>;
}

/**
 * Tells a running agent process about changed models or credentials, without restarting it. Each live session has one
 * of these. Only a receipt with the token of this very reload proves that it worked.
 */
export class SessionModelSync {
  private reloading: Promise<void> | undefined;
  private receipt: ModelSyncReceipt | undefined;

  /** Takes the receipt out of the session's events. Returns true if nobody else needs to see the event. */
  consume(event: JsonRecord): boolean {
    const { type, method, statusKey, statusText } = event;
    if (type !== 'extension_ui_request' || method !== 'setStatus' || statusKey !== MODEL_SYNC_STATUS) return false;
    this.receipt = parseModelSyncReceipt(statusText);
    return true;
  }

  /**
   * If this fails, the error has a message for the user, and the process keeps its previous models. A second call waits
   * for the first.
   */
  reload(session: ModelSyncSession): Promise<void> {
    this.reloading ??= this.run(session).finally(() => {
      this.reloading = undefined;
      this.receipt = undefined;
    });
    return this.reloading;
  }

  private async run(session: ModelSyncSession): Promise<void> {
    requireIdle(session);
    // The agent would pass an unknown command to the model as the user's words.
    if (!(await offersReload(session))) throw new Failure('当前任务尚未加载模型同步功能，请重新打开任务。');
    requireIdle(session);
    const token = randomUUID();
    const prompt = { type: 'prompt', message: `/${RELOAD_MODELS_COMMAND} ${token}` };
    const { success, error } = await session.send(prompt, { timeoutMs: RELOAD_TIMEOUT_MS });
    if (success !== true) throw new Failure(typeof error === 'string' && error ? error : '当前任务模型同步失败');
    if (this.receipt?.token !== token) throw new Failure('当前任务未确认模型同步，请重试。');
    if (this.receipt.error) throw new Failure(this.receipt.error);
  }
}

function requireIdle({ isStreaming, isCompacting }: ModelSyncSession): void {
  if (isStreaming || isCompacting) {
    throw new Failure('模型列表已更新；当前任务正在运行，请在结束后刷新或切换模型。');
  }
}

async function offersReload(session: ModelSyncSession): Promise<boolean> {
  const { success, data } = await session.send({ type: 'get_commands' }, { timeoutMs: COMMANDS_TIMEOUT_MS });
  const commands = asRecord(data)?.commands;
  if (success !== true || !Array.isArray(commands)) return false;
  return commands.map(asRecord).some((command) => {
    return command?.name === RELOAD_MODELS_COMMAND && command.source === 'extension';
  });
}

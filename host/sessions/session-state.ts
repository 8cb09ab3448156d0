import type { JsonRecord } from '../../contracts/common.ts';
import { type ModelValue, parseModelSpecToModel } from '../../contracts/model-spec.ts';
import type { PiMessageQueue } from '../../contracts/pi-rpc.ts';
import type { RetryState, RunOutcome } from '../../contracts/run-feedback.ts';
import type { ContextUsage } from './context-usage.ts';
import type { SessionRun } from './session-run.ts';

/**
 * What a live session knows about its agent. Everybody may read it, but only `SessionEvents` writes it, following the
 * agent's reports. Lists and maps are replaced and never modified, so anybody can keep a reference to one.
 */
export class SessionState implements Readonly<SessionRun> {
  readonly createdAt = new Date().toISOString();
  readonly lastActiveAt: string = this.createdAt;
  /** The time of the newest user or assistant message. Empty if there is none. */
  readonly lastConversationAt: string = '';

  readonly modelSpec: string;
  readonly model: ModelValue | undefined;
  readonly thinkingLevel: string;
  readonly autoCompactionEnabled: boolean = true;
  readonly contextUsage: ContextUsage | undefined;
  readonly piQueue: PiMessageQueue = { steering: [], followUp: [] };

  readonly isStreaming: boolean = false;
  readonly isCompacting: boolean = false;
  readonly streamingMessage: JsonRecord | undefined;
  readonly retry: RetryState | undefined;
  readonly runOutcome: RunOutcome | undefined;
  readonly activeTools: ReadonlyMap<string, JsonRecord> = new Map();
  readonly pendingExtensionUiRequests: ReadonlyMap<string, JsonRecord> = new Map();
  /** The programs that still run although the commands that started them have ended. */
  readonly backgroundCommands: readonly string[] = [];

  /** The beginnings of the messages that the agent has taken up. */
  readonly userMessages: readonly string[] = [];
  /** What the user attached to the latest message. The agent may look at no other contexts. */
  readonly activeGeoContextIds: readonly string[] = [];
  readonly activeCanvasContextIds: readonly string[] = [];

  constructor(modelSpec: string) {
    const { model, level = 'off' } = parseModelSpecToModel(modelSpec);
    this.modelSpec = modelSpec;
    this.model = model;
    this.thinkingLevel = level;
  }
}

/** The same state as `SessionEvents` uses it. */
export type WritableSessionState = { -readonly [Member in keyof SessionState]: SessionState[Member] };

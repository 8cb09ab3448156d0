import type { JsonRecord } from '../../contracts/common.ts';
import type { ModelRecord, ThinkingLevel } from '../../contracts/model-library.ts';
import type { Message, StopReason, Usage } from '../messages.ts';

/** Each wire protocol translates a request into its server's form, and the server's stream into an answer. */
export interface WireProtocol {
  /** The levels that its servers accept, in addition to "off". */
  thinkingLevels: readonly ThinkingLevel[];
  /** The limit for answers if none is configured, for servers that require one. */
  assumedOutputLimit?: number;
  /** Returns the address at which its servers list their models. */
  modelList(baseUrl: string): string;
  headers(apiKey: string | undefined): Record<string, string>;
  /** Resolves when the answer is complete. Rejects with a `ModelFailure`, even if `signal` ended the request. */
  ask(request: ModelRequest, answer: AnswerSink): Promise<AnswerEnd>;
}

export interface ModelRequest {
  model: ModelRecord;
  apiKey: string | undefined;
  /** The limit for the answer. Without one the server decides. */
  outputLimit: number | undefined;
  thinkingLevel: ThinkingLevel;
  /** Empty if the instructions are in the messages. */
  system: string;
  /** Every tool call is followed by its result, and every picture has its data. */
  messages: Message[];
  /**
   * Which of its answers the service wants back with thinking, even if there was none: those with tool calls, or all.
   */
  wantsThinking?: 'with calls' | 'always' | undefined;
  /** Whether the service insists on members that most others don't need, such as a text beside tool calls. */
  hasAllMembers?: boolean | undefined;
  tools: { name: string; description: string; parameters: JsonRecord }[];
  signal: AbortSignal;
}

/** Receives the answer as it arrives. */
export interface AnswerSink {
  /** A `phase` comes at the end of the text that it belongs to. */
  text(delta: string, origin?: { phase?: string }): void;
  /** `field` is the name that the server uses for its reasoning. A `signature` comes at the end of the reasoning. */
  thinking(delta: string, origin: { field?: string; signature?: string }): void;
  /** `index` distinguishes the calls of one answer. */
  toolCall(index: number, delta: ToolCallDelta): void;
}

export interface ToolCallDelta {
  id?: string;
  name?: string;
  /** The next piece of the arguments' JSON text. */
  argumentText?: string;
  signature?: string;
}

export interface AnswerEnd {
  stopReason: Exclude<StopReason, 'aborted' | 'error'>;
  usage: Usage | undefined;
}

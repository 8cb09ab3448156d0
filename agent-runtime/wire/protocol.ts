import type { JsonRecord } from '../../contracts/common.ts';
import type { ModelRecord, ThinkingLevel } from '../../contracts/model-library.ts';
import type { Message, StopReason, Usage } from '../messages.ts';

/** Each wire protocol turns one request into its server's form and the server's stream into an answer. */
export interface WireProtocol {
  /** What its servers can be asked for, beside "off". */
  thinkingLevels: readonly ThinkingLevel[];
  /** The longest answer to ask for where nobody has stated one, of servers that insist on it. */
  assumedOutputLimit?: number;
  /** Where its servers name their models. */
  modelList(baseUrl: string): string;
  headers(apiKey: string | undefined): Record<string, string>;
  /** Completes when the answer is whole. Rejects with a `ModelFailure`, also when `signal` ended the request. */
  ask(request: ModelRequest, answer: AnswerSink): Promise<AnswerEnd>;
}

export interface ModelRequest {
  model: ModelRecord;
  apiKey: string | undefined;
  /** The longest answer to ask for; without one the server decides. */
  outputLimit: number | undefined;
  thinkingLevel: ThinkingLevel;
  system: string;
  /** Every tool call is followed by its result, and every picture has its data. */
  messages: Message[];
  tools: { name: string; description: string; parameters: JsonRecord }[];
  signal: AbortSignal;
}

/** Takes the answer as it comes. */
export interface AnswerSink {
  /** A `phase` comes at the end of the text that it belongs to. */
  text(delta: string, origin?: { phase?: string }): void;
  /** `field` is the name that the server gives to its reasoning; a `signature` comes at its end. */
  thinking(delta: string, origin: { field?: string; signature?: string }): void;
  /** `index` tells the calls of one answer apart. */
  toolCall(index: number, delta: ToolCallDelta): void;
}

export interface ToolCallDelta {
  id?: string;
  name?: string;
  /** The next piece of its JSON text. */
  argumentText?: string;
  signature?: string;
}

export interface AnswerEnd {
  stopReason: Exclude<StopReason, 'aborted' | 'error'>;
  usage: Usage | undefined;
}

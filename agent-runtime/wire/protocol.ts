import type { JsonRecord } from '../../contracts/common.ts';
import type { ModelRecord, ThinkingLevel } from '../../contracts/model-library.ts';
import type { Message, StopReason, Usage } from '../messages.ts';
import { chatCompletions } from './chat-completions.ts';

/** The seam for wire protocols: each turns one request into its server's form and the server's stream into an answer. */
export interface WireProtocol {
  /** What its servers can be asked for, beside "off". */
  thinkingLevels: readonly ThinkingLevel[];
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
  text(delta: string): void;
  /** `field` is the name that the server gives to its reasoning. */
  thinking(delta: string, field: string): void;
  /** `index` tells the calls of one answer apart; `argumentText` is the next piece of their JSON text. */
  toolCall(index: number, delta: { id?: string; name?: string; argumentText?: string }): void;
}

export interface AnswerEnd {
  stopReason: Exclude<StopReason, 'aborted' | 'error'>;
  usage: Usage | undefined;
}

const PROTOCOLS = new Map<string, WireProtocol>([['openai-completions', chatCompletions]]);

export function wireProtocol(api: string): WireProtocol | undefined {
  return PROTOCOLS.get(api);
}

import type { JsonRecord } from '../contracts/common.ts';
import type { HistoryEntry, ImagePart, TextPart } from '../contracts/extension.ts';

/** The messages of a conversation, as they stand in the history, in the events and in what the model is sent. */
export type Message = UserMessage | AssistantMessage | ToolResultMessage;

export interface UserMessage {
  role: 'user';
  /** A text alone, or one text part with the pictures behind it. */
  content: string | (TextPart | ImagePart)[];
  /** In milliseconds; every message of a conversation has a later one than the message before. */
  timestamp: number;
}

export interface AssistantMessage {
  role: 'assistant';
  content: (ThinkingPart | AnswerTextPart | ToolCallPart)[];
  provider: string;
  model: string;
  /** Unique in the conversation, whatever ids the server gives. */
  responseId: string;
  stopReason?: StopReason;
  errorMessage?: string;
  usage?: Usage;
  /** A hash of all that it was asked with, for models that take their thinking back only behind the same. */
  askedWith?: string;
  timestamp: number;
}

/** "length": the answer reached the output limit. */
export type StopReason = 'stop' | 'tool_use' | 'length' | 'aborted' | 'error';

export interface AnswerTextPart extends TextPart {
  /** What the server says the text is, such as a word on the way or the end; it wants to be told again. */
  phase?: string;
}

export interface ThinkingPart {
  type: 'thinking';
  thinking: string;
  /** The name under which the server sent it; it wants it back under the same name. */
  field?: string;
  /** The server's seal on it, which goes back unread. */
  signature?: string;
}

export interface ToolCallPart {
  type: 'toolCall';
  id: string;
  name: string;
  arguments: JsonRecord;
  /** The server's own id of the call, unless it gave none or the same to another call of the answer. */
  serverId?: string;
  /** The server's seal on the reasoning behind the call, which goes back unread. */
  signature?: string;
}

export interface ToolResultMessage {
  role: 'toolResult';
  toolCallId: string;
  toolName: string;
  content: (TextPart | ImagePart)[];
  details?: unknown;
  isError: boolean;
  timestamp: number;
}

/** Token counts. `cachedInput` is the part of `input` that the server did not have to read again. */
export interface Usage {
  input: number;
  cachedInput: number;
  output: number;
  total: number;
}

/** A message row's message. Rows of earlier versions may hold a text where there is a list now. */
export function entryMessage(entry: HistoryEntry): Message | undefined {
  const message = entry.type === 'message' ? (entry.message as Message | undefined) : undefined;
  if (!message || !['user', 'assistant', 'toolResult'].includes(message.role)) return undefined;
  if (message.role === 'user' || Array.isArray(message.content)) return message;
  const content: unknown = message.content;
  return { ...message, content: typeof content === 'string' ? [{ type: 'text', text: content }] : [] };
}

export function toolCallsOf(message: AssistantMessage): ToolCallPart[] {
  return partsOf(message).filter((part) => part.type === 'toolCall');
}

/** The parts of any message's content, in the one form. */
export function partsOf<Part extends { type: string }>(message: { content: string | Part[] }): (Part | TextPart)[] {
  return typeof message.content === 'string' ? [{ type: 'text', text: message.content }] : message.content;
}

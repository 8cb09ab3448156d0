import type { JsonRecord } from '../contracts/common.ts';
import type { HistoryEntry, ImagePart, TextPart } from '../contracts/extension.ts';
import type { LeftOutText } from '../contracts/run-feedback.ts';

/** The messages of a conversation, in the form used by the history, the events and the requests to the model. */
export type Message = UserMessage | AssistantMessage | ToolResultMessage;

export interface UserMessage {
  role: 'user';
  /** Either a plain text, or one text part followed by pictures. */
  content: string | (TextPart | ImagePart)[];
  /** In milliseconds, and always later than that of the message before. */
  timestamp: number;
}

export interface AssistantMessage {
  role: 'assistant';
  content: (ThinkingPart | AnswerTextPart | ToolCallPart)[];
  provider: string;
  model: string;
  /** Unique in the conversation, whatever ids the server assigns. */
  responseId: string;
  stopReason?: StopReason;
  errorMessage?: string;
  usage?: Usage;
  /** The texts that the model is no longer sent from this answer on, because its service refused them. */
  leftOut?: LeftOutText[];
  /**
   * A hash of everything the model was sent for this answer. Some models accept their thinking back only after exactly
   * the same input.
   */
  askedWith?: string;
  timestamp: number;
}

/** "length": the answer reached the output limit. */
export type StopReason = 'stop' | 'tool_use' | 'length' | 'aborted' | 'error';

export interface AnswerTextPart extends TextPart {
  /** The server's label for this text, such as a remark on the way or the final answer. It expects the label back. */
  phase?: string;
}

export interface ThinkingPart {
  type: 'thinking';
  thinking: string;
  /** The name of the member in which the server sent the reasoning. It expects it back under the same name. */
  field?: string;
  /** The server's signature for this reasoning. It is returned unread. */
  signature?: string;
}

/** The `field` of reasoning that came between tags at the beginning of the text itself. */
export const TAGGED = 'content';

export interface ToolCallPart {
  type: 'toolCall';
  id: string;
  name: string;
  arguments: JsonRecord;
  /** The id that the server gave the call. Absent if it gave none, or the same one to another call of this answer. */
  serverId?: string;
  /** The server's signature for the reasoning that led to this call. It is returned unread. */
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

/** Token counts. `cachedInput` is the part of `input` that the server had cached. */
export interface Usage {
  input: number;
  cachedInput: number;
  output: number;
  total: number;
}

/** Returns the message of a message row. In rows of earlier versions, the content may be a text instead of a list. */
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

/** Returns the content of any message as a list of parts. */
export function partsOf<Part extends { type: string }>(message: { content: string | Part[] }): (Part | TextPart)[] {
  return typeof message.content === 'string' ? [{ type: 'text', text: message.content }] : message.content;
}

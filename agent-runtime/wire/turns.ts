import { createHash } from 'node:crypto';
import type { ImagePart, TextPart } from '../../contracts/extension.ts';
import type { ModelRecord } from '../../contracts/model-library.ts';
import { type AssistantMessage, type Message, partsOf, type ToolResultMessage, toolCallsOf } from '../messages.ts';
import type { ModelRequest } from './protocol.ts';

/** Prepares a conversation in ways that every wire protocol needs before writing it in its own form. */

/** Everything that the model reads between two answers: the results of its calls, then what the user says. */
export interface UserTurn {
  role: 'user';
  results: ToolResultMessage[];
  parts: (TextPart | ImagePart)[];
}

/** Many servers require that user and assistant take turns, and that all results directly follow their calls. */
export function turnsOf(messages: readonly Message[]): (UserTurn | AssistantMessage)[] {
  const turns: (UserTurn | AssistantMessage)[] = [];
  for (const message of messages) {
    if (message.role === 'assistant') {
      turns.push(message);
      continue;
    }
    let turn = turns.at(-1);
    if (turn?.role !== 'user') {
      turn = { role: 'user', results: [], parts: [] };
      turns.push(turn);
    }
    if (message.role === 'toolResult') turn.results.push(message);
    else turn.parts.push(...partsOf(message));
  }
  return turns;
}

/**
 * Returns the model's answers since the last question. A message right after tool results doesn't count as a new
 * question: it steers the current work.
 */
export function answersToLastQuestion(messages: readonly Message[]): Set<AssistantMessage> {
  const turns = turnsOf(messages);
  const lastQuestion = turns.findLastIndex((turn) => turn.role === 'user' && turn.results.length === 0);
  return new Set(turns.slice(lastQuestion + 1).filter((turn) => turn.role === 'assistant'));
}

/** Some protocols only allow text in tool results. There, the pictures are sent with the user's words. */
export function partsWithPictures({ results, parts }: UserTurn): (TextPart | ImagePart)[] {
  const pictures = results.flatMap(({ toolName, content }): (TextPart | ImagePart)[] => {
    const found = content.filter((part) => part.type === 'image');
    return found.length === 0 ? [] : [{ type: 'text', text: `Pictures from ${toolName}:` }, ...found];
  });
  return [...pictures, ...parts];
}

/** Puts the instructions before the user's first words. */
export function withInstructionsInside(request: ModelRequest): ModelRequest {
  const instructions: Message = { role: 'user', content: request.system, timestamp: 0 };
  return { ...request, system: '', messages: [instructions, ...request.messages] };
}

/**
 * Puts a short answer between the results of tools and what the user says or shows after them. The templates of some
 * models accept nothing else there.
 */
export function withAnswersBetween(messages: readonly Message[]): Message[] {
  return turnsOf(messages).flatMap((turn): Message[] => {
    if (turn.role === 'assistant') return [turn];
    const { results } = turn;
    const parts = partsWithPictures(turn);
    const [{ timestamp = 0 } = {}] = results;
    const texts = results.map((result) => ({
      ...result,
      content: result.content.filter(({ type }) => type === 'text'),
    }));
    const between: AssistantMessage = {
      role: 'assistant',
      content: [{ type: 'text', text: 'I see.' }],
      provider: '',
      model: '',
      responseId: '',
      timestamp,
    };
    if (parts.length === 0) return texts;
    return [...texts, ...(results.length > 0 ? [between] : []), { role: 'user', content: parts, timestamp }];
  });
}

/** Puts every tool call into an answer of its own, followed by its result. Some models know no more than one at once. */
export function withSingleCalls(messages: readonly Message[]): Message[] {
  const results = new Map(
    messages.flatMap((message) => (message.role === 'toolResult' ? [[message.toolCallId, message]] : [])),
  );
  return messages.flatMap((message): Message[] => {
    if (message.role === 'toolResult') return [];
    const calls = message.role === 'assistant' ? toolCallsOf(message) : [];
    if (message.role !== 'assistant' || calls.length === 0) return [message];
    const others = message.content.filter(({ type }) => type !== 'toolCall');
    return calls.flatMap((call, index) => {
      const result = results.get(call.id);
      return [{ ...message, content: index === 0 ? [...others, call] : [call] }, ...(result ? [result] : [])];
    });
  });
}

/** Leaves out what stands beside tool calls. Some models know an answer only as one or the other. */
export function withBareCalls(messages: readonly Message[]): Message[] {
  return messages.map((message) => {
    const calls = message.role === 'assistant' ? toolCallsOf(message) : [];
    return message.role === 'assistant' && calls.length > 0 ? { ...message, content: calls } : message;
  });
}

export function resultText({ content }: ToolResultMessage): string {
  return content.flatMap((part) => (part.type === 'text' ? part.text : [])).join('\n');
}

export function dataUrl({ mimeType, data = '' }: ImagePart): string {
  return `data:${mimeType};base64,${data}`;
}

/**
 * Returns the id by which the model knows a call: its server's own, if it made the call itself. Each server has its own
 * format and refuses the ids of others, so those of other models become nine letters and digits, which all accept.
 */
export function callIdsFor(model: ModelRecord, messages: readonly Message[]): (callId: string) => string {
  const serverIds = new Map(
    messages.flatMap((message) =>
      isAnswerOf(model, message) ? toolCallsOf(message).map((call) => [call.id, call.serverId]) : [],
    ),
  );
  return (callId) => serverIds.get(callId) ?? shortId(callId);
}

function shortId(callId: string): string {
  const digits = BigInt(`0x${createHash('sha256').update(callId).digest('hex')}`).toString(36);
  return digits.slice(-9);
}

/** Returns the answers whose reasoning the model gets back, as far as they still contain it. */
export function ownAnswers(model: ModelRecord, messages: readonly Message[]): Set<AssistantMessage> {
  return new Set(messages.filter((message) => isAnswerOf(model, message)));
}

export function isAnswerOf({ provider, id }: ModelRecord, message: Message): message is AssistantMessage {
  return message.role === 'assistant' && message.provider === provider && message.model === id;
}

/**
 * Models call tools that don't exist, and servers would refuse the unusual characters of such a name in every later
 * request.
 */
export function toolName(name: string): string {
  return name.replace(/[^\w-]+/g, '_').slice(0, 64) || 'unnamed';
}

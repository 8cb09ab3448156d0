import type { ImagePart, TextPart } from '../../contracts/extension.ts';
import type { ModelRecord } from '../../contracts/model-library.ts';
import { type AssistantMessage, type Message, partsOf, type ToolResultMessage, toolCallsOf } from '../messages.ts';

/** What every wire protocol needs of a conversation before it writes it in its own form. */

/** Everything that the model reads between two answers: the results of its calls, and then what the user says. */
export interface UserTurn {
  role: 'user';
  results: ToolResultMessage[];
  parts: (TextPart | ImagePart)[];
}

/** Many servers insist that user and assistant take turns, and that all results stand together behind their calls. */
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

/** What the model has said since the last question. A message right behind the results of tools steers the work on it. */
export function answersToLastQuestion(messages: readonly Message[]): Set<AssistantMessage> {
  const turns = turnsOf(messages);
  const lastQuestion = turns.findLastIndex((turn) => turn.role === 'user' && turn.results.length === 0);
  return new Set(turns.slice(lastQuestion + 1).filter((turn) => turn.role === 'assistant'));
}

/** For protocols whose results can hold text only: their pictures come with the words of the user. */
export function partsWithPictures({ results, parts }: UserTurn): (TextPart | ImagePart)[] {
  const pictures = results.flatMap(({ toolName, content }): (TextPart | ImagePart)[] => {
    const found = content.filter((part) => part.type === 'image');
    return found.length === 0 ? [] : [{ type: 'text', text: `Pictures from ${toolName}:` }, ...found];
  });
  return [...pictures, ...parts];
}

export function resultText({ content }: ToolResultMessage): string {
  return content.flatMap((part) => (part.type === 'text' ? part.text : [])).join('\n');
}

export function dataUrl({ mimeType, data = '' }: ImagePart): string {
  return `data:${mimeType};base64,${data}`;
}

/** The id under which the provider knows a call. Each has its own idea of an id and refuses those of others. */
export function callIdsFor({ provider }: ModelRecord, messages: readonly Message[]): (callId: string) => string {
  const serverIds = new Map(
    messages.flatMap((message) =>
      message.role === 'assistant' && message.provider === provider
        ? toolCallsOf(message).map((call) => [call.id, call.serverId])
        : [],
    ),
  );
  return (callId) => serverIds.get(callId) ?? callId;
}

/** Whose reasoning the model gets back, as far as it still stands in them. */
export function ownAnswers(model: ModelRecord, messages: readonly Message[]): Set<AssistantMessage> {
  return new Set(messages.filter((message) => isAnswerOf(model, message)));
}

export function isAnswerOf({ provider, id }: ModelRecord, message: Message): message is AssistantMessage {
  return message.role === 'assistant' && message.provider === provider && message.model === id;
}

/** Models call tools that don't exist, and servers refuse a name with other characters in every later request. */
export function toolName(name: string): string {
  return name.replace(/[^\w-]+/g, '_').slice(0, 64) || 'unnamed';
}

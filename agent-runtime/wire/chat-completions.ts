import { asFiniteNumber, asRecord, type JsonRecord } from '../../contracts/common.ts';
import type { ImagePart, TextPart } from '../../contracts/extension.ts';
import { type AssistantMessage, toolCallsOf, type Usage } from '../messages.ts';
import { bearer, postForEvents } from './event-stream.ts';
import { ModelFailure } from './model-failure.ts';
import type { AnswerEnd, AnswerSink, ModelRequest, WireProtocol } from './protocol.ts';
import { askInForms } from './thinking-forms.ts';
import { callIdsFor, dataUrl, ownAnswers, partsWithPictures, resultText, toolName, turnsOf } from './turns.ts';

/**
 * "openai-completions": POST `<baseUrl>/chat/completions`. Nearly every model server speaks it, local ones included.
 */
export const chatCompletions: WireProtocol = {
  thinkingLevels: ['low', 'medium', 'high'],
  headers: bearer,
  modelList: (baseUrl) => `${baseUrl}/models`,
  ask,
};

/** Servers send their reasoning under one of these names. */
const REASONING_FIELDS = ['reasoning_content', 'reasoning'];

function ask(request: ModelRequest, answer: AnswerSink): Promise<AnswerEnd> {
  const { model, thinkingLevel } = request;
  const effort = thinkingLevel === 'off' ? model.lowestThinking : thinkingLevel;
  const body = requestBody(request);
  return askInForms(model, effort === undefined ? [] : [{ reasoning_effort: effort }], (form) =>
    readAnswer(request, { ...body, ...form }, answer),
  );
}

async function readAnswer(request: ModelRequest, body: JsonRecord, answer: AnswerSink): Promise<AnswerEnd> {
  const calls = new CallIndex();
  let finish: string | undefined;
  let usage: Usage | undefined;
  const events = postForEvents({
    url: `${request.model.baseUrl}/chat/completions`,
    headers: bearer(request.apiKey),
    apiKey: request.apiKey,
    body,
    signal: request.signal,
  });
  for await (const event of events) {
    usage = readUsage(event.usage) ?? usage;
    const choice = asRecord(Array.isArray(event.choices) ? event.choices[0] : undefined);
    const delta = asRecord(choice?.delta);
    if (delta) readDelta(delta, answer, calls);
    if (typeof choice?.finish_reason === 'string') finish = choice.finish_reason;
  }
  if (finish === undefined) throw ModelFailure.cutOff();
  if (finish === 'content_filter') throw new ModelFailure("The server's content filter ended the answer");
  return { stopReason: finish === 'length' ? 'length' : calls.count > 0 ? 'tool_use' : 'stop', usage };
}

function readDelta(delta: JsonRecord, answer: AnswerSink, calls: CallIndex): void {
  for (const field of REASONING_FIELDS) {
    const text = delta[field];
    if (typeof text === 'string' && text !== '') {
      answer.thinking(text, { field });
      break;
    }
  }
  for (const text of [delta.content, delta.refusal]) {
    if (typeof text === 'string' && text !== '') answer.text(text);
  }
  for (const item of Array.isArray(delta.tool_calls) ? delta.tool_calls : []) {
    const call = asRecord(item);
    const parts = asRecord(call?.function);
    const id = textOf(call?.id);
    const name = textOf(parts?.name);
    answer.toolCall(calls.indexOf(call?.index, id, name), {
      ...(id === undefined ? {} : { id }),
      ...(name === undefined ? {} : { name }),
      ...(typeof parts?.arguments === 'string' ? { argumentText: parts.arguments } : {}),
    });
  }
}

/**
 * Numbers the tool calls of one answer. Most servers number them themselves. Some leave the number out or send 0 for
 * every call; with them, a name together with a different id starts a new call.
 */
class CallIndex {
  private readonly calls: { number: unknown; id: string | undefined }[] = [];

  get count(): number {
    return this.calls.length;
  }

  indexOf(number: unknown, id: string | undefined, name: string | undefined): number {
    const known = this.calls.findLastIndex((call) => call.number === number);
    const isNew = id !== undefined && name !== undefined && id !== this.calls[known]?.id;
    return known >= 0 && !isNew ? known : this.calls.push({ number, id }) - 1;
  }
}

function readUsage(value: unknown): Usage | undefined {
  const usage = asRecord(value);
  const input = asFiniteNumber(usage?.prompt_tokens);
  const output = asFiniteNumber(usage?.completion_tokens);
  if (input === undefined || output === undefined) return undefined;
  const cachedInput = asFiniteNumber(asRecord(usage?.prompt_tokens_details)?.cached_tokens) ?? 0;
  return { input, cachedInput, output, total: input + output };
}

function requestBody(request: ModelRequest): JsonRecord {
  const { model, outputLimit, system, tools } = request;
  // The inventor of the protocol renamed this member and refuses the old name, which is the only one that all others
  // know.
  const limitName = model.baseUrl.startsWith('https://api.openai.com/') ? 'max_completion_tokens' : 'max_tokens';
  return {
    model: model.id,
    messages: [{ role: 'system', content: system }, ...requestMessages(request)],
    ...(tools.length === 0 ? {} : { tools: tools.map((tool) => ({ type: 'function', function: tool })) }),
    ...(outputLimit === undefined ? {} : { [limitName]: outputLimit }),
    stream: true,
    stream_options: { include_usage: true },
  };
}

function requestMessages({ model, messages }: ModelRequest): JsonRecord[] {
  const callId = callIdsFor(model, messages);
  const own = ownAnswers(model, messages);
  return turnsOf(messages).flatMap((turn) => {
    if (turn.role === 'assistant') return [assistantMessage(turn, callId, own.has(turn))];
    const results = turn.results.map((result) => ({
      role: 'tool',
      tool_call_id: callId(result.toolCallId),
      content: resultText(result),
    }));
    const parts = partsWithPictures(turn);
    return parts.length === 0 ? results : [...results, { role: 'user', content: userContent(parts) }];
  });
}

/** Some servers need the reasoning behind a tool call back until the task is done, and refuse it afterwards. */
function assistantMessage(
  message: AssistantMessage,
  callId: (callId: string) => string,
  withReasoning: boolean,
): JsonRecord {
  const calls = toolCallsOf(message);
  const thinking = message.content.filter((part) => part.type === 'thinking');
  const field = thinking[0]?.field;
  return {
    role: 'assistant',
    content: message.content.map((part) => (part.type === 'text' ? part.text : '')).join('') || null,
    ...(withReasoning && calls.length > 0 && field !== undefined
      ? { [field]: thinking.map((part) => part.thinking).join('') }
      : {}),
    ...(calls.length === 0
      ? {}
      : {
          tool_calls: calls.map((call) => ({
            id: callId(call.id),
            type: 'function',
            function: { name: toolName(call.name), arguments: JSON.stringify(call.arguments) },
          })),
        }),
  };
}

/** Uses a plain text whenever possible, because not every server understands lists. */
function userContent(parts: (TextPart | ImagePart)[]): string | JsonRecord[] {
  if (parts.every((part) => part.type === 'text')) return parts.map((part) => part.text).join('\n\n');
  return parts.map((part) =>
    part.type === 'text' ? { type: 'text', text: part.text } : { type: 'image_url', image_url: { url: dataUrl(part) } },
  );
}

function textOf(value: unknown): string | undefined {
  return typeof value === 'string' && value !== '' ? value : undefined;
}

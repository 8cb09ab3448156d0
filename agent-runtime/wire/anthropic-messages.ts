import { asFiniteNumber, asRecord, type JsonRecord } from '../../contracts/common.ts';
import type { ImagePart, TextPart } from '../../contracts/extension.ts';
import type { ModelRecord } from '../../contracts/model-library.ts';
import { type AssistantMessage, type Message, toolCallsOf } from '../messages.ts';
import { postForEvents } from './event-stream.ts';
import { ModelFailure } from './model-failure.ts';
import { askWithMembers, leftOut, type OptionalMembers } from './optional-members.ts';
import type { AnswerEnd, AnswerSink, ModelRequest, WireProtocol } from './protocol.ts';
import { askInForms } from './thinking-forms.ts';
import { answersToLastQuestion, callIdsFor, ownAnswers, toolName, turnsOf, type UserTurn } from './turns.ts';

/** In tokens. The server requires a limit. */
const ASSUMED_OUTPUT_LIMIT = 16_384;

/** "anthropic-messages": POST `<baseUrl>/messages`. If the address contains no version, it is added to the path. */
export const anthropicMessages: WireProtocol = {
  thinkingLevels: ['low', 'medium', 'high'],
  assumedOutputLimit: ASSUMED_OUTPUT_LIMIT,
  headers,
  modelList: (baseUrl) => `${withVersion(baseUrl)}/models?limit=1000`,
  ask,
};

/** In tokens. If the server is asked to think at all, it requires at least this much. */
const SHORTEST_THINKING = 1_024;
const THINKING_BUDGETS = new Map([
  ['low', 4_096],
  ['medium', 12_288],
  ['high', 32_768],
]);

/**
 * Everything before this mark is cached by the server for the next request. The server looks for an earlier mark only
 * about twenty parts back, and a few simultaneous calls can fill those.
 */
const CACHED = { cache_control: { type: 'ephemeral' } };

/** Sent for thinking that the server wants back and that nobody has. */
const NO_THINKING = { type: 'thinking', thinking: '…', signature: '' };

function headers(apiKey: string | undefined): Record<string, string> {
  return { 'anthropic-version': '2023-06-01', ...(apiKey === undefined ? {} : { 'x-api-key': apiKey }) };
}

function withVersion(baseUrl: string): string {
  return /\/v\d+$/.test(baseUrl) ? baseUrl : `${baseUrl}/v1`;
}

const OPTIONAL: OptionalMembers = {
  cache_control: leftOut,
  is_error: leftOut,
  display: leftOut,
  output_config: leftOut,
};

/** The longest answers of models that refused the limit of a request, by address and model. */
const longestAnswers = new Map<string, number>();

async function ask(request: ModelRequest, answer: AnswerSink): Promise<AnswerEnd> {
  const { model, outputLimit: wanted = ASSUMED_OUTPUT_LIMIT } = request;
  const server = `${model.baseUrl} ${model.id}`;
  const outputLimit = Math.min(wanted, longestAnswers.get(server) ?? wanted);
  try {
    return await askInForms(model, thinkingForms(request, outputLimit), (form) =>
      askWithMembers(model, requestBody(request, outputLimit, form), { optional: OPTIONAL }, (fitting) =>
        readAnswer(request, fitting, answer),
      ),
    );
  } catch (error) {
    const told = error instanceof ModelFailure && error.refused === 'limit' ? error.message.match(/\d{4,}/g) : null;
    const longest = Math.max(...(told ?? []).map(Number).filter((tokens) => tokens < outputLimit));
    if (longest < 0) throw error;
    longestAnswers.set(server, longest);
    return ask(request, answer);
  }
}

async function readAnswer(request: ModelRequest, body: JsonRecord, answer: AnswerSink): Promise<AnswerEnd> {
  let usage: JsonRecord = {};
  let end: JsonRecord = {};
  /** Gateways may give every block the same number, or none. So each gets a new one when it begins. */
  const blocks = new Map<unknown, number>();
  let blockCount = 0;
  const events = postForEvents({
    url: `${withVersion(request.model.baseUrl)}/messages`,
    headers: headers(request.apiKey),
    apiKey: request.apiKey,
    body,
    signal: request.signal,
  });
  for await (const event of events) {
    if (event.type === 'message') {
      // A server that doesn't stream sends the complete message.
      readBlocks(event.content, answer);
      return answerEnd(event, asRecord(event.usage) ?? {});
    }
    if (event.type === 'message_start') {
      usage = { ...asRecord(asRecord(event.message)?.usage) };
    } else if (event.type === 'content_block_start') {
      blocks.set(event.index, blockCount);
      startBlock(blockCount++, asRecord(event.content_block) ?? {}, answer);
    } else if (event.type === 'content_block_delta') {
      readDelta(blocks.get(event.index) ?? 0, asRecord(event.delta) ?? {}, answer);
    } else if (event.type === 'message_delta') {
      end = { ...end, ...asRecord(event.delta) };
      const counts = Object.entries(asRecord(event.usage) ?? {});
      // A value that was counted before may be null in this event.
      usage = { ...usage, ...Object.fromEntries(counts.filter(([, count]) => count !== null)) };
    } else if (event.type === 'message_stop') {
      return answerEnd(end, usage);
    }
  }
  if (end.stop_reason) return answerEnd(end, usage);
  throw ModelFailure.cutOff();
}

function readBlocks(content: unknown, answer: AnswerSink): void {
  for (const [index, item] of (Array.isArray(content) ? content : []).entries()) {
    const block = asRecord(item) ?? {};
    startBlock(index, block, answer);
    if (block.type === 'text') answer.text(String(block.text));
    if (block.type === 'thinking') {
      answer.thinking(String(block.thinking), block.signature ? { signature: String(block.signature) } : {});
    }
    if (block.type === 'tool_use') answer.toolCall(index, { argumentText: JSON.stringify(block.input ?? {}) });
  }
}

function startBlock(index: number, block: JsonRecord, answer: AnswerSink): void {
  if (block.type === 'tool_use') answer.toolCall(index, { id: String(block.id), name: String(block.name) });
  if (block.type === 'redacted_thinking') {
    answer.thinking('', { field: 'redacted_thinking', signature: String(block.data) });
  }
}

function readDelta(index: number, delta: JsonRecord, answer: AnswerSink): void {
  if (delta.type === 'text_delta') answer.text(String(delta.text));
  if (delta.type === 'thinking_delta') answer.thinking(String(delta.thinking), {});
  if (delta.type === 'signature_delta') answer.thinking('', { signature: String(delta.signature) });
  if (delta.type === 'input_json_delta') answer.toolCall(index, { argumentText: String(delta.partial_json) });
}

function answerEnd({ stop_reason, stop_details }: JsonRecord, usage: JsonRecord): AnswerEnd {
  const reason = String(stop_reason);
  const explanation = asRecord(stop_details)?.explanation;
  const failure = ModelFailure.ofEnd(typeof explanation === 'string' ? `${reason}: ${explanation}` : reason);
  if (failure) throw failure;
  const tokens = (key: string) => asFiniteNumber(usage[key]) ?? 0;
  const cachedInput = tokens('cache_read_input_tokens');
  const input = tokens('input_tokens') + tokens('cache_creation_input_tokens') + cachedInput;
  const output = tokens('output_tokens');
  const isCut = reason === 'max_tokens' || reason === 'model_context_window_exceeded';
  return {
    stopReason: isCut ? 'length' : reason === 'tool_use' ? 'tool_use' : 'stop',
    usage: { input, cachedInput, output, total: input + output },
  };
}

function requestBody(request: ModelRequest, outputLimit: number, thinkingForm: JsonRecord): JsonRecord {
  const { model, system, thinkingLevel, tools } = request;
  const kind = asRecord(thinkingForm.thinking)?.type;
  // If the request doesn't mention thinking, the model does what it does by default.
  const isThinking = kind === undefined ? thinkingLevel === 'off' : kind !== 'disabled';
  return {
    model: model.id,
    max_tokens: outputLimit,
    ...(system === '' ? {} : { system: [{ type: 'text', text: system, ...CACHED }] }),
    messages: requestMessages(request, isThinking),
    ...(tools.length === 0
      ? {}
      : {
          tools: tools.map(({ name, description, parameters }) => ({ name, description, input_schema: parameters })),
        }),
    ...thinkingForm,
    stream: true,
  };
}

/** Older models think within a budget, newer ones as much as they see fit. */
function thinkingForms({ model, messages, thinkingLevel }: ModelRequest, outputLimit: number): JsonRecord[] {
  const { thinkingKinds: kinds, lowestThinking } = model;
  const adaptive = (effort: string) => ({
    thinking: { type: 'adaptive', display: 'summarized' },
    output_config: { effort },
  });
  const wanted = THINKING_BUDGETS.get(thinkingLevel);
  if (wanted === undefined) {
    if (lowestThinking === undefined) return [];
    return kinds?.includes(lowestThinking) === false ? [adaptive('low')] : [{ thinking: { type: lowestThinking } }];
  }
  const budget = Math.min(wanted, outputLimit - SHORTEST_THINKING);
  const canBeEnabled = kinds?.includes('enabled') !== false && budget >= SHORTEST_THINKING;
  const enabled =
    canBeEnabled && canThinkOn(model, messages) ? [{ thinking: { type: 'enabled', budget_tokens: budget } }] : [];
  if (kinds === undefined) return [...enabled, adaptive(thinkingLevel)];
  return kinds.includes('adaptive') ? [adaptive(thinkingLevel), ...enabled] : enabled;
}

/** With a budget, the server continues to think only if the work on the last question began with thinking. */
function canThinkOn(model: ModelRecord, messages: readonly Message[]): boolean {
  const [first] = answersToLastQuestion(messages);
  return first === undefined || (ownAnswers(model, messages).has(first) && isSealed(first.content[0]));
}

function isSealed(part: AssistantMessage['content'][number] | undefined): boolean {
  return part?.type === 'thinking' && part.signature !== undefined;
}

/** If thinking is off, the server refuses thinking since the last question, but accepts older thinking. */
function requestMessages({ model, messages, wantsThinking }: ModelRequest, isThinking: boolean): JsonRecord[] {
  const callId = callIdsFor(model, messages);
  const withThinking = ownAnswers(model, messages);
  if (!isThinking) for (const answer of answersToLastQuestion(messages)) withThinking.delete(answer);
  const turns = turnsOf(messages);
  const marked = turns.filter((turn) => turn.role === 'user').slice(-2);
  return turns.map((turn) => {
    if (turn.role === 'assistant') {
      const blocks = answerBlocks(turn, callId, withThinking.has(turn));
      const isWanted = wantsThinking === 'always' || (wantsThinking && toolCallsOf(turn).length > 0);
      const isMissing = isWanted && !/thinking/.test(String(blocks[0]?.type));
      return { role: 'assistant', content: isMissing ? [NO_THINKING, ...blocks] : blocks };
    }
    const blocks = userBlocks(turn, callId);
    const last = blocks.at(-1);
    if (marked.includes(turn) && last) Object.assign(last, CACHED);
    return { role: 'user', content: blocks };
  });
}

function userBlocks({ results, parts }: UserTurn, callId: (callId: string) => string): JsonRecord[] {
  return [
    ...results.map((result) => ({
      type: 'tool_result',
      tool_use_id: callId(result.toolCallId),
      content: contentBlocks(result.content),
      is_error: result.isError,
    })),
    ...contentBlocks(parts),
  ];
}

/** The server refuses blank texts. */
function contentBlocks(parts: readonly (TextPart | ImagePart)[]): JsonRecord[] {
  return parts.flatMap((part): JsonRecord[] => {
    if (part.type === 'text') return part.text.trim() === '' ? [] : [{ type: 'text', text: part.text }];
    return [{ type: 'image', source: { type: 'base64', media_type: part.mimeType, data: part.data } }];
  });
}

function answerBlocks(
  { content }: AssistantMessage,
  callId: (callId: string) => string,
  withThinking: boolean,
): JsonRecord[] {
  // The server refuses an answer that ends with thinking.
  const end = content.findLastIndex((part) => part.type !== 'thinking') + 1;
  return content.slice(0, end).flatMap((part): JsonRecord[] => {
    if (part.type === 'text') return contentBlocks([part]);
    if (part.type === 'toolCall') {
      return [{ type: 'tool_use', id: callId(part.id), name: toolName(part.name), input: part.arguments }];
    }
    const { thinking, field, signature } = part;
    if (!withThinking || signature === undefined) return [];
    return field === 'redacted_thinking'
      ? [{ type: 'redacted_thinking', data: signature }]
      : [{ type: 'thinking', thinking, signature }];
  });
}

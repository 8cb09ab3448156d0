/*
 * Sends a conversation to a Responses endpoint and passes the answer on to an `AnswerSink` piece
 * by piece. `ask` builds the body once; `askInForms` then adds one reasoning form after another
 * and `askWithMembers` handles the members that can be left out, so `readAnswer` can run several
 * times for one request. `eventsOf` turns a complete response into stream events, which lets one
 * switch read both. What the reader stores as a signature or phase returns to the server through
 * `answerItems` in later requests.
 */
import { asFiniteNumber, asRecord, type JsonRecord } from '../../contracts/common.ts';
import type { ImagePart, TextPart } from '../../contracts/extension.ts';
import type { AssistantMessage, Usage } from '../messages.ts';
import { bearer, postForEvents, STREAM_END, streamFailure } from './event-stream.ts';
import { ModelFailure } from './model-failure.ts';
import { askWithMembers, leftOut, type OptionalMembers } from './optional-members.ts';
import type { AnswerEnd, AnswerSink, ModelRequest, WireProtocol } from './protocol.ts';
import { askInForms } from './thinking-forms.ts';
import { callIdsFor, dataUrl, ownAnswers, partsWithPictures, resultText, toolName, turnsOf } from './turns.ts';

/**
 * "openai-responses": POST `<baseUrl>/responses`. The server is told to store nothing. It encrypts the reasoning that
 * it needs again, and the history carries that along.
 */
export const responses: WireProtocol = {
  thinkingLevels: ['low', 'medium', 'high'],
  headers: bearer,
  modelList: (baseUrl) => `${baseUrl}/models`,
  ask,
};

/**
 * `strict`, `detail` and `phase` sit inside tools and input items, the others at the top of the
 * body. `reasoning` is missing here because `askInForms` varies it.
 */
const OPTIONAL: OptionalMembers = {
  store: leftOut,
  strict: leftOut,
  include: leftOut,
  detail: leftOut,
  phase: leftOut,
  max_output_tokens: leftOut,
};

function ask(request: ModelRequest, answer: AnswerSink): Promise<AnswerEnd> {
  const body = requestBody(request);
  return askInForms(request.model, reasoningForms(request), (form) =>
    askWithMembers(request.model, { ...body, ...form }, { optional: OPTIONAL }, (fitting) =>
      readAnswer(request, fitting, answer),
    ),
  );
}

async function readAnswer(request: ModelRequest, body: JsonRecord, answer: AnswerSink): Promise<AnswerEnd> {
  /** By the numbers of their items. Gateways may give all items the same one, or none. */
  const calls = new Map<unknown, { number: number; hasArguments: boolean }>();
  // Both the count and the next number: the first call gets 0, in the map as well as in the sink.
  let callCount = 0;
  let hasText = false;
  let isTextOpen = false;
  const events = postForEvents({
    url: `${request.model.baseUrl}/responses`,
    headers: bearer(request.apiKey),
    apiKey: request.apiKey,
    body,
    signal: request.signal,
  });
  for await (const event of eventsOf(events)) {
    if (event === STREAM_END) {
      // Some gateways end the stream in an orderly way when the server behind them is gone.
      if (isTextOpen && hasText) throw ModelFailure.cutOff();
      // Not every server says how its answer ended.
      return answerEnd(undefined, callCount > 0);
    }
    // An open text part at the end of the stream means a cut answer. Reasoning parts don't count,
    // and any event ending in `.done` closes the part.
    if (event.type === 'response.content_part.added') isTextOpen = asRecord(event.part)?.type !== 'reasoning_text';
    else if (String(event.type).endsWith('.done')) isTextOpen = false;
    const delta = typeof event.delta === 'string' ? event.delta : '';
    const item = asRecord(event.item);
    // Looked up before the switch, so the argument and done events below find the call that an
    // earlier event registered.
    const call = calls.get(event.output_index);
    switch (event.type) {
      case 'response.output_text.delta':
      case 'response.refusal.delta':
        answer.text(delta);
        hasText = true;
        break;
      case 'response.reasoning_summary_part.added':
        // Separates a summary part from the one before it; part 0 has none before it.
        if (event.summary_index !== 0) answer.thinking('\n\n', {});
        break;
      case 'response.reasoning_summary_text.delta':
      case 'response.reasoning_text.delta':
        answer.thinking(delta, {});
        break;
      case 'response.output_item.added':
        if (item?.type === 'message' && hasText) answer.text('\n\n');
        if (item?.type !== 'function_call') break;
        // When items share a number, the newer call replaces the older one, and the following
        // argument pieces go to the newer.
        calls.set(event.output_index, { number: callCount, hasArguments: false });
        answer.toolCall(callCount++, { id: String(item.call_id), name: String(item.name) });
        break;
      case 'response.function_call_arguments.delta':
        if (!call) break;
        call.hasArguments = true;
        answer.toolCall(call.number, { argumentText: delta });
        break;
      case 'response.output_item.done':
        if (item?.type === 'reasoning' && item.encrypted_content) {
          // Id and content are kept together as a JSON pair, such as `["a","b"]`, which
          // `answerItems` takes apart again.
          answer.thinking('', { signature: JSON.stringify([item.id, item.encrypted_content]) });
        } else if (item?.type === 'message' && typeof item.phase === 'string' && hasText) {
          answer.text('', { phase: item.phase });
        } else if (call?.hasArguments === false) {
          // Not every server sends the arguments in pieces, so the complete ones are taken here.
          answer.toolCall(call.number, { argumentText: String(item?.arguments ?? '') });
        }
        break;
      case 'response.failed':
        throw streamFailure(asRecord(event.response)?.error);
      case 'response.completed':
      case 'response.incomplete':
        // An incomplete response isn't a failure by itself: `answerEnd` decides by the reason it
        // gives.
        return answerEnd(asRecord(event.response), callCount > 0);
    }
  }
  throw ModelFailure.cutOff();
}

/** A server that doesn't stream sends the complete response. Its items are read like those of a stream. */
async function* eventsOf(events: AsyncIterable<JsonRecord>): AsyncGenerator<JsonRecord> {
  for await (const event of events) {
    // An event without a type but with an `output` list is a complete response.
    if (event.type !== undefined || !Array.isArray(event.output)) {
      yield event;
      continue;
    }
    for (const [output_index, entry] of event.output.entries()) {
      const item = asRecord(entry) ?? {};
      yield { type: 'response.output_item.added', output_index, item };
      for (const part of Array.isArray(item.content) ? item.content.map(asRecord) : []) {
        // A part of type `output_text` becomes `response.output_text.delta`, the name that the
        // switch in `readAnswer` knows.
        if (typeof part?.text === 'string') yield { type: `response.${part.type}.delta`, delta: part.text };
      }
      // No argument pieces were sent for a call, so this event makes `readAnswer` take its
      // complete arguments.
      yield { type: 'response.output_item.done', output_index, item };
    }
    // An incomplete response also ends as completed. Its details travel along, so `answerEnd`
    // still reports `length`.
    yield { type: event.status === 'failed' ? 'response.failed' : 'response.completed', response: event };
  }
}

function answerEnd(response: JsonRecord | undefined, hasCalls: boolean): AnswerEnd {
  const reason = asRecord(response?.incomplete_details)?.reason;
  const failure = ModelFailure.ofEnd(String(reason));
  if (failure) throw failure;
  // The token limit outranks calls: an answer cut off there reports `length` even if it contains
  // some.
  return {
    stopReason: reason === 'max_output_tokens' ? 'length' : hasCalls ? 'tool_use' : 'stop',
    usage: readUsage(response?.usage),
  };
}

function readUsage(value: unknown): Usage | undefined {
  const usage = asRecord(value);
  const input = asFiniteNumber(usage?.input_tokens);
  const output = asFiniteNumber(usage?.output_tokens);
  // Without both counts there is no usage at all, rather than a total that is too low.
  if (input === undefined || output === undefined) return undefined;
  const cachedInput = asFiniteNumber(asRecord(usage?.input_tokens_details)?.cached_tokens) ?? 0;
  // Cached tokens aren't added: input 100, of which 80 cached, and output 20 make a total of 120.
  return { input, cachedInput, output, total: input + output };
}

function requestBody(request: ModelRequest): JsonRecord {
  const { model, outputLimit, system, tools } = request;
  return {
    model: model.id,
    ...(system === '' ? {} : { instructions: system }),
    input: inputItems(request),
    ...(tools.length === 0 ? {} : { tools: tools.map((tool) => ({ type: 'function', ...tool, strict: false })) }),
    ...(outputLimit === undefined ? {} : { max_output_tokens: outputLimit }),
    store: false,
    stream: true,
  };
}

/** Only organisations that have verified their identity may request summaries. */
function reasoningForms({ model, thinkingLevel }: ModelRequest): JsonRecord[] {
  const sealed = { include: ['reasoning.encrypted_content'] };
  const withEffort = (effort: string) => ({ reasoning: { effort }, ...sealed });
  if (thinkingLevel !== 'off') {
    // For `high`: effort with summary, effort alone, then only the encrypted reasoning.
    // `askInForms` adds the empty form at the end.
    return [{ reasoning: { effort: thinkingLevel, summary: 'auto' }, ...sealed }, withEffort(thinkingLevel), sealed];
  }
  // With thinking off, a model that has a lowest level is asked for that level first.
  if (model.lowestThinking !== undefined) return [withEffort(model.lowestThinking), sealed];
  return model.reasoning ? [sealed] : [];
}

function inputItems({ model, messages }: ModelRequest): JsonRecord[] {
  const callId = callIdsFor(model, messages);
  const own = ownAnswers(model, messages);
  return turnsOf(messages).flatMap((turn) => {
    // `turnsOf` passes on the same message objects, so the set finds them by identity. A copied
    // message would lose its reasoning and phase.
    if (turn.role === 'assistant') return answerItems(turn, callId, own.has(turn));
    const results = turn.results.map((result) => ({
      type: 'function_call_output',
      call_id: callId(result.toolCallId),
      output: resultText(result),
    }));
    const parts = partsWithPictures(turn);
    // Results come first, so that they directly follow their calls. They hold only text; their
    // pictures go into the user's message.
    return parts.length === 0 ? results : [...results, { role: 'user', content: parts.map(inputPart) }];
  });
}

function inputPart(part: TextPart | ImagePart): JsonRecord {
  return part.type === 'text'
    ? { type: 'input_text', text: part.text }
    : { type: 'input_image', image_url: dataUrl(part), detail: 'auto' };
}

function answerItems({ content }: AssistantMessage, callId: (callId: string) => string, isOwn: boolean): JsonRecord[] {
  // The server refuses an answer that ends with reasoning.
  const end = content.findLastIndex((part) => part.type !== 'thinking') + 1;
  // Text followed by thinking keeps only the text. With nothing but thinking, `end` is 0 and the
  // answer vanishes from the input.
  return content.slice(0, end).flatMap((part): JsonRecord[] => {
    if (part.type === 'text') {
      // Another model's phase is dropped, like its reasoning below.
      const phase = isOwn && part.phase !== undefined ? { phase: part.phase } : {};
      return [{ role: 'assistant', content: part.text, ...phase }];
    }
    if (part.type === 'toolCall') {
      const { id, name } = part;
      return [
        { type: 'function_call', call_id: callId(id), name: toolName(name), arguments: JSON.stringify(part.arguments) },
      ];
    }
    // The provider's models may have used another protocol before, with signatures of another kind.
    const [, id, encrypted_content] = /^\["([^"]*)","([^"]*)"\]$/.exec(part.signature ?? '') ?? [];
    // A signature that doesn't match leaves `id` undefined, and the reasoning is left out.
    return isOwn && id !== undefined ? [{ type: 'reasoning', id, summary: [], encrypted_content }] : [];
  });
}

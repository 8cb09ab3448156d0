import { asFiniteNumber, asRecord, type JsonRecord, parseJsonRecord } from '../../contracts/common.ts';
import type { ImagePart, TextPart } from '../../contracts/extension.ts';
import { type AssistantMessage, TAGGED, toolCallsOf, type Usage } from '../messages.ts';
import { bearer, postForEvents, STREAM_END } from './event-stream.ts';
import { ModelFailure } from './model-failure.ts';
import { askWithMembers, leftOut, type OptionalMembers } from './optional-members.ts';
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
/** Sent for thinking that the server wants back and that nobody has. */
const NO_THINKING = '…';

/**
 * The inventor of the protocol renamed the member that limits the answer, and refuses the old name, which is the only
 * one that most others know.
 */
const OPTIONAL: OptionalMembers = {
  stream_options: leftOut,
  extra_content: leftOut,
  reasoning_details: leftOut,
  max_tokens: (limit) => ({ max_completion_tokens: limit }),
  max_completion_tokens: leftOut,
};

function ask(request: ModelRequest, answer: AnswerSink): Promise<AnswerEnd> {
  const { model, thinkingLevel } = request;
  const effort = thinkingLevel === 'off' ? model.lowestThinking : thinkingLevel;
  const body = requestBody(request);
  const unknown = model.baseUrl.startsWith('https://api.openai.com/') ? ['max_tokens'] : [];
  return askInForms(model, effort === undefined ? [] : [{ reasoning_effort: effort }], (form) =>
    askWithMembers(model, { ...body, ...form }, { optional: OPTIONAL, unknown }, (fitting) =>
      readAnswer(request, fitting, answer),
    ),
  );
}

async function readAnswer(request: ModelRequest, body: JsonRecord, answer: AnswerSink): Promise<AnswerEnd> {
  const calls = new CallIndex();
  const details: JsonRecord[] = [];
  let hasDeltas = false;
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
    // Not every server says how its answer ended.
    if (event === STREAM_END) finish ??= 'stop';
    usage = readUsage(event.usage) ?? usage;
    const choice = asRecord(Array.isArray(event.choices) ? event.choices[0] : undefined);
    hasDeltas ||= asRecord(choice?.delta) !== undefined;
    // A server that doesn't stream sends a complete message. Others repeat in it what they have streamed.
    const delta = asRecord(choice?.delta ?? (hasDeltas ? undefined : choice?.message));
    if (delta) readDelta(delta, answer, calls);
    for (const piece of Array.isArray(delta?.reasoning_details) ? delta.reasoning_details : []) {
      addDetail(details, asRecord(piece) ?? {});
    }
    finish = textOf(choice?.finish_reason) ?? finish;
  }
  if (calls.count > 0 && details.some(({ data, signature }) => data || signature)) {
    answer.toolCall(0, { signature: JSON.stringify({ reasoning_details: details }) });
  }
  if (finish === undefined) throw ModelFailure.cutOff();
  const failure = ModelFailure.ofEnd(finish);
  if (failure) throw failure;
  const isCut = /length|max_tokens/i.test(finish);
  return { stopReason: isCut ? 'length' : calls.count > 0 ? 'tool_use' : 'stop', usage };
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
  for (const part of Array.isArray(delta.content) ? delta.content.map(asRecord) : []) readPart(part, answer);
  for (const item of Array.isArray(delta.tool_calls) ? delta.tool_calls : []) {
    const call = asRecord(item);
    const parts = asRecord(call?.function);
    const id = textOf(call?.id);
    const name = textOf(parts?.name);
    const argumentText = argumentTextOf(parts?.arguments);
    const extra_content = call?.extra_content;
    answer.toolCall(calls.indexOf({ number: call?.index, id, name, argumentText }), {
      ...(id === undefined ? {} : { id }),
      ...(name === undefined ? {} : { name }),
      argumentText,
      ...(extra_content ? { signature: JSON.stringify({ extra_content }) } : {}),
    });
  }
}

/** Sealed details come in one piece, texts in many. What a piece doesn't have may be null in it. */
function addDetail(details: JsonRecord[], piece: JsonRecord): void {
  const last = details.at(-1);
  if (!last || last.type !== piece.type || last.index !== piece.index || piece.data !== undefined) {
    details.push(piece);
    return;
  }
  for (const [name, value] of Object.entries(piece)) {
    if (['text', 'summary'].includes(name) && typeof value === 'string') last[name] = `${last[name] ?? ''}${value}`;
    else if (value !== null) last[name] = value;
  }
}

/** Some servers send lists of parts, in which thoughts are lists again. */
function readPart(part: JsonRecord | undefined, answer: AnswerSink): void {
  if (typeof part?.text === 'string' && part.text !== '') answer.text(part.text);
  for (const thought of Array.isArray(part?.thinking) ? part.thinking.map(asRecord) : []) {
    if (typeof thought?.text === 'string' && thought.text !== '') answer.thinking(thought.text, {});
  }
}

/** Some servers send the arguments as an object. */
function argumentTextOf(value: unknown): string {
  if (typeof value === 'string') return value;
  return asRecord(value) ? JSON.stringify(value) : '';
}

interface CallPiece {
  number: unknown;
  id: string | undefined;
  name: string | undefined;
  argumentText: string;
}

/**
 * Numbers the tool calls of one answer. Most servers number them themselves. Some leave the number out or send 0 for
 * every call; with them, a name together with a different id starts a new call. If there are no ids either, a name does
 * so once the call before it is complete.
 */
class CallIndex {
  private readonly calls: CallPiece[] = [];

  get count(): number {
    return this.calls.length;
  }

  indexOf(piece: CallPiece): number {
    const index = this.calls.findLastIndex(({ number }) => number === piece.number);
    const { [index]: known } = this.calls;
    if (!known || beginsCall(piece, known)) return this.calls.push({ ...piece }) - 1;
    known.argumentText += piece.argumentText;
    return index;
  }
}

function beginsCall({ id, name }: CallPiece, known: CallPiece): boolean {
  if (name === undefined) return false;
  if (id !== undefined) return id !== known.id;
  return known.id === undefined && (name !== known.name || parseJsonRecord(known.argumentText) !== undefined);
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
  return {
    model: model.id,
    messages: [...(system === '' ? [] : [{ role: 'system', content: system }]), ...requestMessages(request)],
    ...(tools.length === 0 ? {} : { tools: tools.map((tool) => ({ type: 'function', function: tool })) }),
    stream: true,
    stream_options: { include_usage: true },
    ...(outputLimit === undefined ? {} : { max_tokens: outputLimit }),
  };
}

function requestMessages({ model, messages, wantsThinking, hasAllMembers }: ModelRequest): JsonRecord[] {
  const callId = callIdsFor(model, messages);
  const own = ownAnswers(model, messages);
  return turnsOf(messages).flatMap((turn) => {
    if (turn.role === 'assistant') {
      const hasCalls = toolCallsOf(turn).length > 0;
      const isWanted = wantsThinking === 'always' || (hasCalls && wantsThinking === 'with calls');
      return [assistantMessage(turn, callId, { withThinking: hasCalls && own.has(turn), isWanted, hasAllMembers })];
    }
    const results = turn.results.map((result) => ({
      role: 'tool',
      tool_call_id: callId(result.toolCallId),
      ...(hasAllMembers ? { name: toolName(result.toolName) } : {}),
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
  {
    withThinking,
    isWanted,
    hasAllMembers,
  }: { withThinking: boolean; isWanted: boolean; hasAllMembers: boolean | undefined },
): JsonRecord {
  const calls = toolCallsOf(message);
  const words = message.content.map((part) => (part.type === 'text' ? part.text : '')).join('');
  // Models leave blank lines between their thoughts and a call, and some services refuse them.
  const text = words.trim() === '' ? '' : words;
  const parts = withThinking ? message.content.filter((part) => part.type === 'thinking') : [];
  const came = parts[0]?.field;
  const field = isWanted && (came ?? TAGGED) === TAGGED ? REASONING_FIELDS[0] : came;
  const thinking = parts.map((part) => part.thinking).join('') || (isWanted ? NO_THINKING : '');
  const isTagged = field === TAGGED;
  // What came with the calls. Some services refuse them without it.
  const sealed = calls.map(({ signature }) => parseJsonRecord(signature) ?? {});
  return {
    role: 'assistant',
    content: (isTagged ? `<think>\n${thinking}\n</think>\n\n${text}` : text) || (hasAllMembers ? '' : null),
    ...(isTagged || field === undefined ? {} : { [field]: thinking }),
    ...(sealed[0]?.reasoning_details ? sealed[0] : {}),
    ...(calls.length === 0
      ? {}
      : {
          tool_calls: calls.map((call, index) => ({
            ...(sealed[index]?.extra_content ? sealed[index] : {}),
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

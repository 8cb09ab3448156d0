/*
 * Translates a conversation into a `streamGenerateContent` request and the streamed reply into
 * calls on an `AnswerSink`. `ask` builds the body once and passes it through `askInForms` and
 * `askWithMembers`, which hand `readAnswer` the body to post. `readAnswer` reports text, thoughts
 * and tool calls as they arrive, and settles the stop reason and usage after the last event. The
 * signatures it passes on with tool calls matter later: when the answer is part of the history,
 * they decide whether its calls can be sent as calls or must be retold in words.
 */
import { asFiniteNumber, asRecord, type JsonRecord } from '../../contracts/common.ts';
import type { ImagePart, TextPart } from '../../contracts/extension.ts';
import type { ModelRecord } from '../../contracts/model-library.ts';
import {
  type AssistantMessage,
  type Message,
  partsOf,
  type ToolCallPart,
  toolCallsOf,
  type Usage,
} from '../messages.ts';
import { postForEvents } from './event-stream.ts';
import { ModelFailure } from './model-failure.ts';
import { askWithMembers, leftOut, type OptionalMembers } from './optional-members.ts';
import type { AnswerEnd, AnswerSink, ModelRequest, WireProtocol } from './protocol.ts';
import { askInForms } from './thinking-forms.ts';
import { hasProperties, olderSchema } from './tool-schemas.ts';
import {
  answersToLastQuestion,
  callIdsFor,
  isAnswerOf,
  ownAnswers,
  partsWithPictures,
  resultText,
  toolName,
  turnsOf,
  type UserTurn,
} from './turns.ts';

/**
 * "google-generative-ai": POST `<baseUrl>/models/<id>:streamGenerateContent`. If the address contains no version, it is
 * added to the path.
 */
export const generativeAi: WireProtocol = {
  thinkingLevels: ['low', 'medium', 'high'],
  headers,
  modelList: (baseUrl) => `${withVersion(baseUrl)}/models?pageSize=1000`,
  ask,
};

/** In tokens. */
const THINKING_BUDGETS = new Map([
  ['low', 2_048],
  ['medium', 8_192],
  ['high', 24_576],
]);

function headers(apiKey: string | undefined): Record<string, string> {
  return apiKey === undefined ? {} : { 'x-goog-api-key': apiKey };
}

function withVersion(baseUrl: string): string {
  // A base URL ending in `/v1` or `/v1beta` stays as it is, while `/api` becomes `/api/v1beta`.
  // The version has to come last, without a slash after it.
  return /\/v\d+(?:alpha|beta)?$/.test(baseUrl) ? baseUrl : `${baseUrl}/v1beta`;
}

const OPTIONAL: OptionalMembers = {
  parametersJsonSchema(value) {
    const schema = asRecord(value) ?? {};
    // A tool without properties gets no `parameters` at all and is declared by name and
    // description alone.
    return hasProperties(schema) ? { parameters: olderSchema(schema) } : {};
  },
  /** Of tool calls and their results. Servers that don't know it go by their order. */
  id: leftOut,
};

function ask(request: ModelRequest, answer: AnswerSink): Promise<AnswerEnd> {
  // `generationConfig` is taken out so that the thinking form can be merged into it. Spreading the
  // form over the body would replace the whole member and lose `maxOutputTokens`.
  const { generationConfig, ...body } = requestBody(request);
  return askInForms(request.model, thinkingForms(request), (form) =>
    askWithMembers(
      request.model,
      { ...body, generationConfig: { ...generationConfig, ...form } },
      { optional: OPTIONAL },
      (fitting) => readAnswer(request, fitting, answer),
    ),
  );
}

async function readAnswer(request: ModelRequest, body: JsonRecord, answer: AnswerSink): Promise<AnswerEnd> {
  let callCount = 0;
  let finish: unknown;
  let usage: Usage | undefined;
  const { model, apiKey, signal } = request;
  const url = `${withVersion(model.baseUrl)}/models/${encodeURIComponent(model.id)}:streamGenerateContent?alt=sse`;
  // The key is passed twice: in the header for the server, and as `apiKey` so that `postForEvents`
  // can blank it out in error messages.
  const events = postForEvents({ url, headers: headers(apiKey), apiKey, body, signal });
  for await (const event of events) {
    // Without this check, a blocked prompt that brings no finish reason would be reported as a
    // cut-off stream.
    const blocked = asRecord(event.promptFeedback)?.blockReason;
    if (blocked !== undefined) {
      throw new ModelFailure(`The server refused the message: ${blocked}`, { refused: 'content' });
    }
    // Counts replace earlier ones and aren't added up. An event without them keeps the last known.
    usage = readUsage(event.usageMetadata) ?? usage;
    const candidate = asRecord(Array.isArray(event.candidates) ? event.candidates[0] : undefined);
    finish = candidate?.finishReason ?? finish;
    const parts = asRecord(candidate?.content)?.parts;
    for (const part of Array.isArray(parts) ? parts.map(asRecord) : []) {
      const call = asRecord(part?.functionCall);
      if (call) {
        // The signature is a member of the part, beside `functionCall` and not inside it.
        const signature = part?.thoughtSignature;
        answer.toolCall(callCount, {
          ...(typeof call.id === 'string' ? { id: call.id } : {}),
          name: String(call.name),
          argumentText: JSON.stringify(call.args ?? {}),
          ...(typeof signature === 'string' ? { signature } : {}),
        });
        callCount += 1;
      } else if (typeof part?.text === 'string' && part.text !== '') {
        if (part.thought === true) answer.thinking(part.text, {});
        else answer.text(part.text);
      }
    }
  }
  // The finish reason proves that the answer is complete. The end of the stream doesn't, nor does
  // the empty record for `[DONE]`, which passes through the loop without effect.
  if (finish === undefined) throw ModelFailure.cutOff();
  if (finish !== 'STOP' && finish !== 'MAX_TOKENS') {
    throw ModelFailure.ofEnd(String(finish)) ?? new ModelFailure(`The server ended the answer: ${finish}`);
  }
  // `STOP` also ends answers with tool calls, so the count tells them apart. `MAX_TOKENS` takes
  // precedence even if calls have arrived.
  return { stopReason: finish === 'MAX_TOKENS' ? 'length' : callCount > 0 ? 'tool_use' : 'stop', usage };
}

function readUsage(value: unknown): Usage | undefined {
  const usage = asRecord(value);
  const input = asFiniteNumber(usage?.promptTokenCount);
  if (input === undefined) return undefined;
  // Thoughts are counted apart from the answer: 100 prompt, 20 candidate and 30 thought tokens
  // give an output of 50 and a total of 150. Cached tokens aren't added to the total.
  const output = (asFiniteNumber(usage?.candidatesTokenCount) ?? 0) + (asFiniteNumber(usage?.thoughtsTokenCount) ?? 0);
  return {
    input,
    cachedInput: asFiniteNumber(usage?.cachedContentTokenCount) ?? 0,
    output,
    total: input + output,
  };
}

function requestBody({ model, messages: allMessages, outputLimit, system, tools }: ModelRequest) {
  // The call ids and own answers must be worked out from the rewritten list, because `own` is
  // asked about its turns and `tellUnsealedCalls` copies the answers it keeps.
  const messages = isOfThirdGeneration(model) ? tellUnsealedCalls(model, allMessages) : allMessages;
  const callId = callIdsFor(model, messages);
  const own = ownAnswers(model, messages);
  return {
    ...(system === '' ? {} : { systemInstruction: { parts: [{ text: system }] } }),
    contents: turnsOf(messages).map((turn) =>
      turn.role === 'assistant'
        ? { role: 'model', parts: answerParts(turn, callId, own.has(turn)) }
        : { role: 'user', parts: userParts(turn, callId) },
    ),
    ...(tools.length === 0
      ? {}
      : {
          tools: [
            {
              functionDeclarations: tools.map(({ name, description, parameters }) => ({
                name,
                description,
                parametersJsonSchema: parameters,
              })),
            },
          ],
        }),
    generationConfig: outputLimit === undefined ? {} : { maxOutputTokens: outputLimit },
  };
}

/** The second generation takes a budget for thinking, later ones a level. */
function thinkingForms({ model, thinkingLevel }: ModelRequest): JsonRecord[] {
  const budget = THINKING_BUDGETS.get(thinkingLevel);
  // A level without a budget asks for the least thinking the model allows: "0" becomes a budget of
  // 0, a word such as "minimal" a level. If the model names none, no form is offered.
  if (budget === undefined) {
    const lowest = model.lowestThinking;
    if (lowest === undefined) return [];
    return [{ thinkingConfig: /^\d+$/.test(lowest) ? { thinkingBudget: Number(lowest) } : { thinkingLevel: lowest } }];
  }
  const withinBudget = { thinkingConfig: { includeThoughts: true, thinkingBudget: budget } };
  const onLevel = { thinkingConfig: { includeThoughts: true, thinkingLevel: thinkingLevel.toUpperCase() } };
  // Both forms are offered, the one that suits the model's id first.
  return isOfThirdGeneration(model) ? [onLevel, withinBudget] : [withinBudget, onLevel];
}

function isOfThirdGeneration({ id }: ModelRecord): boolean {
  // Rejects `gemini-2.5-pro`, but accepts `gemini-3-pro` and also names without a number, such as
  // `gemini-flash-latest`.
  return /^gemini-(?![12]\b)/.test(id);
}

/**
 * From the third generation on, the server refuses tool calls since the last question that don't carry its signature.
 * If another model made them before the user switched, they are described in words together with their results.
 */
function tellUnsealedCalls(model: ModelRecord, messages: readonly Message[]): Message[] {
  const unsealed = new Map<string, ToolCallPart>();
  for (const answer of answersToLastQuestion(messages)) {
    const calls = toolCallsOf(answer);
    // One signature is enough for all calls of an answer.
    const isSealed = isAnswerOf(model, answer) && calls.some(({ signature }) => signature !== undefined);
    if (!isSealed) for (const call of calls) unsealed.set(call.id, call);
  }
  return messages.flatMap((message): Message[] => {
    if (message.role === 'assistant') {
      const content = message.content.filter((part) => part.type !== 'toolCall' || !unsealed.has(part.id));
      // An answer left with nothing but thinking is dropped, since `answerParts` sends no thinking
      // and its turn would have no parts.
      return content.some((part) => part.type !== 'thinking') ? [{ ...message, content }] : [];
    }
    // Results of sealed calls pass unchanged. The others become user messages, as a function
    // response would have no call to belong to.
    const call = message.role === 'toolResult' ? unsealed.get(message.toolCallId) : undefined;
    if (!call) return [message];
    const text = `The tool ${call.name} was called with ${JSON.stringify(call.arguments)}. Its result:`;
    return [{ role: 'user', content: [{ type: 'text', text }, ...partsOf(message)], timestamp: message.timestamp }];
  });
}

/**
 * `callId` must be the function that `answerParts` uses too, so that a result carries the id of
 * its call.
 */
function userParts(turn: UserTurn, callId: (callId: string) => string): JsonRecord[] {
  return [
    ...turn.results.map((result) => ({
      functionResponse: {
        id: callId(result.toolCallId),
        name: toolName(result.toolName),
        response: { [result.isError ? 'error' : 'output']: resultText(result) },
      },
    })),
    ...partsWithPictures(turn).map(contentPart),
  ];
}

function contentPart(part: TextPart | ImagePart): JsonRecord {
  return part.type === 'text' ? { text: part.text } : { inlineData: { mimeType: part.mimeType, data: part.data } };
}

function answerParts(
  message: AssistantMessage,
  callId: (callId: string) => string,
  withSignatures: boolean,
): JsonRecord[] {
  // Parts keep their order. A signature goes back only in the model's own answers.
  return message.content.flatMap((part): JsonRecord[] => {
    if (part.type === 'text') return [contentPart(part)];
    if (part.type === 'thinking') return [];
    return [
      {
        functionCall: { id: callId(part.id), name: toolName(part.name), args: part.arguments },
        ...(withSignatures && part.signature !== undefined ? { thoughtSignature: part.signature } : {}),
      },
    ];
  });
}

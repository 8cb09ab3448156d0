import { deepStrictEqual as equal, ok } from 'node:assert/strict';
import type { ChatRequest } from './model-server.ts';

/**
 * The four kinds of model service, as strict as the real ones: they require that what they sent comes back unchanged,
 * with every result directly after its call. Each plays the same exchange. It thinks, reads a picture and runs a
 * command at the same time, describes what it has seen, and answers a second question.
 */
export interface StrictService {
  api: string;
  /** The events of its answers, in order. */
  answers: object[][];
  /** Throws if anything is wrong with the request for the answer with this number. */
  check(request: ChatRequest, number: number): void;
  /**
   * A TypeScript module that ends just before the value of the requests, which have the types of the service's client
   * library.
   */
  typed: string;
}

const CALLS = [
  { name: 'read', input: { path: 'dot.png' } },
  { name: 'bash', input: { command: 'echo done' } },
];
const SEEN = 'A dot.';
const FAREWELL = 'Gladly.';

type Item = Record<string, unknown>;
const list = (value: unknown) => value as Item[];

const chatReasoning = 'I look at both.';
const chatCalls = CALLS.map(({ name, input }, index) => ({
  id: `call_${index}`,
  type: 'function',
  function: { name, arguments: JSON.stringify(input) },
}));
const chatEnd = (reason: string) => ({ choices: [{ index: 0, delta: {}, finish_reason: reason }] });
const chatDelta = (delta: object) => ({ choices: [{ index: 0, delta, finish_reason: null }] });

const chatCompletions: StrictService = {
  api: 'openai-completions',
  answers: [
    [
      chatDelta({ role: 'assistant', reasoning_content: chatReasoning }),
      chatDelta({ tool_calls: chatCalls.map((call, index) => ({ index, ...call })) }),
      chatEnd('tool_calls'),
    ],
    [chatDelta({ content: SEEN }), chatEnd('stop')],
    [chatDelta({ content: FAREWELL }), chatEnd('stop')],
  ],
  check({ messages, reasoning_effort }, number) {
    equal(reasoning_effort, 'high');
    equal(
      messages.map(({ role }) => role),
      ['system', 'user', 'assistant', 'tool', 'tool', 'user', 'assistant', 'user'].slice(0, [2, 6, 8][number]),
    );
    const [, question, answer, ...rest] = messages;
    equal(list(question?.content)[1]?.type, 'image_url');
    if (number === 0) return;
    equal(answer, { role: 'assistant', content: null, reasoning_content: chatReasoning, tool_calls: chatCalls });
    equal(
      rest.slice(0, 2).map(({ tool_call_id }) => tool_call_id),
      ['call_0', 'call_1'],
    );
    equal(list(rest[2]?.content)[1]?.type, 'image_url');
    if (number === 2) equal(rest[3], { role: 'assistant', content: SEEN });
  },
  typed: `import type { ChatCompletionCreateParamsStreaming, ChatCompletionAssistantMessageParam, ChatCompletionMessageParam } from 'openai/resources/chat/completions';
type Message = ChatCompletionMessageParam | (ChatCompletionAssistantMessageParam & { reasoning_content?: string });
const requests: (Omit<ChatCompletionCreateParamsStreaming, 'messages'> & { messages: Message[] })[]`,
};

const reasoningItem = { type: 'reasoning', id: 'rs_1', summary: [], encrypted_content: 'c2VhbGVk' };
const functionCalls = CALLS.map(({ name, input }, index) => ({
  type: 'function_call',
  call_id: `call_${index}`,
  name,
  arguments: JSON.stringify(input),
}));
const outputItem = (item: Item, output_index: number) => [
  { type: 'response.output_item.added', output_index, item: { ...item, arguments: '' } },
  { type: 'response.output_item.done', output_index, item },
];
const responseText = (delta: string) => [
  { type: 'response.output_text.delta', output_index: 0, delta },
  { type: 'response.output_item.done', output_index: 0, item: { type: 'message', phase: 'final_answer' } },
  { type: 'response.completed', response: {} },
];

const responses: StrictService = {
  api: 'openai-responses',
  answers: [
    [...[reasoningItem, ...functionCalls].flatMap(outputItem), { type: 'response.completed', response: {} }],
    responseText(SEEN),
    responseText(FAREWELL),
  ],
  check({ input, include, reasoning }, number) {
    equal(include, ['reasoning.encrypted_content']);
    equal(reasoning, { effort: 'high', summary: 'auto' });
    const items = list(input);
    const pictures = items.flatMap(({ content }) => (Array.isArray(content) ? list(content) : []));
    for (const part of pictures) ok(part.type !== 'input_image' || part.detail, 'input_image needs a detail');
    equal(items[0]?.role, 'user');
    if (number === 0) return;
    equal(items.slice(1, 4), [reasoningItem, ...functionCalls]);
    equal(
      items.slice(4, 6).map(({ type, call_id }) => [type, call_id]),
      functionCalls.map(({ call_id }) => ['function_call_output', call_id]),
    );
    if (number === 2) equal(items[7], { role: 'assistant', content: SEEN, phase: 'final_answer' });
  },
  typed: `import type { ResponseCreateParamsStreaming } from 'openai/resources/responses/responses';
const requests: ResponseCreateParamsStreaming[]`,
};

const thinkingBlock = { type: 'thinking', thinking: 'I look at both.', signature: 'c2VhbGVk' };
const toolUses = CALLS.map((call, index) => ({ type: 'tool_use', id: `toolu_${index}`, ...call }));
const messageEnd = (stop_reason: string) => [
  { type: 'message_delta', delta: { stop_reason }, usage: { input_tokens: null, output_tokens: 9 } },
  { type: 'message_stop' },
];
const messageText = (text: string) => [
  { type: 'message_start', message: { usage: { input_tokens: 99, output_tokens: 1 } } },
  { type: 'content_block_start', index: 0, content_block: { type: 'text', text: '' } },
  { type: 'content_block_delta', index: 0, delta: { type: 'text_delta', text } },
  ...messageEnd('end_turn'),
];

const anthropicMessages: StrictService = {
  api: 'anthropic-messages',
  answers: [
    [
      { type: 'message_start', message: { usage: { input_tokens: 99, output_tokens: 1 } } },
      { type: 'content_block_start', index: 0, content_block: { type: 'thinking', thinking: '', signature: '' } },
      { type: 'content_block_delta', index: 0, delta: { type: 'thinking_delta', thinking: thinkingBlock.thinking } },
      { type: 'content_block_delta', index: 0, delta: { type: 'signature_delta', signature: thinkingBlock.signature } },
      ...toolUses.flatMap(({ input, ...use }, index) => [
        { type: 'content_block_start', index: index + 1, content_block: { ...use, input: {} } },
        {
          type: 'content_block_delta',
          index: index + 1,
          delta: { type: 'input_json_delta', partial_json: JSON.stringify(input) },
        },
      ]),
      ...messageEnd('tool_use'),
    ],
    messageText(SEEN),
    messageText(FAREWELL),
  ],
  check({ thinking, output_config, messages, ...request }, number) {
    equal(thinking, { type: 'adaptive', display: 'summarized' }, '"thinking.type.enabled" is not supported');
    equal(output_config, { effort: 'high' });
    ok(JSON.stringify({ messages, request }).split('cache_control').length <= 5, 'At most 4 blocks with cache_control');
    equal(
      messages.map(({ role }) => role),
      ['user', 'assistant', 'user', 'assistant', 'user'].slice(0, 2 * number + 1),
    );
    if (number === 0) return;
    equal(messages[1]?.content, [thinkingBlock, ...toolUses]);
    const results = list(messages[2]?.content);
    equal(
      results.map(({ type, tool_use_id }) => [type, tool_use_id]),
      toolUses.map(({ id }) => ['tool_result', id]),
    );
    equal(list(results[0]?.content).at(-1)?.type, 'image');
    if (number === 2) equal(messages[3]?.content, [{ type: 'text', text: SEEN }]);
  },
  typed: `import type { MessageCreateParamsStreaming } from '@anthropic-ai/sdk/resources/messages';
const requests: MessageCreateParamsStreaming[]`,
};

const callParts = CALLS.map(({ name, input }, index) => ({
  functionCall: { id: `fc-${index}`, name, args: input },
  // If there are several calls, only the first one is signed.
  ...(index === 0 ? { thoughtSignature: 'c2VhbGVk' } : {}),
}));
const candidate = (parts: object[], finishReason?: string) => ({
  candidates: [{ content: { role: 'model', parts }, finishReason }],
});

const generativeAi: StrictService = {
  api: 'google-generative-ai',
  answers: [
    [candidate([{ text: 'I look at both.', thought: true }]), candidate(callParts, 'STOP')],
    [candidate([{ text: SEEN }], 'STOP')],
    [candidate([{ text: FAREWELL }], 'STOP')],
  ],
  check({ contents }, number) {
    const turns = list(contents);
    equal(
      turns.map(({ role }) => role),
      ['user', 'model', 'user', 'model', 'user'].slice(0, 2 * number + 1),
    );
    if (number === 0) return;
    equal(turns[1]?.parts, callParts);
    equal(
      list(turns[2]?.parts)
        .slice(0, 2)
        .map((part) => (part.functionResponse as Item).id),
      ['fc-0', 'fc-1'],
    );
    if (number === 2) equal(turns[3]?.parts, [{ text: SEEN }]);
  },
  typed: `import type { Content, GenerationConfig, ThinkingConfig, ThinkingLevel, Tool } from '@google/genai';
type Thinking = Omit<ThinkingConfig, 'thinkingLevel'> & { thinkingLevel?: \`\${ThinkingLevel}\` };
const requests: {
  systemInstruction: Content;
  contents: Content[];
  tools: Tool[];
  generationConfig: Omit<GenerationConfig, 'thinkingConfig'> & { thinkingConfig?: Thinking };
}[]`,
};

export const STRICT_SERVICES = [chatCompletions, responses, anthropicMessages, generativeAi];

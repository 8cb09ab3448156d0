/*
 * Plays scripted streams and refusals from a local model server to the wire protocols, and checks
 * both directions of the translation: the answer built from the server's events and the request
 * that the server recorded. The helper `ask` carries out an exchange, while `conversation`
 * supplies a history with thinking, a tool call and a picture. The server and its list of requests
 * are shared by the whole run, so tests that count requests compare the list's length before and
 * after. What a server refuses is remembered by address and model for the life of the process, so
 * several tests about refusals use model ids of their own.
 */
import { afterAll, beforeAll, expect, it } from 'vitest';
import type { ModelRecord, ThinkingLevel } from '../../contracts/model-library.ts';
import { type ModelServer, type Script, startModelServer } from '../../tests/model-server/model-server.ts';
import { AnswerBuilder } from '../answer-builder.ts';
import type { AssistantMessage, Message } from '../messages.ts';
import { wireProtocol } from './wire-protocols.ts';

/**
 * Set before the first test runs, but not yet while the tables of `it.each` are built, so those
 * tables can't refer to it.
 */
let server: ModelServer;
beforeAll(async () => {
  server = await startModelServer([], { apiKey: 'key' });
});
afterAll(() => server.close());

const limits = { contextWindow: 100_000, reasoning: true, input: ['text', 'image'] };
const question: Message = { role: 'user', content: 'Go', timestamp: 1 };
const tool = { name: 'read', description: 'Reads', parameters: { type: 'object' } };

/**
 * Sends one request through the protocol named `api` and returns the built content, the end of the
 * answer and the request as the server saw it. `level` is taken out of the last parameter because
 * it belongs to the request, while the rest describes the model. If the protocol rejects, the
 * failure passes straight to the caller, which the tests of refusals rely on.
 */
async function ask(
  api: string,
  messages: Message[],
  script: object[] | Script,
  { level = 'low', ...known }: Partial<ModelRecord> & { level?: ThinkingLevel } = {},
) {
  const protocol = wireProtocol(api);
  if (!protocol) throw new Error(api);
  // A plain list of events becomes a script with a single answer. A function sees the request and
  // can therefore refuse one form and accept the next, which tests with repeated requests need.
  server.play(typeof script === 'function' ? script : [{ events: script }]);
  // `known` comes last so that a test can replace a default, such as the id "m".
  const model = { provider: 'p', id: 'm', name: 'm', api, baseUrl: server.baseUrl, ...limits, ...known };
  const builder = new AnswerBuilder(assistant([]), () => {});
  const end = await protocol.ask(
    {
      model,
      apiKey: 'key',
      outputLimit: undefined,
      thinkingLevel: level,
      system: 'Be brief.',
      messages,
      tools: [tool],
      signal: new AbortController().signal,
    },
    builder,
  );
  builder.finish();
  // When the protocol has repeated a request, this is the last form sent, so a test sees what the
  // server finally accepted.
  return { content: builder.message.content, end, request: server.requests.at(-1) };
}

/**
 * The provider and model are the same as the defaults in `ask`, so this history counts as the
 * asked model's own. A test that passes another id turns it into the history of a different model.
 */
function assistant(content: AssistantMessage['content']): AssistantMessage {
  return { role: 'assistant', content, provider: 'p', model: 'm', responseId: 'r', timestamp: 1 };
}

/** A question, then a tool call with its reasoning, and a result with a picture. */
function conversation(thinking: { field?: string; signature?: string }, call: { signature?: string } = {}): Message[] {
  // The call has two ids. "own" ties it to its result within the history, while "call_0" is the
  // server's, and the expected requests below contain that one.
  const toolCall = { type: 'toolCall' as const, id: 'own', serverId: 'call_0', name: 'read', arguments: { path: 'a' } };
  return [
    { role: 'user', content: 'Go', timestamp: 1 },
    assistant([
      { type: 'thinking', thinking: 'Hm.', ...thinking },
      { type: 'text', text: 'I read.' },
      { ...toolCall, ...call },
    ]),
    {
      role: 'toolResult',
      toolCallId: 'own',
      toolName: 'read',
      content: [
        { type: 'text', text: 'a.png' },
        { type: 'image', data: 'AAAA', mimeType: 'image/png' },
      ],
      isError: false,
      timestamp: 1,
    },
  ];
}

it('openai-responses: a complete exchange', async () => {
  // For this protocol a signature is the JSON text of a pair: the id of the reasoning item and its
  // encrypted content. The request below turns ["rs_1","sealed"] back into an item with these two
  // members, and the streamed item "rs_2" with the content "x" becomes a signature of the same
  // form.
  const sealed = JSON.stringify(['rs_1', 'sealed']);
  const { content, end, request } = await ask('openai-responses', conversation({ signature: sealed }), [
    { type: 'response.output_item.added', output_index: 0, item: { type: 'reasoning', id: 'rs_2' } },
    { type: 'response.reasoning_summary_part.added', summary_index: 0 },
    { type: 'response.reasoning_summary_text.delta', delta: 'Again.' },
    {
      type: 'response.output_item.done',
      output_index: 0,
      item: { type: 'reasoning', id: 'rs_2', encrypted_content: 'x' },
    },
    { type: 'response.output_text.delta', output_index: 1, delta: 'One more.' },
    {
      type: 'response.output_item.added',
      output_index: 2,
      item: { type: 'function_call', call_id: 'c', name: 'read' },
    },
    { type: 'response.function_call_arguments.delta', output_index: 2, delta: '{"path":' },
    { type: 'response.function_call_arguments.delta', output_index: 2, delta: '"b"}' },
    { type: 'response.output_item.done', output_index: 2, item: { type: 'function_call', arguments: '{"path":"b"}' } },
    {
      type: 'response.completed',
      response: { usage: { input_tokens: 9, input_tokens_details: { cached_tokens: 4 }, output_tokens: 2 } },
    },
  ]);
  // The arguments arrive as two pieces, {"path": and "b"}, and the event that closes the call
  // repeats them whole. They must count once: appended to the pieces, the repetition would leave
  // text that isn't valid JSON.
  expect(content).toMatchObject([
    { thinking: 'Again.', signature: '["rs_2","x"]' },
    { text: 'One more.' },
    { serverId: 'c', name: 'read', arguments: { path: 'b' } },
  ]);
  // The final event doesn't mention tools, so the stop reason has to come from the call in the
  // answer. The 4 cached tokens are already part of the 9 for input, which makes the total 9 + 2 =
  // 11.
  expect(end).toEqual({ stopReason: 'tool_use', usage: { input: 9, cachedInput: 4, output: 2, total: 11 } });
  expect(request).toMatchObject({
    path: '/responses',
    instructions: 'Be brief.',
    store: false,
    tools: [{ name: 'read' }],
  });
  // The comparison is exact, so it also shows what is missing: the text "Hm." isn't sent, as the
  // summary stays empty. The tool's output holds text alone, and its picture follows in a user
  // message that names the tool.
  expect(request?.input).toEqual([
    { role: 'user', content: [{ type: 'input_text', text: 'Go' }] },
    { type: 'reasoning', id: 'rs_1', summary: [], encrypted_content: 'sealed' },
    { role: 'assistant', content: 'I read.' },
    { type: 'function_call', call_id: 'call_0', name: 'read', arguments: '{"path":"a"}' },
    { type: 'function_call_output', call_id: 'call_0', output: 'a.png' },
    {
      role: 'user',
      content: [
        { type: 'input_text', text: 'Pictures from read:' },
        { type: 'input_image', image_url: 'data:image/png;base64,AAAA', detail: 'auto' },
      ],
    },
  ]);
});

it('openai-responses: continues with what the provider’s model thought in another protocol', async () => {
  const events = [{ type: 'response.completed' }];
  // The signature "sealed" isn't a JSON pair, so no reasoning item can be made from it. The two
  // empty objects below stand for the call and its output. As the lengths must match too, five
  // items instead of six prove that the reasoning was left out.
  const { request } = await ask('openai-responses', conversation({ signature: 'sealed' }), events);
  expect(request?.input).toMatchObject([{ role: 'user' }, { role: 'assistant' }, {}, {}, { role: 'user' }]);
});

it('anthropic-messages: a complete exchange', async () => {
  const { content, end, request } = await ask('anthropic-messages', conversation({ signature: 'sealed' }), [
    { type: 'message_start', message: { usage: { input_tokens: 3, cache_read_input_tokens: 6, output_tokens: 1 } } },
    { type: 'content_block_start', index: 0, content_block: { type: 'thinking', thinking: '' } },
    { type: 'content_block_delta', index: 0, delta: { type: 'thinking_delta', thinking: 'Again.' } },
    { type: 'content_block_delta', index: 0, delta: { type: 'signature_delta', signature: 'x' } },
    { type: 'content_block_start', index: 1, content_block: { type: 'redacted_thinking', data: 'y' } },
    { type: 'content_block_start', index: 2, content_block: { type: 'tool_use', id: 'c', name: 'read', input: {} } },
    { type: 'content_block_delta', index: 2, delta: { type: 'input_json_delta', partial_json: '{"path":"b"}' } },
    {
      type: 'message_delta',
      delta: { stop_reason: 'tool_use' },
      usage: { input_tokens: null, cache_read_input_tokens: null, output_tokens: 2 },
    },
    { type: 'message_stop' },
  ]);
  // Redacted thinking has no text. Its data is kept as the signature, and the field name tells it
  // from ordinary thinking.
  expect(content).toMatchObject([
    { thinking: 'Again.', signature: 'x' },
    { field: 'redacted_thinking', signature: 'y' },
    { serverId: 'c', name: 'read', arguments: { path: 'b' } },
  ]);
  // Here the server counts cached tokens apart from the input, so the input is 3 + 6 = 9 and the
  // total 9 + 2 = 11. The nulls in the later event must not erase the counts from the first one,
  // whereas its 2 output tokens replace the earlier 1.
  expect(end).toEqual({ stopReason: 'tool_use', usage: { input: 9, cachedInput: 6, output: 2, total: 11 } });
  expect(request).toMatchObject({
    path: '/messages',
    max_tokens: 16_384,
    thinking: { type: 'enabled', budget_tokens: 4_096 },
    system: [{ text: 'Be brief.' }],
    tools: [{ name: 'read', input_schema: { type: 'object' } }],
  });
  // The last block of both user messages carries a cache mark, first the question and then the
  // tool result. Unlike in the other two complete exchanges, the picture stays inside the result.
  expect(request?.messages).toEqual([
    { role: 'user', content: [{ type: 'text', text: 'Go', cache_control: { type: 'ephemeral' } }] },
    {
      role: 'assistant',
      content: [
        { type: 'thinking', thinking: 'Hm.', signature: 'sealed' },
        { type: 'text', text: 'I read.' },
        { type: 'tool_use', id: 'call_0', name: 'read', input: { path: 'a' } },
      ],
    },
    {
      role: 'user',
      content: [
        {
          type: 'tool_result',
          tool_use_id: 'call_0',
          content: [
            { type: 'text', text: 'a.png' },
            { type: 'image', source: { type: 'base64', media_type: 'image/png', data: 'AAAA' } },
          ],
          is_error: false,
          cache_control: { type: 'ephemeral' },
        },
      ],
    },
  ]);
});

// Without a signature the earlier thinking can't go back to the server, so the assistant's message
// keeps just its text and its call. The model is declared to know the kind "enabled", so the
// missing `thinking` member is due to the history and not to the model.
it("anthropic-messages: sets no budget if the thinking so far can't be returned", async () => {
  const events = [{ type: 'message_delta', delta: { stop_reason: 'max_tokens' } }, { type: 'message_stop' }];
  const { end, request } = await ask('anthropic-messages', conversation({}), events, { thinkingKinds: ['enabled'] });
  expect(end.stopReason).toBe('length');
  expect(request).not.toHaveProperty('thinking');
  expect(request?.messages[1]?.content).toMatchObject([{ type: 'text' }, { type: 'tool_use' }]);
});

it('anthropic-messages: leaves out thinking on the last question when the model must not think any more', async () => {
  const known = { thinkingKinds: ['disabled', 'enabled'], lowestThinking: 'disabled', level: 'off' as const };
  // The history holds a finished exchange signed "old" and then one signed "new" that ends with a
  // tool result, so the answer to the last question is still under way. Only thinking from that
  // open part has to go.
  const messages = [...conversation({ signature: 'old' }), assistant([{ type: 'text', text: 'So.' }])];
  const { request } = await ask(
    'anthropic-messages',
    [...messages, ...conversation({ signature: 'new' })],
    [{ type: 'message_stop' }],
    known,
  );
  expect(JSON.stringify(request?.messages).match(/"signature":"\w+"/g)).toEqual(['"signature":"old"']);
});

it('anthropic-messages: asks for an answer no longer than the server says that the model can give', async () => {
  const answer = [{ type: 'message_delta', delta: { stop_reason: 'end_turn' } }, { type: 'message_stop' }];
  // The message contains three numbers, 16384, 8192 and 20241022, and the second is the one to
  // adopt. `refusalCause` finds the cause "limit" in these words, since they name max_tokens and
  // don't speak of input.
  const error = 'max_tokens: 16384 > 8192, which is the maximum allowed number of output tokens for m-20241022';
  const { request } = await ask('anthropic-messages', [question], ({ max_tokens }) =>
    Number(max_tokens) > 8_192 ? { status: 400, error } : { events: answer },
  );
  expect(request?.max_tokens).toBe(8_192);
});

it('google-generative-ai: a complete exchange', async () => {
  const { content, end, request } = await ask('google-generative-ai', conversation({}, { signature: 'sealed' }), [
    { candidates: [{ content: { parts: [{ text: 'Again.', thought: true }] } }] },
    {
      candidates: [
        {
          content: {
            parts: [
              { text: 'One more.' },
              { functionCall: { id: 'c', name: 'read', args: { path: 'b' } }, thoughtSignature: 'x' },
            ],
          },
          finishReason: 'STOP',
        },
      ],
      usageMetadata: {
        promptTokenCount: 9,
        cachedContentTokenCount: 4,
        candidatesTokenCount: 1,
        thoughtsTokenCount: 1,
      },
    },
  ]);
  expect(content).toMatchObject([
    { thinking: 'Again.' },
    { text: 'One more.' },
    { serverId: 'c', name: 'read', arguments: { path: 'b' }, signature: 'x' },
  ]);
  // The server says STOP even though it calls a tool, so the call decides the stop reason. Thought
  // tokens are reported apart from the answer's and are added to the output: 1 + 1 = 2.
  expect(end).toEqual({ stopReason: 'tool_use', usage: { input: 9, cachedInput: 4, output: 2, total: 11 } });
  expect(request).toMatchObject({
    path: '/models/m:streamGenerateContent?alt=sse',
    systemInstruction: { parts: [{ text: 'Be brief.' }] },
    tools: [{ functionDeclarations: [{ name: 'read', parametersJsonSchema: { type: 'object' } }] }],
    generationConfig: { thinkingConfig: { thinkingBudget: 2_048 } },
  });
  expect(request?.contents).toEqual([
    { role: 'user', parts: [{ text: 'Go' }] },
    {
      role: 'model',
      parts: [
        { text: 'I read.' },
        { functionCall: { id: 'call_0', name: 'read', args: { path: 'a' } }, thoughtSignature: 'sealed' },
      ],
    },
    {
      role: 'user',
      parts: [
        { functionResponse: { id: 'call_0', name: 'read', response: { output: 'a.png' } } },
        { text: 'Pictures from read:' },
        { inlineData: { mimeType: 'image/png', data: 'AAAA' } },
      ],
    },
  ]);
});

it("google-generative-ai: describes calls since the last question that another model made, as the server hasn't signed them", async () => {
  // This id differs from the "m" in the history, so the call there counts as another model's. It
  // becomes plain text in the user's turn, and the unsigned thinking is dropped.
  const { request } = await ask('google-generative-ai', conversation({}), ends['google-generative-ai'], {
    id: 'gemini-4',
  });
  expect(request?.contents).toEqual([
    { role: 'user', parts: [{ text: 'Go' }] },
    { role: 'model', parts: [{ text: 'I read.' }] },
    {
      role: 'user',
      parts: [
        { text: 'The tool read was called with {"path":"a"}. Its result:' },
        { text: 'a.png' },
        { inlineData: { mimeType: 'image/png', data: 'AAAA' } },
      ],
    },
  ]);
});

// The last member of a row says whether a repetition may help. Server errors, overload and a
// stream that stops early are temporary. SAFETY and "refusal" are words that `ModelFailure.ofEnd`
// assigns to the cause "content", which is lasting. The string "DONE" needs its cast because the
// scripts are typed as lists of objects.
it.each([
  [
    'openai-responses',
    [{ type: 'response.failed', response: { error: { code: 'server_error', message: 'Oops' } } }],
    true,
  ],
  [
    'openai-responses',
    [
      { type: 'response.content_part.added' },
      { type: 'response.output_text.delta', delta: 'Half' },
      'DONE' as unknown as object,
    ],
    true,
  ],
  ['anthropic-messages', [{ type: 'error', error: { type: 'overloaded_error', message: 'Overloaded' } }], true],
  ['google-generative-ai', [{ candidates: [{ finishReason: 'SAFETY' }] }], false],
  ['anthropic-messages', [{ type: 'message_delta', delta: { stop_reason: 'refusal' } }], false],
  ['anthropic-messages', [{ type: 'message_start' }], true],
])(
  '%s: reports a failure in the middle of an answer, and whether it is temporary: %j',
  async (api, events, isTemporary) => {
    await expect(ask(api, [question], events)).rejects.toMatchObject({ name: 'ModelFailure', isTemporary });
  },
);

/**
 * The first protocol gets the input as JSON text and the others as an object, yet the same
 * arguments must result.
 */
const call = { name: 'read', input: { path: 'b' } };
it.each([
  [
    'openai-responses',
    {
      output: [
        { type: 'message', content: [{ type: 'output_text', text: 'I read.' }] },
        { type: 'function_call', call_id: 'c', name: call.name, arguments: JSON.stringify(call.input) },
      ],
    },
  ],
  [
    'anthropic-messages',
    {
      type: 'message',
      content: [
        { type: 'text', text: 'I read.' },
        { type: 'tool_use', id: 'c', ...call },
      ],
    },
  ],
  [
    'google-generative-ai',
    [
      { candidates: [{ content: { parts: [{ text: 'I read.' }] } }] },
      {
        candidates: [
          { content: { parts: [{ functionCall: { name: call.name, args: call.input } }] }, finishReason: 'STOP' },
        ],
      },
    ],
  ],
])('%s: reads the answer of a server that sends it in one piece', async (api, body) => {
  const { content } = await ask(api, [question], () => ({ status: 200, body }));
  expect(content).toMatchObject([{ text: 'I read.' }, { name: 'read', arguments: { path: 'b' } }]);
});

// The events carry no index, so the start of a second call is the sole sign that the first is
// over. If both fell under one index, their arguments would run together as
// {"path":"a"}{"path":"b"}.
it.each([
  [
    'openai-responses',
    (id: string, path: string) => [
      { type: 'response.output_item.added', item: { type: 'function_call', call_id: id, name: 'read' } },
      { type: 'response.function_call_arguments.delta', delta: JSON.stringify({ path }) },
    ],
    'DONE' as unknown as object,
  ],
  [
    'anthropic-messages',
    (id: string, path: string) => [
      { type: 'content_block_start', content_block: { type: 'tool_use', id, name: 'read' } },
      { type: 'content_block_delta', delta: { type: 'input_json_delta', partial_json: JSON.stringify({ path }) } },
    ],
    { type: 'message_stop' },
  ],
])('%s: tells calls apart that the server does not number', async (api, callOf, end) => {
  const { content } = await ask(api, [question], [...callOf('c', 'a'), ...callOf('d', 'b'), end]);
  expect(content).toMatchObject([
    { serverId: 'c', arguments: { path: 'a' } },
    { serverId: 'd', arguments: { path: 'b' } },
  ]);
});

/**
 * The shortest stream that completes an answer in each protocol, for tests that look at the
 * request. An earlier test uses it too, which works because its body runs after the module has
 * been evaluated. The keys also give the tables below their type for protocol names.
 */
const ends = {
  'openai-completions': [{ choices: [{ finish_reason: 'stop' }] }],
  'openai-responses': [{ type: 'response.completed' }],
  'anthropic-messages': [{ type: 'message_stop' }],
  'google-generative-ai': [{ candidates: [{ finishReason: 'STOP' }] }],
};
/**
 * Must stay above the next table, which calls it while the module is being evaluated.
 */
const adaptive = (effort: string) => ({
  thinking: { type: 'adaptive', display: 'summarized' },
  output_config: { effort },
});

// With "off", a model gets the least thinking that it is known to allow. One that knows just the
// adaptive kind can't turn thinking off, so it gets the effort "low" even though its lowest level
// is "disabled". The text "0" has to become the number 0. The id "gemini-4-argon" leads to a named
// level, whereas "m" gets a budget in tokens.
it.each<[keyof typeof ends, ThinkingLevel, Partial<ModelRecord>, object]>([
  ['anthropic-messages', 'high', { thinkingKinds: ['adaptive', 'disabled'] }, adaptive('high')],
  ['anthropic-messages', 'off', { thinkingKinds: ['adaptive'], lowestThinking: 'disabled' }, adaptive('low')],
  ['anthropic-messages', 'off', { lowestThinking: 'disabled' }, { thinking: { type: 'disabled' } }],
  ['openai-responses', 'off', { lowestThinking: 'none' }, { reasoning: { effort: 'none' } }],
  ['openai-completions', 'off', { lowestThinking: 'minimal' }, { reasoning_effort: 'minimal' }],
  [
    'google-generative-ai',
    'off',
    { lowestThinking: '0' },
    { generationConfig: { thinkingConfig: { thinkingBudget: 0 } } },
  ],
  [
    'google-generative-ai',
    'high',
    { id: 'gemini-4-argon' },
    { generationConfig: { thinkingConfig: { includeThoughts: true, thinkingLevel: 'HIGH' } } },
  ],
])('%s: requests thinking "%s" in the way the model needs: %j', async (api, level, known, expected) => {
  expect((await ask(api, [question], ends[api], { ...known, level })).request).toMatchObject(expected);
});

it.each(['openai-completions', 'openai-responses', 'anthropic-messages', 'google-generative-ai'] as const)(
  "%s: doesn't mention thinking that is off to a server about which nothing is known",
  async (api) => {
    const { request } = await ask(api, [question], ends[api], { level: 'off' });
    // This searches the whole request, so the question, the instructions and the tool's
    // description must not contain these words themselves.
    expect(JSON.stringify(request)).not.toMatch(/thinking|effort/i);
  },
);

it('asks in another form at once when the server refuses the one for thinking, and remembers that', async () => {
  const kinds: unknown[] = [];
  const script: Script = (request) => {
    const { type } = request.thinking as { type: string };
    kinds.push(type);
    return type === 'enabled'
      ? { status: 400, error: '"thinking.type.enabled" is not supported for this model. Use "thinking.type.adaptive"' }
      : { events: ends['anthropic-messages'] };
  };
  const model = { id: 'strict' };
  await ask('anthropic-messages', [question], script, model);
  await ask('anthropic-messages', [question], script, model);
  // The first call is refused once and then succeeds, and the second starts with the form that
  // worked. Without the memory there would be four entries, with "enabled" tried again.
  expect(kinds).toEqual(['enabled', 'adaptive', 'adaptive']);
});

it("doesn't try every form again for a fault that none of them cures", async () => {
  const before = server.requests.length;
  // These words give no hint of what to change: `refusalCause` finds no cause in them, and they
  // don't call a member unknown. The protocol can merely try its other forms, and the error must
  // still reach the caller in both rounds.
  const refusal: Script = () => ({ status: 400, error: 'The thinking is damaged' });
  for (let round = 0; round < 2; round += 1) {
    await expect(ask('anthropic-messages', [question], refusal, { id: 'puzzled' })).rejects.toThrow('damaged');
  }
  expect(server.requests.length - before).toBe(4);
});

// The names test both rules for recognising a member in a refusal. "cache_control" has an
// underscore, so its mere presence is enough. "store" and "id" are ordinary words, so the message
// must also speak of something unknown and have a punctuation mark right before the name, as in `:
// store` or `"id`.
it.each<[keyof typeof ends, string, (name: string) => string]>([
  ['anthropic-messages', 'cache_control', (name) => `system.0.${name}: Extra inputs are not permitted`],
  ['openai-responses', 'store', (name) => `Unrecognized request argument supplied: ${name}`],
  ['google-generative-ai', 'id', (name) => `Unknown name "${name}" at 'contents[1].parts[0]': Cannot find field.`],
])("%s: leaves out %s for a gateway that doesn't know it, but not of what tools get", async (api, name, refusal) => {
  const before = server.requests.length;
  // The tool's argument has the same name as the refused member, so a replacement that goes by
  // name alone would damage the call.
  const call = { type: 'toolCall' as const, id: 'own', name: 'read', arguments: { [name]: 'of the tool' } };
  const script: Script = (request) => {
    const { path: _, ...sent } = request;
    // Removes the tool's own argument before the search, so that the gateway objects to the
    // protocol's member alone. Where arguments travel as JSON text, their quotes are escaped and
    // don't match the search in the first place.
    const own = JSON.stringify(sent).replaceAll(/"[^"]*":"of the tool"/g, '');
    return own.includes(`"${name}":`) ? { status: 400, error: refusal(name) } : { events: ends[api] };
  };
  for (let round = 0; round < 2; round += 1) {
    const { request } = await ask(api, [question, assistant([call])], script, { id: `older-${name}` });
    expect(JSON.stringify(request)).toContain('of the tool');
  }
  // The first round takes two requests, one refused and one without the member. The second takes
  // one, because the refusal is remembered for this address and model id.
  expect(server.requests.length - before).toBe(3);
});

it("leaves refusals of the history's content to the code that writes it", async () => {
  // The message names thinking, but "cannot be modified" isn't among the phrases that mark a
  // member as unknown, and `refusalCause` finds no cause in it either. Hence the request isn't
  // repeated in another form, and the failure keeps its status for the caller.
  const error = 'messages.1.content.0: `thinking` blocks in the latest assistant message cannot be modified';
  const before = server.requests.length;
  await expect(ask('anthropic-messages', [question], () => ({ status: 400, error }))).rejects.toMatchObject({
    status: 400,
  });
  expect(server.requests.length - before).toBe(1);
});

import { afterAll, beforeAll, expect, it } from 'vitest';
import { type ModelServer, type ScriptedAnswer, startModelServer } from '../../tests/model-server/model-server.ts';
import { AnswerBuilder } from '../answer-builder.ts';
import type { AssistantMessage, Message } from '../messages.ts';
import { chatCompletions } from './chat-completions.ts';
import type { ModelRequest } from './protocol.ts';

let server: ModelServer;
beforeAll(async () => {
  server = await startModelServer([]);
});
afterAll(() => server.close());

const question: Message = { role: 'user', content: 'Go', timestamp: 1 };

async function ask(messages: Message[], members: Partial<ModelRequest> = {}): Promise<AssistantMessage> {
  const answer = assistant([]);
  const builder = new AnswerBuilder(answer, () => {});
  const model = { baseUrl: server.baseUrl, id: 'm', provider: 'p', api: 'openai-completions', name: 'm' };
  const limits = { contextWindow: 1_000, maxTokens: 100, reasoning: true, input: ['text', 'image'] };
  const end = await chatCompletions.ask(
    {
      model: { ...model, ...limits },
      apiKey: 'key',
      outputLimit: undefined,
      thinkingLevel: 'high',
      system: 'Be brief.',
      messages,
      tools: [],
      signal: new AbortController().signal,
      ...members,
    },
    builder,
  );
  builder.finish();
  answer.stopReason = end.stopReason;
  return answer;
}

function assistant(content: AssistantMessage['content']): AssistantMessage {
  return { role: 'assistant', content, provider: 'p', model: 'm', responseId: 'r', timestamp: 1 };
}

it('tells tool calls apart, however the server numbers them', async () => {
  const call = (id: string, name: string, text: string) => ({ id, function: { name, arguments: text } });
  server.play([
    {
      finishReason: 'stop',
      deltas: [
        { tool_calls: [call('call_0', 'one', '{"a":')] },
        { tool_calls: [{ function: { arguments: '1}' } }] },
        { tool_calls: [call('call_1', 'two', '')] },
        { tool_calls: [{ index: 0, ...call('call_2', 'three', '{}') }] },
        { tool_calls: [{ index: 0, ...call('call_3', 'four', '{}') }] },
      ],
    },
  ]);
  expect(await ask([question])).toMatchObject({
    stopReason: 'tool_use',
    content: [
      { id: expect.stringMatching(/^call_.{32}$/), serverId: 'call_0', name: 'one', arguments: { a: 1 } },
      { serverId: 'call_1', name: 'two', arguments: {} },
      { name: 'three' },
      { name: 'four' },
    ],
  });
});

it('tells calls without ids and numbers apart, and reads arguments that come as an object', async () => {
  const call = (name: string, text: string | object) => ({ tool_calls: [{ function: { name, arguments: text } }] });
  const deltas = [
    call('one', '{"a":'),
    call('one', '1}'),
    call('one', '{"a":2}'),
    call('two', { b: 3 }),
    call('two', {}),
    call('three', JSON.stringify('{"c":4}')),
  ];
  server.play([{ deltas }]);
  expect((await ask([question])).content).toMatchObject([
    { name: 'one', arguments: { a: 1 } },
    { name: 'one', arguments: { a: 2 } },
    { name: 'two', arguments: { b: 3 } },
    { name: 'two', arguments: {} },
    { name: 'three', arguments: { c: 4 } },
  ]);
});

it.each([
  ['both tags', '<think>\nHm, `</b>`.\n</think>\n\nYes: a < b.', 'Hm, `</b>`.', 'Yes: a < b.'],
  ['only the closing tag', 'Hm.\n</think>\n\nYes.', 'Hm.', 'Yes.'],
  ['tags of another kind', '[THINK]Hm.[/THINK]Yes.', 'Hm.', 'Yes.'],
  ['a heading in brackets', '[Reasoning]\n\nYes.', undefined, '[Reasoning]\n\nYes.'],
  ['a quoted tag', 'Write `</think>` at the end.', undefined, 'Write `</think>` at the end.'],
])('tells thoughts in the text from the answer: %s', async (_, text, thinking, words) => {
  for (const pieceLength of [1, 3, 1_000]) {
    server.play([{ text, pieceLength }]);
    expect((await ask([question])).content).toEqual([
      ...(thinking === undefined ? [] : [{ type: 'thinking', thinking, field: 'content' }]),
      { type: 'text', text: words },
    ]);
  }
});

const words = { choices: [{ index: 0, delta: { content: 'Half' } }] };
const ending = (finish_reason: string) => [words, { choices: [{ index: 0, delta: {}, finish_reason }] }];
it.each<[string, ScriptedAnswer, object]>([
  ['a filter', { events: ending('sensitive') }, { refused: 'content' }],
  ['a fault of the server', { events: ending('insufficient_system_resource') }, { isTemporary: true }],
  ['a request that the server gave up', { events: ending('abort') }, { isTemporary: true }],
  ['no end at all', { events: [words] }, { isTemporary: true }],
])('recognises an answer that was ended by %s', async (_, script, expected) => {
  server.play([script]);
  await expect(ask([question])).rejects.toMatchObject(expected);
});

it.each<[string, ScriptedAnswer]>([
  ['a word of its own for the end', { events: ending('eos_token') }],
  ['no word for the end', { events: [words, 'DONE'] }],
  ['an empty error', { events: ending('stop').map((event) => ({ ...event, error: '' })) }],
  ['parts', { events: [{ choices: [{ delta: { content: [{ type: 'text', text: 'Half' }] } }] }, 'DONE'] }],
  ['everything once more at its end', { events: [words, { choices: [{ message: { content: 'Half' } }] }, 'DONE'] }],
  ['one piece', { status: 200, body: { choices: [{ message: { content: 'Half' }, finish_reason: 'stop' }] } }],
])('takes an answer for complete that comes with %s', async (_, script) => {
  server.play([script]);
  expect(await ask([question])).toMatchObject({ stopReason: 'stop', content: [{ text: 'Half' }] });
});

it('sends only the members that the server knows', async () => {
  const refuse = (status: number, detail: object) => ({ status, body: { detail } });
  server.play(({ max_tokens, stream_options }) => {
    if (max_tokens) return refuse(400, { msg: "'max_tokens' is not supported. Use 'max_completion_tokens' instead." });
    return stream_options ? refuse(422, [{ loc: ['body', 'stream_options'], msg: 'Extra inputs' }]) : { text: 'Yes.' };
  });
  const before = server.requests.length;
  for (let round = 0; round < 2; round += 1) await ask([question], { outputLimit: 100 });
  const sent = server.requests
    .slice(before)
    .map(({ max_completion_tokens: limit, stream_options }) => [limit, stream_options !== undefined]);
  expect(sent).toEqual([
    [undefined, true],
    [100, true],
    [100, false],
    [100, false],
  ]);
});

it('shows why the model refuses', async () => {
  server.play([{ deltas: [{ refusal: 'I can’t ' }, { refusal: 'do that.' }] }]);
  const { content } = await ask([question]);
  expect(content).toEqual([{ type: 'text', text: 'I can’t do that.' }]);
});

it('sends a conversation in the order that servers insist on', async () => {
  const picture = { type: 'image' as const, data: 'AAAA', mimeType: 'image/png' };
  const thinking = { type: 'thinking' as const, thinking: 'Hm.', field: 'reasoning' };
  const toolCall = (id: string) => ({ type: 'toolCall' as const, id, name: 'read', arguments: { path: id } });
  const result = (id: string, isSeen: boolean): Message => ({
    role: 'toolResult',
    toolCallId: id,
    toolName: 'read',
    content: [{ type: 'text', text: id }, ...(isSeen ? [picture] : [])],
    isError: false,
    timestamp: 1,
  });
  server.play([{ text: 'Yes.' }]);
  await ask([
    { role: 'user', content: 'a', timestamp: 1 },
    { role: 'user', content: 'b', timestamp: 1 },
    assistant([thinking, toolCall('1'), toolCall('2')]),
    result('1', true),
    result('2', false),
  ]);

  const url = 'data:image/png;base64,AAAA';
  const sentCall = (id: string) => ({
    id: expect.stringMatching(/^[a-z\d]{9}$/),
    type: 'function',
    function: { name: 'read', arguments: JSON.stringify({ path: id }) },
  });
  expect(server.requests.at(-1)).toMatchObject({ reasoning_effort: 'high', stream: true });
  expect(server.requests.at(-1)?.messages).toEqual([
    { role: 'system', content: 'Be brief.' },
    { role: 'user', content: 'a\n\nb' },
    { role: 'assistant', content: null, reasoning: 'Hm.', tool_calls: [sentCall('1'), sentCall('2')] },
    { role: 'tool', tool_call_id: expect.any(String), content: '1' },
    { role: 'tool', tool_call_id: expect.any(String), content: '2' },
    {
      role: 'user',
      content: [
        { type: 'text', text: 'Pictures from read:' },
        { type: 'image_url', image_url: { url } },
      ],
    },
  ]);
});

it('returns sealed reasoning unchanged with the calls that it led to', async () => {
  const text = { type: 'reasoning.text', index: 0 };
  server.play([
    {
      deltas: [
        { reasoning: 'Let ', reasoning_details: [{ ...text, text: 'Let ' }] },
        { reasoning: 'me.', reasoning_details: [{ ...text, text: 'me.' }] },
        { reasoning_details: [{ ...text, text: null, signature: 's' }] },
      ],
      toolCalls: [{ name: 'read' }],
    },
    { text: 'Yes.' },
  ]);
  const answer = await ask([question]);
  await ask([question, answer, question]);
  expect(server.requests.at(-1)?.messages[2]?.reasoning_details).toEqual([
    { ...text, text: 'Let me.', signature: 's' },
  ]);
});

it('leaves out of the history what this server would refuse with every request', async () => {
  const call = { type: 'toolCall' as const, id: 'own', serverId: 'of-the-server', name: 'bash<|end|>', arguments: {} };
  const thinking = { type: 'thinking' as const, thinking: 'Hm.', field: 'reasoning' };
  server.play([{ text: 'Yes.' }]);
  await ask([
    { role: 'user', content: 'cut in half: \ud83d', timestamp: 1 },
    { ...assistant([thinking, call]), provider: 'another' },
  ]);
  expect(server.requests.at(-1)?.messages.slice(1)).toEqual([
    { role: 'user', content: 'cut in half: \ufffd' },
    {
      role: 'assistant',
      content: null,
      tool_calls: [
        {
          id: expect.stringMatching(/^[a-z\d]{9}$/),
          type: 'function',
          function: { name: 'bash_end_', arguments: '{}' },
        },
      ],
    },
  ]);
});

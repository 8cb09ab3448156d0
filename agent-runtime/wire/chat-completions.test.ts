import { afterAll, beforeAll, expect, it } from 'vitest';
import { type ModelServer, startModelServer } from '../../tests/model-server/model-server.ts';
import { AnswerBuilder } from '../answer-builder.ts';
import type { AssistantMessage, Message } from '../messages.ts';
import { chatCompletions } from './chat-completions.ts';

let server: ModelServer;
beforeAll(async () => {
  server = await startModelServer([]);
});
afterAll(() => server.close());

async function ask(messages: Message[]): Promise<AssistantMessage> {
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
  expect(await ask([{ role: 'user', content: 'Go', timestamp: 1 }])).toMatchObject({
    stopReason: 'tool_use',
    content: [
      { id: expect.stringMatching(/^call_.{32}$/), serverId: 'call_0', name: 'one', arguments: { a: 1 } },
      { serverId: 'call_1', name: 'two', arguments: {} },
      { name: 'three' },
      { name: 'four' },
    ],
  });
});

it('shows why the model refuses', async () => {
  server.play([{ deltas: [{ refusal: 'I can’t ' }, { refusal: 'do that.' }] }]);
  const { content } = await ask([{ role: 'user', content: 'Go', timestamp: 1 }]);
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
    id,
    type: 'function',
    function: { name: 'read', arguments: JSON.stringify({ path: id }) },
  });
  expect(server.requests.at(-1)).toMatchObject({ reasoning_effort: 'high', stream: true });
  expect(server.requests.at(-1)?.messages).toEqual([
    { role: 'system', content: 'Be brief.' },
    { role: 'user', content: 'a\n\nb' },
    { role: 'assistant', content: null, reasoning: 'Hm.', tool_calls: [sentCall('1'), sentCall('2')] },
    { role: 'tool', tool_call_id: '1', content: '1' },
    { role: 'tool', tool_call_id: '2', content: '2' },
    {
      role: 'user',
      content: [
        { type: 'text', text: 'Pictures from read:' },
        { type: 'image_url', image_url: { url } },
      ],
    },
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
      tool_calls: [{ id: 'own', type: 'function', function: { name: 'bash_end_', arguments: '{}' } }],
    },
  ]);
});

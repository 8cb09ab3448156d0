import { writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, beforeAll, beforeEach, expect, it } from 'vitest';
import { type ChatRequest, type ModelServer, startModelServer } from '../model-server/model-server.ts';
import { pngOf } from '../support/png.ts';
import { messagesOf, startAgent } from './agent-process.ts';

/** Conversations with services that refuse the same things as real ones. */

let server: ModelServer;
beforeAll(async () => {
  server = await startModelServer([]);
});
beforeEach(() => {
  server.requests.length = 0;
});
afterAll(() => server.close());

const bash = (command: string) => ({ name: 'bash', arguments: { command } });
const lastText = (agent: ReturnType<typeof startAgent>) => messagesOf(agent.history()).at(-1)?.content;

it('begins every request like the one before it', async () => {
  const first = startAgent({ baseUrl: server.baseUrl, model: { reasoning: true } });
  server.play([
    { reasoning: 'I look.', text: 'One moment.', toolCalls: [bash('until [ -e go ]; do sleep 0.05; done')] },
    { reasoning: 'And there.', toolCalls: [bash('seq 9')] },
    { reasoning: 'So it is.', text: 'Nine.' },
    { reasoning: 'Once more.', toolCalls: [bash('seq 8')] },
    { text: 'Eight.' },
  ]);
  await first.request({ type: 'prompt', message: 'Count.' });
  await first.event('tool_execution_start');
  await first.request({ type: 'steer', message: 'Loudly.' });
  writeFileSync(join(first.folder, 'workspace', 'go'), '');
  await first.event('agent_settled');
  await first.run('Again.');
  await first.stop();
  server.play([{ text: 'Gladly.' }]);
  await startAgent({ baseUrl: server.baseUrl, folder: first.folder }).run('Thank you.');

  expect(server.requests).toHaveLength(6);
  for (const [index, { messages, tools }] of server.requests.slice(0, -1).entries()) {
    const next = server.requests[index + 1];
    expect(next?.messages.slice(0, messages.length)).toEqual(messages);
    expect(next?.tools).toEqual(tools);
  }
  expect(JSON.stringify(server.requests.at(-1))).toMatch(/I look.*And there.*Once more/);
});

it('returns older thinking only until a server refuses it', async () => {
  const agent = startAgent({ baseUrl: server.baseUrl });
  const answers = [
    { reasoning: 'First thought.', toolCalls: [bash('true')] },
    { text: 'Done.' },
    { reasoning: 'Second thought.', toolCalls: [bash('true')] },
    { text: 'Done.' },
  ];
  server.play(({ messages }) => {
    const question = messages.findLastIndex(({ role }) => role === 'user');
    const hasOldThoughts = messages.slice(0, question).some((message) => 'reasoning_content' in message);
    return (hasOldThoughts ? undefined : answers.shift()) ?? { status: 400, error: 'reasoning_content is not allowed' };
  });
  await agent.run('One');
  await agent.run('Two');
  expect(lastText(agent)).toMatchObject([{ text: 'Done.' }]);
  expect(server.requests).toHaveLength(5);
  expect(JSON.stringify(server.requests.at(-1))).toContain('Second thought.');
});

it("continues without thinking that another account doesn't accept, even in the middle of a task", async () => {
  const agent = startAgent({ baseUrl: server.baseUrl });
  server.play([
    { reasoning: 'Sealed.', toolCalls: [bash('true')] },
    { status: 401, error: 'The key has expired' },
  ]);
  await agent.run('One');
  server.play(({ messages }) =>
    JSON.stringify(messages).includes('Sealed.') ? { status: 400, error: 'Not verified' } : { text: 'Done.' },
  );
  await agent.run('Go on');
  expect(lastText(agent)).toMatchObject([{ text: 'Done.' }]);
});

it('asks for a shorter answer if the window has no room for the longest one', async () => {
  const agent = startAgent({ baseUrl: server.baseUrl, model: { maxTokens: 8_192 } });
  server.play(({ max_tokens }) =>
    Number(max_tokens) > 7_000
      ? { status: 400, error: 'You requested more than the maximum context length of 8192 tokens' }
      : { text: 'Here.' },
  );
  await agent.run('Where?');
  expect(lastText(agent)).toMatchObject([{ text: 'Here.' }]);
});

it.each([
  { status: 400, error: 'Bad image' },
  { events: [{ error: { code: 400, message: 'Bad image' } }] },
  { events: [{ error: { code: 'invalid_image_format', message: 'Not valid' } }] },
])(
  'continues without the pictures that a service refuses with %j, even after reopening the conversation',
  async (refusal) => {
    const seesPictures = { input: ['text', 'image'] };
    const pictures = ({ messages }: ChatRequest) => JSON.stringify(messages).match(/data:[^;]*/g) ?? [];
    server.play((request) => (pictures(request).length > 0 ? refusal : { text: 'I see.' }));
    const first = startAgent({ baseUrl: server.baseUrl, model: seesPictures });
    const images = [pngOf(9, 9), Buffer.from('0\nSECTION\n2\nHEADER\n'), pngOf(9_000, 9)].map((picture) => ({
      type: 'image',
      mimeType: 'image/vnd.dxf',
      data: picture.toString('base64'),
    }));
    await first.request({ type: 'prompt', message: 'What is this?', images });
    await first.event('agent_settled');
    await first.run('And now?');
    await first.stop();
    const second = startAgent({ baseUrl: server.baseUrl, folder: first.folder, model: seesPictures });
    await second.run('Still there?');
    expect(messagesOf(second.history()).flatMap(({ stopReason }) => stopReason ?? [])).toEqual([
      'stop',
      'stop',
      'stop',
    ]);
    expect(server.requests.map(pictures)).toEqual([['data:image/png'], [], [], []]);
  },
);

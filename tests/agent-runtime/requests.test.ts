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

it.each([
  ['System role not supported', 1],
  ['Conversation roles must alternate user/assistant/user/assistant/...', 2],
])('puts the instructions before the first message once a service has answered "%s"', async (error, refusals) => {
  const first = startAgent({ baseUrl: server.baseUrl, parameters: ['--system-prompt', 'Be brief.'] });
  server.play(({ messages }) => (messages[0]?.role === 'user' ? { text: 'Yes.' } : { status: 500, error }));
  await first.run('One');
  await first.run('Two');
  await first.stop();
  const { folder } = first;
  await startAgent({ baseUrl: server.baseUrl, folder, parameters: ['--system-prompt', 'Be brief.'] }).run('Three');

  const accepted = server.requests.slice(refusals).map(({ messages }) => messages);
  expect(accepted.map(({ length }) => length)).toEqual([1, 3, 5]);
  expect(accepted[0]?.[0]?.content).toMatch(/^Be brief\.[\s\S]*One$/);
  expect(accepted[2]?.slice(0, 3)).toEqual(accepted[1]);
  expect(accepted[1]?.slice(0, 1)).toEqual(accepted[0]);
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

it('remembers what was said first, though the service only counts what it had not cached', async () => {
  const agent = startAgent({ baseUrl: server.baseUrl });
  server.play(({ messages }) =>
    JSON.stringify(messages).length > 20_000
      ? { status: 400, error: 'prompt is too long' }
      : { text: /Rule \d/.exec(JSON.stringify(messages))?.[0] ?? 'None.', usage: [40, 5] },
  );
  await agent.run('Rule 1 holds.');
  for (let count = 0; count < 8; count += 1) await agent.run('Is that so? '.repeat(300));
  expect(lastText(agent)).toMatchObject([{ text: 'Rule 1' }]);
  const { data } = await agent.request({ type: 'get_session_stats' });
  expect((data as { contextUsage: object }).contextUsage).toMatchObject({ contextWindow: expect.toSatisfy(isSmall) });
});
const isSmall = (tokens: number) => tokens > 2_000 && tokens < 8_000;

it('says how little room a server has that cuts what it gets, and summarises nothing in vain', async () => {
  const agent = startAgent({ baseUrl: server.baseUrl });
  server.play([{ text: 'Yes.' }, { text: 'I', finishReason: 'length', usage: [399, 1] }]);
  await agent.run('Are you there?');
  await agent.run('Where?');
  expect(messagesOf(agent.history()).at(-1)?.errorMessage).toMatch(/^Too long for the model: .* 400 tokens only/);
  expect(server.requests).toHaveLength(2);
});

it.each([
  { status: 400, error: 'Bad image' },
  { status: 500, error: 'image input is not supported' },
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

it('shows the newest picture to a service that accepts one at a time', async () => {
  const agent = startAgent({ baseUrl: server.baseUrl, model: { input: ['text', 'image'] } });
  const pictures = [1, 2, 3].map((side) => pngOf(side, side).toString('base64'));
  const seen = ({ messages }: ChatRequest) => pictures.filter((data) => JSON.stringify(messages).includes(data));
  server.play((request) =>
    seen(request).length > 1 ? { status: 400, error: 'At most 1 image(s) may be provided' } : { text: 'I see.' },
  );
  for (const data of pictures) {
    const start = agent.lines.length;
    const images = [{ type: 'image', mimeType: 'image/png', data }];
    await agent.request({ type: 'prompt', message: 'And this?', images });
    await agent.event('agent_settled', start);
    expect(server.requests.slice(-1).map(seen)).toEqual([[data]]);
  }
});

it('leaves out only the text that a filter refuses, for this model alone, and says which one it was', async () => {
  const [secret, refusal] = ['Blueprint.', { status: 400, body: { error: { message: 'Content Exists Risk' } } }];
  const first = startAgent({ baseUrl: server.baseUrl, model: { id: 'strict' } });
  const calls = { toolCalls: [bash('echo one'), bash("printf 'Blue%s' print."), bash('echo three')] };
  server.play((request) => {
    if (request.model === 'strict' && JSON.stringify(request.messages).includes(secret)) return refusal;
    return request.messages.length === 2 ? calls : { text: 'Done.' };
  });
  await first.run('Look.');
  expect(messagesOf(first.history()).at(-1)).toMatchObject({
    stopReason: 'stop',
    leftOut: [{ source: 'result', tool: 'bash', text: secret }],
  });
  await first.run(`And this: ${secret}`);
  expect(messagesOf(first.history()).at(-1)?.errorMessage).toBe(
    'Refused for its content: HTTP 400 Bad Request: Content Exists Risk',
  );
  await first.run('Then without it.');
  expect(lastText(first)).toMatchObject([{ text: 'Done.' }]);
  await first.stop();

  server.requests.length = 0;
  const second = startAgent({ baseUrl: server.baseUrl, folder: first.folder, model: { id: 'strict' } });
  await second.run('Again.');
  expect(server.requests).toHaveLength(1);
  expect(JSON.stringify(server.requests)).toMatch(/one.*Left out.*three.*Left out.*Then without it/);
  await second.stop();
  const third = startAgent({ baseUrl: server.baseUrl, folder: first.folder, parameters: ['--model', 'test/scripted'] });
  await third.run('And you?');
  expect(JSON.stringify(server.requests.at(-1)).split(secret)).toHaveLength(3);
});

it('finds a text that a filter refuses without a reason, and blames none while a gateway stumbles', async () => {
  const agent = startAgent({ baseUrl: server.baseUrl });
  const refusal = { status: 400, error: 'Bad request' };
  server.play([{ toolCalls: [bash("printf 'Blue%s' print.")] }, ...Array(4).fill(refusal), { text: 'Done.' }]);
  await agent.run('Look.');
  server.play(({ messages }) => (JSON.stringify(messages).includes('Blueprint.') ? refusal : { text: 'Gladly.' }));
  await agent.run('Go on.');
  const answers = messagesOf(agent.history()).filter(({ stopReason }) => stopReason === 'stop');
  expect(answers).toMatchObject([
    { content: [{ text: 'Done.' }] },
    { content: [{ text: 'Gladly.' }], leftOut: [{ source: 'result', text: 'Blueprint.' }] },
  ]);
  expect(answers[0]).not.toHaveProperty('leftOut');
});

it('shows the beginning of an answer that a filter breaks off only once, however many attempts follow', async () => {
  const agent = startAgent({ baseUrl: server.baseUrl });
  server.play(({ messages }) => {
    const isRefused = JSON.stringify(messages).includes('4 4 4');
    if (isRefused) return { text: 'I will', finishReason: 'content_filter' };
    return messages.length === 2 ? { toolCalls: [bash('echo 4 $((2+2)) 4'), bash('echo 5')] } : { text: 'Done.' };
  });
  await agent.run('Look.');
  const answers = messagesOf(agent.history()).filter(({ role }) => role === 'assistant');
  expect(answers.map(({ stopReason }) => stopReason)).toEqual(['tool_use', 'error', 'stop']);
});

it('asks again when the model says nothing, and then says so', async () => {
  const agent = startAgent({ baseUrl: server.baseUrl });
  server.play([{ toolCalls: [bash('true')] }, { text: ' ' }, { text: '' }]);
  await agent.run('Look.');
  expect(server.requests).toHaveLength(3);
  expect(messagesOf(agent.history()).at(-1)).toMatchObject({ errorMessage: 'The model gave no answer' });
});

it('gives up when calls are cut again and again, though the server takes them for complete', async () => {
  const agent = startAgent({ baseUrl: server.baseUrl });
  server.play(() => ({ toolCalls: [{ name: 'write', arguments: '{"path": "a.md", "content": "It be' }] }));
  await agent.run('Write a long report.');
  expect(server.requests).toHaveLength(3);
  expect(messagesOf(agent.history()).slice(-2)).toMatchObject([
    { stopReason: 'length' },
    { content: [{ text: expect.stringContaining('smaller pieces') }] },
  ]);
});

it('says at once that a service answers no earlier than tomorrow', async () => {
  const agent = startAgent({ baseUrl: server.baseUrl });
  server.play([{ status: 429, error: 'Daily limit reached', retryAfter: 40_000 }, { text: 'Here.' }]);
  await agent.run('Are you there?');
  expect(messagesOf(agent.history()).at(-1)).toMatchObject({ errorMessage: expect.stringContaining('Daily limit') });
});

it('waits for a model as long as its server is loading it', async () => {
  const agent = startAgent({ baseUrl: server.baseUrl });
  const loading = { status: 503, error: 'Loading model', retryAfter: 0 };
  server.play([...Array(6).fill(loading), { text: 'Here.' }]);
  const lines = await agent.run('Are you there?');
  expect(lastText(agent)).toMatchObject([{ text: 'Here.' }]);
  expect(lines.filter(({ type }) => type === 'auto_retry_start')).toMatchObject([
    { errorMessage: expect.stringMatching(/^The model is still loading/) },
  ]);
});

/*
 * Drives a running host through its HTTP API and checks how conversations, their agents and their
 * workspaces behave, while a model server gives the replies that a test has scripted. A test
 * usually sets these with `server.play`, opens a conversation, speaks, waits for `settled`, and
 * then compares the snapshot, the events or the requests that reached the model server. The model
 * server is shared, and so is one host. Tests that kill, stop or reconfigure a host start one of
 * their own. Because the script is shared state, the tests have to run one after another.
 */
import { randomUUID } from 'node:crypto';
import { existsSync, readdirSync, readFileSync, truncateSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { isDeepStrictEqual } from 'node:util';
import { afterAll, beforeAll, beforeEach, expect, test } from 'vitest';
import { processExited } from '../../node/process-existence.ts';
import { type ModelServer, startModelServer } from '../model-server/model-server.ts';
import {
  call,
  createConversation,
  creation,
  openConversation,
  spoken,
  succeed,
  useModel,
} from '../support/conversations.ts';
import { eventually, startHost, type TestHost } from '../support/host.ts';
import { pngOf } from '../support/png.ts';

let server: ModelServer;
let host: TestHost;

/**
 * Given the home of an earlier host, the new one works on the same data, which is how the restart
 * tests carry a conversation over. The model is registered before readiness is awaited, and
 * declares image input because the test about photos needs it.
 */
async function startReadyHost(home?: string): Promise<TestHost> {
  const started = await startHost(home === undefined ? {} : { home });
  useModel(started, server.baseUrl, { input: ['text', 'image'] });
  await started.isReady();
  return started;
}

beforeAll(async () => {
  // The model server comes first, since `startReadyHost` reads its address.
  server = await startModelServer([]);
  host = await startReadyHost();
});
beforeEach(() => server.play([]));
afterAll(() => server.close());

test('an answer streams to every window, and is still there after the host was killed', async () => {
  // At 0.01 pieces per second, the next piece is due after 100 seconds, so the answer stands still
  // after its first words until `hurry` releases the rest. Its 30 characters in pieces of 4 make 8
  // pieces.
  server.play([{ text: 'Two thousand vehicles an hour.', pieceLength: 4, piecesPerSecond: 0.01 }]);
  const killed = await startReadyHost();
  const talk = await openConversation(killed);
  expect(await talk.say('How many?')).toMatchObject({ success: true, delivery: 'accepted' });
  const updates = () => talk.events().filter(({ type }) => type === 'message_update').length;
  await eventually('the first words', () => updates() > 0);
  server.hurry();
  await talk.settled();
  // More than one update shows that the text came in parts and not as a single finished message.
  expect(updates()).toBeGreaterThan(1);
  const expected = ['user: How many?', 'assistant: Two thousand vehicles an hour.'];
  expect(spoken(await talk.snapshot())).toEqual(expected);

  // SIGKILL gives the host no chance to save anything on its way out, so whatever the next host
  // shows had been written before.
  killed.process.kill('SIGKILL');
  await killed.ended();
  const restarted = await startReadyHost(killed.home);
  // The snapshot is read before the conversation is activated again, so it can't come from a new
  // agent.
  expect(spoken(await succeed(restarted, 'GET', `${talk.path}/snapshot`))).toEqual(expected);

  // The agent is a process of its own and may outlive its host for a moment. The refusal below is
  // about an agent that has really gone, but whose end no host has seen.
  await eventually('the end of the agent', () => processExited(talk.pid));
  // Nobody confirmed the agent's end, so the workspace opens only after its remaining processes have been checked.
  expect((await call(restarted, 'POST', `${talk.path}/activate`, {})).body.code).toBe('process_stop_unconfirmed');
  const workspace = `/api/workspaces/${talk.workspaceId}`;
  // The recovery request has to name the generation that the diagnostics report, so this is read
  // first.
  const { generation } = await succeed(restarted, 'GET', `${workspace}/runtime-diagnostics`);
  await succeed(restarted, 'POST', `${workspace}/runtime-recovery`, { generation, action: 'recheck' });
  await openConversation(restarted, talk);
});

test("a creation repeated after a restart returns the same conversation, and its id can't create another", async () => {
  const first = await startReadyHost();
  // The same object is sent to both hosts, so the repeated request carries the same ids as the
  // first.
  const request = creation();
  const created = await succeed(first, 'POST', '/api/conversations', request);
  await first.stop();
  const second = await startReadyHost(first.home);
  expect(await succeed(second, 'POST', '/api/conversations', request)).toEqual(created);
  // Same ids but another name: this is no repetition, and it must be refused instead of being
  // answered with the first conversation.
  const other = await call(second, 'POST', '/api/conversations', { ...request, name: 'Junction 13' });
  expect([other.status, other.body.code]).toEqual([409, 'workspace_revision_conflict']);
  // Neither the repetition nor the refused request may leave a second folder behind.
  expect(readdirSync(join(first.home, 'data/scenario'))).toHaveLength(1);
});

test("a message that is sent twice arrives once, and its id can't be used for another", async () => {
  server.play([{ text: 'Yes.' }]);
  const talk = await openConversation(host);
  const clientCommandId = randomUUID();
  // Both copies are under way at the same time, so the second can't rely on the first being
  // finished. It still has to get an equal answer.
  const answers = await Promise.all([1, 2].map(() => talk.say('Again?', { clientCommandId })));
  expect(answers[1]).toEqual(answers[0]);
  await talk.settled();
  expect(await talk.say('Something else', { clientCommandId })).toMatchObject({
    success: false,
    code: 'command_conflict',
  });
  expect(spoken(await talk.snapshot())).toEqual(['user: Again?', 'assistant: Yes.']);
});

test('two steering messages with the same text keep their own attachments', async () => {
  // The loop keeps the tool running until a file named `sent` appears in the conversation's
  // directory. Both steering messages therefore arrive in the middle of the turn, and the test
  // decides when it goes on.
  server.play([
    { text: 'Working', toolCalls: [{ name: 'bash', arguments: { command: 'until [ -e sent ]; do sleep 0.1; done' } }] },
    { text: 'Done.' },
  ]);
  const talk = await openConversation(host);
  const first = [await talk.attach('north.csv')];
  const second = [await talk.attach('south.csv')];
  await talk.say('Begin');
  await eventually('the tool runs', () => talk.events().some(({ type }) => type === 'tool_execution_start'));
  // Awaiting the first message before sending the second fixes their order, which the comparison
  // at the end depends on.
  await talk.rpc({ type: 'steer', message: 'And this', attachmentIds: first });
  await talk.rpc({ type: 'steer', message: 'And this', attachmentIds: second });
  writeFileSync(join(talk.directory, 'sent'), '');
  await talk.settled();
  // With the conversation closed, the attachments have to be found without a running agent.
  await succeed(host, 'POST', `${talk.path}/close`, {});
  const { snapshot } = await talk.snapshot();
  // Entries without a message or without attachments drop out, and the others keep their order.
  const attached = snapshot.entries.flatMap(({ message }: { message?: { attachmentIds?: string[] } }) =>
    message?.attachmentIds ? [message.attachmentIds] : [],
  );
  // The texts are equal, so a mix-up would show in the attachments alone: each message must have
  // exactly its own one, in the order of sending.
  expect(attached).toEqual([first, second]);
});

test('a message to a conversation that is just moving, and one to its new neighbour, both arrive', async () => {
  const [moving, neighbour] = [await createConversation(host), await createConversation(host)];
  const large = join(moving.directory, '.brelk/conversations', moving.id, 'large');
  writeFileSync(large, '');
  // Extends the empty file to 100,000,000 bytes without writing them, which gives the move enough
  // to copy for the requests below to arrive meanwhile.
  truncateSync(large, 100_000_000);
  // Not awaited here, because the activations have to overlap with it. `await move` further down
  // makes the test fail if the move itself did.
  const move = succeed(host, 'POST', `/api/conversations/${moving.id}/move`, { target: neighbour.workspaceId });
  const copies = join(neighbour.directory, '.brelk', `moving-${moving.id}`);
  // The folder `moving-<id>` in the target workspace is the sign that copying has begun. Without
  // this wait, the activations could come before the move.
  await eventually('the move copies its files', () => existsSync(copies));
  const activate = ({ id }: { id: string }) => call(host, 'POST', `/api/conversations/${id}/activate`, {});
  const opened = await Promise.all([moving, neighbour].map(activate));
  expect(opened).toMatchObject([{ status: 200 }, { status: 200 }]);
  await move;
  expect(await activate(moving)).toMatchObject({ status: 200 });
});

test('closing a conversation ends what its agent started', async () => {
  // `wait` keeps the shell, and with it the tool call, running as long as the `sleep`, so the
  // conversation stays busy.
  server.play([{ toolCalls: [{ name: 'bash', arguments: { command: 'sleep 600 & echo $! > pid; wait' } }] }]);
  const talk = await openConversation(host);
  await talk.say('Wait');
  const file = join(talk.directory, 'pid');
  // The shell creates the file before `echo` fills it. An empty file gives `Number('')`, which is
  // 0, so it counts as "not yet", just like a missing one.
  const pid = await eventually('the command runs', () => (existsSync(file) ? Number(readFileSync(file, 'utf8')) : 0));
  expect(await call(host, 'POST', `${talk.path}/close`, {})).toMatchObject({
    status: 409,
    body: { code: 'workspace_busy' },
  });
  await succeed(host, 'POST', `${talk.path}/close`, { stopCurrent: true });
  expect([pid, talk.pid].map(processExited)).toEqual([true, true]);
});

test('a program that an agent left running ends only when the user agrees, whatever else is done', async () => {
  // The `&` applies to the whole `cd / && sleep 600`, so `echo` still writes `pid` into the
  // conversation's directory while the program runs in `/`. Its working directory thus gives no
  // hint of the workspace it belongs to. Without a `wait`, the tool call returns and the turn
  // ends.
  server.play([
    { toolCalls: [{ name: 'bash', arguments: { command: 'cd / && sleep 600 & echo $! > pid' } }] },
    { text: 'It runs.' },
  ]);
  const talk = await openConversation(host);
  await talk.say('Simulate');
  await talk.settled();
  const pid = Number(readFileSync(join(talk.directory, 'pid'), 'utf8'));
  // The list of background commands may lag behind the end of the turn, so it is polled.
  await eventually('the conversation shows it', async () =>
    isDeepStrictEqual((await talk.snapshot()).runtime.backgroundCommands, ['sleep 600']),
  );

  const { revision, defaultsRevision } = await succeed(host, 'GET', `/api/workspaces/${talk.workspaceId}`);
  const workspace = { kind: 'existing', workspaceId: talk.workspaceId, expectedRevision: revision, defaultsRevision };
  const other = await createConversation(host, { workspace });
  const elsewhere = await createConversation(host);
  // Creating `other` in this workspace has raised its revision by one: if 4 was read above, 5 is
  // expected now. The same confirmation is used again after the refusals, so they must not have
  // changed the revision.
  const confirmation = { confirm: true, requestId: randomUUID(), expectedRevision: revision + 1 };
  // Every one of these would need the workspace that the program still occupies, whether to run,
  // close, move or delete something. None of them asks for the program to be stopped.
  const ways = [
    ['POST', `/api/conversations/${other.id}/activate`, {}],
    ['POST', `${talk.path}/close`, {}],
    ['POST', `${talk.path}/move`, { target: 'standalone' }],
    ['POST', `/api/conversations/${elsewhere.id}/move`, { target: talk.workspaceId }],
    ['DELETE', talk.path, confirmation],
    ['POST', `/api/workspaces/${talk.workspaceId}/delete`, confirmation],
  ] as const;
  for (const [method, path, body] of ways) {
    // `isBusy: false` beside a command tells a finished turn with a leftover program from a turn
    // that is still running. The path is passed as the message, so a failure names the request.
    expect(await call(host, method, path, body), path).toMatchObject({
      status: 409,
      body: { code: 'workspace_busy', work: [{ conversationId: talk.id, isBusy: false, commands: ['sleep 600'] }] },
    });
  }
  // Another conversation of the same workspace can go without it.
  await succeed(host, 'DELETE', `/api/conversations/${other.id}`, confirmation);
  // Neither the refusals nor the deletion of the neighbour may have touched the program or its
  // agent.
  expect([pid, talk.pid].map(processExited)).toEqual([false, false]);
  // `stopCurrent` is the user's consent, and the answer lists what was ended because of it.
  const answer = await succeed(host, 'POST', `${talk.path}/close`, { stopCurrent: true });
  expect(answer).toEqual({ closed: true, endedCommands: ['sleep 600'] });
  expect([pid, talk.pid].map(processExited)).toEqual([true, true]);
});

test('only one conversation of a workspace runs at a time, and nobody is interrupted without being asked', async () => {
  // An endless reply keeps the first conversation busy until something stops it.
  server.play([{ text: 'On and on. ', piecesPerSecond: 20, isEndless: true }]);
  const first = await openConversation(host);
  await first.say('Begin');
  const { revision, defaultsRevision } = await succeed(host, 'GET', `/api/workspaces/${first.workspaceId}`);
  const workspace = { kind: 'existing', workspaceId: first.workspaceId, expectedRevision: revision, defaultsRevision };
  const second = await createConversation(host, { workspace });
  expect(second.directory).toBe(first.directory);

  const activate = `/api/conversations/${second.id}/activate`;
  // The refusal names the conversation and the session that are in the way, so a client can ask
  // about them.
  expect(await call(host, 'POST', activate, {})).toMatchObject({
    status: 409,
    body: { code: 'workspace_busy', conversationId: first.id, liveSessionId: first.sessionId },
  });
  const { runtime } = await succeed(host, 'POST', activate, { stopCurrent: true });
  // Waits for three matching frames and drops the earliest. The two that remain must be the
  // closing of the first session and then the creation of the second, in this order.
  const changes = await eventually('both changes are told', () => {
    const frames = first.frames.filter(({ type }) => /^live_session_(created|closed)$/.test(type));
    return frames.length >= 3 && frames.slice(1);
  });
  expect(changes).toMatchObject([
    { type: 'live_session_closed', sessionId: first.sessionId, reason: 'explicit_switch' },
    { type: 'live_session_created', session: { id: runtime.id, conversationId: second.id } },
  ]);
});

test('a model that is added meanwhile can be used by the same agent', async () => {
  // A function answers however many requests come, so the script can't run out.
  server.play(() => ({ text: 'Hello.' }));
  const talk = await openConversation(host);
  const { data } = await talk.rpc({ type: 'add_local_model', baseUrl: server.baseUrl, modelId: 'second' });
  expect(await talk.rpc({ type: 'set_model', model: data.model.reference })).toMatchObject({ success: true });
  await talk.say('Who are you?');
  await talk.settled();
  expect(server.requests.at(-1)?.model).toBe('second');
  // The unchanged process id shows that the agent took the new model without a restart.
  expect((await talk.snapshot()).runtime).toMatchObject({ pid: talk.pid, modelSpec: data.model.reference });
});

test('a conversation whose model was deleted opens, says so, and goes on with another one', async () => {
  server.play([{ text: 'Good morning.' }]);
  const started = await startReadyHost();
  const talk = await openConversation(started);
  await talk.say('Hello');
  await talk.settled();
  await succeed(started, 'POST', `${talk.path}/close`, { stopRunning: false });

  // From here on the configuration offers `another`, and the model that the conversation has used
  // is no longer available.
  useModel(started, server.baseUrl, { id: 'another' });
  const reopened = await openConversation(started, talk);
  expect(await reopened.say('Are you there?')).toMatchObject({
    success: false,
    error: expect.stringContaining('test/scripted is not available'),
  });
  // The conversation keeps the name of its missing model. It isn't switched to another one
  // silently.
  expect((await reopened.snapshot()).conversation.modelSpec).toBe('test/scripted');
  server.play([{ text: 'I am.' }]);
  expect(await reopened.rpc({ type: 'set_model', model: 'test/another' })).toMatchObject({ success: true });
  await reopened.say('Are you there?');
  await reopened.settled();
  // The first two entries are the greeting and its answer. The refused message must have left
  // none, or the question would appear twice.
  expect(spoken(await reopened.snapshot()).slice(2)).toEqual(['user: Are you there?', 'assistant: I am.']);
});

test('the agent sees as many photos of a message as fit, no other kind of picture, and the names of all', async () => {
  server.play([{ text: 'A junction.' }]);
  const talk = await openConversation(host);
  const photo = pngOf(9, 9, 3_000_000);
  // All three claim an image type, but the drawing is no picture that a model can read. The two
  // photos are the same PNG data, one of them under a JPEG name.
  const attachmentIds = [
    await talk.attach('plan.dxf', '0\nSECTION\n2\nHEADER\n', 'image/vnd.dxf'),
    await talk.attach('day.jpg', photo, 'image/jpeg'),
    await talk.attach('night.png', photo, 'image/png'),
  ];
  await talk.say('What is this?', { attachmentIds });
  await talk.settled();
  const sent = JSON.stringify(server.requests.at(-1)?.messages.at(-1)?.content);
  // Picks the media type out of every data URL. A single match means that one photo was sent and
  // the other didn't fit beside it.
  expect(sent.match(/data:[^;]*/g)).toEqual(['data:image/png']);
  expect(sent).toMatch(/plan\.dxf.*day\.jpg.*night\.png/);
});

test.each([
  ['one after another', 1],
  ['all at once', 10],
])('a model with a small window reads ten large tables, %s', async (_how, together) => {
  const calls = Array.from({ length: 10 }, (_, index) => ({ name: 'read', arguments: { path: `${index}.csv` } }));
  // Plays a model that enforces its limits. At 1.7 characters per token, 8,192 tokens are about
  // 13,926 characters of JSON, and anything longer is refused.
  server.play(({ messages, tools, max_tokens }) => {
    if (!Number.isInteger(max_tokens)) return { status: 400, error: 'max_tokens: not an integer' };
    // The number of tokens in a table full of numbers.
    if (JSON.stringify([messages, tools]).length / 1.7 > 8_192) {
      return { status: 400, error: 'The request exceeds the context window' };
    }
    // A request without tools asks for a summary. It is answered before `calls` is touched, so
    // that no table gets lost. `splice` removes what it hands out: one call at a time gives ten
    // rounds, ten at once give a single one.
    if (!tools) return { text: 'The tables so far hold counts.' };
    return calls.length > 0 ? { toolCalls: calls.splice(0, together) } : { text: 'All read.' };
  });
  const small = await startHost();
  useModel(small, server.baseUrl, { contextWindow: 8_192, maxTokens: 4_096 });
  await small.isReady();
  const talk = await openConversation(small);
  // The first row is `0,12.5,10.25,0.00,881`. The 2,500 rows come to about 61,000 characters, so
  // one table alone is more than four times what the window holds.
  const table = Array.from({ length: 2_500 }, (_, row) => `${row},12.5,1${row % 7}.25,0.0${row % 9},881`).join('\n');
  // Has to run before the message is sent, because the model's replies empty `calls`.
  for (const { arguments: input } of calls) writeFileSync(join(talk.directory, input.path), table);
  await talk.say('Read all tables.');
  await talk.settled();
  expect(spoken(await talk.snapshot()).at(-1)).toBe('assistant: All read.');
  // A shortened table must end with a complete row, here recognised by its last value 881,
  // followed by the offset at which reading can go on.
  expect(JSON.stringify(server.requests.at(-1))).toMatch(
    /881\\n\\n\[The file goes on; .* Continue with offset \d+\.\]/,
  );
});

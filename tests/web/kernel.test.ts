/*
 * Drives several workbench windows against one running host and checks that they agree on what a
 * conversation contains. A model server plays replies that each test scripts beforehand, so every
 * run has a known transcript. Prompts, answers to questions and cancellations go in through kernel
 * commands, and the tests then poll the kernel stores or the lines from read until the windows
 * have caught up. The host and the model server are shared by the whole file, so a test must
 * script its replies before it sends the prompt that uses them.
 */
import { existsSync, renameSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { beforeAll, expect, test } from 'vitest';
import type { ModelServer } from '../model-server/model-server.ts';
import { createConversation, useModel } from '../support/conversations.ts';
import { eventually, startHost, type TestHost } from '../support/host.ts';
import { startScriptedHost } from '../support/scripted-host.ts';
import { openWorkbench } from '../support/workbench.ts';

let host: TestHost;
let server: ModelServer;

beforeAll(async () => {
  ({ host, server } = await startScriptedHost());
});

/** Opens a window with a new conversation whose agent is running. */
async function startConversation(on = host) {
  const { id, directory } = await createConversation(on);
  const page = openWorkbench(on);
  await page.show(id);
  await page.kernel.commands.session.activate(id);
  // Resolves without waiting for the answer, which is why tests can send more prompts, or open
  // windows, while the run goes on.
  const say = (message: string) => page.kernel.commands.agent.sendPrompt({ sessionId: id, message });
  return { id, directory, page, say, read: () => page.read(id) };
}

test('windows that open in the middle of a run show everything exactly once', async () => {
  const words = Array.from({ length: 120 }, (_, index) => `word ${index}`).join('\n ');
  const faults: string[] = [];
  const speed = { pieceLength: 5, piecesPerSecond: 150 };
  // The background sleep outlives the command by far. The run can only reach its second reply in
  // time if the tool returns at "done" instead of waiting for that process.
  server.play([
    {
      reasoning: words,
      text: words,
      toolCalls: [{ name: 'bash', arguments: { command: 'sleep 600 & sleep 0.3; echo done' } }],
      ...speed,
    },
    { text: words, ...speed },
  ]);
  const expected = ['user: Count', `thoughts: ${words}`, `assistant: ${words}`, 'bash: done', `assistant: ${words}`];
  const { id, page, say, read } = await startConversation();
  await say('Count');

  const later: ReturnType<typeof openWorkbench>[] = [];
  const isRunning = () => page.kernel.stores.session.isStreaming(id);
  // Without this wait the loop below could find no run yet and end before opening a single window.
  await eventually('the run', isRunning);
  while (isRunning()) {
    const length = read().join('').length;
    const window = openWorkbench(host);
    later.push(window);
    await window.show(id);
    // Checks every intermediate state, not just the last. What a window shows must be a beginning
    // of the expected transcript, so a repeated "user: Count" or a skipped piece is recorded,
    // while a text that is merely incomplete passes. Faults are collected here and asserted after
    // the run.
    window.kernel.stores.conversation.subscribe(() => {
      const shown = window.read(id).join('\n');
      if (!expected.join('\n').startsWith(shown)) faults.push(shown);
    });
    // Spaces the windows out by more than 200 characters of progress, so that they open during the
    // thoughts, the answer and the tool call alike. The second condition ends the wait when the
    // run finishes with less than that left.
    await eventually('more of the run', () => read().join('').length > length + 200 || !isRunning());
  }
  expect(read()).toEqual(expected);
  // A busy machine opens fewer of them in the time of the run.
  expect(later.length).toBeGreaterThan(1);
  for (const window of later) {
    await window.idle(id);
    expect(window.read(id)).toEqual(expected);
  }
  expect(faults).toEqual([]);
});

test('a question that was answered or cancelled in one window disappears from the other', async () => {
  const options = [{ label: 'North', description: 'the old town' }];
  const ask = { name: 'brelk_ask_user', arguments: { question: 'Which side?', options } };
  // One question to be answered and an identical one to be cancelled. Only their ids tell them
  // apart.
  server.play([{ toolCalls: [ask] }, { toolCalls: [ask] }]);
  const { id, page, say } = await startConversation();
  const other = openWorkbench(host);
  await other.show(id);
  await say('Ask me');
  const questionIn = ({ kernel }: typeof page) => kernel.stores.extensionUi.get().current?.request;
  // Yields the last operand, so this is the request as the other window holds it. Its id is then
  // used to answer from the first window.
  const first = await eventually('the question in both', () => questionIn(page) && questionIn(other));
  const response = { value: 'North — the old town' };
  await page.kernel.commands.extensionUi.respond({ sessionId: id, id: first.id, response });
  // The id comparison alone would also hold while no question is shown, because undefined differs
  // from the first id. The second operand demands that a new one has arrived.
  await eventually('the next question', () => questionIn(other)?.id !== first.id && questionIn(other));
  await page.kernel.commands.agent.abort(id);
  await eventually('no question', () => !questionIn(page) && !questionIn(other));
});

test('questions can be answered and runs be stopped although the folder was renamed', async () => {
  const ask = { name: 'brelk_ask_user', arguments: { question: 'Which side?' } };
  server.play([{ toolCalls: [ask] }, { toolCalls: [ask] }]);
  const { id, directory, page, say } = await startConversation();
  await say('Ask me');
  const question = () => page.kernel.stores.extensionUi.get().current?.request;
  const first = await eventually('the question', question);
  // Renamed while the question is open, so the answer, the next question and the abort all happen
  // with the old path gone.
  renameSync(directory, `${directory}-2026`);
  await page.kernel.commands.extensionUi.respond({ sessionId: id, id: first.id, response: { value: 'North' } });
  await eventually('the next question', () => question()?.id !== first.id && question());
  await page.kernel.commands.agent.abort(id);
  await eventually('the end of the run', () => !question() && !page.kernel.stores.session.isStreaming(id));
  // Nothing along the way may have created the folder again under its old name.
  expect(existsSync(directory)).toBe(false);
});

test('a file attached to a message appears in every window, even if the message steers a run', async () => {
  // Keeps the run busy until a file named "go" appears in the conversation's folder, so the
  // message below is certain to steer a run in progress.
  const command = 'until [ -e go ]; do sleep 0.05; done';
  server.play([{ toolCalls: [{ name: 'bash', arguments: { command } }] }, { text: 'Good.' }]);
  const { id, directory, page, say } = await startConversation();
  const other = openWorkbench(host);
  await other.show(id);
  // Loads the list before the upload, so the file can't be in it yet and has to reach this window
  // later.
  await other.kernel.commands.session.listAttachments(id);
  const { agent, session } = page.kernel.commands;
  const file = new File(['a,b'], 'counts.csv', { type: 'text/csv' });
  const { id: attachment } = await session.uploadAttachment({ sessionId: id, file, source: 'picker' });
  await say('Wait');
  await agent.steer({ sessionId: id, message: 'Look at this', attachmentIds: [attachment] });
  writeFileSync(join(directory, 'go'), '');
  for (const { kernel } of [page, other]) {
    const { conversation, session } = kernel.stores;
    // Joining the ids also catches duplicates: one attachment gives "a", the same one attached
    // twice would give "a,a" and never match.
    const attached = () =>
      conversation.find(id)?.snapshotEntries.flatMap(({ message }) => message?.attachmentIds ?? []);
    await eventually('the message with its file', () => attached()?.join() === attachment);
    await eventually('the file', () => session.get().attachmentsBySession[id]?.[attachment]);
  }
});

test('a conversation that was moved in one window has its files in the new place in the other one too', async () => {
  const [{ id }, { workspaceId, directory }] = [await createConversation(host), await createConversation(host)];
  const [page, other] = [openWorkbench(host), openWorkbench(host)];
  for (const window of [page, other]) await window.show(id);
  await page.kernel.commands.session.moveConversation(id, { target: workspaceId });
  await other.kernel.commands.session.list();
  for (const { kernel } of [page, other]) {
    expect(kernel.stores.session.find(id)).toMatchObject({ workspaceId, cwd: directory });
  }
});

test('a conversation that was deleted in one window closes in the other', async () => {
  const [{ id, manifest }, { id: kept }] = [await createConversation(host), await createConversation(host)];
  const [page, other] = [openWorkbench(host), openWorkbench(host)];
  // The conversation to be deleted is shown last, so it is the one open in this window when it
  // goes.
  for (const shown of [kept, id]) await other.show(shown);
  await other.kernel.commands.session.list();
  await page.kernel.commands.session.deleteConversation(id, {
    confirm: true,
    requestId: 'r',
    expectedRevision: manifest.revision,
  });
  await other.kernel.commands.session.list();
  const { session } = other.kernel.stores;
  // The deleted conversation is gone, the other is still listed, and the window has nothing active
  // rather than jumping to the one that is left.
  expect([session.find(id), session.find(kept)?.id, session.get().activeSessionId]).toEqual([undefined, kept, null]);
});

test('prompts waiting for a busy agent reach it once each, in order, and without cancelled ones', async () => {
  const answer = { text: 'Yes.', pieceLength: 1, piecesPerSecond: 20 };
  // The first answer stops after "Y" until the server is told to hurry, which keeps the agent busy
  // while prompts queue up. Five answers are scripted for six prompts, since the cancelled one
  // must not use any.
  server.play([{ ...answer, heldAfter: 1 }, answer, answer, answer, answer]);
  const { id, page, say, read } = await startConversation();
  const queued = () => page.kernel.stores.conversation.find(id)?.live.queued ?? [];
  const cancel = (message: string) => {
    const clientCommandId = queued().find((prompt) => prompt.message === message)?.clientCommandId ?? '';
    page.kernel.dispatch({ type: 'conversation/queueItemRemoved', sessionId: id, clientCommandId });
  };
  await say('first');
  await eventually('the beginning of an answer', () => read().at(-1) === 'assistant: Y');
  // The repeated "again" is deliberate: both must arrive, so prompts can't be told apart by their
  // text.
  for (const message of ['again', 'again', 'cancelled', 'on its way', 'last']) await say(message);
  cancel('cancelled');
  server.hurry();
  // Waits for the gap between two runs. Six lines are three prompts with their answers ("first",
  // "again", "again"), and "on its way" heads the queue while nothing is streaming.
  await new Promise((resolve) => {
    page.kernel.stores.session.subscribe(({ streamingBySession }) => {
      const isDue = read().length === 6 && queued()[0]?.message === 'on its way';
      if (isDue && !streamingBySession[id]) setImmediate(resolve);
    });
  });
  // Its request has already been sent. It can't be cancelled any more, and must not take the next one with it.
  cancel('on its way');
  await eventually(
    'the last answer',
    () => read().at(-2) === 'user: last' && !page.kernel.stores.session.isStreaming(id),
  );

  const expected = ['first', 'again', 'again', 'on its way', 'last'].flatMap((text) => [
    `user: ${text}`,
    'assistant: Yes.',
  ]);
  expect(read()).toEqual(expected);
  // A window that saw none of the queueing must show the same ten lines.
  const fresh = openWorkbench(host);
  await fresh.show(id);
  expect(fresh.read(id)).toEqual(expected);
});

test('a window reconnects to a host that was killed in the middle of a run, and shows what is left of it', async () => {
  // This test kills its host, so it starts one of its own and leaves the shared one to the others.
  const doomed = await startHost();
  useModel(doomed, server.baseUrl);
  await doomed.isReady();
  server.play([{ text: 'An endless story. ', isEndless: true, piecesPerSecond: 50 }]);
  const { id, page, say, read } = await startConversation(doomed);
  await say('Tell me');
  await eventually('an answer', () => (read()[1]?.length ?? 0) > 100);
  // The first answer never ends, so this prompt is still waiting when the host dies.
  await say('And then?');

  doomed.process.kill('SIGKILL');
  // The new host uses the same home directory, so the old process must be gone before it starts.
  await doomed.ended();
  const restarted = await startHost({ home: doomed.home });
  page.moveTo(restarted);
  const fresh = openWorkbench(restarted);
  await fresh.show(id);
  await eventually('the prompt that waited', () => page.returned.length > 0);
  await eventually('the same in both windows', () => read().join() === fresh.read(id).join());
  expect(read()[0]).toBe('user: Tell me');
  expect(page.kernel.stores.session.isStreaming(id)).toBe(false);
  // The waiting prompt is handed back exactly once instead of being lost or sent again.
  expect(page.returned.map(({ message }) => message)).toEqual(['And then?']);
});

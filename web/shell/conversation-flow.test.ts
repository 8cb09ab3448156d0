/*
 * Runs the conversation flow on a real browser kernel whose transport is faked. The fake
 * subscription never delivers an event, so state changes come only from the tests' own dispatches
 * and from what the http function answers. Each test shapes those answers to imitate one
 * situation, such as a refusal or a failed load, then checks the kernel's stores or the notices. A
 * notice is ended by sending the same text again with true as its second argument.
 */
import { expect, test } from 'vitest';
import type { WorkspaceIndex } from '../../contracts/workspace-index.ts';
import { createBrowserKernel } from '../runtime/browser-kernel.ts';
import { createConversationFlow } from './conversation-flow.ts';

test('a page that has shown many histories keeps the latest ones and those of running conversations', async () => {
  const entry = { message: { role: 'user', content: 'Count' } };
  const kernel = createBrowserKernel({
    transport: { subscribe: () => () => {} },
    async http(path) {
      // Takes the id from the path, so that one function serves every conversation:
      // "conversations/c7/snapshot" gives "c7". Only "running" gets a runtime.
      const [, id] = /conversations\/(\w+)\/snapshot/.exec(path) ?? [];
      const runtime = id === 'running' ? { id: 'live', conversationId: id, workspaceId: 'ws' } : null;
      const workspace = { id: 'ws', revision: 1, path: '/roads' };
      return Response.json({ workspace, conversation: { id }, runtime, snapshot: { entries: [entry] } });
    },
  });
  const flow = createConversationFlow({ kernel, notify() {}, ask: async () => false });
  const ids = ['running', ...Array.from({ length: 40 }, (_, index) => `c${index}`)];
  // Visits c0 a second time at the end, so it counts as recent although it was among the first to
  // load.
  for (const id of [...ids, 'c0']) {
    kernel.dispatch({ type: 'session/created', session: { id, liveSessionId: id === 'running' ? 'live' : null } });
    await flow.select(id);
  }
  const known = ids.filter((id) => kernel.stores.conversation.find(id)?.snapshotEntries.length === 1);
  // 41 histories were loaded. The test leaves the exact limit open and only requires that fewer
  // than 20 remain, among them the oldest one, which is kept because its conversation is running.
  expect(known.length).toBeLessThan(20);
  expect(known).toEqual(expect.arrayContaining(['running', 'c0', 'c39']));
});

test('an agent takes messages before its conversation has been loaded again', async () => {
  const kernel = createBrowserKernel({
    transport: { subscribe: () => () => {} },
    async http(path) {
      // This promise never settles. If activate waited for the history, the test would hang here
      // until it timed out.
      if (path.endsWith('/snapshot')) return new Promise(() => {});
      return Response.json({ runtime: { id: 'live', conversationId: 'c', workspaceId: 'ws' } });
    },
  });
  const flow = createConversationFlow({ kernel, notify() {}, ask: async () => false });
  kernel.dispatch({ type: 'session/created', session: { id: 'c', liveSessionId: null } });
  kernel.dispatch({ type: 'session/activated', sessionId: 'c' });
  await flow.activate('c');
  expect(kernel.stores.session.liveSessionId('c')).toBe('live');
});

test('a conversation whose files another program still uses starts by itself once they are free', async () => {
  const refusal = { code: 'writer_busy', error: 'Orbanquel Agent on lab-3 (process 7) is still using this data.' };
  // Holds a single refusal. The first start request pops it, and later ones find the array empty
  // and get the runtime instead.
  const answers = [Response.json(refusal, { status: 409 })];
  const kernel = createBrowserKernel({
    transport: { subscribe: () => () => {} },
    async http(path) {
      if (path.endsWith('/snapshot')) {
        return Response.json({ workspace: { id: 'ws' }, conversation: { id: 'c' }, snapshot: { entries: [] } });
      }
      return answers.pop() ?? Response.json({ runtime: { id: 'live', conversationId: 'c', workspaceId: 'ws' } });
    },
  });
  const notices: [string, boolean | undefined][] = [];
  const notify = (notice: string, isOver?: boolean) => notices.push([notice, isOver]);
  const flow = createConversationFlow({ kernel, notify, ask: async () => false });
  kernel.dispatch({ type: 'session/created', session: { id: 'c', liveSessionId: null } });
  kernel.dispatch({ type: 'session/activated', sessionId: 'c' });
  await flow.activate('c');
  const notice = '“lab-3”上的 Orbanquel Agent（进程 7）仍在使用这些数据。正在自动重试。';
  expect(notices[0]).toEqual([notice, undefined]);
  // The retry runs on its own schedule, so the test polls until the same notice arrives again,
  // marked as over.
  await expect.poll(() => notices.at(-1)).toEqual([notice, true]);
});

test('the end of a long conversation is not taken for all of it when the rest fails to load', async () => {
  const said = (content: string) => ({ message: { role: 'user', content } });
  let failures = 1;
  const kernel = createBrowserKernel({
    transport: { subscribe: () => () => {} },
    async http(path) {
      const isEnd = path.endsWith('part=end');
      // Only requests for the whole history use up the failure, because the check for the end
      // comes first. The first one sees 1 and fails, and the next sees 0 and succeeds.
      if (!isEnd && failures-- > 0) return Response.json({ error: '磁盘正忙' }, { status: 500 });
      // The short answer holds only the last message, and earlierEntries tells the client that one
      // more precedes it.
      const snapshot = isEnd ? { entries: [said('two')], earlierEntries: 1 } : { entries: [said('one'), said('two')] };
      return Response.json({ workspace: { id: 'ws' }, conversation: { id: 'c' }, runtime: null, snapshot });
    },
  });
  const notices: string[] = [];
  const notify = (notice: string, isOver = false) => notices.push(`${notice}${isOver ? ' is over' : ''}`);
  const flow = createConversationFlow({ kernel, notify, ask: async () => false });
  kernel.dispatch({ type: 'session/created', session: { id: 'c', liveSessionId: null } });
  await flow.select('c');
  // Checked without polling, so select must not resolve before the retry has brought both
  // messages, in order and without a second copy of "two".
  expect(kernel.stores.conversation.find('c')?.snapshotEntries).toEqual([said('one'), said('two')]);
  expect(notices.slice(-2)).toEqual(['磁盘正忙', '磁盘正忙 is over']);
});

test('a conversation whose folder was away loads by itself once the folder is back', async () => {
  let isAway = true;
  const kernel = createBrowserKernel({
    transport: { subscribe: () => () => {} },
    async http() {
      if (isAway) return Response.json({ error: 'away', code: 'workspace_missing' }, { status: 404 });
      const snapshot = { entries: [{ message: { role: 'user', content: 'Count' } }] };
      return Response.json({ workspace: { id: 'ws' }, conversation: { id: 'c' }, runtime: null, snapshot });
    },
  });
  const list = () => {
    // While the folder is away, the index still lists the workspace, but with no revision and no
    // conversations.
    const conversations = isAway ? [] : [{ record: { id: 'c' } }];
    const workspace = { id: 'ws', path: '/roads', revision: isAway ? null : 1, conversations };
    kernel.dispatch({
      type: 'session/indexReceived',
      index: { workspaces: [workspace], sources: [] } as unknown as WorkspaceIndex,
    });
  };
  const notices: string[] = [];
  const notify = (notice: string, isOver = false) => notices.push(`${notice}${isOver ? ' is over' : ''}`);
  const flow = createConversationFlow({ kernel, notify, ask: async () => false });
  kernel.dispatch({ type: 'session/created', session: { id: 'c', liveSessionId: null } });
  list();
  await flow.select('c');
  isAway = false;
  // Nothing selects the conversation again after this, so the history can only arrive through the
  // flow's own doing.
  list();
  await expect.poll(() => kernel.stores.conversation.find('c')?.snapshotEntries.length).toBe(1);
  // Matches only the end of the notice, which leaves open whether other text comes before the
  // host's error.
  await expect.poll(() => notices.at(-1)).toMatch(/away is over$/);
});

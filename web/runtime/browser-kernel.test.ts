/*
 * Checks that the kernel reaches the right state in whatever order frames and HTTP answers come
 * in. `openPage` plays the host: it stamps frames and snapshots with a revision and a generation
 * when they are built, not when they are delivered. A test therefore sets the host's order by
 * building and the page's order by delivering. Requests stay open until the test answers them by
 * index, and the outcome is read from the stores.
 */
import { expect, test } from 'vitest';
import type { JsonRecord } from '../../contracts/common.ts';
import { createBrowserKernel } from './browser-kernel.ts';
import { streamedText } from './transcript.ts';
import type { TransportSignal } from './websocket-transport.ts';

/**
 * Runs the kernel with a socket and an HTTP connection whose order the test decides. On one machine the rare orders
 * never happen by themselves.
 */
function openPage() {
  let revision = 0;
  let generation = 'first';
  let receive: (signal: TransportSignal) => void = () => {};
  // In the order in which the kernel sent them. Tests call entries with `?.`, so a request that
  // was never sent is skipped silently and shows only later, as a failed expectation or a timeout.
  const requests: ((answer: JsonRecord | Error) => void)[] = [];
  const { dispatch, stores, commands } = createBrowserKernel({
    transport: {
      subscribe(listener) {
        receive = listener;
        return () => {};
      },
    },
    http: () =>
      new Promise((resolve, reject) => {
        requests.push((answer) => (answer instanceof Error ? reject(answer) : resolve(Response.json(answer))));
      }),
  });
  const runtime = { id: 'live', conversationId: 'conv', workspaceId: 'ws', isStreaming: true };
  const stamped = (frame: JsonRecord) => ({ hostGeneration: generation, revision, ...frame });
  const event = (type: string, more: JsonRecord = {}) => {
    revision += 1;
    return stamped({ type: 'event', sessionId: 'live', event: { type, ...more } });
  };

  return {
    stores,
    dispatch,
    commands,
    requests,
    event,
    piece: (delta: string) => event('message_update', { assistantMessageEvent: { type: 'text_delta', delta } }),
    deliver: (...frames: JsonRecord[]) => {
      for (const message of frames) receive({ kind: 'message', message });
    },
    /** The conversation as the host has it now. */
    snapshot(text: string): JsonRecord {
      return stamped({
        workspace: { id: 'ws', revision: 1, path: '/roads' },
        conversation: { id: 'conv', name: 'Roads' },
        runtime,
        snapshot: {
          schemaVersion: 1,
          entries: [],
          isStreaming: true,
          streamingMessage: { role: 'assistant', content: text },
        },
      });
    },
    connect(host = generation) {
      // Has to run before `generation` is overwritten. A new host counts from 0 again, while a
      // reconnection to the same one goes on counting.
      if (host !== generation) revision = 0;
      generation = host;
      receive({ kind: 'connected' });
      receive({ kind: 'message', message: stamped({ type: 'state', liveSessions: [runtime] }) });
    },
    async show() {
      const snapshot = await commands.session.loadSnapshot('conv');
      // Pass on the loaded object itself: `BroadcastOrder` finds the events kept for a snapshot by
      // the object's identity, and a copy would have none.
      dispatch({ type: 'session/snapshotReceived', sessionId: 'conv', snapshot });
    },
    // Not a plain read, because it delivers an event and so uses up a revision.
    text() {
      // Any event that isn't batched makes the kernel apply what waits for the next frame.
      receive({ kind: 'message', message: event('compaction_end') });
      const { snapshotEntries = [], live } = stores.conversation.find('conv') ?? {};
      return snapshotEntries.map(({ message }) => streamedText(message)).join('|') + (live?.streamingText ?? '');
    },
  };
}

test('a snapshot and the frames around it show each piece once, whichever comes first', async () => {
  const page = openPage();
  page.connect();
  const early = page.piece('one ');
  const late = page.piece('two ');
  page.deliver(early);
  const shown = page.show();
  // Has revision 2, as 'one ' took 1 and 'two ' took 2. Of the events kept while it loads, 'two '
  // is dropped as not newer, and 'three ' with 3 is applied on top.
  const snapshot = page.snapshot('one two ');
  page.deliver(late);
  const after = page.piece('three ');
  page.deliver(after);
  page.requests[0]?.(snapshot);
  await shown;
  expect(page.text()).toBe('one two three ');

  // Here the snapshot overtakes a frame that it already includes.
  const overtaken = page.piece('four ');
  const again = page.show();
  page.requests[1]?.(page.snapshot('one two three four '));
  await again;
  // `text` took revision 4, so 'four ' and the snapshot both have 5. The snapshot then covers
  // everything up to 5, which shuts out 'four ' and lets 'five' through with 6.
  page.deliver(overtaken, page.piece('five'));
  expect(page.text()).toBe('one two three four five');
});

test('a snapshot requested from an earlier connection or host is dropped and requested again', async () => {
  const page = openPage();
  page.connect();
  page.dispatch({ type: 'session/activated', sessionId: 'conv' });
  const before = page.show();
  // This and the straggler have to be built before the second `connect`, or they would carry the
  // new host's generation.
  const stale = page.snapshot('from the host that was killed');
  const straggler = page.piece('from the same');
  page.connect('second');
  expect(page.requests.length).toBe(2);
  page.requests[1]?.(page.snapshot('from the new host'));
  page.requests[0]?.(stale);
  await before;
  // Both pieces have revision 1, because the new host began at 0. Only the generation tells them
  // apart.
  page.deliver(straggler, page.piece('!'));
  expect(page.text()).toBe('from the new host!');
});

test('a conversation whose events outgrew the buffer while it loaded is loaded again after its run', async () => {
  const page = openPage();
  page.connect();
  page.dispatch({ type: 'session/activated', sessionId: 'conv' });
  const first = page.show();
  const snapshot = page.snapshot('');
  // Sends 2,001 events. The buffer holds 2,000, so the last one marks it as overflown, and the
  // snapshot is refused because the events to apply on top of it are incomplete. The text checked
  // below comes from the live frames alone.
  for (let index = 0; index <= 2_000; index += 1) page.deliver(page.piece('.'));
  page.requests[0]?.(snapshot);
  await first;
  expect(page.text()).toBe('.'.repeat(2_001));
  page.deliver(page.event('agent_settled'));
  expect(page.requests.length).toBe(2);
});

test('a conversation whose snapshot fails to load is loaded again', async () => {
  const page = openPage();
  page.connect();
  page.dispatch({ type: 'session/activated', sessionId: 'conv' });
  // Reconnecting is what loads the active conversation; activating it sent no request.
  page.connect();
  page.requests[0]?.(new TypeError('Failed to fetch'));
  await expect.poll(() => page.requests.length).toBe(2);
  page.requests[1]?.(page.snapshot('all of it'));
  await expect.poll(page.text).toBe('all of it');
});

test('a queued prompt that could not be sent says so, and goes first when it is sent again', async () => {
  const page = openPage();
  page.connect();
  for (const message of ['one', 'two']) await page.commands.agent.sendPrompt({ sessionId: 'conv', message });
  const waiting = () => page.stores.conversation.find('conv')?.live.queued ?? [];
  page.deliver(page.event('agent_settled'));
  page.requests[0]?.(new TypeError('Failed to fetch'));
  await expect.poll(() => waiting().map(({ failure }) => failure)).toEqual([expect.any(String), undefined]);
  page.deliver(page.event('agent_settled'));
  // The failed prompt holds up the queue: 'two' isn't sent ahead of it.
  expect(page.requests.length).toBe(1);

  const [{ failure: _, ...prompt } = { message: '', clientCommandId: '' }] = waiting();
  // Under its old `clientCommandId` the prompt replaces its failed self instead of waiting as a
  // second copy, and it is sent without another `agent_settled`.
  page.dispatch({ type: 'conversation/promptQueued', sessionId: 'conv', ...prompt });
  page.requests[1]?.({ success: true });
  await expect.poll(() => waiting().map(({ message }) => message)).toEqual(['two']);
});

test('an answer that began while the connection was lost stays hidden until its beginning has loaded', async () => {
  const page = openPage();
  page.connect();
  page.dispatch({ type: 'session/activated', sessionId: 'conv' });
  page.connect();
  const snapshot = page.snapshot('the beginning ');
  // Built after the snapshot, this piece has revision 1 against 0 and is applied on top. Built
  // before it, the piece would count as included and go missing.
  page.deliver(page.piece('and the end'));
  expect(page.text()).toBe('');
  page.requests[0]?.(snapshot);
  await expect.poll(page.text).toBe('the beginning and the end');
});

test('a prompt that is sent while the conversation loads stays in view', async () => {
  const page = openPage();
  page.connect();
  const shown = page.show();
  const snapshot = page.snapshot('');
  // `BroadcastOrder` keeps a sent prompt with an infinite revision, so it counts as newer than the
  // snapshot that is loading.
  page.dispatch({ type: 'conversation/promptSent', sessionId: 'conv', message: 'Look', earlierCount: 0 });
  page.requests[0]?.(snapshot);
  await shown;
  expect(page.stores.conversation.find('conv')?.live.optimisticPrompt).toEqual({ message: 'Look' });
});

test('an overtaken index closes no conversation that is newer than itself', async () => {
  const page = openPage();
  const workspace = { id: 'ws', name: 'Roads', availability: 'ready', revision: 1, path: '/roads', conversations: [] };
  const entry = { record: { id: 'new', name: 'Parking' } };
  const lists = [page.commands.session.list(), page.commands.session.list()];
  page.requests[1]?.({ workspaces: [{ ...workspace, conversations: [entry] }], sources: [] });
  await lists[1];
  page.dispatch({ type: 'session/created', session: { id: 'new', liveSessionId: null } });
  // The older request is answered last, and its list lacks 'new'. Taken as current, it would close
  // that conversation.
  page.requests[0]?.({ workspaces: [workspace], sources: [] });
  await lists[0];
  expect(page.stores.session.find('new')).toBeDefined();
});

// Each row overrides the defaults in the test, where `error` is set and both lists are empty. In
// these rows people are told only when an error comes with a protected path or a history, so
// `error: null` silences the third.
test.each([
  ['a link to a folder of an earlier version', { protectedPaths: ['/roads'] }, true],
  ['a conversation that could not join its folder', { histories: [{}] }, true],
  ['one of them that is isolated', { protectedPaths: ['/roads'], error: null }, false],
  ['an unreadable file of another program', {}, false],
])('people hear of %s: %j', async (_, source, isTold) => {
  const page = openPage();
  const list = page.commands.session.list();
  page.requests[0]?.({ workspaces: [], sources: [{ protectedPaths: [], histories: [], error: {}, ...source }] });
  await list;
  expect(page.stores.session.get().hasLooseSources).toBe(isTold);
});

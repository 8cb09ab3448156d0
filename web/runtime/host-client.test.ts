/*
 * Runs the host client against a fake host whose state the tests change along the way. Requests
 * and the socket connection land in one list, dispatched actions in another. The tests poll both
 * lists, because the client retries and repeats its health checks on timers.
 */
import { expect, test } from 'vitest';
import type { AppAction } from './actions.ts';
import { createHostClient } from './host-client.ts';

/** A host that reports only its health. It doesn't answer while `dataState` is undefined. */
function createClient(host: { dataState?: string; migration?: object }) {
  const sent: string[] = [];
  const actions: AppAction[] = [];
  const client = createHostClient({
    async fetch(path) {
      if (!host.dataState) throw new TypeError('Failed to fetch');
      // A health check precedes each request, so listing it would bury the paths that the tests
      // compare.
      if (path !== '/api/health') sent.push(path);
      // The host object is read anew for each answer, so a test can change its state while the
      // client runs.
      return Response.json({ role: 'agent-host', protocolVersion: 2, ...host });
    },
    transport: { connect: () => sent.push('socket'), forceReconnect() {} },
    dispatch: (action) => actions.push(action),
    translate: (key) => key,
  });
  return { ...client, sent, actions };
}

test('a page that opens before its host is ready says so once, and connects as soon as it can', async () => {
  const host: { dataState?: string } = {};
  const { startHostConnection, sent, actions } = createClient(host);
  startHostConnection();
  // The second attempt only starts after the first has failed, so by now at least one failure has
  // been counted.
  await expect.poll(() => actions.filter(({ type }) => type === 'runtime/connecting').length).toBe(2);
  host.dataState = 'ready';
  await expect.poll(() => sent).toEqual(['socket']);
  expect(actions.filter(({ type }) => type === 'error/raised').length).toBe(1);
});

test.each([
  ['takes stock', { dataState: 'initializing' }, 'workspaceFlow.indexWaitHelp'],
  ['waits for another one', { dataState: 'blocked', migration: { code: 'writer_busy' } }, 'workspaceFlow.dataInUse'],
  ['waits for room on the disk', { dataState: 'blocked', migration: { code: 'ENOSPC' } }, 'workspaceFlow.diskFull'],
])(
  'while the host %s only what helps with it is sent, and the page follows until it is done',
  async (_, host, notice) => {
    const { hostFetch, sent, actions } = createClient(host);
    const rpc = (type: string) => hostFetch('/api/rpc', { method: 'POST', body: { type } });

    // Refused after the health check, so this path never reaches the list of sent ones.
    await expect(hostFetch('/api/workspaces')).rejects.toMatchObject({ code: 'host_data_not_ready', retryable: true });
    await expect(rpc('get_state')).rejects.toMatchObject({ message: notice });
    await rpc('get_auth');
    await hostFetch('/api/migration');
    await hostFetch('/api/workspaces/ws_1/runtime-diagnostics');
    expect(sent).toEqual(['/api/rpc', '/api/migration', '/api/workspaces/ws_1/runtime-diagnostics']);

    // No request follows. The timer that an earlier unready answer started has to notice the
    // change by itself.
    host.dataState = 'ready';
    await expect.poll(() => actions.at(-1)).toMatchObject({ health: { dataState: 'ready' } });
  },
);

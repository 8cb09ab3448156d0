import { expect, test } from 'vitest';
import type { AppAction } from './actions.ts';
import { createHostClient } from './host-client.ts';

test('while the host takes stock only what helps with it is sent, and the page follows until it is done', async () => {
  const sent: string[] = [];
  const actions: AppAction[] = [];
  let dataState = 'initializing';
  const { hostFetch } = createHostClient({
    async fetch(path) {
      if (path !== '/api/health') sent.push(path);
      return Response.json({ role: 'agent-host', protocolVersion: 2, dataState });
    },
    transport: { connect() {}, forceReconnect() {} },
    dispatch: (action) => actions.push(action),
    translate: (key) => key,
  });
  const rpc = (type: string) => hostFetch('/api/rpc', { method: 'POST', body: { type } });

  await expect(hostFetch('/api/workspaces')).rejects.toMatchObject({ code: 'host_data_not_ready', retryable: true });
  await expect(rpc('get_state')).rejects.toMatchObject({ message: 'workspaceFlow.indexWaitHelp' });
  await rpc('get_auth');
  await hostFetch('/api/migration');
  await hostFetch('/api/workspaces/ws_1/runtime-diagnostics');
  expect(sent).toEqual(['/api/rpc', '/api/migration', '/api/workspaces/ws_1/runtime-diagnostics']);

  dataState = 'ready';
  await expect.poll(() => actions.at(-1), { timeout: 5_000 }).toMatchObject({ health: { dataState: 'ready' } });
});

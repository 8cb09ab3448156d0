import { afterAll } from 'vitest';
import { type ModelServer, type Script, startModelServer } from '../model-server/model-server.ts';
import { useModel } from './conversations.ts';
import { startHost, type TestHost } from './host.ts';

/**
 * A ready host whose agents say what a script tells them, both until the end of the test file.
 *
 *     ({ host, server } = await startScriptedHost());
 *     server.play([{ text: 'Good morning.' }]);
 */
export async function startScriptedHost(script: Script = []): Promise<{ host: TestHost; server: ModelServer }> {
  const server = await startModelServer(script);
  servers.push(server);
  const host = await startHost();
  useModel(host, server.baseUrl);
  await host.isReady();
  return { host, server };
}

const servers: ModelServer[] = [];
afterAll(() => Promise.all(servers.map((server) => server.close())));

import { fileURLToPath } from 'node:url';
import { createServer, type ViteDevServer } from 'vite';
import { afterAll, beforeAll } from 'vitest';

/** Serves single pieces of the workbench, each on a page of its own, to the tests of the file that imports this. */
let server: ViteDevServer;
beforeAll(async () => {
  server = await createServer({ configFile: fileURLToPath(new URL('../web/trial/vite.config.ts', import.meta.url)) });
  await server.listen();
  // After an update the libraries are prepared anew, which may take longer than a page waits.
  await server.transformRequest('react');
});
afterAll(() => server?.close());

/** `query` names the piece: `piece=select`. */
export function trialAddress(query: string): string {
  return `${server.resolvedUrls?.local[0]}tests/web/trial/index.html?${query}`;
}

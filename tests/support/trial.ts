import { fileURLToPath } from 'node:url';
import { createServer, type ViteDevServer } from 'vite';
import { afterAll, beforeAll } from 'vitest';

/** Serves individual parts of the workbench, each on a page of its own, to the tests in the importing file. */
let server: ViteDevServer;
beforeAll(async () => {
  server = await createServer({ configFile: fileURLToPath(new URL('../web/trial/vite.config.ts', import.meta.url)) });
  await server.listen();
  // After an update the libraries are prepared again, which may take longer than a page waits.
  await server.transformRequest('react');
});
afterAll(() => server?.close());

/** `query` names the part, for example `piece=select`. */
export function trialAddress(query: string): string {
  return `${server.resolvedUrls?.local[0]}tests/web/trial/index.html?${query}`;
}

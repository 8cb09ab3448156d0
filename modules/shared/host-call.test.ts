import { createServer, type Server } from 'node:http';
import type { AddressInfo } from 'node:net';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { callHost } from './host-call.ts';

const SERVICE = { environmentPrefix: 'BRELK_TEST', unknownCode: 'test_unknown', cancelledCode: 'test_cancelled' };
const requests: { url: string | undefined; body: unknown }[] = [];
let closed: Promise<void> | undefined;
let host: Server;

/**
 * Answers depending on the route: with the body that it received, with a refusal, by closing the connection, or never.
 */
beforeAll(async () => {
  host = createServer(async (request, response) => {
    const chunks: Buffer[] = [];
    for await (const chunk of request) chunks.push(chunk as Buffer);
    requests.push({ url: request.url, body: JSON.parse(Buffer.concat(chunks).toString()) });
    closed = new Promise((resolve) => response.on('close', resolve));
    if (request.url?.endsWith('/held')) return;
    if (request.url?.endsWith('/cut')) return void response.writeHead(200).write('{"half": ', () => response.destroy());
    if (request.url?.endsWith('/updating')) {
      return void response.writeHead(503).end('{"error": "Host is preparing an update", "code": "update_preparing"}');
    }
    const isRefused = request.url?.endsWith('/refused');
    const refusal = { error: 'No', code: 'busy', phase: 'commit', commit: 'not_committed', operationId: 'o', other: 1 };
    response.writeHead(isRefused ? 409 : 200).end(JSON.stringify(isRefused ? refusal : { result: 1 }));
  });
  await new Promise<void>((resolve) => host.listen(0, '127.0.0.1', resolve));
  process.env.BRELK_TEST_ENDPOINT = `http://127.0.0.1:${(host.address() as AddressInfo).port}`;
  process.env.BRELK_TEST_SESSION_ID = 'session';
  process.env.BRELK_TEST_TOKEN = 'secret';
});
afterAll(() => {
  host.close();
  host.closeAllConnections();
});

const call = (route: string, signal = new AbortController().signal) =>
  callHost(SERVICE, route, { token: 'guessed', sessionId: 'other', path: 'a' }, signal);

test('nothing that the model writes can replace the credentials', async () => {
  expect(await call('tool')).toEqual({ ok: true, body: { result: 1 } });
  const body = { token: 'secret', sessionId: 'session', path: 'a' };
  expect(requests).toEqual([{ url: '/api/internal/tool', body }]);
});

test('a failure says whether anything may have changed', async () => {
  const refused = { code: 'busy', message: 'No', phase: 'commit', commit: 'not_committed', operationId: 'o' };
  expect(await call('refused')).toEqual({ ok: false, failure: refused });
  const turnedAway = { message: expect.stringContaining('Try again later'), commit: 'not_started' };
  expect(await call('updating')).toMatchObject({ failure: turnedAway });
  expect(await call('cut')).toMatchObject({ failure: { code: 'test_unknown', commit: 'unknown' } });

  const stop = new AbortController();
  const held = call('held', stop.signal);
  await expect.poll(() => requests.at(-1)?.url).toBe('/api/internal/held');
  stop.abort();
  expect(await held).toMatchObject({ failure: { code: 'test_cancelled', commit: 'unknown' } });
  // This is how the host learns that the call was stopped.
  await closed;

  process.env.BRELK_TEST_ENDPOINT = 'http://127.0.0.1:1';
  expect(await call('tool')).toMatchObject({ failure: { code: 'service_unavailable', commit: 'not_started' } });
});

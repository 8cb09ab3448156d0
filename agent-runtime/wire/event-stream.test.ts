/*
 * Runs `postForEvents` against a real HTTP server on the local machine, so that sockets, headers
 * and compression take part. A test hands its listener to `serve`, which starts the server and
 * returns a function that opens a new event stream. The test then checks either how the first read
 * is rejected, or the events and what becomes of the connection. The server sits in one shared
 * variable that `afterEach` closes, so a test may call `serve` only once.
 */
import { createServer, globalAgent, type RequestListener, type Server } from 'node:http';
import type { AddressInfo } from 'node:net';
import { gzipSync } from 'node:zlib';
import { afterEach, expect, it } from 'vitest';
import { postForEvents } from './event-stream.ts';

let server: Server;
afterEach(
  () =>
    new Promise<void>((resolve) => {
      server.close(() => resolve());
      // `close` calls back only when no connection is left, so a response that a test leaves open
      // would hold up the hook.
      server.closeAllConnections();
    }),
);

async function serve(listener: RequestListener): Promise<() => ReturnType<typeof postForEvents>> {
  server = createServer(listener);
  // Port 0 lets the system pick a free port, which can be read only once the server listens.
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  const url = `http://127.0.0.1:${(server.address() as AddressInfo).port}/`;
  return () => postForEvents({ url, headers: {}, apiKey: undefined, body: {}, signal: new AbortController().signal });
}

// The columns are status, body, expected message and `isTemporary`. Code 50505, for example, is no
// HTTP status, so only the words "try again later" make that failure temporary.
it.each([
  [200, '<!doctype html><title>Gateway</title>', /a web page\. .* "\/v1"/, false],
  [200, '', /nothing\. .* "\/v1"/, false],
  [200, '{"error":{"message":"Your balance is used up","type":"billing_error"}}', /balance is used up/, false],
  [200, '{\n "code": 1113,\n "msg": "余额不足"\n}', /1113: 余额不足/, false],
  [200, '{"error":{"code":503,"message":"Busy"}}', /Busy/, true],
  [200, ': at work\n\n', /closed/, true],
  [200, 'data: {"choices":[{"del', /closed/, true],
  [200, 'data: {"code":50505,"message":"Busy. Try again later."}\n\n', /50505: Busy/, true],
  [
    403,
    '<p>This block may come from submitting a certain word or phrase.',
    /^Refused for its content: HTTP 403/,
    false,
  ],
  [429, '{"error":{"code":"insufficient_quota","message":"Check your plan"}}', /429.*Check your plan/, false],
  [429, '{"error":{"code":"rate_limit_exceeded","message":"Slow down"}}', /429.*Slow down/, true],
  [
    422,
    '{"detail":[{"loc":["body","top_p"],"msg":"Too high"},{"msg":"Odd"}]}',
    /422.*: body.top_p: Too high; Odd/,
    false,
  ],
  [200, '{"base_resp":{"status_code":1026,"status_msg":"input new_sensitive"}}', /input new_sensitive/, false],
  [
    400,
    '{"error":{"message":"Provider returned error","metadata":{"raw":"{\\"message\\":\\"Bad roles\\"}"}}}',
    /: Bad roles$/,
    false,
  ],
])('reports what a server says instead of an answer: %i %j', async (status, body, message, isTemporary) => {
  const ask = await serve((_request, response) => response.writeHead(status).end(body));
  await expect(ask().next()).rejects.toMatchObject({ message: expect.stringMatching(message), isTemporary });
});

it.each<[string, (text: string) => string | Buffer]>([
  ['compresses without being asked', gzipSync],
  ['calls compressed though a gateway has unpacked it', (text) => text],
])('reads what a server %s, and leaves it when it never ends', async (_what, pack) => {
  let close = () => {};
  const closed = new Promise<void>((resolve) => {
    close = resolve;
  });
  const ask = await serve((_request, response) => {
    response.on('close', close).writeHead(200, { 'content-encoding': 'gzip' });
    // The response is never ended, so the reader has to stop at `[DONE]`, which arrives as the
    // empty record.
    response.write(pack('data: {"a":1}\n\ndata: [DONE]\n\n'));
  });
  const events = [];
  for await (const event of ask()) events.push(event);
  expect(events).toEqual([{ a: 1 }, {}]);
  // Resolves only because `readRest` destroys the response after waiting a second for the rest.
  await closed;
});

// No `retry-after` header is sent, so the words decide: "1m30s" gives 60,000 + 30,000 ms.
it.each([
  ['You exceeded your quota. Please retry in 20.5s.', 20_500],
  ['Please try again in 1m30s', 90_000],
  ['请求过于频繁，请 20 秒后重试', 20_000],
  ['Please try again later', undefined],
])('waits as long as the server says in words: %s', async (message, retryAfterMs) => {
  const ask = await serve((_request, response) => response.writeHead(429).end(JSON.stringify({ error: { message } })));
  await expect(ask().next()).rejects.toMatchObject({ retryAfterMs });
});

it('keeps the connection for the next request when the reader stops at the last event', async () => {
  const connections = new Set<unknown>();
  const ask = await serve((request, response) => {
    connections.add(request.socket);
    response.write('data: {"isLast":true}\n\n', () => setImmediate(() => response.end('event: trailer\n\n')));
  });
  for (let round = 0; round < 3; round += 1) {
    // `break` ends the generator early without an error, so its `finally` reads the rest instead
    // of destroying the socket.
    for await (const event of ask()) if (event.isLast) break;
    // Once the connection is free again, the server's answer has been read to its end.
    await expect.poll(() => Object.keys(globalAgent.freeSockets)).toHaveLength(1);
  }
  expect(connections.size).toBe(1);
});

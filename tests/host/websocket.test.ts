/*
 * Drives a running host through real WebSocket connections and checks what comes back. The tests
 * share one host, started before the first of them. Most cases go through `talk`, which turns a
 * connection into a list: the parsed frames in order, then the close code if the connection ended
 * by itself.
 */
import { beforeAll, expect, test } from 'vitest';
import { WebSocket } from 'ws';
import { startHost, type TestHost } from '../support/host.ts';

let host: TestHost;
beforeAll(async () => {
  host = await startHost();
});

/**
 * Returns everything that happens to a client that sends these messages, until it is disconnected or has received
 * `frames` frames.
 */
function talk(messages: string[], frames = Number.POSITIVE_INFINITY): Promise<unknown[]> {
  return new Promise((resolve, reject) => {
    const socket = new WebSocket(`ws://127.0.0.1:${host.port}/ws`);
    const events: unknown[] = [];
    socket.on('open', () => {
      for (const message of messages) socket.send(message);
    });
    socket.on('message', (data) => {
      events.push(JSON.parse(data.toString()));
      // Without a limit, `frames` is infinite and no length equals it, so the promise waits for a
      // close or an error.
      if (events.length === frames) {
        // Resolving comes before terminating: the close handler also resolves, but a settled
        // promise ignores that, so no close code follows the frames.
        resolve(events);
        socket.terminate();
      }
    });
    socket.on('close', (code) => resolve([...events, code]));
    socket.on('error', reject);
  });
}

const refusal = { type: 'error', code: 'unsupported_client', message: 'Upgrade or restart the client.' };

// In `[refusal, 4006]`, one frame precedes the close code. The 70,000 characters bring 1009, the
// standard code for a message too big, without a frame.
test.each<[string, string[], unknown[]]>([
  ['a hello of another version', ['{"type":"hello","protocolVersion":"2"}'], [refusal, 4006]],
  ['no JSON', ['hello'], [refusal, 4006]],
  ['too much', ['x'.repeat(70_000)], [1009]],
  ['silence', [], [4006]],
])('a client that sends %s is disconnected', async (_, messages, expected) => {
  expect(await talk(messages)).toEqual(expected);
});

test("a client gets the state first, and commands aren't accepted here", async () => {
  const hello = JSON.stringify({ type: 'hello', protocolVersion: 2, extra: true });
  const [state, answer] = await talk([hello, '{"type":"prompt"}'], 2);
  expect(state).toEqual({
    type: 'state',
    protocolVersion: 2,
    liveSessions: [],
    hostGeneration: expect.any(String),
    revision: 0,
  });
  expect(answer).toMatchObject({ type: 'error', code: 'websocket_event_only' });
});

test.each([
  ['a foreign page', '/ws', { Origin: 'http://evil.example' }, 'Unexpected server response: 403'],
  [
    'a page under a name that leads here',
    '/ws',
    { Origin: 'http://evil.example', Host: 'evil.example' },
    'Unexpected server response: 403',
  ],
  ['another address', '/ws?x=1', {}, 'socket hang up'],
])('%s gets no socket', async (_, path, headers, reason) => {
  const socket = new WebSocket(`ws://127.0.0.1:${host.port}${path}`, { headers });
  // A rejected handshake arrives as an error event. If the socket opened instead, nothing would
  // resolve this and the test would time out.
  expect(await new Promise((resolve) => socket.on('error', (error) => resolve(error.message)))).toBe(reason);
});

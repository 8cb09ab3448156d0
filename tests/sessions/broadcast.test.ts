import { once } from 'node:events';
import { createServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { setImmediate as nextTurn } from 'node:timers/promises';
import { expect, it } from 'vitest';
import { WebSocket } from 'ws';
import { attachWebSocketHandler } from '../../host/http/websocket.ts';
import { createSessions } from '../support/sessions.ts';

it('disconnects a client that stops reading, and loses nothing for another one', async () => {
  const { manager, close } = await createSessions();
  manager.clients.clear();
  const server = createServer();
  attachWebSocketHandler({ server, sessions: manager, isAllowedOrigin: () => true, isLoggedIn: () => true });
  server.listen(0, '127.0.0.1');
  await once(server, 'listening');
  const connect = async () => {
    const socket = new WebSocket(`ws://127.0.0.1:${(server.address() as AddressInfo).port}/ws`);
    const revisions: number[] = [];
    socket.on('message', (data) => revisions.push(JSON.parse(data.toString()).revision));
    await once(socket, 'open');
    socket.send('{"type":"hello","protocolVersion":2}');
    await once(socket, 'message');
    return { socket, revisions };
  };
  const [slow, other] = [await connect(), await connect()];
  slow.socket.pause();

  const text = 'x'.repeat(1024 * 1024);
  let frames = 0;
  while (manager.clients.size === 2 && frames < 100) {
    manager.broadcast({ type: 'event', text });
    frames += 1;
    // As fast as the other client reads.
    while (other.revisions.length <= frames) await nextTurn();
  }
  expect(frames).toBeLessThan(100);
  manager.broadcast({ type: 'event' });
  await once(other.socket, 'message');
  expect(other.revisions).toEqual(Array.from({ length: frames + 2 }, (_, revision) => revision));
  for (const { socket } of [slow, other]) socket.terminate();
  server.close();
  await close();
});

import type { IncomingMessage, Server, ServerResponse } from 'node:http';
import type { Socket } from 'node:net';
import { setImmediate as nextTurn } from 'node:timers/promises';

/**
 * Anybody who can connect to the host can send it tens of thousands of requests at once. They would fill its memory in
 * seconds, and end it together with its agents.
 */

/** Enough for a browser that is told why it isn't answered. Each place stays taken for a while after its connection. */
const MAXIMUM_STRANGERS = 5;
const PAUSE_MS = 1_000;
/** Browsers and other clients wait for each answer. */
const MAXIMUM_UNANSWERED = 10;

const unanswered = new WeakMap<Socket, number>();

/**
 * Nothing is read from a connection before it is clear whose it is. Strangers share a few places, and everybody's first
 * requests are read one connection after the other.
 */
export function limitConnections(server: Server, isForAccount: (socket: Socket) => Promise<boolean>): void {
  let strangers = 0;
  let turn = Promise.resolve();
  server.on('connection', async (socket: Socket) => {
    // The server has already arranged for reading to begin in the next tick.
    process.nextTick(() => socket.pause());
    const isInvited = await isForAccount(socket);
    if (socket.destroyed) return;
    if (!isInvited) {
      // Closed in the usual way, it would stay in the system's table for a minute, and slow down the search for others.
      if (strangers >= MAXIMUM_STRANGERS) return void socket.resetAndDestroy();
      strangers += 1;
      socket.on('close', () => setTimeout(() => (strangers -= 1), PAUSE_MS).unref());
    }
    turn = turn.then(() => nextTurn());
    await turn;
    socket.resume();
  });
}

/** Whether a request may be handled. If too many on its connection are still waiting for their answers, it is ended. */
export function hasRoom({ socket }: IncomingMessage, res: ServerResponse): boolean {
  const count = unanswered.get(socket) ?? 0;
  if (count >= MAXIMUM_UNANSWERED) {
    socket.destroy();
    return false;
  }
  unanswered.set(socket, count + 1);
  res.on('close', () => unanswered.set(socket, (unanswered.get(socket) ?? 1) - 1));
  return true;
}

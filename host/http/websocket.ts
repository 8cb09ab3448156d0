import type { IncomingMessage, Server } from 'node:http';
import type { Duplex } from 'node:stream';
import { WebSocket, WebSocketServer } from 'ws';
import { parseJsonRecord } from '../../contracts/common.ts';
import { AGENT_HOST_PROTOCOL_VERSION } from '../../contracts/host-protocol.ts';
import type { BroadcastClock, SessionMetadata } from '../../contracts/live-session.ts';

const MAXIMUM_MESSAGE_BYTES = 64 * 1024;
const HELLO_TIMEOUT_MS = 5_000;
const HEARTBEAT_MS = 20_000;
/** Gives the answer to the command that switched the login on time to go out first. */
const LOGIN_CHANGE_DELAY_MS = 25;
const CLOSE_LOGIN_CHANGED = 4001;
const CLOSE_UNSUPPORTED_CLIENT = 4006;

export interface WebSocketOptions {
  server: Server;
  /** The clients that have said hello, and what they are sent first. */
  sessions: {
    readonly clients: ReadonlyMap<WebSocket, Duplex>;
    addClient(client: WebSocket, connection: Duplex): void;
    removeClient(client: WebSocket): void;
    list(): SessionMetadata[];
    clock(): BroadcastClock;
  };
  isAllowedOrigin(req: IncomingMessage): boolean | Promise<boolean>;
  isLoggedIn(req: IncomingMessage): boolean | Promise<boolean>;
}

export interface WebSocketEndpoint {
  /** Disconnects everybody, including clients that haven't said hello yet, so that they have to log in. */
  requireLogin(): void;
  /** Accepts no new clients and stops the heartbeat. Existing connections stay open. */
  close(): void;
  terminateClients(): void;
}

/**
 * The stream of frames to the workbench and the command-line client. The client's hello proves its protocol version, a
 * `state` frame answers it, and from then on the client only listens. Commands are sent over HTTP.
 */
export function attachWebSocketHandler(options: WebSocketOptions): WebSocketEndpoint {
  const { server, sessions } = options;
  const wss = new WebSocketServer({ noServer: true, maxPayload: MAXIMUM_MESSAGE_BYTES });
  const answering = new WeakSet<WebSocket>();

  server.on('upgrade', async (req: IncomingMessage, socket: Duplex, head: Buffer) => {
    // Without a listener, a client that resets the connection while it is being refused would end the host.
    socket.on('error', () => socket.destroy());
    if (!(await options.isAllowedOrigin(req))) return refuse(socket, 'HTTP/1.1 403 Forbidden');
    if (!(await isLoggedIn(req))) {
      return refuse(socket, 'HTTP/1.1 401 Unauthorized', 'WWW-Authenticate: Basic realm="Brelk"');
    }
    if (req.url !== '/ws') return socket.destroy();
    wss.handleUpgrade(req, socket, head, (client) => connect(client, socket));
  });

  async function isLoggedIn(req: IncomingMessage): Promise<boolean> {
    try {
      return await options.isLoggedIn(req);
    } catch {
      return false;
    }
  }

  function connect(client: WebSocket, connection: Duplex): void {
    let hasGreeted = false;
    const helloTimer = setTimeout(() => client.close(CLOSE_UNSUPPORTED_CLIENT, 'unsupported_client'), HELLO_TIMEOUT_MS);
    helloTimer.unref();
    answering.add(client);
    client.on('pong', () => answering.add(client));
    client.on('error', () => sessions.removeClient(client));
    client.on('close', () => {
      clearTimeout(helloTimer);
      sessions.removeClient(client);
    });
    client.on('message', (data) => {
      if (client.readyState !== WebSocket.OPEN) return;
      if (hasGreeted) return sendError(client, 'websocket_event_only', 'Use HTTP /api/rpc for commands.');
      const hello = parseJsonRecord(data.toString());
      if (hello?.type !== 'hello' || hello.protocolVersion !== AGENT_HOST_PROTOCOL_VERSION) {
        sendError(client, 'unsupported_client', 'Upgrade or restart the client.');
        return client.close(CLOSE_UNSUPPORTED_CLIENT, 'unsupported_client');
      }
      hasGreeted = true;
      clearTimeout(helloTimer);
      // There must be no pause in here, or a broadcast could arrive before the state on which it builds.
      sessions.addClient(client, connection);
      send(client, {
        type: 'state',
        protocolVersion: AGENT_HOST_PROTOCOL_VERSION,
        liveSessions: sessions.list(),
        ...sessions.clock(),
      });
    });
  }

  const heartbeat = setInterval(() => {
    for (const client of sessions.clients.keys()) {
      if (client.readyState !== WebSocket.OPEN) {
        sessions.removeClient(client);
      } else if (answering.delete(client)) {
        client.ping(undefined, undefined, () => {});
      } else {
        client.terminate();
        sessions.removeClient(client);
      }
    }
  }, HEARTBEAT_MS);
  heartbeat.unref();

  return {
    requireLogin() {
      setTimeout(() => {
        for (const client of wss.clients) client.close(CLOSE_LOGIN_CHANGED, 'Authentication enabled');
      }, LOGIN_CHANGE_DELAY_MS);
    },
    close() {
      clearInterval(heartbeat);
      wss.close();
    },
    terminateClients() {
      for (const client of wss.clients) client.terminate();
    },
  };
}

function refuse(socket: Duplex, ...lines: string[]): void {
  socket.end(`${lines.join('\r\n')}\r\n\r\n`, () => socket.destroy());
}

function sendError(client: WebSocket, code: string, message: string): void {
  send(client, { type: 'error', code, message });
}

function send(client: WebSocket, frame: object): void {
  client.send(JSON.stringify(frame), () => {});
}

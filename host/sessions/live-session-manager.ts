import { randomUUID } from 'node:crypto';
import { WebSocket } from 'ws';
import type { JsonRecord } from '../../contracts/common.ts';
import type { BroadcastClock, SessionMetadata } from '../../contracts/live-session.ts';
import { PI_RUNTIME_MINIMUM } from '../../contracts/version.ts';
import type { SessionService } from './session-services.ts';

/** A client that reads slower than the agents write is cut off before the host buffers more than this for it. */
const MAXIMUM_QUEUED_BYTES = 8 * 1024 * 1024;

export interface SessionRuntimeDependencies {
  /** Base address of each service; empty until the host listens. */
  endpoints: Record<SessionService, string>;
}

/** One activated conversation with its agent process, as the rest of the host sees it. */
export interface LiveSession {
  readonly id: string;
  readonly workspaceId: string;
  readonly conversationId: string;
  readonly pid?: number | null;
  /** A stop is under way or done. */
  readonly terminating: boolean;
  readonly resolvedSessionPlan: { readonly modules: readonly { readonly id: string }[] };
  /** What the extensions in its agent process show when they call the host. */
  readonly serviceTokens: Readonly<Record<SessionService, string>>;
  readonly lifecycle: { isCurrent(session: LiveSession): boolean };
  metadata(): SessionMetadata;
}

/**
 * The one registry of live conversations and of the clients that watch them. Every frame carries the host's clock, by
 * which clients order frames and snapshots.
 */
export class LiveSessionManager {
  readonly sessions = new Map<string, LiveSession>();
  readonly clients = new Set<WebSocket>();
  readonly runtime: SessionRuntimeDependencies;
  piVersion = PI_RUNTIME_MINIMUM;
  private readonly hostGeneration = randomUUID();
  private revision = 0;

  constructor(runtime: SessionRuntimeDependencies) {
    this.runtime = runtime;
  }

  /** The version of the agent runtime that the host found at its start. */
  setPiVersion(version: string): void {
    this.piVersion = version;
  }

  addClient(client: WebSocket): void {
    this.clients.add(client);
  }

  removeClient(client: WebSocket): void {
    this.clients.delete(client);
  }

  /** Where the broadcast stands; asking does not move it. */
  clock(): BroadcastClock {
    return { hostGeneration: this.hostGeneration, revision: this.revision };
  }

  /** Sends one frame to every client; the revision rises also when nobody listens. */
  broadcast(payload: JsonRecord): void {
    this.revision += 1;
    const frame = Buffer.from(JSON.stringify({ ...payload, ...this.clock() }));
    for (const client of this.clients) {
      if (client.bufferedAmount + frame.length > MAXIMUM_QUEUED_BYTES) {
        client.terminate();
        this.removeClient(client);
      } else if (client.readyState === WebSocket.OPEN) {
        client.send(frame, { binary: false }, () => {});
      }
    }
  }

  get(id: string): LiveSession | undefined {
    return this.sessions.get(id);
  }

  list(): SessionMetadata[] {
    return [...this.sessions.values()].map((session) => session.metadata());
  }
}

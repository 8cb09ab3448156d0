import { randomUUID } from 'node:crypto';
import type { Duplex } from 'node:stream';
import { setImmediate as nextTurn } from 'node:timers/promises';
import { WebSocket } from 'ws';
import type { CapabilityMismatch } from '../../contracts/capabilities.ts';
import type { JsonRecord } from '../../contracts/common.ts';
import type { ContractDiagnostic } from '../../contracts/diagnostic.ts';
import { boundedDiagnostics } from '../../contracts/diagnostics.ts';
import { appError, protocolError } from '../../contracts/errors.ts';
import type { BroadcastClock, SessionMetadata } from '../../contracts/live-session.ts';
import { PI_RUNTIME_MINIMUM } from '../../contracts/version.ts';
import { Failure } from '../../node/failure.ts';
import type { PiRpcSession, SessionRegistry, SessionRuntimeDependencies } from './pi-rpc-session.ts';
import { SessionJobs } from './session-jobs.ts';

/** A client that reads slower than the agents write is cut off before the host buffers more than this for it. */
const MAXIMUM_QUEUED_BYTES = 8 * 1024 * 1024;
const MAXIMUM_SESSIONS = 32;

/** Why the host closes a session, as clients are told; an agent that ended by itself gives its own reason. */
export type CloseReason =
  | 'closed_by_user'
  | 'idle_switch'
  | 'explicit_switch'
  | 'start_failed'
  | 'workspace_deletion'
  | 'server_shutdown'
  | 'history_identity_mismatch';

/**
 * The one registry of live conversations and of the clients that watch them. Every frame carries the host's clock, by
 * which clients order frames and snapshots.
 */
export class LiveSessionManager implements SessionRegistry {
  readonly sessions = new Map<string, PiRpcSession>();
  /** Each with the connection below it. */
  readonly clients = new Map<WebSocket, Duplex>();
  readonly runtime: SessionRuntimeDependencies;
  piVersion = PI_RUNTIME_MINIMUM;
  private readonly hostGeneration = randomUUID();
  private revision = 0;
  private isJoiningWrites = false;
  private startingSessions = 0;
  private readonly closingSessions = new Map<string, Promise<boolean>>();
  /** What each session's clients were told last of it. */
  private readonly liveMetadataSignatures = new Map<string, string>();
  private readonly jobs = new SessionJobs(boundedDiagnostics());

  constructor(runtime: SessionRuntimeDependencies) {
    this.runtime = runtime;
  }

  /** The version of the agent runtime that the host found at its start. */
  setPiVersion(version: string): void {
    this.piVersion = version;
  }

  addClient(client: WebSocket, connection: Duplex): void {
    this.clients.set(client, connection);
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
    this.joinWrites();
    for (const client of this.clients.keys()) {
      if (client.bufferedAmount + frame.length > MAXIMUM_QUEUED_BYTES) {
        client.terminate();
        this.removeClient(client);
      } else if (client.readyState === WebSocket.OPEN) {
        client.send(frame, { binary: false }, () => {});
      }
    }
  }

  /** All frames of one turn leave a connection together: a write of its own costs more than all that comes before it. */
  private joinWrites(): void {
    if (this.isJoiningWrites) return;
    this.isJoiningWrites = true;
    const connections = [...this.clients.values()];
    for (const connection of connections) connection.cork();
    process.nextTick(() => {
      this.isJoiningWrites = false;
      for (const connection of connections) connection.uncork();
    });
  }

  /** Tells the clients what is new about a session that has shown itself ready. */
  broadcastUpdated(sessionId: string): void {
    const live = this.sessions.get(sessionId);
    if (!live?.lifecycle.isReady(live)) return;
    const session = live.liveMetadata();
    const signature = JSON.stringify(session);
    if (signature === this.liveMetadataSignatures.get(sessionId)) return;
    this.liveMetadataSignatures.set(sessionId, signature);
    this.broadcast({ type: 'live_session_updated', session });
  }

  /** The agent runtime can do less, or other things, than this build needs. */
  broadcastCapabilityDiagnostic(sessionId: string, mismatches: readonly CapabilityMismatch[]): void {
    const [first] = mismatches;
    if (!first) return;
    const error = appError({
      code: 'runtime_capability_drift',
      category: 'protocol',
      message: mismatches.map(({ message }) => message).join('; '),
      sessionId,
      retryable: false,
      diagnostics: { count: mismatches.length, firstCode: first.field },
    });
    this.broadcast({ type: 'contract_diagnostic', sessionId, error, mismatches });
  }

  broadcastContractDiagnostic(sessionId: string, diagnostics: readonly ContractDiagnostic[]): void {
    if (diagnostics.length === 0) return;
    const error = protocolError(diagnostics, sessionId);
    this.broadcast({ type: 'contract_diagnostic', sessionId, error, diagnostics });
  }

  get(id: string): PiRpcSession | undefined {
    return this.sessions.get(id);
  }

  list(): SessionMetadata[] {
    return [...this.sessions.values()].map((session) => session.metadata());
  }

  /** Starts the session's agent and registers it; a start that fails registers nothing. */
  async startInstance(session: PiRpcSession): Promise<PiRpcSession> {
    if (this.sessions.size + this.startingSessions >= MAXIMUM_SESSIONS) {
      throw new Failure('Live session capacity reached', { status: 503 });
    }
    this.startingSessions += 1;
    try {
      await session.start();
      this.sessions.set(session.id, session);
      return session;
    } finally {
      this.startingSessions -= 1;
    }
  }

  hasJobs(sessionId: string): boolean {
    return this.jobs.has(sessionId);
  }

  /**
   * Runs a session's background work. It is cancelled when the caller gives up or the session closes, and refused when too
   * much runs already. `onJob` learns its id before the work starts.
   */
  async runJob<Result>(
    sessionId: string,
    execute: (signal: AbortSignal) => Promise<Result>,
    callerSignal?: AbortSignal,
    onJob?: (jobId: string) => void,
  ): Promise<Result> {
    this.assertOpen(sessionId);
    return this.jobs.run(sessionId, execute, callerSignal, onJob);
  }

  /** Runs what its user may leave at any time: without a slot and without making the session busy. */
  async runAside<Result>(sessionId: string, execute: (signal: AbortSignal) => Promise<Result>): Promise<Result> {
    this.assertOpen(sessionId);
    return this.jobs.runAside(sessionId, execute);
  }

  private assertOpen(sessionId: string): void {
    const session = this.sessions.get(sessionId);
    if (session && !session.terminating) return;
    throw new Failure('Session is closing or unavailable', { status: 409 });
  }

  cancelJobs(sessionId: string): Promise<void> {
    return this.jobs.cancel(sessionId);
  }

  /**
   * Closes one session and gives false when there is none; a second call joins the first. After a failure the session stays
   * registered, takes no more commands and can be closed again.
   */
  delete(id: string, reason: string): Promise<boolean> {
    const closing = this.closingSessions.get(id);
    if (closing) return closing;
    const session = this.sessions.get(id);
    if (!session) return Promise.resolve(false);
    session.terminating = true;
    const close = this.close(session, reason).finally(() => this.closingSessions.delete(id));
    this.closingSessions.set(id, close);
    return close;
  }

  private async close(session: PiRpcSession, reason: string): Promise<true> {
    const { id: sessionId } = session;
    await nextTurn();
    await this.cancelJobs(sessionId);
    await session.terminate(reason);
    await session.lifecycle.closed(session);
    this.sessions.delete(sessionId);
    this.liveMetadataSignatures.delete(sessionId);
    this.broadcast({ type: 'live_session_closed', sessionId, reason });
    return true;
  }

  /** The session's agent has ended, with `reason`: closes what is left of it, unless somebody does so already. */
  removeExited(id: string, reason: string): void {
    if (!this.sessions.has(id) || this.closingSessions.has(id)) return;
    this.delete(id, reason).catch((error) => console.error(`[Pi ${id}] Cleanup failed:`, error));
  }

  async shutdown(): Promise<void> {
    const closes = await Promise.allSettled([...this.sessions.keys()].map((id) => this.delete(id, 'server_shutdown')));
    const failures = closes.flatMap((close) => (close.status === 'rejected' ? [close.reason] : []));
    if (failures.length > 0) throw new AggregateError(failures, 'Some session stops could not be confirmed.');
  }
}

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
import { logHostEvent } from '../../node/diagnostic-log.ts';
import { Failure } from '../../node/failure.ts';
import type { PiRpcSession, SessionRegistry, SessionRuntimeDependencies } from './pi-rpc-session.ts';
import { SessionJobs } from './session-jobs.ts';

/**
 * If a client reads more slowly than the agents write, it is disconnected before the host buffers more than this for
 * it.
 */
const MAXIMUM_QUEUED_BYTES = 8 * 1024 * 1024;
const MAXIMUM_SESSIONS = 32;

/** How the reason begins if an agent has ended by itself. */
const EXIT_REASON = 'process_exit:';

/** The reason for closing a session that clients are told. An agent that ended by itself gives its own reason. */
export type CloseReason =
  | 'closed_by_user'
  | 'idle_switch'
  | 'explicit_switch'
  | 'start_failed'
  | 'workspace_deletion'
  | 'server_shutdown'
  | 'history_identity_mismatch';

/**
 * The registry of all live conversations and of the clients that watch them. Every frame contains the host's clock, by
 * which clients put frames and snapshots in order.
 */
export class LiveSessionManager implements SessionRegistry {
  readonly sessions = new Map<string, PiRpcSession>();
  /** Each client with its underlying connection. */
  readonly clients = new Map<WebSocket, Duplex>();
  readonly runtime: SessionRuntimeDependencies;
  piVersion = PI_RUNTIME_MINIMUM;
  private readonly hostGeneration = randomUUID();
  private revision = 0;
  private isJoiningWrites = false;
  private startingSessions = 0;
  private readonly closingSessions = new Map<string, Promise<boolean>>();
  /** What clients were last told about each session. */
  private readonly liveMetadataSignatures = new Map<string, string>();
  private readonly jobs = new SessionJobs(boundedDiagnostics());

  constructor(runtime: SessionRuntimeDependencies) {
    this.runtime = runtime;
  }

  /** Sets the version of the agent runtime that the host found at its start. */
  setPiVersion(version: string): void {
    this.piVersion = version;
  }

  addClient(client: WebSocket, connection: Duplex): void {
    this.clients.set(client, connection);
  }

  removeClient(client: WebSocket): void {
    this.clients.delete(client);
  }

  /** Returns the present position of the broadcast without changing it. */
  clock(): BroadcastClock {
    return { hostGeneration: this.hostGeneration, revision: this.revision };
  }

  /** Sends one frame to every client. The revision rises even if nobody is connected. */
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

  /**
   * Sends all frames of one turn of the event loop together, because a separate write for each would cost more than
   * everything before it.
   */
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

  /** Tells the clients about changes in a session, if it is ready. */
  broadcastUpdated(sessionId: string): void {
    const live = this.sessions.get(sessionId);
    if (!live?.lifecycle.isReady(live)) return;
    const session = live.liveMetadata();
    const signature = JSON.stringify(session);
    if (signature === this.liveMetadataSignatures.get(sessionId)) return;
    this.liveMetadataSignatures.set(sessionId, signature);
    this.broadcast({ type: 'live_session_updated', session });
  }

  /** Tells the clients that the agent runtime can do less than this build needs, or something else. */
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

  /** Starts the session's agent and registers the session. If the start fails, nothing is registered. */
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
   * Runs background work of a session. It is cancelled if the caller gives up or the session closes, and refused if too
   * much is already running. `onJob` gets its id before the work starts.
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

  /** Runs work that the user may abandon at any time. It needs no free slot and doesn't make the session busy. */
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

  cancelAgentWork(sessionId: string): Promise<void> {
    return this.jobs.cancelAgentWork(sessionId);
  }

  /**
   * Closes a session, or returns false if there is none. A second call waits for the first. After a failure the session
   * stays registered and accepts no more commands, but closing it can be tried again.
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
    // Nobody was asked before an agent ended by itself, so at least tell what has ended with it.
    const endedCommands = reason.startsWith(EXIT_REASON) ? session.backgroundCommands : [];
    if (endedCommands.length > 0) logHostEvent('warn', 'background_ended', { sessionId, endedCommands });
    this.broadcast({
      type: 'live_session_closed',
      sessionId,
      reason,
      ...(endedCommands.length > 0 && { endedCommands }),
    });
    return true;
  }

  /** Called when the session's agent has ended. Closes the rest of the session unless that is already happening. */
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

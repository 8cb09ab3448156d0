import type { ChildProcess, spawn } from 'node:child_process';
import { randomUUID } from 'node:crypto';
import { existsSync, statSync } from 'node:fs';
import type { JsonRecord } from '../../contracts/common.ts';
import type {
  BroadcastClock,
  LiveSessionMetadata,
  LiveSessionSnapshot,
  SessionMetadata,
} from '../../contracts/live-session.ts';
import type { ResolvedSessionPlan } from '../../contracts/session-plan.ts';
import { logHostError } from '../../node/diagnostic-log.ts';
import { conflict, Failure, messageOf } from '../../node/failure.ts';
import { isSamePath } from '../../node/path.ts';
import type { RuntimeProcessIntent } from '../processes/managed-process.ts';
import { orCancelled } from '../util/cancellation.ts';
import { type AgentExit, AgentProcess } from './agent-process.ts';
import { sessionFileReadyForNameAppend } from './history-reader.ts';
import { type PiCommand, type PiResponse, PiRpcTransport, type SendOptions } from './pi-rpc-transport.ts';
import { SessionCapabilityTracker } from './session-capability-tracker.ts';
import { SessionEventTiming } from './session-event-timing.ts';
import { type PendingMessage, type SessionAudience, type SessionChoice, SessionEvents } from './session-events.ts';
import type { SessionGeo } from './session-geo.ts';
import type { SessionHistories } from './session-histories.ts';
import type { PiLaunch, SessionLaunchInput } from './session-launch.ts';
import { liveSessionMetadata, sessionMetadata } from './session-metadata.ts';
import { SessionModelSync } from './session-model-sync.ts';
import { projectHistory, type SessionProjection } from './session-projection.ts';
import { forEachService, type SessionService } from './session-services.ts';
import { SessionState } from './session-state.ts';
import { makeSessionId } from './session-workspace.ts';
import { TimingMetricsStore } from './timing-metrics-store.ts';

const NAME_TIMEOUT_MS = 5_000;
const MAXIMUM_PENDING_MESSAGES = 200;

/** The workspace directory as this session holds it, and no other. */
export interface SessionLease {
  /** Tells this holding from earlier and later ones of the same directory. */
  readonly generation: string;
  /** Must be called before the process is started, so that a crash in between can't leave an unrecorded one. */
  processIntent(kind: 'pi'): RuntimeProcessIntent;
  stopping(): void;
  /** The directory stays held: nobody may start there until the stop is confirmed. */
  unconfirmed(): void;
}

/** How the owner of the conversation and its live session know each other. */
export interface SessionLifecycle {
  readonly lease: SessionLease;
  /** Whether the session is still the conversation's; what an older one says no longer counts. */
  isCurrent(session: PiRpcSession): boolean;
  /** Whether its agent has answered for the first time. */
  isReady(session: PiRpcSession): boolean;
  /** Queues a write of the conversation's record. */
  sync(session: PiRpcSession): void;
  /** Records the end and gives the workspace back. */
  closed(session: PiRpcSession): Promise<void>;
}

export interface SessionRuntimeDependencies {
  /** The agent runtime; what stands before its own parameters is part of each launch. */
  command: string;
  launch(input: SessionLaunchInput): Promise<PiLaunch>;
  spawn: typeof spawn;
  /** Base address of each service; empty until the host listens. */
  endpoints: Record<SessionService, string>;
  geo: SessionGeo;
  histories: SessionHistories;
}

/** What a live session needs of the registry that it is in. */
export interface SessionRegistry extends SessionAudience {
  readonly runtime: SessionRuntimeDependencies;
  clock(): BroadcastClock;
  get(sessionId: string): unknown;
  delete(sessionId: string, reason: string): Promise<boolean>;
  removeExited(sessionId: string, reason: string): void;
  cancelJobs(sessionId: string): Promise<void>;
}

export interface PiRpcSessionOptions {
  /** The workspace directory, in which the agent works. */
  cwd: string;
  workspaceId: string;
  conversationId: string;
  citationRegistryId: string;
  /** Where the history is or will be. The agent may use no other. */
  sessionFile: string;
  sessionName: string;
  modelSpec: string;
  appendSystemPrompt: string;
  /** The rows of the history so far. */
  entries: readonly JsonRecord[];
  resolvedSessionPlan: ResolvedSessionPlan;
  piVersion: string;
  lifecycle: SessionLifecycle;
}

/**
 * One activated conversation with its agent process. Its state follows what the process says, line by line, and every line
 * goes on to the clients. Nothing runs before `start`, and after `terminate` has returned nothing is left of it.
 */
export class PiRpcSession extends SessionState {
  /** Names this one start of the agent; elsewhere it is called `sessionId`. */
  readonly id = makeSessionId();
  readonly manager: SessionRegistry;
  readonly cwd: string;
  readonly workspaceId: string;
  readonly conversationId: string;
  readonly citationRegistryId: string;
  readonly sessionFile: string;
  readonly appendSystemPrompt: string;
  readonly resolvedSessionPlan: ResolvedSessionPlan;
  readonly lifecycle: SessionLifecycle;
  /** What the extensions in the agent process show when they call the host. Never stored, never sent to clients. */
  readonly serviceTokens: Readonly<Record<SessionService, string>> = forEachService(randomUUID);

  sessionName: string;
  /** A name that the agent still has to write into the history. */
  pendingSessionNamePersistence: string | undefined;
  private persistingSessionName = false;

  /** Sent, and not yet taken up by the agent. */
  readonly pendingMessages: PendingMessage[] = [];

  readonly transport = new PiRpcTransport();
  readonly modelSync = new SessionModelSync();
  readonly timingMetrics: TimingMetricsStore;
  readonly eventTiming: SessionEventTiming;
  readonly capabilityTracker: SessionCapabilityTracker;
  readonly projection: SessionProjection;
  private readonly events: SessionEvents;

  /** A stop is under way or done: no command is taken any more. */
  terminating = false;
  private readonly startupAbort = new AbortController();
  private agent: AgentProcess | undefined;
  private termination: Promise<void> | undefined;
  private historyIdentityError: Failure | undefined;
  private isHistorySeen = false;

  /** Fails when the host's own records of the conversation are damaged. */
  constructor(manager: SessionRegistry, options: PiRpcSessionOptions) {
    super(options.modelSpec);
    this.manager = manager;
    this.cwd = options.cwd;
    this.workspaceId = options.workspaceId;
    this.conversationId = options.conversationId;
    this.citationRegistryId = options.citationRegistryId;
    this.sessionFile = options.sessionFile;
    this.sessionName = options.sessionName;
    this.pendingSessionNamePersistence = options.sessionName;
    this.appendSystemPrompt = options.appendSystemPrompt;
    this.resolvedSessionPlan = options.resolvedSessionPlan;
    this.lifecycle = options.lifecycle;

    this.timingMetrics = new TimingMetricsStore(options.cwd, options.conversationId);
    this.eventTiming = new SessionEventTiming(this.timingMetrics);
    this.capabilityTracker = new SessionCapabilityTracker(options.piVersion);
    this.projection = projectHistory(options, options.entries, this.timingMetrics, manager.runtime.geo);
    this.events = new SessionEvents(this, manager.runtime.histories.open(options.sessionFile));
    this.events.adoptHistory();
  }

  get child(): ChildProcess | undefined {
    return this.agent?.child;
  }

  get pid(): number | undefined {
    return this.child?.pid;
  }

  /**
   * Whether the path of the history leads anywhere: the agent makes the file with the first message. Asked with every piece of
   * an answer, so a slow disk is left alone once it has said yes.
   */
  get hasHistoryFile(): boolean {
    this.isHistorySeen ||= existsSync(this.sessionFile);
    return this.isHistorySeen;
  }

  /** What the conversation shows. */
  get entries(): JsonRecord[] {
    return this.projection.entries;
  }

  /** Returns when the agent process has survived its start; it has not answered yet. */
  async start(): Promise<void> {
    const { runtime } = this.manager;
    const { signal } = this.startupAbort;
    if (!statSync(this.cwd, { throwIfNoEntry: false })?.isDirectory()) {
      throw new Failure(`Directory not found: ${this.cwd}`);
    }
    signal.throwIfAborted();
    const launch = await orCancelled(
      runtime.launch({
        signal,
        cwd: this.cwd,
        sessionId: this.id,
        sessionFile: this.sessionFile,
        modelSpec: this.modelSpec,
        appendSystemPrompt: this.appendSystemPrompt,
        resolvedSessionPlan: this.resolvedSessionPlan,
        serviceTokens: this.serviceTokens,
        endpoints: runtime.endpoints,
      }),
      signal,
    );
    this.assertStarting();
    this.agent = new AgentProcess({
      sessionId: this.id,
      command: runtime.command,
      launch,
      cwd: this.cwd,
      spawn: runtime.spawn,
      intent: this.lifecycle.lease.processIntent('pi'),
      isStopping: () => this.terminating,
      onLine: (line) => this.handleLine(line),
      onEndlessLine: () => {
        this.terminate('rpc_frame_too_large').catch((error) => console.error(`[Pi ${this.id}] ${messageOf(error)}`));
      },
      onExit: (exit) => this.handleExit(exit),
    });
    await this.agent.establish();
    if (this.historyIdentityError) throw this.historyIdentityError;
    this.assertStarting();
  }

  private assertStarting(): void {
    this.startupAbort.signal.throwIfAborted();
    if (this.terminating) throw activationCancelled();
  }

  /** Gives the agent's answer, whatever it says. A failure tells by its `delivery` whether the agent may have heard. */
  async send(command: PiCommand, options?: SendOptions): Promise<PiResponse> {
    const input = this.child?.stdin;
    if (!input?.writable || this.terminating) throw new Failure('Pi RPC session is not running');
    return this.transport.send(input, command, options);
  }

  private handleLine(line: string): void {
    // Another process may work for the conversation by now.
    if (this.lifecycle.isCurrent(this)) this.events.handleLine(line);
  }

  private handleExit({ status, error }: AgentExit): void {
    this.terminating = true;
    this.events.abortGeo('agent_aborted');
    this.transport.rejectAll(error ?? new Error(`Pi process exited (${status})`));
    this.manager.removeExited(this.id, error?.message ?? `process_exit:${status}`);
  }

  /** For somebody who gives the activation up; the process, if there is one, is still to be stopped. */
  cancelStart(): void {
    const reason = activationCancelled();
    this.terminating = true;
    this.startupAbort.abort(reason);
    this.transport.rejectAll(reason);
  }

  /** Returns when the agent has ended with everything below it. Later calls join the first; a failed stop can be repeated. */
  terminate(reason: string): Promise<void> {
    this.termination ??= this.stop(reason).catch((error) => {
      this.termination = undefined;
      throw error;
    });
    return this.termination;
  }

  private async stop(reason: string): Promise<void> {
    this.terminating = true;
    this.startupAbort.abort(activationCancelled());
    this.events.abortGeo('session_closed');
    this.transport.rejectAll(new Error(`Session terminated: ${reason}`));
    await this.agent?.stop();
    this.events.end();
    this.timingMetrics.save();
    this.pendingMessages.length = 0;
  }

  /** Ends the agent without force. One that doesn't end goes on serving. */
  async stopForUpdate(): Promise<void> {
    const wasTerminating = this.terminating;
    this.terminating = true;
    try {
      await this.agent?.stopUnforced();
    } catch (error) {
      this.terminating = wasTerminating;
      throw error;
    }
  }

  /** Whether the agent may use this history; it is stopped when it names another than the conversation's own. */
  acceptSessionFile(file: string): boolean {
    if (isSamePath(file, this.sessionFile)) return true;
    const { id: sessionId, conversationId, manager } = this;
    const reason = 'history_identity_mismatch';
    this.historyIdentityError = conflict(reason, 'Pi changed its reserved conversation history path.');
    logHostError(reason, this.historyIdentityError, { sessionId, conversationId });
    const stop = manager.get(sessionId) === this ? manager.delete(sessionId, reason) : this.terminate(reason);
    stop.catch((error) => logHostError('persistent_session_stop_failed', error, { sessionId }));
    return false;
  }

  /** Must be called before the message is sent, so that its echo always finds it. */
  registerPendingMessage(pending: PendingMessage): void {
    if (this.pendingMessages.length >= MAXIMUM_PENDING_MESSAGES) {
      throw new Failure('Pending message capacity reached');
    }
    this.pendingMessages.push(pending);
  }

  /** For a message that the agent refused or never got. */
  discardPendingMessage(commandId: string): void {
    const index = this.pendingMessages.findIndex((pending) => pending.commandId === commandId);
    if (index >= 0) this.pendingMessages.splice(index, 1);
  }

  /** Gives the message that was sent with this text, which then waits no longer. */
  takePendingMessage(text: string): PendingMessage | undefined {
    const index = this.pendingMessages.findIndex((pending) => pending.text === text);
    return index < 0 ? undefined : this.pendingMessages.splice(index, 1)[0];
  }

  /** The conversation's own name; the agent's never replaces it. An empty one is refused. */
  setSessionName(name: string): boolean {
    const trimmed = name.trim();
    if (trimmed) this.sessionName = trimmed;
    return trimmed !== '';
  }

  /**
   * Has the agent write the pending name into the history, so that the row gets its place in the tree. Until the agent has made
   * the file the name stays pending.
   */
  persistPendingSessionName(): void {
    const name = this.pendingSessionNamePersistence;
    if (!name || this.persistingSessionName || !sessionFileReadyForNameAppend(this.sessionFile)) return;
    this.persistingSessionName = true;
    this.writeSessionName(name)
      .catch((error) => console.error(`[Pi ${this.id}] Failed to persist session name: ${messageOf(error)}`))
      .finally(() => {
        this.persistingSessionName = false;
        if (this.pendingSessionNamePersistence !== name) this.persistPendingSessionName();
      });
  }

  private async writeSessionName(name: string): Promise<void> {
    const options = { timeoutMs: NAME_TIMEOUT_MS, isUpkeep: true };
    const { success, error } = await this.send({ type: 'set_session_name', name }, options);
    if (success === false) throw new Error(error || 'Pi did not confirm the session name');
    if (this.pendingSessionNamePersistence === name) this.pendingSessionNamePersistence = undefined;
  }

  /** Ends what the agent waits for in the host, so that its tools return. */
  async abortGeoInteraction(): Promise<void> {
    this.events.abortGeo('agent_aborted');
    await this.manager.cancelJobs(this.id);
  }

  /** Counts at once; the caller takes it back when the agent refuses it. */
  adoptChoice(choice: SessionChoice): void {
    this.events.adoptChoice(choice);
  }

  /** The user has answered this dialog of the agent. */
  endDialog(requestId: string): void {
    this.events.endDialog(requestId);
  }

  /** Has the conversation's record follow the session. */
  syncRecord(): void {
    this.lifecycle.sync(this);
  }

  metadata(): SessionMetadata {
    return sessionMetadata(this);
  }

  liveMetadata(): LiveSessionMetadata {
    return liveSessionMetadata(this);
  }

  snapshot(): LiveSessionSnapshot {
    const session = this.metadata();
    const { model, thinkingLevel, isStreaming, isCompacting, sessionFile, sessionName, contextUsage } = session;
    const geoInteraction = this.manager.runtime.geo.snapshot(this);
    return {
      ...this.projection.snapshot(),
      session,
      model,
      thinkingLevel,
      isStreaming,
      isCompacting,
      sessionFile,
      sessionName,
      contextUsage,
      ...this.manager.clock(),
      ...(this.streamingMessage && { streamingMessage: this.streamingMessage }),
      ...(this.retry && { retry: this.retry }),
      ...(this.runOutcome && { outcome: this.runOutcome }),
      activeToolEvents: [...this.activeTools.values()],
      pendingExtensionUiRequests: session.pendingExtensionUiRequests,
      ...(geoInteraction && { geoInteraction }),
    };
  }
}

function activationCancelled(): Failure {
  return conflict('activation_cancelled', 'Conversation activation was cancelled.');
}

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
import { TimingMetricsStore } from './timing-metrics-store.ts';

const NAME_TIMEOUT_MS = 5_000;
const MAXIMUM_PENDING_MESSAGES = 200;

/** This session's hold on its workspace directory, which excludes all others. */
export interface SessionLease {
  /** Distinguishes this hold from earlier and later ones on the same directory. */
  readonly generation: string;
  /** Exists for as long as the directory is held. */
  readonly lockFile: string;
  /** Must be called before the process is started, so that a crash in between can't leave an unrecorded process. */
  processIntent(kind: 'pi'): RuntimeProcessIntent;
  stopping(): void;
  /** The directory stays held, and nobody can start there until the stop has been confirmed. */
  unconfirmed(): void;
}

/** The connection between a live session and the owner of its conversation. */
export interface SessionLifecycle {
  readonly lease: SessionLease;
  /** Whether this is still the conversation's current session. What an older one reports no longer counts. */
  isCurrent(session: PiRpcSession): boolean;
  /** Whether the session's agent has answered for the first time. */
  isReady(session: PiRpcSession): boolean;
  /** Schedules an update of the conversation's record. */
  sync(session: PiRpcSession): void;
  /** Records the end and releases the workspace. */
  closed(session: PiRpcSession): Promise<void>;
}

export interface SessionRuntimeDependencies {
  /** The program of the agent runtime. Arguments that precede the runtime's own are part of each launch. */
  command: string;
  launch(input: SessionLaunchInput): Promise<PiLaunch>;
  spawn: typeof spawn;
  /** The base address of each service. Empty until the host is listening. */
  endpoints: Record<SessionService, string>;
  geo: SessionGeo;
  histories: SessionHistories;
}

/** What a live session needs from the registry that contains it. */
export interface SessionRegistry extends SessionAudience {
  readonly runtime: SessionRuntimeDependencies;
  clock(): BroadcastClock;
  get(sessionId: string): unknown;
  delete(sessionId: string, reason: string): Promise<boolean>;
  removeExited(sessionId: string, reason: string): void;
  cancelAgentWork(sessionId: string): Promise<void>;
}

export interface PiRpcSessionOptions {
  /** The workspace directory in which the agent works. */
  cwd: string;
  workspaceId: string;
  conversationId: string;
  citationRegistryId: string;
  /** The path at which the history is or will be. The agent may use no other. */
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
 * One activated conversation with its agent process. Its state follows what the process reports, line by line, and
 * every line is passed on to the clients. Nothing runs before `start`, and nothing is left running after `terminate`
 * has returned.
 */
export class PiRpcSession extends SessionState {
  /** Identifies this one start of the agent. Elsewhere it is called `sessionId`. */
  readonly id = makeSessionId();
  readonly manager: SessionRegistry;
  readonly cwd: string;
  readonly workspaceId: string;
  readonly conversationId: string;
  readonly citationRegistryId: string;
  readonly sessionFile: string;
  readonly appendSystemPrompt: string;
  resolvedSessionPlan: ResolvedSessionPlan;
  readonly lifecycle: SessionLifecycle;
  /**
   * The tokens that the extensions in the agent process present when they call the host. They are never stored or sent
   * to clients.
   */
  readonly serviceTokens: Readonly<Record<SessionService, string>> = forEachService(randomUUID);

  sessionName: string;
  /** A name that the agent still has to write to the history. */
  pendingSessionNamePersistence: string | undefined;
  private persistingSessionName = false;

  /** Messages that have been sent, but that the agent hasn't taken up yet. */
  readonly pendingMessages: PendingMessage[] = [];

  readonly transport = new PiRpcTransport();
  readonly modelSync = new SessionModelSync();
  readonly timingMetrics: TimingMetricsStore;
  readonly eventTiming: SessionEventTiming;
  readonly capabilityTracker: SessionCapabilityTracker;
  readonly projection: SessionProjection;
  private readonly events: SessionEvents;

  /** Set as soon as a stop begins. From then on, no command is accepted. */
  terminating = false;
  private readonly startupAbort = new AbortController();
  private agent: AgentProcess | undefined;
  private termination: Promise<void> | undefined;
  private historyIdentityError: Failure | undefined;
  private isHistorySeen = false;

  /** Throws if the host's own records of the conversation are damaged. */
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
   * Whether the history file exists yet, because the agent creates it with the first message. This is checked for every
   * piece of an answer, so once the file has been seen, the disk isn't asked again.
   */
  get hasHistoryFile(): boolean {
    this.isHistorySeen ||= existsSync(this.sessionFile);
    return this.isHistorySeen;
  }

  /** The rows that the conversation shows. */
  get entries(): JsonRecord[] {
    return this.projection.entries;
  }

  /** Starts the agent process and returns when it has survived its start. It hasn't answered anything yet. */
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
      launch: { ...launch, env: { ...launch.env, ORBANQUEL_WORKSPACE_LEASE: this.lifecycle.lease.lockFile } },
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

  /**
   * Returns the agent's answer, even if that reports a failure. If no answer comes, `delivery` in the error says
   * whether the agent may have received the command.
   */
  async send(command: PiCommand, options?: SendOptions): Promise<PiResponse> {
    const input = this.child?.stdin;
    if (!input?.writable || this.terminating) throw new Failure('Pi RPC session is not running');
    return this.transport.send(input, command, options);
  }

  private handleLine(line: string): void {
    // Another process may already be working for the conversation.
    if (this.lifecycle.isCurrent(this)) this.events.handleLine(line);
  }

  private handleExit({ status, error }: AgentExit): void {
    this.terminating = true;
    this.events.abortGeo('agent_aborted');
    this.transport.rejectAll(error ?? new Error(`Pi process exited (${status})`));
    this.manager.removeExited(this.id, error?.message ?? `process_exit:${status}`);
  }

  /** Cancels the activation. If there is already a process, it still has to be stopped. */
  cancelStart(): void {
    const reason = activationCancelled();
    this.terminating = true;
    this.startupAbort.abort(reason);
    this.transport.rejectAll(reason);
  }

  /**
   * Returns when the agent has ended together with everything that it started. Later calls wait for the first one, and
   * a failed stop can be repeated.
   */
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
    await this.timingMetrics.end();
    this.pendingMessages.length = 0;
  }

  /** Asks the agent to end, without force. If it doesn't, it continues to serve. */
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

  /** Whether the agent may use this history. If it names any other than the conversation's own, it is stopped. */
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

  /** Must be called before the message is sent, so that it is known when the agent returns it. */
  registerPendingMessage(pending: PendingMessage): void {
    if (this.pendingMessages.length >= MAXIMUM_PENDING_MESSAGES) {
      throw new Failure('Pending message capacity reached');
    }
    this.pendingMessages.push(pending);
  }

  /** Called for a message that the agent refused or never received. */
  discardPendingMessage(commandId: string): void {
    const index = this.pendingMessages.findIndex((pending) => pending.commandId === commandId);
    if (index >= 0) this.pendingMessages.splice(index, 1);
  }

  /** Returns the message that was sent with this text and removes it from the waiting ones. */
  takePendingMessage(text: string): PendingMessage | undefined {
    const index = this.pendingMessages.findIndex((pending) => pending.text === text);
    return index < 0 ? undefined : this.pendingMessages.splice(index, 1)[0];
  }

  /** Sets the conversation's own name, which the agent's name never replaces. Returns false if the name is empty. */
  setSessionName(name: string): boolean {
    const trimmed = name.trim();
    if (trimmed) this.sessionName = trimmed;
    return trimmed !== '';
  }

  /**
   * Has the agent write the pending name to the history, so that the row gets its place in the tree. Until the agent
   * has created the file, the name stays pending.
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

  /** Ends everything in the host for which the agent is waiting, so that its tools return. */
  async abortGeoInteraction(): Promise<void> {
    this.events.abortGeo('agent_aborted');
    await this.manager.cancelAgentWork(this.id);
  }

  /** Applies the user's choice at once. If the agent refuses it, the caller must restore the previous one. */
  adoptChoice(choice: SessionChoice): void {
    this.events.adoptChoice(choice);
  }

  /** Called when the user has answered this dialog of the agent. */
  endDialog(requestId: string): void {
    this.events.endDialog(requestId);
  }

  /** Updates the conversation's record from the session. */
  syncRecord(): void {
    this.lifecycle.sync(this);
  }

  addMissing(part: string): void {
    const { missing = [] } = this.resolvedSessionPlan;
    this.resolvedSessionPlan = { ...this.resolvedSessionPlan, missing: [...missing, part] };
  }

  waitingGeoRequest() {
    return this.manager.runtime.geo.waitingRequest(this);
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

/** Creates the id of a live session. It isn't secret, and has no meaning after a restart. */
function makeSessionId(): string {
  return `brelk_${Date.now().toString(36)}_${Math.random().toString(36).slice(2, 9)}`;
}

import type { ChildProcess } from 'node:child_process';
import { randomUUID } from 'node:crypto';
import { existsSync, statSync } from 'node:fs';
import type { JsonRecord } from '../../contracts/common.ts';
import type { LiveSessionMetadata, LiveSessionSnapshot, SessionMetadata } from '../../contracts/live-session.ts';
import { type ModelValue, parseModelSpecToModel } from '../../contracts/model-spec.ts';
import type { PiMessageQueue } from '../../contracts/pi-rpc.ts';
import type { RetryState, RunOutcome } from '../../contracts/run-feedback.ts';
import type { ResolvedSessionPlan } from '../../contracts/session-plan.ts';
import type { RuntimeProcessIntent } from '../processes/managed-process.ts';
import { orCancelled } from '../util/cancellation.ts';
import { logHostError } from '../util/diagnostic-log.ts';
import { conflict, Failure, messageOf } from '../util/failure.ts';
import { isSamePath } from '../util/path.ts';
import { type AgentExit, AgentProcess } from './agent-process.ts';
import type { ContextUsage } from './context-usage.ts';
import type { HistoryFile } from './history-file.ts';
import { latestMessageTime, sessionFileReadyForNameAppend } from './history-reader.ts';
import type { LiveSessionManager } from './live-session-manager.ts';
import { type PiCommand, type PiResponse, PiRpcTransport, type SendOptions } from './pi-rpc-transport.ts';
import { SessionCapabilityTracker } from './session-capability-tracker.ts';
import { SessionEventTiming } from './session-event-timing.ts';
import { SessionEvents } from './session-events.ts';
import { liveSessionMetadata, sessionMetadata } from './session-metadata.ts';
import { SessionModelSync } from './session-model-sync.ts';
import { projectHistory, restoredEntries, type SessionProjection } from './session-projection.ts';
import type { SessionRun } from './session-run.ts';
import { forEachService, type SessionService } from './session-services.ts';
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

/** A message on its way: known again by its text when the agent takes it up. */
export interface PendingMessage {
  /** Also the id of the command that carries it. */
  commandId: string;
  /** Exactly as it is sent, with everything that was put behind the user's words. */
  text: string;
  attachmentIds: string[];
  geoContextIds: string[];
  canvasContextIds: string[];
}

/**
 * One activated conversation with its agent process. Its state follows what the process says, line by line, and every line
 * goes on to the clients. Nothing runs before `start`, and after `terminate` has returned nothing is left of it.
 */
export class PiRpcSession implements SessionRun {
  readonly id = makeSessionId();
  readonly manager: LiveSessionManager;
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
  readonly createdAt = new Date().toISOString();
  lastActiveAt = this.createdAt;
  /** Of the newest user or assistant message; empty without one. */
  lastConversationAt = '';

  sessionName: string;
  /** A name that the agent still has to write into the history. */
  pendingSessionNamePersistence: string | undefined;
  private persistingSessionName = false;

  modelSpec: string;
  model: ModelValue | undefined;
  thinkingLevel: string;
  autoCompactionEnabled = true;
  contextUsage: ContextUsage | undefined;
  piQueue: PiMessageQueue = { steering: [], followUp: [] };

  isStreaming = false;
  isCompacting = false;
  streamingMessage: JsonRecord | undefined;
  retry: RetryState | undefined;
  runOutcome: RunOutcome | undefined;
  readonly activeTools = new Map<string, JsonRecord>();
  readonly pendingExtensionUiRequests = new Map<string, JsonRecord>();

  /** The beginnings of the messages that the agent took up. */
  readonly userMessages: string[] = [];
  readonly pendingMessages: PendingMessage[] = [];
  /** What the user attached to the latest message: the only contexts that the agent may look at. */
  activeGeoContextIds: string[] = [];
  activeCanvasContextIds: string[] = [];

  readonly transport = new PiRpcTransport();
  readonly modelSync = new SessionModelSync();
  readonly timingMetrics: TimingMetricsStore;
  readonly eventTiming: SessionEventTiming;
  readonly capabilityTracker: SessionCapabilityTracker;
  readonly projection: SessionProjection;
  private readonly history: HistoryFile;
  private readonly events = new SessionEvents(this);

  /** A stop is under way or done: no command is taken any more. */
  terminating = false;
  private readonly startupAbort = new AbortController();
  private agent: AgentProcess | undefined;
  private termination: Promise<void> | undefined;
  private historyIdentityError: Failure | undefined;
  private isHistorySeen = false;

  /** Fails when the host's own records of the conversation are damaged. */
  constructor(manager: LiveSessionManager, options: PiRpcSessionOptions) {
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

    const { model, level = 'off' } = parseModelSpecToModel(options.modelSpec);
    this.modelSpec = options.modelSpec;
    this.model = model;
    this.thinkingLevel = level;

    this.history = manager.runtime.histories.open(options.sessionFile);
    this.timingMetrics = new TimingMetricsStore(options.cwd, options.conversationId);
    this.eventTiming = new SessionEventTiming(this.timingMetrics);
    this.capabilityTracker = new SessionCapabilityTracker(options.piVersion);
    this.projection = projectHistory(options, options.entries, this.timingMetrics, manager.runtime.geo);
    this.lastConversationAt = latestMessageTime(this.entries);
    const update = this.capabilityTracker.applyLatest(this.entries);
    if (update.kind === 'accepted') this.events.adoptEnvelope(update.envelope);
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
    this.abortGeo('agent_aborted');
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
    this.abortGeo('session_closed');
    this.transport.rejectAll(new Error(`Session terminated: ${reason}`));
    await this.agent?.stop();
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
    this.abortGeo('agent_aborted');
    await this.manager.cancelJobs(this.id);
  }

  private abortGeo(reason: 'session_closed' | 'agent_aborted'): void {
    this.manager.runtime.geo.abortSession(this, reason);
    this.activeGeoContextIds = [];
  }

  touch(broadcasts = false): void {
    this.lastActiveAt = new Date().toISOString();
    if (broadcasts) this.manager.broadcastUpdated(this.id);
  }

  /** Takes what the history file holds in place of what was put together live. Gives false while there is no file. */
  reconcileProjection(): boolean {
    if (!this.history.read()) return false;
    this.projection.replace(restoredEntries(this.history.rows, this.timingMetrics));
    this.lastConversationAt = latestMessageTime(this.entries) || this.lastConversationAt;
    this.events.applyCapabilities(this.capabilityTracker.applyLatest(this.entries), false);
    return true;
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

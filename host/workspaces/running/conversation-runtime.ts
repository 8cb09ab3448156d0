import { mkdirSync } from 'node:fs';
import { dirname } from 'node:path';
import { isDeepStrictEqual } from 'node:util';
import type { RunningWork } from '../../../contracts/running-work.ts';
import type { ResolvedSessionPlan } from '../../../contracts/session-plan.ts';
import type { ConversationRecord, ConversationTarget, StartFailure } from '../../../contracts/workspace.ts';
import type { ConversationSnapshot } from '../../../contracts/workspace-index.ts';
import { logHostError, logHostEvent } from '../../../node/diagnostic-log.ts';
import { askDrives, placeOf, stopWaiting } from '../../../node/drives.ts';
import { conflict, type Failure, failureCode, messageOf } from '../../../node/failure.ts';
import { mutateJson } from '../../../node/json-storage.ts';
import { isSamePath } from '../../../node/path.ts';
import type { CloseReason, LiveSessionManager } from '../../sessions/live-session-manager.ts';
import type {
  PiRpcSession,
  PiRpcSessionOptions,
  SessionLease,
  SessionLifecycle,
} from '../../sessions/pi-rpc-session.ts';
import { runningWork } from '../../sessions/running-work.ts';
import type { SessionHistories } from '../../sessions/session-histories.ts';
import { orCancelled } from '../../util/cancellation.ts';
import { WORKSPACE_MANIFEST, workspaceMetadataPath } from '../../util/workspace-metadata.ts';
import type { DirectoryRuntime } from '../running/held-directories.ts';
import type { RuntimeUpdate, WorkspaceStore } from '../workspace-store.ts';
import type { WorkspaceRuntimeLease } from './runtime-lease.ts';
import type { WorkspaceRuntimeGate } from './workspace-runtime.ts';

/**
 * The owner of all running conversations. At most one runs in a directory. Activating another one stops it first, but
 * only if it is idle or the user agreed. A conversation's record follows its agent process. If the end of a process
 * can't be proved, its directory stays closed until a later close, deletion or shutdown proves it.
 */

const START_HANDSHAKE_MS = 10_000;
const MAXIMUM_FAILURE_MESSAGE = 4_000;
/** The codes that a record accepts for a failure. */
const FAILURE_CODE = /^[\w.:-]{1,200}$/;

export interface ConversationRuntimeOptions {
  store: WorkspaceStore;
  sessions: LiveSessionManager;
  gate: WorkspaceRuntimeGate;
  /** Throws unless the workspace may be used now. */
  assertReady(workspaceId: string): void;
  /** Throws if the conversation has a history that this host doesn't use. */
  assertHistoryInPlace(conversation: ConversationRecord): void;
  /** Returns the plan for the launch after checking that everything in it is unchanged. */
  verifyPlan(plan: ResolvedSessionPlan, directory: string): Promise<ResolvedSessionPlan>;
  createSession(options: PiRpcSessionOptions): PiRpcSession;
  histories: SessionHistories;
  /** Called when nobody is left who could answer the session's commands. */
  forgetSession(sessionId: string): void;
}

interface ConversationInstance {
  session: PiRpcSession;
  lease: WorkspaceRuntimeLease;
  /** Whether the agent has answered for the first time. */
  started: boolean;
  /** The latest write of the record. Writes happen one after another. */
  syncing: Promise<void>;
  failure: StartFailure | null;
}

interface PendingActivation {
  promise: Promise<PiRpcSession>;
  directory: string;
  cancel(): void;
}

/** An activation that ended before there was a session, and whose record or lease couldn't be settled yet. */
interface FailedStart {
  lease: WorkspaceRuntimeLease;
  failure: StartFailure;
}

export class ConversationRuntime implements DirectoryRuntime {
  private readonly options: ConversationRuntimeOptions;
  private readonly instances = new Map<string, ConversationInstance>();
  private readonly activations = new Map<string, PendingActivation>();
  private readonly failedStarts = new Map<string, FailedStart>();
  private isStopping = false;

  constructor(options: ConversationRuntimeOptions) {
    this.options = options;
  }

  /** Returns the conversation if it may be used now. */
  resolve(conversationId: string): ConversationTarget {
    const target = this.options.store.findConversation(conversationId);
    this.options.assertReady(target.manifest.id);
    const { state } = target.conversation;
    if (state === 'deleting' || state === 'deleted') {
      throw conflict('conversation_missing', 'Conversation has been deleted or is being deleted.');
    }
    this.options.assertHistoryInPlace(target.conversation);
    return target;
  }

  /** Returns the conversation's running session, or starts one. Callers that come meanwhile get the same session. */
  async activate(conversationId: string, stopCurrent = false): Promise<PiRpcSession> {
    const pending = this.activations.get(conversationId);
    if (pending) return pending.promise;
    this.assertOpen();
    const { directory } = this.resolve(conversationId);
    const cancellation = new AbortController();
    const promise = this.startInTurn(conversationId, directory, stopCurrent, cancellation.signal);
    const activation = { promise, directory, cancel: () => cancellation.abort(activationCancelled()) };
    this.activations.set(conversationId, activation);
    const forget = () => {
      if (this.activations.get(conversationId) === activation) this.activations.delete(conversationId);
    };
    promise.then(forget, forget);
    return promise;
  }

  private async startInTurn(
    conversationId: string,
    directory: string,
    stopCurrent: boolean,
    signal: AbortSignal,
  ): Promise<PiRpcSession> {
    const answer = await this.options.gate.serialize(directory, async () => {
      signal.throwIfAborted();
      await this.options.store.askDrives();
      const target = this.resolve(conversationId);
      this.assertOpen();
      return isSamePath(target.directory, directory) ? this.start(target, stopCurrent, signal) : target.directory;
    });
    // While this waited, the conversation has moved. Where it is now, others may be starting too.
    return typeof answer === 'string' ? this.startInTurn(conversationId, answer, stopCurrent, signal) : answer;
  }

  private async start(target: ConversationTarget, stopCurrent: boolean, signal: AbortSignal): Promise<PiRpcSession> {
    const { directory, manifest, conversation } = target;
    const { id: conversationId } = conversation;
    const { store, gate, verifyPlan } = this.options;
    // Two agents in overlapping folders would change the same files.
    store.entry(manifest.id, false, store.liveDirectories());
    const running = this.sessionIn(directory);
    if (running?.conversationId === conversationId && !running.terminating) return running;

    if (conversation.privateState !== 'isolated') {
      throw conflict('private_state_ambiguous', 'Review this conversation private-state migration before activation.');
    }
    const plan = await orCancelled(verifyPlan(store.readPlan(directory, conversation), directory), signal);
    const history = store.inspectHistory(directory, conversation);
    // If somebody else kept the start from being recorded, the agent would have to end again. In a read-only workspace,
    // there usually is nothing to record.
    await mutateJson(workspaceMetadataPath(directory, WORKSPACE_MANIFEST), () => {}).catch((error) => {
      if (failureCode(error) === 'writer_busy') throw error;
    });
    await this.makeWay(directory, stopCurrent, signal);

    const lease = gate.take(directory, manifest.id, conversationId);
    let session: PiRpcSession | undefined;
    try {
      await store.followHistory(directory, conversation);
      session = await this.createSession(target, plan, history, lease);
      signal.throwIfAborted();
      await this.establish(session, signal);
      return session;
    } catch (error) {
      await this.abandonStart(target, lease, session, error);
      throw error;
    }
  }

  private sessionIn(directory: string): PiRpcSession | undefined {
    const root = placeOf(directory);
    return [...this.options.sessions.sessions.values()].find(({ cwd }) => isSamePath(placeOf(cwd), root));
  }

  /**
   * Stops what is running in the directory, and completes earlier stops that failed. Throws if that would interrupt
   * somebody who hasn't agreed.
   */
  private async makeWay(directory: string, stopCurrent: boolean, signal: AbortSignal): Promise<void> {
    const running = this.sessionIn(directory);
    if (running && !stopCurrent) await this.requireIdle([running]);
    signal.throwIfAborted();
    if (running) await this.stop(running, stopCurrent ? 'explicit_switch' : 'idle_switch');
    for (const { session } of [...this.instances.values()]) {
      if (isSamePath(session.cwd, directory)) await this.stop(session, 'start_failed');
    }
    await this.settleFailedStarts(directory);
    signal.throwIfAborted();
  }

  private async createSession(
    { directory, manifest, conversation }: ConversationTarget,
    plan: ResolvedSessionPlan,
    { file, sessionFile }: ReturnType<WorkspaceStore['inspectHistory']>,
    lease: WorkspaceRuntimeLease,
  ): Promise<PiRpcSession> {
    const { store, sessions, histories, createSession } = this.options;
    if (sessionFile && (await histories.repairNameTail(sessionFile, conversation.name))) {
      const { id: conversationId } = conversation;
      logHostEvent('info', 'legacy_session_name_tail_recovered', { conversationId, workspaceId: manifest.id });
    }
    // The agent creates the file itself, but not its folder.
    for (const folder of [store.sessionsDirectory, dirname(file)]) mkdirSync(folder, { recursive: true, mode: 0o700 });
    const session = createSession({
      cwd: directory,
      workspaceId: manifest.id,
      conversationId: conversation.id,
      citationRegistryId: manifest.citationRegistryId,
      sessionFile: file,
      sessionName: conversation.name,
      modelSpec: conversation.modelSpec ?? '',
      appendSystemPrompt: conversation.appendSystemPrompt,
      entries: sessionFile ? await histories.read(sessionFile) : [],
      resolvedSessionPlan: plan,
      piVersion: sessions.piVersion,
      lifecycle: this.lifecycle(lease),
    });
    this.instances.set(conversation.id, {
      session,
      lease,
      started: false,
      syncing: Promise.resolve(),
      failure: null,
    });
    return session;
  }

  private lifecycle(lease: WorkspaceRuntimeLease): SessionLifecycle {
    return {
      lease,
      isCurrent: (session) => this.current(session),
      isReady: (session) => this.instanceOf(session)?.started === true,
      sync: (session) => {
        this.sync(session).catch(() => {}); // The failure is already logged, and the next write updates the record.
      },
      closed: (session) => this.closed(session),
    };
  }

  /** Returns when the agent has answered and this is recorded. */
  private async establish(session: PiRpcSession, signal: AbortSignal): Promise<void> {
    const { sessions } = this.options;
    await sessions.startInstance(session);
    const { success } = await session.send({ type: 'get_state' }, { timeoutMs: START_HANDSHAKE_MS });
    signal.throwIfAborted();
    const instance = this.instanceOf(session);
    if (!success || session.terminating || !instance) {
      throw conflict('pi_start_failed', 'Pi did not establish this conversation.');
    }
    instance.started = true;
    instance.lease.running();
    await this.sync(session);
    signal.throwIfAborted();
    sessions.broadcast({ type: 'live_session_created', session: session.metadata() });
  }

  /** Records the failure and releases the directory. Throws if either can't be confirmed. */
  private async abandonStart(
    { conversation }: ConversationTarget,
    lease: WorkspaceRuntimeLease,
    session: PiRpcSession | undefined,
    error: unknown,
  ): Promise<void> {
    const failure = startFailure(error);
    try {
      if (!session) {
        this.failedStarts.set(conversation.id, { lease, failure });
        await this.settleFailedStart(conversation.id);
        return;
      }
      const instance = this.instanceOf(session);
      if (!instance) return; // The agent's exit has already been recorded.
      instance.failure = failure;
      await this.stop(session, 'start_failed');
    } catch (cause) {
      markUnconfirmed(lease);
      logHostError('conversation_start_cleanup_failed', cause, { conversationId: conversation.id });
      throw conflict(
        'process_stop_unconfirmed',
        'Activation failed and stop or persistence could not be confirmed. Open runtime diagnostics.',
        { cause },
      );
    }
  }

  private async settleFailedStarts(directory: string): Promise<void> {
    for (const [conversationId, { lease }] of [...this.failedStarts]) {
      if (isSamePath(lease.directory, directory)) await this.settleFailedStart(conversationId);
    }
  }

  private async settleFailedStart(conversationId: string): Promise<void> {
    const failed = this.failedStarts.get(conversationId);
    if (!failed) return;
    try {
      const { manifest, conversation } = this.options.store.findConversation(conversationId);
      await this.options.store.updateRuntime(manifest.id, conversationId, {
        state: 'start-failed',
        history: conversation.history,
        modelSpec: conversation.modelSpec,
        lastStartFailure: failed.failure,
      });
    } catch (error) {
      logHostError('conversation_state_sync_failed', error, { conversationId });
    }
    failed.lease.finish();
    this.failedStarts.delete(conversationId);
  }

  /** Whether the session is still its conversation's current one. What an older one reports no longer counts. */
  current(session: PiRpcSession): boolean {
    return this.instanceOf(session) !== undefined;
  }

  private instanceOf(session: PiRpcSession): ConversationInstance | undefined {
    const instance = this.instances.get(session.conversationId);
    const isCurrent = instance?.session === session && instance.lease.generation === session.lifecycle.lease.generation;
    return isCurrent ? instance : undefined;
  }

  /** Updates the conversation's record from its session, after all writes in progress. */
  sync(session: PiRpcSession): Promise<void> {
    const instance = this.instances.get(session.conversationId);
    if (instance?.session !== session) return Promise.resolve();
    const write = () => this.writeRecord(instance);
    instance.syncing = instance.syncing.then(write, write);
    return instance.syncing;
  }

  private async writeRecord(instance: ConversationInstance): Promise<void> {
    const { session } = instance;
    const { store } = this.options;
    const isCurrent = () => this.current(session);
    try {
      const seen = await store.reach(session.conversationId);
      if (!isCurrent()) return;
      // This runs after every answer of the agent, and most answers change nothing. Then another drive, which may hang at
      // any moment, isn't needed again.
      if (seen.size > 0) {
        const known = store.findConversation(session.conversationId, store.liveDirectories(seen));
        const isSame = known.conversation.name === session.sessionName;
        if (isSame && isRecorded(this.updateFrom(instance, known), known.conversation)) return;
      }
      const target = store.findConversation(session.conversationId);
      const { manifest, conversation } = target;
      const update = this.updateFrom(instance, target);
      if (!isRecorded(update, conversation)) {
        await store.updateRuntime(manifest.id, conversation.id, update, isCurrent);
      }
      if (conversation.name !== session.sessionName) {
        session.setSessionName(conversation.name);
        session.pendingSessionNamePersistence = conversation.name;
      }
    } catch (error) {
      const { id: sessionId, conversationId } = session;
      logHostError('conversation_state_sync_failed', error, { conversationId, sessionId });
      throw error;
    }
  }

  private updateFrom(
    { session, failure, started }: ConversationInstance,
    { directory, conversation }: ConversationTarget,
  ): RuntimeUpdate {
    const { key } = conversation.history;
    return {
      state: failure ? 'start-failed' : started ? 'ready' : conversation.state,
      history: failure
        ? conversation.history
        : { key, headerId: this.options.store.inspectHistory(directory, conversation).headerId },
      modelSpec: session.modelSpec || conversation.modelSpec,
      lastStartFailure: failure ?? (started ? null : conversation.lastStartFailure),
    };
  }

  /** Completes every stop, whoever began it. If this fails, the same stop can be tried again. */
  private async closed(session: PiRpcSession): Promise<void> {
    const instance = this.instanceOf(session);
    if (!instance) return;
    if (!instance.started) {
      instance.failure ??= startFailure(conflict('pi_start_failed', 'Pi stopped before activation completed.'));
    }
    // The agent has ended, whether or not this can be recorded: the workspace may be away or read-only, or restored to a
    // state without this conversation. The failure is already logged, and the next start reports what is wrong.
    await this.sync(session).catch(() => {});
    if (!this.current(session)) return; // Somebody else has completed the same stop.
    instance.lease.finish();
    this.instances.delete(session.conversationId);
    this.options.forgetSession(session.id);
  }

  /** Throws if anything would end that the user hasn't given up, and tells all of it, so that one question is enough. */
  private async requireIdle(sessions: readonly PiRpcSession[]): Promise<void> {
    const open = sessions.filter(({ terminating }) => !terminating);
    const answers = await Promise.all(open.map((session) => this.workOf(session)));
    const work = answers.filter((answer) => answer !== undefined);
    const busy = open.find(({ conversationId }) => conversationId === work[0]?.conversationId);
    if (busy) throw conversationBusy(busy, work);
  }

  private workOf(session: PiRpcSession): Promise<RunningWork | undefined> {
    return runningWork(session, (id) => this.options.sessions.hasJobs(id));
  }

  /** Throws if stopping what runs in any of the directories would end something that the user hasn't given up. */
  async requireIdleIn(directories: readonly string[]): Promise<void> {
    const sessions = [...this.instances.values()].flatMap(({ session, started }) => (started ? session : []));
    await this.requireIdle(sessions.filter(({ cwd }) => directories.some((directory) => isSamePath(cwd, directory))));
  }

  /** Returns what would end together with the host. */
  async runningWork(): Promise<RunningWork[]> {
    const sessions = [...this.instances.values()].flatMap(({ session, started }) => (started ? session : []));
    const answers = sessions
      .filter(({ terminating }) => !terminating)
      .map((session) =>
        // An agent that doesn't answer may be in the middle of anything.
        this.workOf(session).catch(() => ({
          conversationId: session.conversationId,
          conversationName: session.sessionName,
          isBusy: true,
          commands: session.backgroundCommands,
        })),
      );
    return (await Promise.all(answers)).filter((answer) => answer !== undefined);
  }

  async stop(session: PiRpcSession, reason: CloseReason): Promise<void> {
    const { sessions } = this.options;
    const { id: sessionId, conversationId, lifecycle } = session;
    try {
      lifecycle.lease.stopping();
      if (sessions.get(sessionId) === session) await sessions.delete(sessionId, reason);
      else {
        await sessions.cancelJobs(sessionId);
        await session.terminate(reason);
        await this.closed(session);
      }
    } catch (cause) {
      markUnconfirmed(lifecycle.lease);
      logHostError('conversation_stop_unconfirmed', cause, { conversationId, sessionId });
      throw conflict(
        'process_stop_unconfirmed',
        'Stop or persistence could not be confirmed. Retry closing the conversation or open runtime diagnostics.',
        { cause },
      );
    }
  }

  /**
   * Ends the conversation's agent, even if it is just starting, and returns which programs ended with it. If a stop
   * wasn't confirmed, calling this again retries it.
   */
  async close(
    conversationId: string,
    stopRunning = false,
  ): Promise<{ closed: true; endedCommands?: readonly string[] }> {
    this.activations.get(conversationId)?.cancel();
    const instance = this.instances.get(conversationId);
    // A running agent must be stoppable even if its workspace was renamed or is on a disk that isn't available.
    const directory = instance?.session.cwd ?? this.resolve(conversationId).directory;
    this.cancelStart(instance);
    return this.options.gate.serialize(directory, async () => {
      await this.settleFailedStart(conversationId);
      const session = this.instances.get(conversationId)?.session;
      const endedCommands = session?.backgroundCommands ?? [];
      if (session) await this.stopWhenIdle(session, stopRunning, 'closed_by_user');
      return { closed: true, ...(endedCommands.length > 0 && { endedCommands }) };
    });
  }

  private cancelStart(instance: ConversationInstance | undefined): void {
    if (instance && !instance.started) instance.session.cancelStart();
  }

  private async stopWhenIdle(session: PiRpcSession, stopRunning: boolean, reason: CloseReason): Promise<void> {
    if (!stopRunning) await this.requireIdle([session]);
    await this.stop(session, reason);
  }

  async withConversationStopped<Result>(
    { directory, conversation: { id } }: ConversationTarget,
    stopRunning: boolean,
    execute: (isHeld: boolean) => Promise<Result>,
  ): Promise<Result> {
    this.activations.get(id)?.cancel();
    this.cancelStart(this.instances.get(id));
    return this.options.gate.serialize(directory, async () => {
      const session = this.instances.get(id)?.session;
      if (session) await this.stopWhenIdle(session, stopRunning, 'workspace_deletion');
      await this.settleFailedStarts(directory);
      return execute([...this.instances.values()].some((other) => isSamePath(other.session.cwd, directory)));
    });
  }

  /** Runs `execute` while no conversation is running in the directory. None can start there until it has finished. */
  async withWorkspaceStopped<Result>(
    directory: string,
    stopRunning: boolean,
    execute: () => Promise<Result>,
  ): Promise<Result> {
    const isHere = (path: string) => isSamePath(path, directory);
    for (const activation of this.activations.values()) if (isHere(activation.directory)) activation.cancel();
    for (const instance of this.instances.values()) if (isHere(instance.session.cwd)) this.cancelStart(instance);
    return this.options.gate.serialize(directory, async () => {
      for (const { session } of [...this.instances.values()]) {
        if (isHere(session.cwd)) await this.stopWhenIdle(session, stopRunning, 'workspace_deletion');
      }
      await this.settleFailedStarts(directory);
      return execute();
    });
  }

  /** Returns what the conversation shows now, whether it is running or not. This never starts or asks an agent. */
  async snapshot(conversationId: string): Promise<ConversationSnapshot> {
    const { sessions, histories } = this.options;
    const { sessionFile } = this.inspect(conversationId);
    const rows = sessionFile && !this.liveSession(conversationId) ? await histories.read(sessionFile) : [];
    // The conversation may have been started, renamed or deleted meanwhile. From here on, nothing changes before the
    // answer.
    const { directory, manifest, conversation } = this.inspect(conversationId);
    const live = this.liveSession(conversationId);
    const { id, name, revision, defaultsRevision } = manifest;
    return {
      workspace: { id, path: directory, name, revision, defaultsRevision },
      conversation,
      snapshot: live?.snapshot() ?? histories.project({ cwd: directory, conversationId }, rows),
      runtime: live?.metadata() ?? null,
      ...sessions.clock(),
    };
  }

  /** Returns the conversation with its history, after checking that the history is its own. */
  private inspect(conversationId: string): ConversationTarget & { sessionFile: string | null } {
    const target = this.resolve(conversationId);
    const { sessionFile } = this.options.store.inspectHistory(target.directory, target.conversation);
    return { ...target, sessionFile };
  }

  private liveSession(conversationId: string): PiRpcSession | undefined {
    const instance = this.instances.get(conversationId);
    const isLive = instance?.started && this.options.sessions.get(instance.session.id) === instance.session;
    return isLive ? instance.session : undefined;
  }

  /** Ends every agent without recording anything, because another host has taken over all records. */
  async abandon(): Promise<void> {
    await this.cancelActivations();
    for (const { lease } of this.failedStarts.values()) {
      lease.abandon();
      lease.finish();
    }
    this.failedStarts.clear();
    for (const { lease } of this.instances.values()) lease.abandon();
    await Promise.allSettled([...this.instances.keys()].map((id) => this.close(id, true)));
  }

  private async cancelActivations(): Promise<void> {
    const activations = [...this.activations.values()];
    for (const activation of activations) activation.cancel();
    for (const instance of this.instances.values()) this.cancelStart(instance);
    await Promise.allSettled(activations.map(({ promise }) => promise));
  }

  /** Closes every conversation and refuses new ones from now on. */
  async shutdown(): Promise<void> {
    this.isStopping = true;
    stopWaiting();
    await this.cancelActivations();
    // A drive may hang since it was used last. Asking again would disturb whoever is recording something there.
    const instances = [...this.instances.values()];
    await Promise.allSettled(instances.map(({ syncing }) => syncing));
    await askDrives(instances.map(({ session }) => session.cwd));
    const conversations = [...this.instances.keys(), ...this.failedStarts.keys()];
    const closes = await Promise.allSettled(conversations.map((id) => this.close(id, true)));
    await this.options.sessions.shutdown();
    const failures = closes.flatMap((close) => (close.status === 'rejected' ? [close.reason] : []));
    if (failures.length > 0) throw new AggregateError(failures, 'Some persistent conversations could not be closed.');
  }

  private assertOpen(): void {
    if (this.isStopping) throw conflict('system_not_ready', 'Host is shutting down.');
  }
}

function isRecorded(update: RuntimeUpdate, { state, history, modelSpec, lastStartFailure }: ConversationRecord) {
  return isDeepStrictEqual(update, { state, history, modelSpec, lastStartFailure });
}

function startFailure(error: unknown): StartFailure {
  const code = failureCode(error);
  return {
    code: code !== undefined && FAILURE_CODE.test(code) ? code : 'pi_start_failed',
    message: messageOf(error).slice(0, MAXIMUM_FAILURE_MESSAGE),
    at: new Date().toISOString(),
  };
}

/** The failure that led here matters more than a failure to mark the lease. */
function markUnconfirmed(lease: SessionLease): void {
  try {
    lease.unconfirmed();
  } catch {
    // The directory no longer belongs to this lease.
  }
}

function activationCancelled(): Failure {
  return conflict('activation_cancelled', 'Conversation activation was cancelled.');
}

function conversationBusy({ conversationId, id: liveSessionId }: PiRpcSession, work: RunningWork[]): Failure {
  return conflict(
    'workspace_busy',
    'The workspace conversation is busy. Return to it or explicitly stop it before switching.',
    { conversationId, liveSessionId, work },
  );
}

/*
 * Builds the object that joins the host's transport, the page's stores and its commands. A signal
 * enters through `receive`, which drops unwanted frames and turns the rest into actions, while
 * commands and callers enter through `dispatch`; both lead to `apply`, which changes the stores
 * and then starts follow-up work. Text deltas may wait in `batches`, so both ways flush them
 * before they apply another action. `order` records events and judges snapshots, `recovery`
 * reloads the active conversation, and `queue` is told to proceed after each signal and each
 * dispatch.
 */
import { asRecord, type JsonRecord } from '../../contracts/common.ts';
import { appError } from '../../contracts/errors.ts';
import { failureText } from '../i18n/failure-text.ts';
import { createActionDispatcher, type Stores } from './action-dispatcher.ts';
import type { AppAction } from './actions.ts';
import { deliverPrompt } from './agent-commands.ts';
import { BroadcastOrder } from './broadcast-order.ts';
import { type CommandClient, createCommandClient } from './command-client.ts';
import { ConversationRecovery } from './conversation-recovery.ts';
import { ConversationStore, type QueuedPrompt } from './conversation-store.ts';
import type { LiveRuntime } from './conversation-view.ts';
import { changeBeforeFrame, changeTogether } from './create-store.ts';
import { DeltaBatches } from './delta-batches.ts';
import { createEventNormalizer } from './event-normalizer.ts';
import { ExtensionUiStore } from './extension-ui-store.ts';
import type { HostFetch } from './host-request.ts';
import { PromptQueue } from './prompt-queue.ts';
import { RuntimeStore } from './runtime-store.ts';
import { SessionStore } from './session-store.ts';
import { ToolExecutionStore } from './tool-execution-store.ts';
import type { TranscriptEntry } from './transcript.ts';
import type { TransportSignal } from './websocket-transport.ts';

interface BrowserKernelOptions {
  readonly transport: { subscribe(listener: (signal: TransportSignal) => void): () => void };
  readonly http: HostFetch;
  /** Receives the prompts that were still waiting when their agent ended. */
  returnPrompts?(conversationId: string, prompts: readonly QueuedPrompt[]): void;
}

export interface BrowserKernel {
  readonly stores: Stores;
  readonly commands: CommandClient;
  dispatch(action: AppAction): void;
  dispose(): void;
}

/** Frames that announce live sessions, so they may name one that the page doesn't know yet. */
const LIFECYCLE_FRAMES = ['state', 'live_session_created', 'live_session_updated', 'live_session_closed'];

/**
 * The workbench without its views. It keeps the stores in step with the host while frames stream in, snapshots load and
 * connections come and go, and it sends the user's commands.
 */
export function createBrowserKernel({ transport, http, returnPrompts }: BrowserKernelOptions): BrowserKernel {
  const stores: Stores = {
    runtime: new RuntimeStore(),
    session: new SessionStore(),
    conversation: new ConversationStore(),
    toolExecution: new ToolExecutionStore(),
    extensionUi: new ExtensionUiStore(),
  };
  const { session, conversation } = stores;
  const order = new BroadcastOrder();
  const applyToStores = createActionDispatcher(stores, returnPrompts);
  // Held deltas also go through `apply`, as one change of the stores, so their follow-up work
  // isn't skipped.
  const batches = new DeltaBatches((actions) => changeTogether(() => actions.forEach(apply)));
  const normalizer = createEventNormalizer({
    getActiveSessionId: () => session.get().activeSessionId,
    resolveConversationId: (liveSessionId) => session.conversationForRuntime(liveSessionId),
    projectRuntime,
  });
  let isDisposed = false;

  // `dispatch` and `isBusy` use `queue` and `commands`, which are declared further down. This
  // works as long as nothing calls them while the kernel is still being built.
  const context = {
    http,
    dispatch,
    liveSessionId: (id: string) => session.liveSessionId(id),
    // A prompt that the queue is sending counts as busy here, although no run is streaming yet.
    // The queue itself gets the plain `isBusy`, without this addition.
    isBusy: (id: string) => isBusy(id) || queue.isSending(id),
    countUserMessages: (id: string, text: string) => conversation.countUserMessages(id, text),
  };
  const commands = createCommandClient(context, (id, load) => order.fenced(id, load));
  const queue = new PromptQueue({
    // A conversation qualifies only if it has a queued prompt, a live session and no run or
    // compaction under way. `flatMap` drops the empty arrays of the others.
    waiting: () =>
      Object.entries(conversation.get().bySession).flatMap(([id, { live }]) =>
        live.queued.length > 0 && session.liveSessionId(id) && !isBusy(id) ? id : [],
      ),
    next: (id) => conversation.find(id)?.live.queued[0],
    isBusy,
    send: (sessionId, prompt) => deliverPrompt(context, { sessionId, ...prompt }),
    sent: (sessionId, { clientCommandId }) =>
      dispatch({ type: 'conversation/queueItemRemoved', sessionId, clientCommandId }),
    failed(sessionId, prompt, cause) {
      const failure = failureText(cause);
      // Meanwhile the user may have removed the prompt, or got it back because its agent ended.
      const isWaiting = conversation.find(sessionId)?.live.queued.includes(prompt);
      // `includes` compares by identity, so an entry that has been replaced by a new object no
      // longer counts as waiting. Queueing the same prompt again with `failure` attaches the
      // reason to it; the error below is raised in either case.
      if (isWaiting) dispatch({ type: 'conversation/promptQueued', sessionId, ...prompt, failure });
      raise('queued_prompt_failed', sessionId, cause);
    },
  });
  const recovery = new ConversationRecovery({
    // Returns nothing after disposal, or when the active id has no session in the store, so there
    // is no conversation to recover.
    active: () => (isDisposed ? undefined : session.find(session.get().activeSessionId)?.id),
    isConnected: () => stores.runtime.get().connection === 'connected',
    // The snapshot takes the way through `dispatch`, so it must pass `admits`, and the events
    // recorded after it are applied on top.
    async load(sessionId) {
      const snapshot = await commands.session.loadSnapshot(sessionId);
      dispatch({ type: 'session/snapshotReceived', sessionId, snapshot });
    },
    failed: (sessionId, cause) => raise('snapshot_recovery_failed', sessionId, cause),
  });
  const unsubscribe = transport.subscribe((signal) => {
    changeBeforeFrame(() => receive(signal));
    queue.proceed();
  });

  function isBusy(id: string): boolean {
    return session.isStreaming(id) || session.isCompacting(id);
  }

  // The order of the spreads matters: the runtime overrides the session, and its own `id` is then
  // replaced. A runtime with id `r1` and conversation `c1` becomes a view with id `c1` and
  // `liveSessionId` `r1`. A runtime without a conversation gives nothing.
  function projectRuntime(runtime: LiveRuntime) {
    const { conversationId, id: liveSessionId } = runtime;
    return conversationId
      ? { ...session.find(conversationId), ...runtime, id: conversationId, conversationId, liveSessionId }
      : undefined;
  }

  // The stores change first, because the follow-ups read them.
  function apply(action: AppAction): void {
    applyToStores(action);
    if (action.type === 'conversation/streamStarted') queue.runStarted(action.sessionId);
    else if (action.type === 'conversation/messageStarted') followAttachments(action.sessionId, [action]);
    else if (action.type === 'session/snapshotReceived') {
      followAttachments(action.sessionId, action.snapshot.entries);
    }
  }

  /** A message may name attachments that were uploaded in another window. */
  function followAttachments(conversationId: string, entries: readonly Pick<TranscriptEntry, 'message'>[] = []): void {
    // Without a loaded list `known` is undefined and nothing is requested. If the list holds `a1`
    // and a message names `a1` and `a2`, the whole list is requested again.
    const known = session.get().attachmentsBySession[conversationId];
    const isMissing = known && entries.some(({ message }) => message?.attachmentIds?.some((id) => !known[id]));
    // If this fails, the list loads when the conversation is opened again.
    if (isMissing) commands.session.listAttachments(conversationId).catch(() => {});
  }

  function receive(signal: TransportSignal): void {
    if (signal.kind !== 'message') order.connectionChanged();
    const frame = signal.kind === 'message' ? asRecord(signal.message) : undefined;
    const conversationId = frame ? conversationOf(frame) : null;
    if (frame && !isWanted(frame, conversationId)) return;

    for (const action of normalizer.normalizeSignal(signal)) {
      // Must run before the action is applied, while the store still has the sessions as they
      // were.
      order.trackClosure(action, session.get().sessions);
      const id = conversationOfAction(action);
      // Recording comes before the check below, because an event that is skipped during recovery
      // doesn't reach the stores from here. `dispatch` asks `order` for the later events once the
      // snapshot is in.
      if (frame && id) order.record(id, frame, action);
      // Events of a run must wait until the earlier ones have been recovered.
      if (id && recovery.isUnderWay(id) && isOfRun(action)) continue;
      if (batches.take(action)) continue;
      // An action that can't be batched must not overtake deltas that arrived before it.
      batches.flush();
      if (action.type !== 'session/snapshotReceived' || admits(action)) apply(action);
    }

    // Read after the loop, since the actions may have changed which conversation is active.
    const { activeSessionId } = session.get();
    const isRetryDue = frame && activeSessionId === conversationId && order.isRetryDue(activeSessionId ?? '', frame);
    if (frame?.type === 'state' || isRetryDue) void recovery.start();
  }

  function isWanted(frame: JsonRecord, conversationId: string | null): boolean {
    const { type, sessionId: liveSessionId } = frame;
    // An update for a runtime that the page doesn't hold is dropped, although its type is among
    // the lifecycle frames.
    if (type === 'live_session_updated' && !session.get().runtimes[String(asRecord(frame.session)?.id)]) return false;
    if (liveSessionId && !conversationId && !LIFECYCLE_FRAMES.includes(String(type))) return false;
    // A `state` frame concerns each conversation in its list of live sessions, other frames at
    // most one.
    return order.accepts(frame, type === 'state' ? liveConversations(frame) : conversationId ? [conversationId] : []);
  }

  // The binding in the store wins over the conversation that the frame names. The latter serves
  // for a live session that isn't bound yet.
  function conversationOf({ sessionId: liveSessionId, session: runtime }: JsonRecord): string | null {
    const bound = typeof liveSessionId === 'string' ? session.conversationForRuntime(liveSessionId) : null;
    const named = asRecord(runtime)?.conversationId;
    return bound ?? (typeof named === 'string' ? named : null);
  }

  // The last argument has three cases: undefined for a conversation that the page doesn't know,
  // null for one without a live session, otherwise the live session's id. A snapshot that arrives
  // after disposal is refused.
  function admits({ sessionId, snapshot }: Extract<AppAction, { type: 'session/snapshotReceived' }>): boolean {
    const view = session.find(sessionId);
    return !isDisposed && order.admits(sessionId, snapshot, view && (view.liveSessionId ?? null));
  }

  function dispatch(action: AppAction): void {
    changeTogether(() => {
      order.trackClosure(action, session.get().sessions);
      if (action.type === 'session/snapshotReceived') {
        // A refused snapshot leaves the stores and the waiting deltas as they are.
        if (!admits(action)) return;
        batches.flush();
        apply(action);
        order.eventsAfter(action.sessionId, action.snapshot).forEach(apply);
      } else if (action.type === 'runtime/healthReceived') {
        // Must be read before `apply` replaces the health. Recovery starts only on the change to
        // `ready`, not on each later report of it.
        const wasUnready = stores.runtime.get().health?.dataState !== 'ready';
        apply(action);
        // The host refused the conversation while it was still taking stock of its data.
        if (wasUnready && action.health.dataState === 'ready') void recovery.start();
      } else {
        // A snapshot that is loading may have been taken before this prompt.
        if (action.type === 'conversation/promptSent') order.recordPrompt(action);
        // If this action closes a conversation, text that has already arrived must still reach it first.
        batches.flush();
        apply(action);
      }
    });
    // Runs outside the joint change, so the queue decides on the finished state.
    queue.proceed();
  }

  function raise(code: string, conversationId: string, cause: unknown): void {
    const message = failureText(cause);
    const error = appError({ code, category: 'transport', message, sessionId: conversationId, retryable: true });
    dispatch({ type: 'error/raised', error });
  }

  return {
    stores,
    commands,
    dispatch,
    // The flag makes `admits` refuse snapshots that are still loading. Deltas that are waiting are
    // discarded, not applied.
    dispose() {
      isDisposed = true;
      unsubscribe();
      batches.drop();
      order.dispose();
    },
  };
}

function liveConversations({ liveSessions }: JsonRecord): string[] {
  const runtimes = Array.isArray(liveSessions) ? liveSessions.map(asRecord) : [];
  return runtimes.flatMap((runtime) => (typeof runtime?.conversationId === 'string' ? runtime.conversationId : []));
}

/**
 * Session actions, snapshots among them, don't match, so they still get through while a recovery
 * is under way.
 */
function isOfRun({ type }: AppAction): boolean {
  return type.startsWith('conversation/') || type.startsWith('tool/');
}

/**
 * Returns null for a runtime that belongs to no conversation, and undefined for an action that
 * concerns none. Callers treat both alike.
 */
function conversationOfAction(action: AppAction): string | null | undefined {
  if ('sessionId' in action) return action.sessionId;
  if ('session' in action) return action.session.id;
  return action.type === 'session/runtimeReceived' ? action.runtime.conversationId : undefined;
}

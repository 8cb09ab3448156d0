/*
 * Turns each action into calls on the stores, using a table with one effect per action type.
 * Effects that concern several stores share helpers which end an agent, take in a runtime, drop a
 * conversation or replay a snapshot. `dispatch` looks up the effect and runs it inside
 * `changeTogether`, and some effects dispatch further actions from there. The order within an
 * effect often matters, because incoming data has to be compared with what the stores hold before
 * it replaces that.
 */
import { isPiExtensionDialogRequest } from '../../contracts/pi-rpc.ts';
import type { AppAction } from './actions.ts';
import type { ConversationSnapshotView } from './conversation-snapshot.ts';
import type { ConversationStore, QueuedPrompt } from './conversation-store.ts';
import type { LiveRuntime } from './conversation-view.ts';
import { changeTogether } from './create-store.ts';
import { createEventNormalizer, endFromMessage } from './event-normalizer.ts';
import type { ExtensionUiStore } from './extension-ui-store.ts';
import type { RuntimeStore } from './runtime-store.ts';
import type { ConversationUpdate, SessionStore } from './session-store.ts';
import type { ToolEnd, ToolExecutionStore } from './tool-execution-store.ts';

/**
 * Where one store needs to know something from another, such as the active session for
 * `extensionUi`, the dispatcher reads it and passes it on.
 */
export interface Stores {
  readonly runtime: RuntimeStore;
  readonly session: SessionStore;
  readonly conversation: ConversationStore;
  readonly toolExecution: ToolExecutionStore;
  readonly extensionUi: ExtensionUiStore;
}

/**
 * Requires an effect for each action type, so a new type without one fails the type check. Each
 * effect sees the fields of its own action.
 */
type Effects = { [Type in AppAction['type']]: (action: Extract<AppAction, { type: Type }>) => void };

/**
 * The only way to change the stores. When an agent ends, `returnPrompts` gets the prompts that were still waiting for
 * it, so that they are neither lost nor sent to another agent.
 */
export function createActionDispatcher(
  stores: Stores,
  returnPrompts: (conversationId: string, prompts: readonly QueuedPrompt[]) => void = () => {},
): (action: AppAction) => void {
  const { runtime, session, conversation, toolExecution, extensionUi } = stores;
  // Used only for the tool events in a snapshot, which `replay` turns into actions.
  const normalizer = createEventNormalizer();

  /** A conversation's agent has ended, and with it everything that it was doing. */
  function endAgent(conversationId: string): void {
    conversation.streamEnded(conversationId);
    extensionUi.dropSession(conversationId);
    // `returnPrompts` isn't called for an empty queue.
    const waiting = conversation.queueDrained(conversationId);
    if (waiting.length > 0) returnPrompts(conversationId, waiting);
  }

  /** What an agent is waiting for may have changed while the page was closed or out of touch. */
  function receiveQuestions(id: string, { pendingExtensionUiRequests: dialogs, waitingGeoRequest }: LiveRuntime): void {
    // A missing list says nothing about the dialogs and leaves them alone, while an empty list
    // removes them all. If a and b are open and the list has b and c, a is dropped, and b and c
    // are requested. Requests that aren't dialogs stay.
    if (dialogs) {
      const waiting = new Set(dialogs.map((request) => request.id));
      extensionUi.dropSession(id, (request) => isPiExtensionDialogRequest(request) && !waiting.has(request.id));
      for (const request of dialogs) extensionUi.requested(id, request, session.get().activeSessionId);
    }
    // Here undefined means that nothing was reported, and null that no request is waiting. Null
    // therefore clears a request that is known, but causes no update if there was none.
    const isKnown = session.get().geoInteractionBySession[id]?.waitingRequest !== undefined;
    if (waitingGeoRequest || (isKnown && waitingGeoRequest === null)) {
      session.geoInteractionUpdated(id, waitingGeoRequest ?? undefined);
    }
  }

  function receiveRuntime(received: LiveRuntime): void {
    const { id, conversationId, isStreaming } = received;
    // Must be read before `runtimeReceived`, which brings in the new runtime. If the conversation
    // was on runtime r1 and now r2 arrives, what r1 was doing has ended. The same cleanup runs if
    // the conversation had no runtime so far.
    const previous = conversationId ? session.liveSessionId(conversationId) : null;
    if (conversationId && previous !== id) endAgent(conversationId);
    session.runtimeReceived(received);
    // Only an explicit false ends the stream. A runtime that doesn't report its state leaves it as
    // it is.
    if (conversationId && isStreaming === false) conversation.streamEnded(conversationId);
  }

  function update(view: ConversationUpdate): void {
    session.upsert(view);
    // As with runtimes, a missing `isStreaming` doesn't end the stream.
    if (view.id && view.isStreaming === false) conversation.streamEnded(view.id);
  }

  // Leaves the session store to the callers, which update it themselves: before this call when a
  // session is closed, after it when a new list arrives.
  function drop(conversationId: string): void {
    conversation.dropSession(conversationId);
    toolExecution.dropSession(conversationId);
    extensionUi.dropSession(conversationId);
  }

  // Rebuilds a conversation from a snapshot. The open requests are dropped early and requested
  // again at the end from the snapshot's own list, so those that it no longer contains disappear.
  function replay(id: string, snapshot: ConversationSnapshotView): void {
    session.applySnapshot(id, snapshot);
    conversation.hydrate(id, snapshot);
    extensionUi.dropSession(id);
    // Tool results are found by their call id. If an id occurs twice, the later entry wins.
    const ends = new Map<string, ToolEnd>();
    for (const { message } of snapshot.entries ?? []) {
      if (message?.toolCallId) ends.set(message.toolCallId, endFromMessage(message));
    }
    // The finished calls are set first, and the events of calls that were still active are then
    // applied on top.
    toolExecution.replace(id, ends);
    for (const event of snapshot.activeToolEvents ?? []) {
      for (const action of normalizer.normalizeMessage({ type: 'event', sessionId: id, event })) dispatch(action);
      // Follows the event's own actions, since those may be what starts the call that this result
      // belongs to.
      const { toolCallId, partialResult } = event;
      if (toolCallId && partialResult) toolExecution.updated(id, String(toolCallId), partialResult);
    }
    // The snapshot's own list wins even if it is empty. The one in its session is used only when
    // the first is missing.
    const dialogs = snapshot.pendingExtensionUiRequests ?? snapshot.session?.pendingExtensionUiRequests ?? [];
    for (const request of dialogs) extensionUi.requested(id, request, session.get().activeSessionId);
  }

  const effects: Effects = {
    'runtime/healthReceived': ({ health }) => runtime.healthReceived(health),
    'runtime/connecting': () => runtime.connecting(),
    'runtime/connected': () => runtime.connected(),
    'runtime/disconnected': () => runtime.disconnected(),
    'runtime/unanswered': () => runtime.unanswered(),
    'error/raised': ({ error }) => runtime.raiseError(error),

    'session/indexReceived': ({ index }) => {
      // Has to be found before the new index replaces the one it is compared with. The deleted
      // sessions are then closed like any other.
      const deleted = session.deletedSince(index);
      session.indexReceived(index);
      for (const sessionId of deleted) dispatch({ type: 'session/closed', sessionId });
    },
    'session/runtimesReceived': ({ runtimes }) => {
      // A known runtime that isn't in the list has ended. This is checked before
      // `runtimesReceived`, while the former runtimes can still be read.
      const listed = new Set(runtimes.map(({ id }) => id));
      for (const { id, conversationId } of Object.values(session.get().runtimes)) {
        if (!listed.has(id) && conversationId) endAgent(conversationId);
      }
      session.runtimesReceived(runtimes);
      for (const received of runtimes) {
        const { conversationId, isStreaming } = received;
        if (conversationId && isStreaming === false) conversation.streamEnded(conversationId);
        if (conversationId) receiveQuestions(conversationId, received);
      }
    },
    'session/runtimeReceived': ({ runtime: received }) => receiveRuntime(received),
    'session/runtimeClosed': ({ liveSessionId, endedPrograms }) => {
      // Without a conversation there is nothing more to clean up. Otherwise the tool executions go
      // as well, which `endAgent` alone doesn't do.
      const conversationId = session.runtimeClosed(liveSessionId, endedPrograms);
      if (!conversationId) return;
      endAgent(conversationId);
      toolExecution.dropSession(conversationId);
    },
    'session/listReceived': ({ sessions }) => {
      // Compares with the former list, so this must come before `listReceived`. With a and b known
      // and only b listed, a is dropped.
      const listed = new Set(sessions.map(({ id }) => id));
      for (const { id } of session.get().sessions) if (!listed.has(id)) drop(id);
      session.listReceived(sessions);
      for (const { id, isStreaming } of sessions) if (isStreaming === false) conversation.streamEnded(id);
    },
    'session/created': (action) => update(action.session),
    'session/updated': (action) => update(action.session),
    'session/closed': ({ sessionId }) => {
      session.closed(sessionId);
      drop(sessionId);
    },
    'session/activated': ({ sessionId }) => {
      session.activated(sessionId);
      extensionUi.activated(sessionId);
    },
    'session/snapshotReceived': ({ sessionId, snapshot }) => {
      // Once the snapshot is in place, an earlier failure to recover it no longer applies. Such
      // errors of other sessions remain.
      replay(sessionId, snapshot);
      runtime.errorEnded((error) => error.code === 'snapshot_recovery_failed' && error.sessionId === sessionId);
    },
    'session/historyForgotten': ({ sessionId }) => {
      // Removes the messages and tool executions only. The session itself and its open requests
      // stay.
      conversation.dropSession(sessionId);
      toolExecution.dropSession(sessionId);
    },
    'session/attachmentsReceived': ({ sessionId, attachments }) => session.setAttachments(sessionId, attachments),
    'session/attachmentAdded': ({ sessionId, attachment }) => session.addAttachment(sessionId, attachment),
    'session/attachmentRemoved': ({ sessionId, attachmentId }) => session.removeAttachment(sessionId, attachmentId),
    'session/compactionStarted': ({ sessionId }) => session.setCompacting(sessionId, true),
    'session/compactionEnded': ({ sessionId }) => session.setCompacting(sessionId, false),
    'session/geoInteractionUpdated': ({ sessionId, request, response }) =>
      session.geoInteractionUpdated(sessionId, request, response),
    'session/geoScreenshotUpdated': ({ sessionId, request, requestId }) =>
      session.geoScreenshotUpdated(sessionId, request, requestId),

    'conversation/retryStarted': ({ sessionId, retry }) => conversation.retryStarted(sessionId, retry),
    'conversation/retryEnded': ({ sessionId, outcome }) => conversation.retryEnded(sessionId, outcome),
    'conversation/streamStarted': ({ sessionId, runId }) => {
      // Both stores record that a stream is running, so this action and the one for its end must
      // update both.
      conversation.streamStarted(sessionId, runId);
      session.setStreaming(sessionId, true);
    },
    'conversation/messageStarted': ({ sessionId, message }) => conversation.messageStarted(sessionId, message),
    'conversation/streamDelta': ({ sessionId, channel, delta }) => conversation.streamDelta(sessionId, channel, delta),
    'conversation/streamCompleted': ({ sessionId, message }) => conversation.streamCompleted(sessionId, message),
    'conversation/streamEnded': ({ sessionId }) => {
      conversation.streamEnded(sessionId);
      session.setStreaming(sessionId, false);
      // Nobody waits for answers any more, but what the agent only announced stays.
      extensionUi.dropSession(sessionId, isPiExtensionDialogRequest);
      // Passes the active session, which needn't be the one whose stream has ended.
      extensionUi.activated(session.get().activeSessionId);
    },
    'conversation/messageAppended': ({ sessionId, entry }) => conversation.appendEntry(sessionId, entry),
    'conversation/promptSent': ({ type: _, sessionId, earlierCount, ...prompt }) =>
      conversation.promptSent(sessionId, prompt, earlierCount),
    'conversation/promptQueued': ({ type: _, sessionId, ...prompt }) => conversation.promptQueued(sessionId, prompt),
    'conversation/queueItemRemoved': ({ sessionId, clientCommandId }) => {
      // Removing a queued prompt also ends the errors about failed prompts in the same session.
      conversation.removeQueued(sessionId, clientCommandId);
      runtime.errorEnded((error) => error.code === 'queued_prompt_failed' && error.sessionId === sessionId);
    },
    'conversation/queueDrained': ({ sessionId }) => conversation.queueDrained(sessionId),

    'tool/started': ({ sessionId, execution }) => toolExecution.started(sessionId, execution),
    'tool/preparing': ({ sessionId, execution }) => toolExecution.preparing(sessionId, execution),
    'tool/argumentsUpdated': ({ sessionId, toolCallId, ...update }) =>
      toolExecution.argumentsUpdated(sessionId, toolCallId, update),
    'tool/updated': ({ sessionId, toolCallId, partialResult }) =>
      toolExecution.updated(sessionId, toolCallId, partialResult),
    'tool/ended': ({ sessionId, toolCallId, ...end }) => toolExecution.ended(sessionId, toolCallId, end),

    'extensionUi/requested': ({ sessionId, request }) =>
      extensionUi.requested(sessionId ?? null, request, session.get().activeSessionId),
    'extensionUi/resolved': ({ requestId }) => extensionUi.resolved(requestId, session.get().activeSessionId),
  };

  function dispatch(action: AppAction): void {
    // Each type has its own effect, but the compiler can't tell which one belongs to this action.
    const effect = effects[action.type] as ((action: AppAction) => void) | undefined;
    // An action of an unknown type is ignored. Actions dispatched by an effect, such as those for
    // deleted sessions, run inside the outer call.
    if (effect) changeTogether(() => effect(action));
  }

  return dispatch;
}

/*
 * Translates WebSocket signals into lists of `AppAction`, where an empty list means that there is
 * nothing to do. A signal that carries a message goes to `normalizeMessage`, which picks a handler
 * by the frame's type, and agent events go on to `normalizeRpcEvent`. `route` finds the
 * conversation for these handlers, and `protocolFault` builds the error for input that doesn't
 * fit. The only state kept between messages is the numbering of runs, so events have to be passed
 * in the order in which they arrive.
 */
import { asRecord, isFilledText, type JsonRecord, textsIn } from '../../contracts/common.ts';
import type { ParseResult } from '../../contracts/diagnostic.ts';
import { type AppError, appError } from '../../contracts/errors.ts';
import {
  parseGeoInteractionRequestStructured,
  parseGeoInteractionResponseStructured,
  parseGeoScreenshotRequestStructured,
} from '../../contracts/geo-interaction.ts';
import { isPiExtensionDialogRequest, parsePiMessageQueue } from '../../contracts/pi-rpc.ts';
import { retryOutcome, retryState } from '../../contracts/run-feedback.ts';
import { SESSION_SNAPSHOT_SCHEMA_VERSION } from '../../contracts/version.ts';
import type { AppAction } from './actions.ts';
import type { ConversationView, LiveRuntime } from './conversation-view.ts';
import type { TranscriptEntry, TranscriptMessage } from './transcript.ts';
import type { TransportSignal } from './websocket-transport.ts';

interface NormalizerOptions {
  /**
   * Supplies the conversation for events that name no session.
   */
  getActiveSessionId?(): string | null;
  /** Returns the conversation that a live session belongs to. Without this function, ids are used as they are. */
  resolveConversationId?(liveSessionId: string): string | null;
  /**
   * Builds the view that replaces the raw session record in a snapshot.
   */
  projectRuntime?(runtime: LiveRuntime): ConversationView | undefined;
}

export interface EventNormalizer {
  normalizeSignal(signal: TransportSignal): AppAction[];
  normalizeMessage(message: unknown): AppAction[];
}

/** Extensions' requests that need no answer: first those that the workbench shows, then those that it ignores. */
const SHOWN_METHODS = ['notify', 'set_editor_text'];
const UNSHOWN_METHODS = ['setStatus', 'setWidget', 'setTitle'];

/**
 * Turns what the host sends into actions, and replaces live session ids by conversation ids. Whatever it can't
 * understand becomes an error that the user sees. It never throws.
 */
export function createEventNormalizer(options: NormalizerOptions = {}): EventNormalizer {
  // Counts are kept after a run has ended, so that a conversation's next run gets a new id.
  // `currentRuns` holds an id only from `agent_start` until `agent_settled`.
  const runCounts = new Map<string, number>();
  const currentRuns = new Map<string, string>();

  // The active conversation is used only if there is no usable id. An id that can't be resolved
  // gives null instead, so its events don't end up in whichever conversation is open.
  function route(id: unknown): string | null {
    if (!isFilledText(id)) return options.getActiveSessionId?.() ?? null;
    return options.resolveConversationId ? options.resolveConversationId(id) : id;
  }

  // The first two runs of conversation "c" get the ids "c:run:1" and "c:run:2". A start without a
  // preceding `agent_settled` also counts as a new run and replaces the current one.
  function startRun(conversationId: string): string {
    const count = (runCounts.get(conversationId) ?? 0) + 1;
    const runId = `${conversationId}:run:${count}`;
    runCounts.set(conversationId, count);
    currentRuns.set(conversationId, runId);
    return runId;
  }

  function normalizeMessage(message: unknown): AppAction[] {
    const frame = asRecord(message);
    if (typeof frame?.type !== 'string') {
      return protocolFault('malformed_message', 'WebSocket message without a string type');
    }
    const { type, sessionId: liveSessionId } = frame;
    const session = asRecord(frame.session);
    switch (type) {
      case 'state': {
        // The default covers only a missing list, which counts as no live sessions. Null or
        // another value that isn't an array is reported.
        const { liveSessions = [] } = frame;
        if (!Array.isArray(liveSessions)) {
          return protocolFault('malformed_message', 'state message with non-array liveSessions');
        }
        return [{ type: 'session/runtimesReceived', runtimes: liveSessions }];
      }
      case 'event':
        // An event that isn't a record becomes an empty one, which `normalizeRpcEvent` then
        // reports because it has no type.
        return normalizeRpcEvent(liveSessionId, asRecord(frame.event) ?? {});
      case 'live_session_created':
      case 'live_session_updated':
        return session ? [{ type: 'session/runtimeReceived', runtime: session as LiveRuntime }] : [];
      case 'live_session_closed': {
        // The live session's own id is passed on here without `route`, because the action is about
        // the session that closed and not about its conversation.
        const id = liveSessionId ?? session?.id;
        if (!isFilledText(id)) return protocolFault('malformed_message', 'live_session_closed without a session id');
        return [{ type: 'session/runtimeClosed', liveSessionId: id, endedPrograms: textsIn(frame.endedCommands) }];
      }
      case 'live_session_snapshot':
        return normalizeSnapshot(frame, session);
      case 'geo_interaction_updated':
        return normalizeGeoInteraction(frame);
      case 'geo_screenshot_updated':
        return normalizeGeoScreenshot(frame);
      case 'contract_diagnostic': {
        const error = asRecord(frame.error);
        // Only the category is checked before the cast. The other members are passed on as the
        // host sent them.
        if (error?.category === 'protocol') return [{ type: 'error/raised', error: error as unknown as AppError }];
        const text = 'Server contract diagnostic did not include a protocol AppError';
        return protocolFault('malformed_contract_diagnostic', text, liveSessionId);
      }
      case 'error': {
        const text = String(frame.message ?? 'Server error');
        const error = appError({ code: 'server_error', category: 'runtime', message: text, retryable: false });
        return [{ type: 'error/raised', error }];
      }
      case 'response':
      case 'session_switch':
        return [];
      default:
        return protocolFault('unknown_message_type', `Unknown WebSocket message type "${type}"`, undefined, {
          messageType: type,
        });
    }
  }

  function normalizeSnapshot(frame: JsonRecord, session: JsonRecord | undefined): AppAction[] {
    // The frame's type is left out, because the rest of the frame becomes the snapshot itself.
    const { type: _, ...snapshot } = frame;
    const { schemaVersion } = frame;
    // Checked before anything else is read, since the members of another schema version may mean
    // something different. A missing version is reported as the text "undefined".
    if (schemaVersion !== SESSION_SNAPSHOT_SCHEMA_VERSION) {
      const text = `Unsupported SessionSnapshot schemaVersion: ${schemaVersion}`;
      return protocolFault('unsupported_schema_version', text, frame.sessionId, {
        schemaVersion: typeof schemaVersion === 'number' ? schemaVersion : String(schemaVersion),
      });
    }
    const id = frame.sessionId ?? session?.id;
    if (!isFilledText(id)) return protocolFault('malformed_message', 'live_session_snapshot without a session id');
    const sessionId = route(id);
    // No conversation is known for this session, so the snapshot is skipped without an error.
    if (sessionId === null) return [];
    // With a session record, `session` is set even if the projection returns undefined, so that
    // the raw record doesn't pass for a `ConversationView`. Without one, spreading undefined adds
    // nothing.
    const view = session && { session: options.projectRuntime?.(session as LiveRuntime) };
    // The order matters: the conversation id and the projected view must come after the frame's
    // members to override them.
    return [{ type: 'session/snapshotReceived', sessionId, snapshot: { ...snapshot, sessionId, ...view } }];
  }

  function normalizeGeoInteraction(frame: JsonRecord): AppAction[] {
    // A missing id must not reach `route`, which would fall back to the active conversation and
    // show the map request there.
    const sessionId = typeof frame.sessionId === 'string' ? route(frame.sessionId) : null;
    if (!sessionId) return protocolFault('malformed_message', 'geo_interaction_updated without a session id');
    const request = parsed(frame.request, parseGeoInteractionRequestStructured);
    const response = parsed(frame.response, parseGeoInteractionResponseStructured);
    // Either one may be absent, but not both. If one is invalid, the whole update is rejected,
    // even when the other is fine.
    if (request === 'invalid' || response === 'invalid' || (!request && !response)) {
      const text = 'geo_interaction_updated with an invalid request or response';
      return protocolFault('malformed_message', text, sessionId);
    }
    return [{ type: 'session/geoInteractionUpdated', sessionId, request, response }];
  }

  function normalizeGeoScreenshot(frame: JsonRecord): AppAction[] {
    const sessionId = typeof frame.sessionId === 'string' ? route(frame.sessionId) : null;
    if (!sessionId) return protocolFault('malformed_message', 'geo_screenshot_updated without a session id');
    const request = parsed(frame.request, parseGeoScreenshotRequestStructured);
    if (request === 'invalid') {
      return protocolFault('malformed_message', 'geo_screenshot_updated with an invalid request', sessionId);
    }
    // A full request takes precedence. An id alone is accepted too, and the action then carries
    // `requestId` in place of `request`.
    if (request) return [{ type: 'session/geoScreenshotUpdated', sessionId, request }];
    const { requestId } = frame;
    if (isFilledText(requestId)) return [{ type: 'session/geoScreenshotUpdated', sessionId, requestId }];
    const text = 'geo_screenshot_updated without a request or requestId';
    return protocolFault('malformed_message', text, sessionId);
  }

  function normalizeRpcEvent(liveSessionId: unknown, event: JsonRecord): AppAction[] {
    const { type } = event;
    if (typeof type !== 'string') return protocolFault('malformed_event', 'RPC event without a string type');
    // Concerns the whole host. The settings learn of the change from their own command.
    if (type === 'auth_changed') return [];
    // This has to come before `route` below, because questions from extensions must not fall back
    // to the active conversation as other events do.
    if (type === 'extension_ui_request') return normalizeUiRequest(liveSessionId, event);
    const sessionId = route(liveSessionId);
    if (!sessionId) {
      return protocolFault('missing_session_id', `Cannot route event "${type}" without a session id`);
    }
    // Undefined outside a run. `agent_start` doesn't use this value, since it may still be that of
    // the previous run.
    const runId = currentRuns.get(sessionId);
    const message = asRecord(event.message) as TranscriptMessage | undefined;
    switch (type) {
      case 'agent_start':
        return [{ type: 'conversation/streamStarted', sessionId, runId: startRun(sessionId) }];
      case 'agent_settled':
        // Messages that arrive after this carry no run id until the next `agent_start`.
        currentRuns.delete(sessionId);
        return [{ type: 'conversation/streamEnded', sessionId }];
      case 'message_start':
        return [{ type: 'conversation/messageStarted', sessionId, runId, message }];
      case 'message_update':
        return normalizeUpdate(sessionId, runId, asRecord(event.assistantMessageEvent) ?? {});
      case 'message_end':
        // A tool's result arrives as a message, too. Such a message first joins the transcript and
        // then ends its call, while one without a `toolCallId` gives only the first action.
        return [{ type: 'conversation/streamCompleted', sessionId, message }, ...endOfCall(sessionId, message)];
      case 'tool_execution_start': {
        const { toolName, args, startedAt } = event as ToolEvent;
        // `callId` gives an empty string if the event names no call.
        const execution = { toolCallId: callId(event), toolName, args, startedAt, status: 'running' as const };
        return [{ type: 'tool/started', sessionId, execution }];
      }
      case 'tool_execution_update':
        return [{ type: 'tool/updated', sessionId, toolCallId: callId(event), partialResult: event.partialResult }];
      case 'tool_execution_end': {
        const { toolName, result, isError, startedAt, endedAt, durationMs } = event as ToolEvent;
        const end = { toolName, result, isError, startedAt, endedAt, durationMs };
        return [{ type: 'tool/ended', sessionId, toolCallId: callId(event), ...end }];
      }
      // Both names of the event lead to the same action, whether or not the compaction was
      // automatic.
      case 'compaction_start':
      case 'auto_compaction_start':
        return [{ type: 'session/compactionStarted', sessionId }];
      case 'compaction_end':
      case 'auto_compaction_end':
        return [{ type: 'session/compactionEnded', sessionId }];
      case 'auto_retry_start':
        return [{ type: 'conversation/retryStarted', sessionId, retry: retryState(event) }];
      case 'auto_retry_end':
        // The store expects null, not undefined, when there is no outcome to show.
        return [{ type: 'conversation/retryEnded', sessionId, outcome: retryOutcome(event) ?? null }];
      case 'queue_update': {
        const piQueue = parsePiMessageQueue(event);
        if (piQueue) return [{ type: 'session/updated', session: { id: sessionId, piQueue } }];
        const text = 'Pi queue_update must contain steering and followUp string arrays';
        return protocolFault('malformed_pi_queue', text, sessionId);
      }
      case 'entry_appended': {
        // An entry that isn't a record is skipped without an error.
        const entry = asRecord(event.entry) as TranscriptEntry | undefined;
        return entry ? [{ type: 'conversation/messageAppended', sessionId, entry }] : [];
      }
      case 'extension_error': {
        const text = String(event.error ?? 'Extension error');
        const error = { code: 'extension_error', category: 'extension', message: text, sessionId } as const;
        return [{ type: 'error/raised', error: appError({ ...error, retryable: false }) }];
      }
      case 'session_name':
        // An empty name is ignored here, whereas `session_info_changed` below takes it as the
        // removal of the name.
        return isFilledText(event.name)
          ? [{ type: 'session/updated', session: { id: sessionId, sessionName: event.name } }]
          : [];
      case 'session_info_changed': {
        // "  Plan " becomes "Plan". A blank or missing name becomes null, which clears the name
        // that was shown.
        const sessionName = (typeof event.name === 'string' && event.name.trim()) || null;
        return [{ type: 'session/updated', session: { id: sessionId, sessionName } }];
      }
      case 'response':
        // The answer may have been given in another window.
        return event.command === 'extension_ui_response'
          ? [{ type: 'extensionUi/resolved', sessionId, requestId: event.id }]
          : [];
      // These types are known but change nothing here. Without these cases, the default would show
      // an error for each of them.
      case 'agent_end':
      case 'background_changed':
      case 'turn_start':
      case 'turn_end':
      case 'thinking_level_changed':
      case 'session_tree':
      case 'session_switch':
        return [];
      default:
        return protocolFault('unknown_event_type', `Unknown RPC event type "${type}"`, sessionId, { eventType: type });
    }
  }

  /** Never falls back to the active conversation, because a question must not open over another one. */
  function normalizeUiRequest(liveSessionId: unknown, request: JsonRecord): AppAction[] {
    // Null doesn't stop the request: it is still passed on, but without a conversation.
    const sessionId = isFilledText(liveSessionId) ? route(liveSessionId) : null;
    // A missing method becomes the text "undefined" and, unless the request is a dialog, ends in
    // the fault below.
    const method = String(request.method);
    if (isPiExtensionDialogRequest(request) || SHOWN_METHODS.includes(method)) {
      return [{ type: 'extensionUi/requested', sessionId, request }];
    }
    if (UNSHOWN_METHODS.includes(method)) return [];
    return protocolFault('unknown_extension_ui_method', `Unknown Pi extension UI method "${method}"`, sessionId);
  }

  return {
    normalizeMessage,
    normalizeSignal(signal) {
      if (signal.kind === 'connected') return [{ type: 'runtime/connected' }];
      if (signal.kind === 'message') return normalizeMessage(signal.message);
      return [{ type: 'runtime/disconnected', reason: signal.reason }];
    },
  };
}

/**
 * Describes what a tool event is expected to contain. The casts to it check nothing at run time,
 * so a member may be absent or of another type.
 */
interface ToolEvent extends JsonRecord {
  toolName?: string;
  args?: JsonRecord;
  isError?: boolean;
  startedAt?: number;
  endedAt?: number;
  durationMs?: number;
}

/** Handles a piece of the answer: text, reasoning, or a tool call's arguments. */
function normalizeUpdate(sessionId: string, runId: string | undefined, update: JsonRecord): AppAction[] {
  const { type, delta } = update;
  if (type === 'text_delta' || type === 'thinking_delta') {
    const channel = type === 'text_delta' ? 'text' : 'thinking';
    // A delta that isn't a string is dropped, because the store appends it to the text so far and
    // undefined would show up as a word.
    return typeof delta === 'string' ? [{ type: 'conversation/streamDelta', sessionId, runId, channel, delta }] : [];
  }
  // Unlike unknown events, other kinds of update are ignored without an error.
  if (type !== 'toolcall_start' && type !== 'toolcall_delta' && type !== 'toolcall_end') return [];
  const call = toolCallOf(update);
  // Without an id, later updates and the end of the call couldn't be matched to it.
  if (!isFilledText(call?.id)) return [];
  const toolCallId = call.id;
  const { name: toolName, arguments: args } = call as { name?: string; arguments?: JsonRecord };
  if (type === 'toolcall_start') {
    // The count starts at 0, and each later update reports only the characters that it adds.
    const execution = { toolCallId, toolName, args, argumentChars: 0, status: 'preparing' as const };
    return [{ type: 'tool/preparing', sessionId, execution }];
  }
  // Counts only this piece, because `DeltaBatches` adds the pieces up. An update without a text
  // delta counts as 0 but can still bring newer arguments.
  const argumentChars = typeof delta === 'string' ? delta.length : 0;
  return [{ type: 'tool/argumentsUpdated', sessionId, toolCallId, toolName, args, argumentChars }];
}

/**
 * Looks in three places, from the most to the least specific: the call itself, the part at
 * `contentIndex`, and then the first tool call in the partial message. With a text and the calls A
 * and B as parts, index 2 gives B. Without an index, or with index 0, which is the text, it gives
 * A.
 */
function toolCallOf({ toolCall, contentIndex, partial }: JsonRecord): JsonRecord | undefined {
  const content = asRecord(partial)?.content;
  // Parts that aren't records keep their place in the list, because `contentIndex` counts them,
  // too.
  const parts = Array.isArray(content) ? content.map(asRecord) : [];
  const indexed = typeof contentIndex === 'number' ? parts[contentIndex] : undefined;
  return [asRecord(toolCall), indexed, ...parts].find((part) => part?.type === 'toolCall');
}

function endOfCall(sessionId: string, message: TranscriptMessage | undefined): AppAction[] {
  if (!message?.toolCallId) return [];
  return [{ type: 'tool/ended', sessionId, toolCallId: message.toolCallId, ...endFromMessage(message) }];
}

/** Reads how a tool call ended from its message in the transcript. */
export function endFromMessage({ toolName, content, details, isError, startedAt, durationMs }: TranscriptMessage) {
  // Content and details go together into `result`, the member in which `tool/ended` also carries
  // the outcome from a live event.
  return { toolName, result: { content, details }, isError, startedAt, durationMs };
}

/**
 * Ids are compared as text, so a numeric 7 becomes "7".
 */
function callId({ toolCallId }: JsonRecord): string {
  return toolCallId === undefined ? '' : String(toolCallId);
}

/**
 * Keeps three cases apart: undefined if the member is absent, "invalid" if it is there but the
 * parser returns no value, and otherwise the parsed value. Callers must test for "invalid" first,
 * because that string is truthy.
 */
function parsed<Value>(value: unknown, parse: (value: unknown) => ParseResult<Value>): Value | 'invalid' | undefined {
  return value === undefined ? undefined : (parse(value).value ?? 'invalid');
}

/**
 * Takes ids straight from a frame, whatever their type, and leaves out those that aren't filled
 * text. The error isn't retryable, because the same message would fail again.
 */
function protocolFault(code: string, message: string, sessionId?: unknown, diagnostics?: JsonRecord): AppAction[] {
  const conversation = isFilledText(sessionId) ? { sessionId } : {};
  const error = appError({
    code,
    category: 'protocol',
    message,
    ...conversation,
    retryable: false,
    ...(diagnostics && { diagnostics }),
  });
  return [{ type: 'error/raised', error }];
}

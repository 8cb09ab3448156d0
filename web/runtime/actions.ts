/*
 * Gives each change to the page's state the shape of a plain object, told apart by its `type`.
 * There are only types here, so nothing remains at run time. Commands build these objects and hand
 * them to `dispatch`, as `createAgentCommands` does, while `BroadcastOrder` keeps the ones that
 * arrive during a snapshot load and returns the newer ones to be applied on top.
 */
import type { AttachmentRecord } from '../../contracts/attachments.ts';
import type { JsonRecord } from '../../contracts/common.ts';
import type { AppError } from '../../contracts/errors.ts';
import type {
  GeoInteractionRequest,
  GeoInteractionResponse,
  GeoScreenshotRequest,
} from '../../contracts/geo-interaction.ts';
import type { RetryState, RunOutcome } from '../../contracts/run-feedback.ts';
import type { WorkspaceIndex } from '../../contracts/workspace-index.ts';
import type { ConversationSnapshotView } from './conversation-snapshot.ts';
import type { QueuedPrompt, SentPrompt } from './conversation-store.ts';
import type { ConversationView, LiveRuntime } from './conversation-view.ts';
import type { ConversationUpdate } from './session-store.ts';
import type { ToolEnd, ToolExecution } from './tool-execution-store.ts';
import type { TranscriptEntry, TranscriptMessage } from './transcript.ts';

/**
 * Everything that can change what the page knows about the host. `sessionId` is always a conversation's id. A live
 * session gets a new id with every start of its agent, and that one is called `liveSessionId`.
 */
export type AppAction = RuntimeAction | SessionAction | ConversationAction | ToolAction | ExtensionUiAction;

type RuntimeAction =
  | { type: 'runtime/healthReceived'; health: HostHealth }
  | { type: 'runtime/connecting' }
  | { type: 'runtime/connected' }
  | { type: 'runtime/disconnected'; reason?: string }
  | { type: 'runtime/unanswered' }
  | { type: 'error/raised'; error: AppError };

/**
 * `session/listReceived` counts as complete: `BroadcastOrder.trackClosure` closes the known
 * conversations that it lacks. With `a` and `b` known, a list of `b` alone closes `a`, which then
 * takes no snapshot until a later action names it as created, listed or running.
 */
type SessionAction =
  | { type: 'session/indexReceived'; index: WorkspaceIndex }
  | { type: 'session/runtimesReceived'; runtimes: readonly LiveRuntime[] }
  | { type: 'session/runtimeReceived'; runtime: LiveRuntime }
  | { type: 'session/runtimeClosed'; liveSessionId: string; endedPrograms?: readonly string[] }
  | { type: 'session/listReceived'; sessions: readonly ConversationView[] }
  | { type: 'session/created'; session: ConversationView }
  | { type: 'session/updated'; session: ConversationUpdate }
  | { type: 'session/closed'; sessionId: string }
  | { type: 'session/activated'; sessionId: string | null }
  | { type: 'session/snapshotReceived'; sessionId: string; snapshot: ConversationSnapshotView }
  | { type: 'session/historyForgotten'; sessionId: string }
  | { type: 'session/attachmentsReceived'; sessionId: string; attachments: readonly AttachmentRecord[] }
  | { type: 'session/attachmentAdded'; sessionId: string; attachment: AttachmentRecord }
  | { type: 'session/attachmentRemoved'; sessionId: string; attachmentId: string }
  | { type: 'session/compactionStarted'; sessionId: string }
  | { type: 'session/compactionEnded'; sessionId: string }
  | {
      type: 'session/geoInteractionUpdated';
      sessionId: string;
      /**
       * The type lets `request` and `response` come together, alone or not at all, so check each
       * before reading it.
       */
      request?: GeoInteractionRequest;
      response?: GeoInteractionResponse;
    }
  | {
      type: 'session/geoScreenshotUpdated';
      sessionId: string;
      request?: GeoScreenshotRequest;
      requestId?: string;
    };

/**
 * The fields of a sent or queued prompt lie beside `type`, not under a key of their own.
 * `deliverPrompt` takes `earlierCount` before it sends the command: if the words occurred once
 * before, a count of 2 means that the conversation has its own record of the new prompt.
 */
type ConversationAction =
  | { type: 'conversation/retryStarted'; sessionId: string; retry: RetryState }
  | { type: 'conversation/retryEnded'; sessionId: string; outcome: RunOutcome | null }
  | { type: 'conversation/streamStarted'; sessionId: string; runId: string }
  | { type: 'conversation/messageStarted'; sessionId: string; runId?: string; message?: TranscriptMessage }
  | StreamDelta
  | { type: 'conversation/streamCompleted'; sessionId: string; message?: TranscriptMessage }
  | { type: 'conversation/streamEnded'; sessionId: string }
  | { type: 'conversation/messageAppended'; sessionId: string; entry: TranscriptEntry }
  | ({ type: 'conversation/promptSent'; sessionId: string; earlierCount: number } & SentPrompt)
  | ({ type: 'conversation/promptQueued'; sessionId: string } & QueuedPrompt)
  | { type: 'conversation/queueItemRemoved'; sessionId: string; clientCommandId: string }
  | { type: 'conversation/queueDrained'; sessionId: string };

export interface StreamDelta {
  type: 'conversation/streamDelta';
  sessionId: string;
  runId?: string;
  channel: 'text' | 'thinking';
  /**
   * Only the new piece, not the text so far. Batching lengthens it in place, so 'one ' may become
   * 'one two ', and whoever keeps the action for later must copy it first.
   */
  delta: string;
}

type ToolAction =
  | { type: 'tool/started'; sessionId: string; execution: ToolExecution }
  | { type: 'tool/preparing'; sessionId: string; execution: ToolExecution }
  | ToolArguments
  | { type: 'tool/updated'; sessionId: string; toolCallId: string; partialResult: unknown }
  | ({ type: 'tool/ended'; sessionId: string; toolCallId: string } & ToolEnd);

/**
 * `argumentChars` is an increment, so a total is the sum over the updates: 40 and then 25 make 65.
 * `toolName` and `args` may be missing from an update.
 */
export interface ToolArguments {
  type: 'tool/argumentsUpdated';
  sessionId: string;
  toolCallId: string;
  toolName?: string;
  args?: JsonRecord;
  /** How many characters have arrived since the last update. */
  argumentChars: number;
}

/**
 * `sessionId` may be missing or null here and `requestId` has no known type, so narrow both before
 * looking anything up by them.
 */
type ExtensionUiAction =
  | { type: 'extensionUi/requested'; sessionId?: string | null; request: JsonRecord }
  | { type: 'extensionUi/resolved'; sessionId?: string | null; requestId?: unknown };

/** The host's answer to "/api/health". */
export type HostHealth = JsonRecord & { dataState: 'initializing' | 'blocked' | 'ready' };

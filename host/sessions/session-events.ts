import { PI_WEB_BRIDGE_ENTRY, type PiWebBridgeEnvelope } from '../../contracts/bridge.ts';
import type { CapabilityMismatch } from '../../contracts/capabilities.ts';
import {
  asRecord,
  firstText,
  isFilledText,
  type JsonRecord,
  parseJsonRecord,
  textsIn,
} from '../../contracts/common.ts';
import { contentText } from '../../contracts/content-text.ts';
import type { ContractDiagnostic } from '../../contracts/diagnostic.ts';
import { boundedDiagnostics } from '../../contracts/diagnostics.ts';
import { getVisualizationFromToolResult } from '../../contracts/geo.ts';
import { messageText } from '../../contracts/message-text.ts';
import { modelSpecOf, normalizeModel } from '../../contracts/model-spec.ts';
import { parsePiMessageQueue } from '../../contracts/pi-rpc.ts';
import { logHostError, logHostEvent } from '../../node/diagnostic-log.ts';
import { readAttachmentMessageRefs, recordAttachmentMessageRefs } from './attachment-message-refs.ts';
import { contextUsageAfterCompaction, mergeContextUsage, withUsageTotals } from './context-usage.ts';
import type { HistoryFile } from './history-file.ts';
import { latestMessageTime, messageTime } from './history-reader.ts';
import type { PiCommand, PiResponse, PiRpcTransport, SendOptions } from './pi-rpc-transport.ts';
import type { CapabilityUpdate, SessionCapabilityTracker } from './session-capability-tracker.ts';
import type { SessionEventTiming } from './session-event-timing.ts';
import type { GeoSession, SessionGeo } from './session-geo.ts';
import type { SessionModelSync } from './session-model-sync.ts';
import { restoredEntries, type SessionProjection } from './session-projection.ts';
import { followRun } from './session-run.ts';
import type { WritableSessionState } from './session-state.ts';
import type { TimingMetricsStore } from './timing-metrics-store.ts';

const STATISTICS_TIMEOUT_MS = 5_000;
const MAXIMUM_REMEMBERED_MESSAGE = 300;
const MODEL_COMMANDS = ['set_model', 'cycle_model'];
const CHOICE_COMMANDS = [...MODEL_COMMANDS, 'set_thinking_level', 'cycle_thinking_level'];

/** A message on its way to the agent. It is recognised by its text when the agent takes it up. */
export interface PendingMessage {
  /** This is also the id of the command that carries the message. */
  commandId: string;
  /** Exactly the text that is sent, including everything added after the user's words. */
  text: string;
  attachmentIds: string[];
  geoContextIds: string[];
  canvasContextIds: string[];
}

/** Settings that the user makes and the agent only confirms. */
export type SessionChoice = Partial<Pick<WritableSessionState, 'thinkingLevel' | 'autoCompactionEnabled'>>;

/** Those who are told what the agent reports. */
export interface SessionAudience {
  readonly runtime: { readonly geo: SessionGeo };
  broadcast(payload: JsonRecord): void;
  broadcastUpdated(sessionId: string): void;
  broadcastCapabilityDiagnostic(sessionId: string, mismatches: readonly CapabilityMismatch[]): void;
  broadcastContractDiagnostic(sessionId: string, diagnostics: readonly ContractDiagnostic[]): void;
}

/** The session of the agent whose lines are read, reduced to what those lines affect. */
export interface SpeakingSession extends GeoSession {
  readonly manager: SessionAudience;
  readonly sessionName: string;
  readonly transport: PiRpcTransport;
  readonly modelSync: SessionModelSync;
  readonly timingMetrics: TimingMetricsStore;
  readonly eventTiming: SessionEventTiming;
  readonly capabilityTracker: SessionCapabilityTracker;
  readonly projection: SessionProjection;
  send(command: PiCommand, options: SendOptions): Promise<PiResponse>;
  /** Whether the agent may use this history. */
  acceptSessionFile(file: string): boolean;
  persistPendingSessionName(): void;
  /** Returns the message that was sent with this text and removes it from the waiting ones. */
  takePendingMessage(text: string): PendingMessage | undefined;
  /** Updates the conversation's record from the session. */
  syncRecord(): void;
  /** Called for a module that the agent couldn't load. */
  addMissing(part: string): void;
}

/**
 * Turns each line that an agent writes into the state of its session and passes it on to the clients. Reading or
 * writing the host's additional records can fail. Such a failure is logged, and the line is still applied and passed
 * on.
 */
export class SessionEvents {
  private readonly session: SpeakingSession & WritableSessionState;
  private readonly history: HistoryFile;
  private readonly diagnose = boundedDiagnostics();
  /** What was attached to messages and couldn't be recorded yet. It is tried again after each message. */
  private unrecorded: (() => void)[] = [];

  constructor(session: SpeakingSession & WritableSessionState, history: HistoryFile) {
    this.session = session;
    this.history = history;
  }

  handleLine(line: string): void {
    if (line.trim() === '') return;
    const record = parseJsonRecord(line);
    if (!record) {
      this.diagnose('pi_stdout_non_json', { sessionId: this.session.id, bytes: Buffer.byteLength(line) });
    } else if (record.type === 'response') {
      this.handleResponse(record as PiResponse);
    } else {
      this.handleEvent(record);
    }
  }

  private handleResponse(response: PiResponse): void {
    const { session } = this;
    this.attempt('answer', () => session.transport.resolve(response));
    this.attempt('response', () => this.applyResponse(response));
    session.manager.broadcast({ type: 'event', sessionId: session.id, event: response });
  }

  private applyResponse(response: PiResponse): void {
    const { session } = this;
    const payload = asRecord(response.data) ?? asRecord(response.result) ?? response;
    const command = String(response.command ?? payload.command);
    if (isFilledText(payload.sessionFile)) {
      if (!session.acceptSessionFile(payload.sessionFile)) return;
      session.persistPendingSessionName();
      this.attempt('history', () => this.reconcileProjection());
    }
    const contextUsage = asRecord(payload.contextUsage);
    if (contextUsage) session.contextUsage = mergeContextUsage(session.contextUsage, contextUsage);
    if (Object.hasOwn(payload, 'model') && !MODEL_COMMANDS.includes(command)) {
      session.model = normalizeModel(payload.model);
    }
    session.thinkingLevel = firstText(payload.level, payload.thinkingLevel) ?? session.thinkingLevel;
    for (const flag of ['isStreaming', 'isCompacting', 'autoCompactionEnabled'] as const) {
      const value = payload[flag];
      if (typeof value === 'boolean') session[flag] = value;
    }
    if (Object.hasOwn(payload, 'tokens')) session.contextUsage = withUsageTotals(session.contextUsage, payload.tokens);
    if (response.success !== false && CHOICE_COMMANDS.includes(command)) this.applyChoice(command, payload);
    this.touch();
    session.manager.broadcastUpdated(session.id);
    session.syncRecord();
  }

  /** Stores the user's choice in the conversation, where it also applies the next time the conversation is opened. */
  private applyChoice(command: string, payload: JsonRecord): void {
    const { session } = this;
    if (MODEL_COMMANDS.includes(command)) {
      const named = normalizeModel(payload.model) ?? (payload.provider ? normalizeModel(payload) : undefined);
      session.model = named ?? session.model;
    }
    const { model, thinkingLevel } = session;
    if (model?.provider) session.modelSpec = modelSpecOf(model, thinkingLevel);
  }

  private handleEvent(event: JsonRecord): void {
    const { session } = this;
    if (session.modelSync.consume(event)) return;
    if (this.attempt('event', () => this.applyEvent(event)) === false) return;
    session.manager.broadcast({ type: 'event', sessionId: session.id, event });
    session.manager.broadcastUpdated(session.id);
  }

  /** Changes the event if clients should see it differently. Returns false if they mustn't see it at all. */
  private applyEvent(event: JsonRecord): boolean {
    const { session } = this;
    const { type } = event;
    this.touch();
    if (type === 'session_info_changed' || (type === 'session_name' && event.name)) event.name = session.sessionName;
    if (type === 'queue_update') this.followQueue(event);
    if (type === 'session_tree' || type === 'session_switch') session.capabilityTracker.invalidateObservation();
    if (type === 'thinking_level_changed') this.followThinkingLevel(event);
    if (type === 'extension_error' && isFilledText(event.missing)) session.addMissing(event.missing);
    if (type === 'background_changed') session.backgroundCommands = textsIn(event.backgroundCommands);
    this.attempt('timing', () => session.eventTiming.apply(event, Date.now()));

    followRun(session, event);
    this.logFailedRun(event);
    this.attempt('map', () => session.manager.runtime.geo.rememberPublishedGeoResource(session, event));
    if (type === 'compaction_end' || type === 'auto_compaction_end') this.endCompaction(event);
    const contextUsage = asRecord(event.contextUsage);
    if (contextUsage) session.contextUsage = contextUsage;
    if (isFilledText(event.sessionFile)) {
      if (!session.acceptSessionFile(event.sessionFile)) return false;
      session.persistPendingSessionName();
    }
    this.followMessage(event);
    if (type === 'entry_appended') this.followEntry(asRecord(event.entry));
    if (type === 'agent_settled') this.settle();
    return true;
  }

  private followQueue(event: JsonRecord): void {
    const queue = parsePiMessageQueue(event);
    if (!queue) return;
    this.session.piQueue = { steering: queue.steering.map(messageText), followUp: queue.followUp.map(messageText) };
    Object.assign(event, this.session.piQueue);
  }

  private followThinkingLevel(event: JsonRecord): void {
    const { session } = this;
    session.thinkingLevel = firstText(event.thinkingLevel, event.level) || session.thinkingLevel;
    session.manager.broadcastUpdated(session.id);
  }

  private logFailedRun({ type, message, finalError }: JsonRecord): void {
    const { id: sessionId, runOutcome } = this.session;
    const answer = asRecord(message);
    const isAnswer = type === 'message_end' && answer?.role === 'assistant';
    if (runOutcome?.status !== 'failed' || !(isAnswer || type === 'auto_retry_end')) return;
    const { reason } = runOutcome;
    const text = firstText(isAnswer ? answer.errorMessage : finalError);
    logHostEvent('error', 'pi_run_failed', { sessionId, reason, message: text });
  }

  private endCompaction({ result }: JsonRecord): void {
    const { session } = this;
    const { contextUsage, model } = session;
    const estimate = asRecord(result)?.estimatedTokensAfter;
    session.contextUsage = contextUsageAfterCompaction(contextUsage, model?.contextWindow, estimate);
    this.attempt('history', () => this.reconcileProjection());
  }

  private settle(): void {
    const { session } = this;
    session.syncRecord();
    session.persistPendingSessionName();
    // The answer is applied like any other. If there is none, the last figures stay.
    session.send({ type: 'get_session_stats' }, { timeoutMs: STATISTICS_TIMEOUT_MS, isUpkeep: true }).catch(() => {});
    this.attempt('history', () => this.reconcileProjection());
  }

  private followMessage(event: JsonRecord): void {
    const { session } = this;
    const { type } = event;
    const message = asRecord(event.message);
    if (!message || (type !== 'message_start' && type !== 'message_end')) return;
    const { role } = message;
    if (role === 'user' || role === 'assistant') {
      session.lastConversationAt = messageTime(message.timestamp) || new Date().toISOString();
    }
    if (role === 'user' && type === 'message_start') event.message = this.takeUpMessage(message);
    if (type !== 'message_end') return;
    this.unrecorded = this.unrecorded.filter((record) => !isDone(record));
    if (role !== 'user') session.projection.appendMessage(message);
    const visualization = getVisualizationFromToolResult(message);
    if (visualization) {
      this.attempt('map', () => session.manager.runtime.geo.invalidateForEnvelope(session, visualization));
    }
    if (role === 'assistant' && message.usage) {
      session.contextUsage = withUsageTotals(session.contextUsage, message.usage);
    }
  }

  /**
   * Called when the agent has begun with a user's message. What was attached to the message becomes the context of this
   * turn. Returns the message as it is shown.
   */
  private takeUpMessage(message: JsonRecord): JsonRecord {
    const { session } = this;
    const text = messageText(message.content);
    if (text) session.userMessages = [...session.userMessages, text.slice(0, MAXIMUM_REMEMBERED_MESSAGE)];
    const pending = session.takePendingMessage(contentText(message.content));
    session.activeGeoContextIds = pending?.geoContextIds ?? [];
    session.activeCanvasContextIds = pending?.canvasContextIds ?? [];
    if (pending) this.recordAttached(pending, text, message.timestamp);
    const shown = shownMessage(message, text, pending);
    session.projection.appendMessage(shown);
    return shown;
  }

  private recordAttached({ attachmentIds, geoContextIds }: PendingMessage, text: string, time: unknown): void {
    const { session } = this;
    const { cwd, conversationId, projection } = session;
    const { geo } = session.manager.runtime;
    if (attachmentIds.length > 0) {
      const timestamp = typeof time === 'number' ? { timestamp: time } : {};
      this.recordOrWait('attachments', () => {
        recordAttachmentMessageRefs(cwd, conversationId, { text, ...timestamp, attachmentIds });
        projection.setMessageRefs(readAttachmentMessageRefs(cwd, conversationId));
      });
    }
    if (geoContextIds.length > 0) {
      const timestamp = typeof time === 'number' || typeof time === 'string' ? { timestamp: time } : {};
      this.recordOrWait('map', () => {
        geo.recordMessageRefs(session, { text, ...timestamp, contextIds: geoContextIds });
        projection.setGeoMessageRefs(geo.readMessageRefs(cwd, conversationId));
      });
    }
  }

  private recordOrWait(step: string, record: () => void): void {
    this.attempt(step, () => {
      try {
        record();
      } catch (error) {
        this.unrecorded.push(record);
        throw error;
      }
    });
  }

  private followEntry(entry: JsonRecord | undefined): void {
    if (entry?.type !== 'custom') return;
    const { session } = this;
    session.projection.append(entry);
    if (entry.customType !== PI_WEB_BRIDGE_ENTRY) return;
    this.applyCapabilities(session.capabilityTracker.applyPayload(entry.data, firstText(entry.id)));
  }

  private applyCapabilities(update: CapabilityUpdate): void {
    const { id, manager } = this.session;
    if (update.kind === 'invalid') manager.broadcastContractDiagnostic(id, update.diagnostics);
    if (update.kind === 'rejected') console.warn(`[Pi ${id}] ${update.diagnostic.message}`);
    if (update.kind !== 'accepted') return;
    this.adoptEnvelope(update.envelope);
    manager.broadcastCapabilityDiagnostic(id, update.mismatches);
  }

  private adoptEnvelope({ model, thinkingLevel }: PiWebBridgeEnvelope): void {
    this.session.model = normalizeModel(model) ?? this.session.model;
    this.session.thinkingLevel = thinkingLevel;
  }

  /** Replaces the rows that were put together live with those in the history file. */
  private reconcileProjection(): void {
    const { history, session } = this;
    if (!history.read()) return;
    session.projection.replace(restoredEntries(history.rows, session.timingMetrics));
    const update = this.adoptHistory();
    if (update.kind === 'accepted') session.manager.broadcastCapabilityDiagnostic(session.id, update.mismatches);
  }

  /**
   * Applies what the conversation's entries say about its agent. Clients aren't told about an invalid manifest here,
   * because that happened when the agent wrote it.
   */
  adoptHistory(): CapabilityUpdate {
    const { session } = this;
    session.lastConversationAt = latestMessageTime(session.entries) || session.lastConversationAt;
    const update = session.capabilityTracker.applyLatest(session.entries);
    if (update.kind === 'accepted') this.adoptEnvelope(update.envelope);
    return update;
  }

  // --- What changes without a line of the agent ---

  /** Applies the user's choice at once. It is undone if the agent refuses it. */
  adoptChoice(choice: SessionChoice): void {
    Object.assign(this.session, choice);
  }

  /** Called when the user has answered this dialog of the agent. */
  endDialog(requestId: string): void {
    const requests = new Map(this.session.pendingExtensionUiRequests);
    requests.delete(requestId);
    this.session.pendingExtensionUiRequests = requests;
  }

  /** Ends everything on the map for which the agent is waiting. */
  abortGeo(reason: 'session_closed' | 'agent_aborted'): void {
    const { session } = this;
    session.manager.runtime.geo.abortSession(session, reason);
    session.activeGeoContextIds = [];
  }

  /** Called when the agent has ended, whatever it was doing. */
  end(): void {
    this.session.isStreaming = false;
    this.session.isCompacting = false;
  }

  private touch(): void {
    this.session.lastActiveAt = new Date().toISOString();
  }

  private attempt<Result>(step: string, work: () => Result): Result | undefined {
    try {
      return work();
    } catch (error) {
      logHostError('pi_event_step_failed', error, { sessionId: this.session.id, step });
      return undefined;
    }
  }
}

function isDone(work: () => void): boolean {
  try {
    work();
    return true;
  } catch {
    return false;
  }
}

/** Returns the message as the user wrote it. What was attached becomes members instead of text. */
function shownMessage(message: JsonRecord, text: string, pending: PendingMessage | undefined): JsonRecord {
  const { attachmentIds = [], geoContextIds = [], canvasContextIds = [] } = pending ?? {};
  const attached = Object.fromEntries(
    Object.entries({ attachmentIds, geoContextIds, canvasContextIds }).filter(([, ids]) => ids.length > 0),
  );
  const { content } = message;
  if (typeof content === 'string') return { ...message, content: text, ...attached };
  if (Object.keys(attached).length === 0 || !Array.isArray(content)) return message;
  const shown = content.map((block) => (asRecord(block)?.type === 'text' ? { ...block, text } : block));
  return { ...message, content: shown, ...attached };
}

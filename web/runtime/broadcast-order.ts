import { asRecord, type JsonRecord } from '../../contracts/common.ts';
import type { AppAction } from './actions.ts';
import type { ConversationSnapshotView } from './conversation-snapshot.ts';

/**
 * Frames come over the socket, snapshots over HTTP, and neither waits for the other. The host's clock, which both carry,
 * tells what a snapshot holds already and what came after it: so nothing is shown twice and nothing is left out.
 */

const MAXIMUM_EVENTS = 2_000;
/** In characters of JSON. */
const MAXIMUM_EVENT_TEXT = 2 * 1024 * 1024;

/** What came for a conversation while its snapshot was on its way. */
interface Fence {
  readonly epoch: number;
  readonly request: number;
  readonly events: { readonly revision: number; readonly action: AppAction }[];
  textLength: number;
  isOverflown: boolean;
}

type Snapshot = ConversationSnapshotView;

export class BroadcastOrder {
  /** Rises when the socket or the host changes: a snapshot that was asked for before is worth nothing. */
  private epoch = 0;
  private hostGeneration: string | undefined;
  /** The newest revision that counted for each conversation. */
  private readonly revisions = new Map<string, number>();
  /** The revision up to which a conversation's snapshot holds every event. */
  private readonly covered = new Map<string, number>();
  private readonly requests = new Map<string, number>();
  private readonly closed = new Set<string>();
  /** Conversations whose snapshot could not be taken over. */
  private readonly missed = new Set<string>();
  private readonly loading = new Map<string, Fence>();
  private readonly fences = new WeakMap<object, Fence>();

  connectionChanged(): void {
    this.epoch += 1;
  }

  /** Whether a frame still counts. `conversations` are those that it concerns. */
  accepts(frame: JsonRecord, conversations: readonly string[]): boolean {
    const { type, hostGeneration, revision } = frame;
    if (typeof hostGeneration !== 'string') return true;
    if (type === 'state' && hostGeneration !== this.hostGeneration) {
      this.hostGeneration = hostGeneration;
      this.revisions.clear();
      this.covered.clear();
      this.requests.clear();
      this.epoch += 1;
    }
    if (this.hostGeneration !== undefined && hostGeneration !== this.hostGeneration) return false;
    if (typeof revision !== 'number') return true;
    const isLate = conversations.some(
      (id) =>
        revision < (this.revisions.get(id) ?? 0) || (type === 'event' && revision <= (this.covered.get(id) ?? -1)),
    );
    if (isLate) return false;
    for (const id of conversations) this.revisions.set(id, revision);
    return true;
  }

  /** Keeps an event for the snapshot that is on its way, if there is one. */
  record(conversationId: string, frame: JsonRecord, action: AppAction): void {
    const fence = this.loading.get(conversationId);
    const { revision } = frame;
    if (!fence || fence.isOverflown || typeof revision !== 'number') return;
    fence.textLength += JSON.stringify(action).length;
    fence.isOverflown = fence.events.length >= MAXIMUM_EVENTS || fence.textLength > MAXIMUM_EVENT_TEXT;
    // Pieces are put together later on; the kept one stays as it came.
    if (!fence.isOverflown) fence.events.push({ revision, action: { ...action } });
  }

  /** Keeps a prompt for the snapshot that is on its way: which of the two is older, no clock tells. */
  recordPrompt(action: Extract<AppAction, { type: 'conversation/promptSent' }>): void {
    this.loading.get(action.sessionId)?.events.push({ revision: Number.POSITIVE_INFINITY, action });
  }

  /** Loads a snapshot and keeps meanwhile what comes for its conversation. */
  async fenced(conversationId: string, load: () => Promise<Snapshot>): Promise<Snapshot> {
    const request = (this.requests.get(conversationId) ?? 0) + 1;
    const fence: Fence = { epoch: this.epoch, request, events: [], textLength: 0, isOverflown: false };
    this.requests.set(conversationId, request);
    this.loading.set(conversationId, fence);
    try {
      const snapshot = await load();
      this.fences.set(snapshot, fence);
      return snapshot;
    } catch (error) {
      this.release(conversationId, fence);
      throw error;
    }
  }

  /** Whether a snapshot may take the place of what is shown; `liveSessionId` is that of the view, if there is one. */
  admits(conversationId: string, snapshot: Snapshot, liveSessionId: string | null | undefined): boolean {
    if (this.closed.has(conversationId)) return false;
    const fence = this.fences.get(snapshot);
    if (fence && (fence.epoch !== this.epoch || fence.request !== this.requests.get(conversationId))) return false;
    const { session, hostGeneration, revision } = snapshot;
    // One of them has heard of a start or an end that the other hasn't.
    const isOtherSession = session && liveSessionId !== undefined && (session.liveSessionId ?? null) !== liveSessionId;
    if (isOtherSession || fence?.isOverflown) {
      this.missed.add(conversationId);
      return false;
    }
    if (hostGeneration && this.hostGeneration && hostGeneration !== this.hostGeneration) return false;
    const accepted = this.revisions.get(conversationId) ?? 0;
    if (revision === undefined) return true;
    if (!fence && revision < accepted) return false;
    this.revisions.set(conversationId, Math.max(accepted, revision));
    this.covered.set(conversationId, revision);
    return true;
  }

  /** What came after the snapshot was taken, to be done again on top of it. */
  eventsAfter(conversationId: string, snapshot: Snapshot): AppAction[] {
    this.missed.delete(conversationId);
    const fence = this.fences.get(snapshot);
    if (!fence) return [];
    this.release(conversationId, fence);
    const { revision } = snapshot;
    if (revision === undefined) return [];
    return fence.events.filter((event) => event.revision > revision).map(({ action }) => action);
  }

  /**
   * Whether a conversation still lacks its snapshot and this frame lets another try succeed: its run is over, or its agent
   * has started or ended.
   */
  isRetryDue(conversationId: string, { type, event }: JsonRecord): boolean {
    if (!this.missed.has(conversationId)) return false;
    const isSettled = type === 'event' && asRecord(event)?.type === 'agent_settled';
    return isSettled || type === 'live_session_created' || type === 'live_session_closed';
  }

  /** A closed conversation takes no snapshot until it is opened again. */
  trackClosure(action: AppAction, known: readonly { readonly id: string }[]): void {
    switch (action.type) {
      case 'session/closed':
        this.closed.add(action.sessionId);
        break;
      case 'session/created':
        this.closed.delete(action.session.id);
        break;
      case 'session/runtimeReceived':
        this.closed.delete(action.runtime.conversationId ?? '');
        break;
      case 'session/runtimesReceived':
        for (const { conversationId } of action.runtimes) this.closed.delete(conversationId ?? '');
        break;
      case 'session/listReceived':
        for (const { id } of known) this.closed.add(id);
        for (const { id } of action.sessions) this.closed.delete(id);
        break;
    }
  }

  dispose(): void {
    this.loading.clear();
  }

  private release(conversationId: string, fence: Fence): void {
    if (this.loading.get(conversationId) === fence) this.loading.delete(conversationId);
  }
}

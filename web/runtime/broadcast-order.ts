import { asRecord, type JsonRecord } from '../../contracts/common.ts';
import type { AppAction } from './actions.ts';
import type { ConversationSnapshotView } from './conversation-snapshot.ts';

/**
 * Frames arrive over the socket and snapshots over HTTP, in no fixed order. Both carry a revision from the host, which
 * tells whether a snapshot already includes an event. That way nothing is shown twice and nothing is left out.
 */

const MAXIMUM_EVENTS = 2_000;
/** In characters of JSON. */
const MAXIMUM_EVENT_TEXT = 2 * 1024 * 1024;

/** What has arrived for a conversation while its snapshot is loading. */
interface Fence {
  readonly epoch: number;
  readonly request: number;
  readonly events: { readonly revision: number; readonly action: AppAction }[];
  textLength: number;
  isOverflown: boolean;
}

type Snapshot = ConversationSnapshotView;

export class BroadcastOrder {
  /** Rises when the socket or the host changes. Snapshots that were requested before are then useless. */
  private epoch = 0;
  private hostGeneration: string | undefined;
  /** The newest accepted revision of each conversation. */
  private readonly revisions = new Map<string, number>();
  /** For each conversation, the revision up to which its snapshot includes every event. */
  private readonly covered = new Map<string, number>();
  private readonly requests = new Map<string, number>();
  private readonly closed = new Set<string>();
  /** Conversations whose last snapshot had to be rejected. */
  private readonly missed = new Set<string>();
  private readonly loading = new Map<string, Fence>();
  private readonly fences = new WeakMap<object, Fence>();

  connectionChanged(): void {
    this.epoch += 1;
  }

  /** Whether a frame is still current. `conversations` are the ones that it concerns. */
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

  /** Keeps an event to apply on top of the snapshot that is loading, if there is one. */
  record(conversationId: string, frame: JsonRecord, action: AppAction): void {
    const fence = this.loading.get(conversationId);
    const { revision } = frame;
    if (!fence || fence.isOverflown || typeof revision !== 'number') return;
    fence.textLength += JSON.stringify(action).length;
    fence.isOverflown = fence.events.length >= MAXIMUM_EVENTS || fence.textLength > MAXIMUM_EVENT_TEXT;
    // Batching appends later pieces to the action itself, so keep a copy.
    if (!fence.isOverflown) fence.events.push({ revision, action: { ...action } });
  }

  /**
   * Keeps a prompt to apply on top of the snapshot that is loading. Prompts have no revision that would tell which of
   * the two is older.
   */
  recordPrompt(action: Extract<AppAction, { type: 'conversation/promptSent' }>): void {
    this.loading.get(action.sessionId)?.events.push({ revision: Number.POSITIVE_INFINITY, action });
  }

  /** Loads a snapshot, and keeps the conversation's events until it is there. */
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

  /**
   * Whether a snapshot may replace what is shown. `liveSessionId` is the one that the page knows, if it knows the
   * conversation.
   */
  admits(conversationId: string, snapshot: Snapshot, liveSessionId: string | null | undefined): boolean {
    if (this.closed.has(conversationId)) return false;
    const fence = this.fences.get(snapshot);
    if (fence && (fence.epoch !== this.epoch || fence.request !== this.requests.get(conversationId))) return false;
    const { session, hostGeneration, revision } = snapshot;
    // Either the page or the snapshot has missed that an agent started or ended.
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

  /** Returns the events that are newer than the snapshot, to be applied on top of it. */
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
   * Whether a conversation still lacks its snapshot and another try may now succeed, because its run is over or its
   * agent has started or ended.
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

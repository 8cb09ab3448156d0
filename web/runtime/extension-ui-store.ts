import type { JsonRecord } from '../../contracts/common.ts';
import { createStore } from './create-store.ts';

/** A question or a notice from an agent, as the agent sent it. */
interface ExtensionUiItem {
  /** The conversation whose agent asks, or null if the agent runtime itself does. */
  readonly sessionId: string | null;
  readonly request: JsonRecord;
}

export interface ExtensionUiState {
  readonly current: ExtensionUiItem | null;
  readonly queue: readonly ExtensionUiItem[];
}

/** What agents want to show to the user, one item at a time and only over its own conversation. */
export class ExtensionUiStore {
  private readonly store = createStore<ExtensionUiState>({ current: null, queue: [] });
  readonly get = this.store.get;
  readonly subscribe = this.store.subscribe;
  /**
   * Requests that were settled while they weren't in the store. If sending their answer fails later, they must not come
   * back.
   */
  private readonly done = new Set<unknown>();

  has(conversationId: string | null, request: JsonRecord): boolean {
    const { current, queue } = this.get();
    return [current, ...queue].some((item) => item !== null && sameRequest(item, conversationId, request));
  }

  requested(conversationId: string | null, request: JsonRecord, activeSessionId: string | null): void {
    if (this.has(conversationId, request) || this.done.has(request.id)) return;
    const { current, queue } = this.get();
    const item = { sessionId: conversationId, request };
    if (conversationId === null) this.change({ current: item, queue: current ? [current, ...queue] : queue });
    else if (conversationId === activeSessionId && !current) this.change({ current: item, queue });
    else this.change({ current, queue: [...queue, item] });
  }

  /** Without an id, this settles the current request. */
  resolved(requestId: unknown, activeSessionId: string | null): void {
    const { current, queue } = this.get();
    if (requestId === undefined || requestId === current?.request.id) {
      this.change(promote({ current: null, queue }, activeSessionId));
    } else if (queue.some(({ request }) => request.id === requestId)) {
      this.change({ current, queue: queue.filter(({ request }) => request.id !== requestId) });
    } else {
      this.done.add(requestId);
    }
  }

  /** When its conversation leaves the view, a question waits until the conversation comes back. */
  activated(activeSessionId: string | null): void {
    let state = this.get();
    const { current, queue } = state;
    if (current && current.sessionId !== null && current.sessionId !== activeSessionId) {
      const isQueued = queue.some((item) => sameRequest(item, current.sessionId, current.request));
      state = { current: null, queue: isQueued ? queue : [current, ...queue] };
    }
    this.change(promote(state, activeSessionId));
  }

  /** Drops everything from a conversation's agent, or only what `isDropped` accepts. */
  dropSession(conversationId: string, isDropped: (request: JsonRecord) => boolean = () => true): void {
    const { current, queue } = this.get();
    const isKept = (item: ExtensionUiItem) => item.sessionId !== conversationId || !isDropped(item.request);
    const kept = queue.filter(isKept);
    this.change({
      current: current && isKept(current) ? current : null,
      queue: kept.length === queue.length ? queue : kept,
    });
  }

  private change(next: ExtensionUiState): void {
    const { current, queue } = this.get();
    if (next.current !== current || next.queue !== queue) this.store.set(next);
  }
}

/** Requests without an id are never the same. */
export function sameRequest(item: ExtensionUiItem, conversationId: string | null, request: JsonRecord): boolean {
  return Boolean(request.id) && item.sessionId === conversationId && item.request.id === request.id;
}

export function promote(state: ExtensionUiState, activeSessionId: string | null): ExtensionUiState {
  const next = state.queue.find(({ sessionId }) => sessionId === null || sessionId === activeSessionId);
  if (state.current || !next) return state;
  return { current: next, queue: state.queue.filter((item) => item !== next) };
}

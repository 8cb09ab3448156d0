import type { JsonRecord } from '../../contracts/common.ts';
import { createStore } from './create-store.ts';

/** Something that an agent asks or tells the user, as the agent sent it. */
interface ExtensionUiItem {
  /** The conversation whose agent asks; null for a request of the agent runtime itself. */
  readonly sessionId: string | null;
  readonly request: JsonRecord;
}

export interface ExtensionUiState {
  readonly current: ExtensionUiItem | null;
  readonly queue: readonly ExtensionUiItem[];
}

/** What the agents want to show: one thing at a time, and only over the conversation that it belongs to. */
export class ExtensionUiStore {
  private readonly store = createStore<ExtensionUiState>({ current: null, queue: [] });
  readonly get = this.store.get;
  readonly subscribe = this.store.subscribe;
  /** Requests that were done without being here: a late failure of their answer must not bring them back. */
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

  /** Without an id, whatever is current is done. */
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

  /** What is asked over the conversation that leaves the view waits until it comes back. */
  activated(activeSessionId: string | null): void {
    let state = this.get();
    const { current, queue } = state;
    if (current && current.sessionId !== null && current.sessionId !== activeSessionId) {
      const isQueued = queue.some((item) => sameRequest(item, current.sessionId, current.request));
      state = { current: null, queue: isQueued ? queue : [current, ...queue] };
    }
    this.change(promote(state, activeSessionId));
  }

  /** Everything that a conversation's agent asked or told, or only what `isDropped` says. */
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

/** Requests without an id are all different. */
export function sameRequest(item: ExtensionUiItem, conversationId: string | null, request: JsonRecord): boolean {
  return Boolean(request.id) && item.sessionId === conversationId && item.request.id === request.id;
}

export function promote(state: ExtensionUiState, activeSessionId: string | null): ExtensionUiState {
  const next = state.queue.find(({ sessionId }) => sessionId === null || sessionId === activeSessionId);
  if (state.current || !next) return state;
  return { current: next, queue: state.queue.filter((item) => item !== next) };
}

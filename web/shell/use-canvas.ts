/*
 * Joins the views that a conversation's history yields with the tabs the user has open.
 * `useDerivedViews` reads the history and the tool executions, the result is merged with the
 * documents and resources of the tab state, and every change goes back to the desk through
 * `change`. Two effects also write there: one folds the state once the history is complete, the
 * other brings a map to the front when the agent waits for it.
 */
import { useCallback, useEffect, useMemo, useSyncExternalStore } from 'react';
import {
  type CanvasTabState,
  closeCanvasTab,
  focusCanvasTab,
  foldCanvasTabState,
  mergeCanvasViews,
} from '../canvas/canvas-tabs.ts';
import type { CanvasView } from '../canvas/canvas-view.ts';
import { type DerivedCanvasViews, deriveCanvasViews } from '../canvas/canvas-views.ts';
import type { ConversationView } from '../runtime/conversation-view.ts';
import { browserKernel } from '../runtime/page.ts';
import { useStoreSelector } from '../runtime/use-store.ts';
import type { CanvasDesk } from './canvas-desk.ts';

export interface Canvas {
  readonly views: readonly CanvasView[];
  readonly state: CanvasTabState;
  activate(viewId: string): void;
  closeTab(viewId: string): void;
  close(): void;
  toggle(): void;
}

const { stores } = browserKernel;
const NO_VIEWS: DerivedCanvasViews = { views: [], presentation: null, presented: {} };

/** Returns the canvas of the conversation in view. */
export function useCanvas(desk: CanvasDesk, session: ConversationView | undefined): Canvas {
  const id = session?.id;
  const state = useStoreSelector(desk.tabs, () => desk.tabsOf(id));
  const derived = useDerivedViews(id, session?.cwd);
  const { documents, resources } = state;
  // Depends on just these two parts of the state, so that choosing another tab doesn't merge
  // everything again.
  const merged = useMemo(
    () => mergeCanvasViews(derived, { ...state, documents, resources }),
    [derived, documents, resources],
  );
  const { views } = merged;

  // Does nothing without a conversation. It keeps its identity while the desk and the conversation
  // stay the same, because the effects below depend on it and would otherwise run after every
  // render.
  const change = useCallback(
    (update: (state: CanvasTabState) => CanvasTabState) => {
      if (id) desk.change(id, update);
    },
    [desk, id],
  );

  // Keep all tabs until the whole history has loaded, because their views may still appear.
  const isLoaded = useStoreSelector(
    stores.conversation,
    ({ bySession }) => id !== undefined && bySession[id]?.isWhole === true,
  );
  useEffect(() => {
    if (isLoaded) change((former) => foldCanvasTabState(former, merged));
  }, [change, merged, isLoaded]);

  // If the agent waits for something on a map, bring that map to the front.
  const geo = useStoreSelector(stores.session, ({ geoInteractionBySession }) =>
    id ? geoInteractionBySession[id] : undefined,
  );
  // If both requests are waiting, the one for a screenshot goes first.
  const request = geo?.waitingScreenshotRequest ?? geo?.waitingRequest;
  const wanted = request && `geo:${request.visualizationId}`;
  // The request can arrive before its map is among the views. The effect below then runs again as
  // soon as it is.
  const isThere = views.some((view) => view.id === wanted);
  // Depends on the id of the request too, so a second request for the same map brings it to the
  // front again after the user has moved to another tab.
  useEffect(() => {
    if (wanted && isThere) change((former) => focusCanvasTab(former, wanted));
  }, [change, request?.requestId, wanted, isThere]);

  return {
    views,
    state,
    activate: (viewId) => change((former) => focusCanvasTab(former, viewId)),
    closeTab: (viewId) => change((former) => closeCanvasTab(former, viewId)),
    close: () => change((former) => (former.open ? { ...former, open: false } : former)),
    // Opens the tab that was active last, or else the first view. With neither, a closed canvas
    // stays closed.
    toggle() {
      const first = state.activeId ?? views[0]?.id;
      if (state.open) change((former) => ({ ...former, open: false }));
      else if (first !== undefined) change((former) => focusCanvasTab(former, first));
    },
  };
}

/** Follows the conversation's views, without rendering again for every streamed word. */
function useDerivedViews(id: string | undefined, cwd: string | undefined): DerivedCanvasViews {
  // `useSyncExternalStore` needs the same object from each read until something has changed, or it
  // would render without end. `last` and `seen` serve as that cache, and a new conversation or
  // folder starts with an empty one.
  const read = useMemo(() => {
    let last = NO_VIEWS;
    let seen: readonly unknown[] = [];
    return () => {
      const state = id ? stores.conversation.find(id) : undefined;
      // An incomplete history counts as none, so the first reads return `NO_VIEWS` without
      // deriving anything.
      const entries = state?.isWhole ? state.snapshotEntries : undefined;
      const executions = id && entries ? stores.toolExecution.get().bySession[id] : undefined;
      // The stores report far more changes than matter here. Views are derived again only if one
      // of these two inputs is a different object.
      if (seen[0] === entries && seen[1] === executions) return last;
      seen = [entries, executions];
      const next = deriveCanvasViews(entries ?? [], executions, id && cwd ? { sessionId: id, cwd } : undefined);
      // Keeping the former object when the result is equal is what prevents a new render.
      if (!isSame(last, next)) last = next;
      return last;
    };
  }, [id, cwd]);
  return useSyncExternalStore(subscribe, read);
}

/**
 * Defined outside the hook so that its identity never changes. A new function in each render would
 * make React subscribe again each time.
 */
function subscribe(listener: () => void): () => void {
  const ends = [stores.conversation.subscribe(listener), stores.toolExecution.subscribe(listener)];
  return () => {
    for (const end of ends) end();
  };
}

/**
 * Views are compared by identity and order, so a rebuilt view counts as a change. `cleared` is
 * compared by its content.
 */
function isSame(one: DerivedCanvasViews, other: DerivedCanvasViews): boolean {
  return (
    one.presentation?.key === other.presentation?.key &&
    one.presentation?.id === other.presentation?.id &&
    one.views.length === other.views.length &&
    one.views.every((view, index) => view === other.views[index]) &&
    JSON.stringify(one.cleared) === JSON.stringify(other.cleared)
  );
}

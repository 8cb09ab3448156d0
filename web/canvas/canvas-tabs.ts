import type { CanvasPresentation } from '../../contracts/canvas.ts';
import { type DocumentOpenRequest, documentFormatOf, joinWorkspacePath } from '../shared/documents.ts';
import { canvasAdapterFor } from './canvas-adapters.ts';
import type { CanvasView, DocumentView } from './canvas-view.ts';
import type { DerivedCanvasViews } from './canvas-views.ts';

/**
 * Which of a conversation's views are open in tabs, and what the user has opened in addition to the agent's results.
 */
export interface CanvasTabState {
  readonly tabIds: readonly string[];
  readonly activeId: string | null;
  readonly open: boolean;
  /** The last presentation that was brought to the front. */
  readonly presentationKey: string | null;
  /** The presentations that have been shown, by their views. Absent before the first look at the agent's results. */
  readonly presented?: DerivedCanvasViews['presented'];
  readonly documents: readonly DocumentView[];
  /** Views that the host presented because the user asked for them. */
  readonly resources?: readonly CanvasView[];
}

export const EMPTY_CANVAS_TABS: CanvasTabState = {
  tabIds: [],
  activeId: null,
  open: false,
  presentationKey: null,
  documents: [],
};

/** Adds the views that the user opened to those from the agent's results. */
export function mergeCanvasViews(derived: DerivedCanvasViews, tabs: CanvasTabState): DerivedCanvasViews {
  const views = new Map(derived.views.map((view) => [view.id, view]));
  for (const document of tabs.documents) views.set(document.id, document);
  for (const resource of tabs.resources ?? []) {
    const clearedAt = derived.cleared?.[resource.id];
    if (clearedAt !== undefined && clearedAt >= (resource.canvas?.generatedAt ?? '')) continue;
    const current = views.get(resource.id);
    // In another workspace a drawing of the same name may have fewer revisions.
    const isNewer = current?.kind === 'cad' && resource.kind === 'cad' && timeOf(resource) > timeOf(current);
    if (!current || isNewer) views.set(resource.id, resource);
  }
  return { ...derived, views: [...views.values()] };
}

/**
 * Closes tabs whose view is gone, opens one for each new presentation, and brings the last one to the front. Returns the
 * same state if nothing changes.
 */
export function foldCanvasTabState(state: CanvasTabState, merged: DerivedCanvasViews): CanvasTabState {
  const { views, presentation, presented } = merged;
  const viewIds = new Set(views.map(({ id }) => id));
  const tabIds = state.tabIds.filter((id) => viewIds.has(id));
  const activeId = tabIds.find((id) => id === state.activeId) ?? tabIds.at(-1) ?? null;
  let next: CanvasTabState = { ...state, tabIds, activeId, open: state.open && tabIds.length > 0 };
  const { presented: known } = state;
  const isNew = (id: string) => (known ? presented[id] !== known[id] : id === presentation?.id);
  if (!known || Object.keys(presented).some(isNew)) {
    const results = views.filter(({ id, kind }) => isNew(id) || (!known && kind !== 'document')).map(({ id }) => id);
    next = {
      ...next,
      presented,
      presentationKey: presentation?.key ?? null,
      documents: state.documents.filter(({ id }) => !isNew(id)),
      tabIds: [...new Set([...tabIds, ...results])],
    };
    const isLastNew = presentation && presentation.key !== state.presentationKey;
    if (isLastNew && viewIds.has(presentation.id)) next = focusCanvasTab(next, presentation.id);
  }
  return isSame(state, next) ? state : next;
}

export function focusCanvasTab(state: CanvasTabState, id: string): CanvasTabState {
  const tabIds = state.tabIds.includes(id) ? state.tabIds : [...state.tabIds, id];
  return { ...state, tabIds, activeId: id, open: true };
}

/** Closes only the tab. Its view can be opened again. */
export function closeCanvasTab(state: CanvasTabState, id: string): CanvasTabState {
  const tabIds = state.tabIds.filter((tabId) => tabId !== id);
  const neighbour = tabIds[state.tabIds.indexOf(id)] ?? tabIds.at(-1) ?? null;
  const activeId = state.activeId === id ? neighbour : state.activeId;
  return { ...state, tabIds, activeId, open: state.open && tabIds.length > 0 };
}

export function openDocumentTab(state: CanvasTabState, view: DocumentView): CanvasTabState {
  const stored = state.documents.find(({ id }) => id === view.id);
  const navigationId = stored?.navigationId ?? 0;
  const opened: DocumentView = {
    ...view,
    revision: view.source ? undefined : (stored?.revision ?? 0) + 1,
    locator: view.locator ?? stored?.locator,
    navigationId: view.locator ? navigationId + 1 : navigationId,
  };
  const documents = stored
    ? state.documents.map((document) => (document === stored ? opened : document))
    : [...state.documents, opened];
  return focusCanvasTab({ ...state, documents }, view.id);
}

/** Shows what the host presents at the user's request. */
export function applyCanvasPresentation(state: CanvasTabState, presentation: CanvasPresentation): CanvasTabState {
  const { resources = [] } = state;
  const previous = resources.find(({ id }) => id === presentation.viewId);
  const view = canvasAdapterFor(presentation.adapterId)?.reduce(previous, presentation, undefined);
  if (!view) return state;
  return focusCanvasTab({ ...state, resources: [...resources.filter(({ id }) => id !== view.id), view] }, view.id);
}

/**
 * Returns the view of a document that the user opens, or nothing if the canvas can't show it. `listingRoot` is the
 * workspace directory as the host resolves it. With it, a file gets the same path here as in the agent's results.
 */
export function documentViewFor(
  request: DocumentOpenRequest,
  cwd: string,
  listingRoot: string = cwd,
): DocumentView | null {
  const { sessionId, source } = request;
  const joined = joinWorkspacePath(request.path, cwd);
  const root = `${joinWorkspacePath(cwd, '')}/`;
  const filePath = joined.startsWith(root) ? joinWorkspacePath(joined.slice(root.length), listingRoot) : joined;
  if (source && source.content.kind !== 'file') return null;
  const cited = source?.content.kind === 'file' ? source.content : undefined;
  const path = cited?.path ?? filePath;
  const format = documentFormatOf(path, cited?.mimeType);
  if (!format) return null;
  const fileId = encodeURIComponent(JSON.stringify([sessionId, 'file', filePath]));
  const id = source ? `document:citation:${source.sourceVersionId}` : `document:${fileId}`;
  return { ...request, id, kind: 'document', path, format, navigationId: 0 };
}

function timeOf({ canvas }: CanvasView): number {
  return Date.parse(canvas?.generatedAt ?? '');
}

function isSame(one: CanvasTabState, other: CanvasTabState): boolean {
  return (
    one.activeId === other.activeId &&
    one.open === other.open &&
    one.presentationKey === other.presentationKey &&
    one.presented === other.presented &&
    hasSameItems(one.tabIds, other.tabIds) &&
    hasSameItems(one.documents, other.documents)
  );
}

function hasSameItems(one: readonly unknown[], other: readonly unknown[]): boolean {
  return one.length === other.length && one.every((item, index) => item === other[index]);
}

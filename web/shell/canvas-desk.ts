import { CAD_CANVAS_ADAPTER_ID } from '../../contracts/canvas-cad.ts';
import {
  applyCanvasPresentation,
  type CanvasTabState,
  documentViewFor,
  EMPTY_CANVAS_TABS,
  openDocumentTab,
} from '../canvas/canvas-tabs.ts';
import type { DocumentPosition } from '../canvas/canvas-view.ts';
import { failureText } from '../i18n/failure-text.ts';
import type { BrowserKernel } from '../runtime/browser-kernel.ts';
import { createStore } from '../runtime/create-store.ts';
import { type DocumentOpenRequest, isDrawing, joinWorkspacePath } from '../shared/documents.ts';
import { notify } from '../shared/notices.ts';

export type CanvasDesk = ReturnType<typeof createCanvasDesk>;

/**
 * Keeps the canvas tabs and the reading positions of every open conversation, and opens documents on the canvas. If
 * several are opened in quick succession, only the last one appears, and none does for a conversation that the user has
 * left.
 */
export function createCanvasDesk(
  { stores, commands }: Pick<BrowserKernel, 'stores' | 'commands'>,
  /** Starts the conversation, because the host opens drawings only while it is running. */
  start: (conversationId: string) => Promise<void>,
) {
  const tabs = createStore<Readonly<Record<string, CanvasTabState>>>({});
  const positions = new Map<string, Map<string, DocumentPosition>>();
  let navigation = 0;
  let activeId: string | null = null;

  stores.session.subscribe(({ sessions, activeSessionId }) => {
    if (activeSessionId !== activeId) navigation += 1;
    activeId = activeSessionId;
    const isOpen = (id: string) => sessions.some((session) => session.id === id);
    for (const id of positions.keys()) if (!isOpen(id)) positions.delete(id);
    const kept = Object.entries(tabs.get()).filter(([id]) => isOpen(id));
    if (kept.length < Object.keys(tabs.get()).length) tabs.set(Object.fromEntries(kept));
  });

  function tabsOf(id: string | null | undefined): CanvasTabState {
    return (id && tabs.get()[id]) || EMPTY_CANVAS_TABS;
  }

  function change(id: string, update: (state: CanvasTabState) => CanvasTabState): void {
    const state = tabsOf(id);
    const next = update(state);
    if (next !== state) tabs.set((all) => ({ ...all, [id]: next }));
  }

  async function open(request: DocumentOpenRequest): Promise<void> {
    const { sessionId: conversationId, source } = request;
    const cwd = stores.session.find(conversationId)?.cwd;
    if (!cwd) return;
    navigation += 1;
    const mine = navigation;
    const isWanted = () => mine === navigation && activeId === conversationId && stores.session.find(conversationId);

    // The agent's results name files below the directory as the host resolves it, so use the same form.
    const listing = source ? undefined : await commands.session.listFiles(conversationId).catch(() => undefined);
    const root = listing?.path ?? cwd;
    if (!isWanted()) return;
    if (!source && isDrawing(request.path)) {
      const path = relativePath(request.path, cwd, root);
      const resource = { scope: 'session-file', path } as const;
      const drawing = { adapterId: CAD_CANVAS_ADAPTER_ID, resource, title: request.title };
      await start(conversationId);
      const { canvas, notice } = await commands.canvas.present(conversationId, drawing);
      if (!isWanted()) return;
      change(conversationId, (state) => applyCanvasPresentation(state, canvas));
      if (notice) notify(failureText(notice), false, conversationId);
    } else {
      const view = documentViewFor(request, cwd, root);
      if (!view) return;
      change(conversationId, (state) => openDocumentTab(state, view));
    }
  }

  return {
    tabs,
    tabsOf,
    change,
    /** The views update these positions themselves. */
    positionsOf(id: string): Map<string, DocumentPosition> {
      const known = positions.get(id) ?? new Map<string, DocumentPosition>();
      positions.set(id, known);
      return known;
    },
    /**
     * Opens a document. The host may refuse a damaged drawing, but the user isn't told if they have left the
     * conversation.
     */
    openDocument(request: DocumentOpenRequest, onFailure = (cause: unknown) => notify(failureText(cause))): void {
      open(request).catch((cause: unknown) => {
        if (request.sessionId === activeId) onFailure(cause);
      });
    },
  };
}

function relativePath(path: string, cwd: string, root: string): string {
  const absolute = joinWorkspacePath(path, cwd);
  const folder = [joinWorkspacePath(cwd, ''), joinWorkspacePath(root, '')].find((start) =>
    absolute.startsWith(`${start}/`),
  );
  return folder ? absolute.slice(folder.length + 1) : path;
}

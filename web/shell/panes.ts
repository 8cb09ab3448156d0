import { useEffect, useEffectEvent, useLayoutEffect, useRef, useState } from 'react';
import { NARROW_WINDOW, useNarrowWindow } from '../shared/narrow-window.ts';

/** Makes room for the panes around the conversation. */

export type Pane = 'sidebar' | 'files' | 'canvas';
export type OpenPanes = Readonly<Record<Pane, boolean>>;

/** The widths in the style sheet. For the canvas and the conversation, these are the smallest usable ones. */
const WIDTHS = { sidebar: 264, files: 340, canvas: 330 } as const;
const CONVERSATION_WIDTH = 320;
/** In the order in which they close. */
const PANES = ['sidebar', 'files', 'canvas'] as const;

/**
 * Closes the panes that don't fit beside the conversation, but keeps the one that was opened last. In a narrow window,
 * panes cover the conversation. Files and the canvas then replace each other, while the sidebar only covers them until
 * the user has found something in it.
 */
export function panesThatFit(windowWidth: number, open: OpenPanes, latest?: Pane): OpenPanes {
  const fitting = { ...open };
  if (windowWidth <= NARROW_WINDOW) {
    if (latest === 'sidebar') return open;
    if (latest) fitting.sidebar = false;
    if (open.files && open.canvas) fitting[latest === 'files' ? 'canvas' : 'files'] = false;
    return fitting;
  }
  for (const pane of PANES) {
    const taken = PANES.reduce((sum, other) => sum + (fitting[other] ? WIDTHS[other] : 0), CONVERSATION_WIDTH);
    if (taken > windowWidth && pane !== latest) fitting[pane] = false;
  }
  return fitting;
}

/** Tracks which panes are open, whoever opened them. The canvas also opens when the agent shows something. */
export function usePanes(isCanvasOpen: boolean, closeCanvas: () => void) {
  const isNarrow = useNarrowWindow();
  const [isSidebarOpen, setSidebarOpen] = useState(!isNarrow);
  const [isDockOpen, setDockOpen] = useState(false);
  const open: OpenPanes = { sidebar: isSidebarOpen, files: isDockOpen, canvas: isCanvasOpen };

  const fit = useEffectEvent((latest?: Pane) => {
    const fitting = panesThatFit(window.innerWidth, open, latest);
    if (open.sidebar && !fitting.sidebar) setSidebarOpen(false);
    if (open.files && !fitting.files) setDockOpen(false);
    if (open.canvas && !fitting.canvas) closeCanvas();
  });

  // Do this before the page is painted, so that users don't see the panes push each other aside.
  const former = useRef<OpenPanes>(undefined);
  useLayoutEffect(() => {
    const latest = PANES.findLast((pane) => open[pane] && !former.current?.[pane]);
    const isChange = former.current !== undefined;
    former.current = open;
    if (latest) fit(latest);
    if (latest === 'files') document.querySelector<HTMLElement>('.file-dock > section')?.focus({ preventScroll: true });
    else if (isChange) rescueFocus();
  }, [isSidebarOpen, isDockOpen, isCanvasOpen, isNarrow]);

  useEffect(() => {
    const follow = () => fit();
    window.addEventListener('resize', follow);
    return () => window.removeEventListener('resize', follow);
  }, []);

  // A sidebar that was beside the conversation would now cover it.
  const [wasNarrow, setWasNarrow] = useState(isNarrow);
  if (wasNarrow !== isNarrow) {
    setWasNarrow(isNarrow);
    if (isNarrow) setSidebarOpen(false);
  }

  return {
    isSidebarOpen,
    setSidebarOpen,
    isDockOpen,
    setDockOpen,
    /** The pane that covers the others, which can't be used meanwhile. */
    cover: isNarrow ? PANES.find((pane) => open[pane]) : undefined,
  };
}

/**
 * After a pane has closed, moves the focus to the message field or, if that is covered, to whatever covers it. On touch
 * screens this would only bring up the keyboard.
 */
function rescueFocus(): void {
  const { activeElement } = document;
  if (activeElement && activeElement !== document.body && !activeElement.closest('[inert]')) return;
  if (!matchMedia('(hover: hover)').matches) return;
  const places = ['.composer textarea', '.canvas-tabs [aria-selected="true"]', '.workspace-header [aria-pressed]'];
  const elements = places.flatMap((place) => document.querySelector<HTMLElement>(place) ?? []);
  elements.find((element) => !element.closest('[inert]'))?.focus({ preventScroll: true });
}

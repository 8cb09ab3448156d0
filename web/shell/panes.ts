import { useEffect, useEffectEvent, useLayoutEffect, useRef, useState } from 'react';
import { NARROW_WINDOW, useNarrowWindow } from '../shared/narrow-window.ts';

/** How the panes around the conversation make room for each other. */

export type Pane = 'sidebar' | 'files' | 'canvas';
export type OpenPanes = Readonly<Record<Pane, boolean>>;

/** As the style sheet draws them; of the canvas and the conversation the least that they can be used in. */
const WIDTHS = { sidebar: 264, files: 340, canvas: 330 } as const;
const CONVERSATION_WIDTH = 320;
/** What closes first stands first. */
const PANES = ['sidebar', 'files', 'canvas'] as const;

/**
 * Closes what has no room beside the conversation; the pane that was opened last stays. In a narrow window panes lie over the
 * conversation: the files and the canvas one at a time, the sidebar for as long as something is looked for in it.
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

/** Which panes are open, and how, whoever opened them: the canvas also opens when the agent shows something. */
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

  // Before anything is painted, or the panes would be seen to push each other.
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

  // What stood beside the conversation would now lie over it.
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
    /** What lies over the others, which can't be reached meanwhile. */
    cover: isNarrow ? PANES.find((pane) => open[pane]) : undefined,
  };
}

/**
 * Whoever was in a pane that has closed goes on writing; where the message field is covered, the keyboard is with what covers it.
 * A touch screen has no use for either, and would bring up its keyboard.
 */
function rescueFocus(): void {
  const { activeElement } = document;
  if (activeElement && activeElement !== document.body && !activeElement.closest('[inert]')) return;
  if (!matchMedia('(hover: hover)').matches) return;
  const places = ['.composer textarea', '.canvas-tabs [aria-selected="true"]', '.workspace-header [aria-pressed]'];
  const elements = places.flatMap((place) => document.querySelector<HTMLElement>(place) ?? []);
  elements.find((element) => !element.closest('[inert]'))?.focus({ preventScroll: true });
}

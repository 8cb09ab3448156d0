import { type KeyboardEvent, type PointerEvent, type RefObject, useEffect, useLayoutEffect, useState } from 'react';
import { readStored, store } from '../i18n/stored-value.ts';

/** Divides the main column between the conversation and the canvas. */

const STORAGE_KEY = 'brelk-conversation-pane-width';
const DEFAULT_WIDTH = 440;
const HANDLE_WIDTH = 10;
const KEY_STEP = 24;

/**
 * Keeps both sides usable. The canvas gets more than half of a wide column, and the conversation always stays wide
 * enough to read.
 */
export function clampConversationPaneWidth(columnWidth: number, wanted: number): number {
  const column = Math.max(0, columnWidth);
  const lowest = between(320, column * 0.25, 480);
  const canvas = between(320, column * 0.55, 720);
  const highest = Math.max(lowest, column - canvas - HANDLE_WIDTH);
  return Math.round(between(lowest, wanted, highest));
}

export interface PaneWidth {
  readonly width: number;
  readonly isResizing: boolean;
  /** For the handle between the two. */
  readonly handle: {
    onPointerDown(event: PointerEvent): void;
    onKeyDown(event: KeyboardEvent): void;
    onDoubleClick(): void;
  };
}

/** Keeps the user's preferred width, even while the window is too small for it. */
export function usePaneWidth(column: RefObject<HTMLElement | null>, isSplit: boolean): PaneWidth {
  const [preferred, setPreferred] = useState(storedWidth);
  const [width, setWidth] = useState(preferred);
  const [drag, setDrag] = useState<{ pointer: number; from: number; width: number }>();

  useLayoutEffect(() => {
    const element = column.current;
    if (!element || !isSplit) return;
    const fit = () => setWidth(clampConversationPaneWidth(element.clientWidth, preferred));
    fit();
    const observer = new ResizeObserver(fit);
    observer.observe(element);
    return () => observer.disconnect();
  }, [column, isSplit, preferred]);

  function resize(wanted: number) {
    const next = clampConversationPaneWidth(column.current?.clientWidth ?? 0, wanted);
    setWidth(next);
    setPreferred(next);
    store(STORAGE_KEY, String(next));
  }

  useEffect(() => {
    if (!drag) return;
    const end = new AbortController();
    const listen = (type: 'pointermove' | 'pointerup' | 'pointercancel', react: (x: number) => void) =>
      window.addEventListener(type, ({ pointerId, clientX }) => pointerId === drag.pointer && react(clientX), {
        signal: end.signal,
      });
    // The conversation is on the right, so it grows as the pointer moves left.
    listen('pointermove', (x) => resize(drag.width + drag.from - x));
    listen('pointerup', () => setDrag(undefined));
    listen('pointercancel', () => setDrag(undefined));
    return () => end.abort();
  }, [drag]);

  return {
    width,
    isResizing: drag !== undefined,
    handle: {
      onPointerDown(event) {
        if (event.button !== 0) return;
        event.preventDefault();
        setDrag({ pointer: event.pointerId, from: event.clientX, width });
      },
      onKeyDown(event) {
        const wanted = { ArrowLeft: width + KEY_STEP, ArrowRight: width - KEY_STEP, Home: DEFAULT_WIDTH }[event.key];
        if (wanted === undefined) return;
        event.preventDefault();
        resize(wanted);
      },
      onDoubleClick: () => resize(DEFAULT_WIDTH),
    },
  };
}

function storedWidth(): number {
  const width = Number(readStored(STORAGE_KEY));
  return Number.isFinite(width) && width > 0 ? width : DEFAULT_WIDTH;
}

function between(lowest: number, value: number, highest: number): number {
  return Math.min(highest, Math.max(lowest, value));
}

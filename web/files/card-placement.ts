/*
 * Works out where a floating card lies and how large it is while the pointer drags it. The hook
 * remembers the placement at the start of a drag, and each movement computes a new one from it and
 * the whole distance travelled. `moving` belongs on the header and `sizing` on the corners; they
 * share one `drag`, so a card has one drag at a time.
 */
import { type PointerEvent, useRef, useState } from 'react';
import { defaultPreviewSize, PREVIEW_MIN_HEIGHT, PREVIEW_MIN_WIDTH } from '../shared/files.ts';

/** The position and the size of a floating card, in pixels. The position is the distance from the window's centre. */
export interface Placement {
  readonly x: number;
  readonly y: number;
  readonly width: number;
  readonly height: number;
}

export type Corner = 'nw' | 'ne' | 'se' | 'sw';

const STEP_X = 26;
const STEP_Y = 22;
const WINDOW_MARGIN = 32;

/** Returns the card's placement after one of its corners has been dragged. The opposite corner stays in place. */
export function resizedPlacement(
  start: Placement,
  corner: Corner,
  travel: { readonly x: number; readonly y: number },
  available: { readonly width: number; readonly height: number },
): Placement {
  // The maximum does not fall below 320, so in a very narrow window the card can be wider than the
  // window.
  const maximumWidth = Math.max(320, available.width - WINDOW_MARGIN);
  const maximumHeight = Math.max(240, available.height - WINDOW_MARGIN);
  const eastwards = corner.endsWith('e') ? 1 : -1;
  const southwards = corner.startsWith('s') ? 1 : -1;
  // The lower limit gives way where the window leaves less room than the usual minimum.
  const width = within(start.width + eastwards * travel.x, Math.min(PREVIEW_MIN_WIDTH, maximumWidth), maximumWidth);
  const height = within(
    start.height + southwards * travel.y,
    Math.min(PREVIEW_MIN_HEIGHT, maximumHeight),
    maximumHeight,
  );
  // The position is that of the centre, so it moves by half the growth: from x 10 and width 600,
  // dragging `se` by 50 gives width 650 and x 35, and the left edge stays at -290.
  return {
    x: start.x + (eastwards * (width - start.width)) / 2,
    y: start.y + (southwards * (height - start.height)) / 2,
    width,
    height,
  };
}

function within(value: number, minimum: number, maximum: number): number {
  return Math.min(maximum, Math.max(minimum, value));
}

/**
 * Lets the pointer move a card by its header and resize it by its corners. `onPlace` is called when the user does so.
 */
export function useCardPlacement(initialOffset: number, onPlace?: () => void) {
  const [placement, setPlacement] = useState<Placement>(() => ({
    x: STEP_X * initialOffset,
    y: STEP_Y * initialOffset,
    ...defaultPreviewSize(),
  }));
  const drag = useRef<{ pointerId: number; x: number; y: number; start: Placement; corner: Corner | undefined }>(
    undefined,
  );

  function begin(event: PointerEvent<HTMLElement>, corner?: Corner) {
    if (event.button !== 0) return;
    // With the capture, movements still reach this element when the pointer leaves it.
    event.currentTarget.setPointerCapture(event.pointerId);
    drag.current = { pointerId: event.pointerId, x: event.clientX, y: event.clientY, start: placement, corner };
  }

  function move(event: PointerEvent<HTMLElement>) {
    const current = drag.current;
    if (current?.pointerId !== event.pointerId) return;
    onPlace?.();
    const { start, corner } = current;
    // Measured from the start of the drag and not from the last event, so travel beyond a size
    // limit does not add up to an offset between pointer and corner.
    const travel = { x: event.clientX - current.x, y: event.clientY - current.y };
    setPlacement(
      corner
        ? resizedPlacement(start, corner, travel, { width: window.innerWidth, height: window.innerHeight })
        : { ...start, x: start.x + travel.x, y: start.y + travel.y },
    );
  }

  function end() {
    drag.current = undefined;
  }

  const following = { onPointerMove: move, onPointerUp: end, onPointerCancel: end };
  return {
    placement,
    moving: {
      ...following,
      onPointerDown(event: PointerEvent<HTMLElement>) {
        // A press on a button must not start a drag, because the capture would take the click away
        // from the button.
        if (event.target instanceof Element && !event.target.closest('button')) begin(event);
      },
    },
    sizing: (corner: Corner) => ({
      ...following,
      onPointerDown(event: PointerEvent<HTMLElement>) {
        begin(event, corner);
      },
    }),
  };
}

import { type RefObject, useCallback, useEffect, useLayoutEffect, useRef } from 'react';

const NEAR_END_PX = 100;
const SCROLLING_MS = 300;
/** How long after a layout images and texts that come into view may still change their height. */
const SETTLING_MS = 300;
/** How long a view keeps moving after the user has pushed it. */
const MOMENTUM_MS = 1_000;
const KEYS_UP = ['ArrowUp', 'PageUp', 'Home'];

/**
 * Keeps the end of a growing text in view while the user is there. It stops when the user scrolls up, even a little,
 * and continues when they return to the end. Only `changes` make it scroll, not what the user unfolds. Returns a
 * function that scrolls to the end, for the user's own actions there.
 */
export function useFollowEnd(viewport: RefObject<HTMLElement | null>, changes: readonly unknown[]): () => void {
  const isAtEnd = useRef(true);
  /** When the latest change was laid out. It is infinite until then, which can take seconds on a busy machine. */
  const drawnAt = useRef(0);
  const scrolledUpAt = useRef(Number.NEGATIVE_INFINITY);

  const frame = useRef(0);
  /**
   * Waits for two frames. The first one lays out the change, even if no height changes, and by the second one that is
   * done.
   */
  function awaitLayout(): void {
    drawnAt.current = Number.POSITIVE_INFINITY;
    cancelAnimationFrame(frame.current);
    frame.current = requestAnimationFrame(() => {
      frame.current = requestAnimationFrame(() => {
        drawnAt.current = performance.now();
      });
    });
  }
  useLayoutEffect(awaitLayout, changes);

  useEffect(() => {
    const element = viewport.current;
    if (!element) return;
    const end = new AbortController();
    /** The view as the last frame left it. Anything that has arrived since couldn't be followed yet. */
    let { scrollTop, scrollHeight, clientHeight, clientWidth } = element;
    let pushedAt = Number.NEGATIVE_INFINITY;

    function push() {
      pushedAt = performance.now();
    }

    function look() {
      if (!element) return;
      const now = performance.now();
      // The view also moves up when the text becomes shorter for a moment, which isn't the user's doing.
      const isUser = now - pushedAt < MOMENTUM_MS || now - drawnAt.current > SETTLING_MS;
      // When the view becomes taller, the end itself moves up.
      const isMovedUp = element.scrollTop < scrollTop && distanceToEnd(element) >= 1;
      if (isUser && isMovedUp) scrolledUpAt.current = now;
      ({ scrollTop } = element);
      const isNear = scrollHeight - scrollTop - clientHeight < NEAR_END_PX;
      if (isNear || isUser) isAtEnd.current = isNear;
    }

    // Runs once a frame, after layout and before painting, so that the text never jumps.
    function follow() {
      if (!element) return;
      const now = performance.now();
      // A different width changes the text's height. Parts out of view are only measured when they come into view, so
      // this can take a while.
      if (element.clientHeight !== clientHeight || element.clientWidth !== clientWidth) {
        drawnAt.current = Math.max(drawnAt.current, now);
      }
      const isDue = now - drawnAt.current < SETTLING_MS;
      const isWanted = isAtEnd.current && isDue && now - scrolledUpAt.current > SCROLLING_MS;
      const { scrollTop: before } = element;
      if (isWanted) element.scrollTop = element.scrollHeight;
      // Whatever comes into view by this scrolling is measured only now.
      if (element.scrollTop !== before) awaitLayout();
      ({ scrollTop, scrollHeight, clientHeight, clientWidth } = element);
    }

    const options = { passive: true, signal: end.signal };
    element.addEventListener('scroll', look, options);
    for (const type of ['wheel', 'touchmove', 'pointerdown']) element.addEventListener(type, push, options);
    document.addEventListener('keydown', ({ key }) => KEYS_UP.includes(key) && push(), options);
    const observer = new ResizeObserver(follow);
    observer.observe(element);
    if (element.firstElementChild) observer.observe(element.firstElementChild);
    return () => {
      end.abort();
      observer.disconnect();
    };
  }, [viewport]);

  return useCallback(() => {
    isAtEnd.current = true;
    scrolledUpAt.current = Number.NEGATIVE_INFINITY;
    viewport.current?.scrollTo({ top: viewport.current.scrollHeight });
  }, [viewport]);
}

function distanceToEnd({ scrollHeight, scrollTop, clientHeight }: HTMLElement): number {
  return scrollHeight - scrollTop - clientHeight;
}

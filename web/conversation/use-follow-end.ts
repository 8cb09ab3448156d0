import { type RefObject, useCallback, useEffect, useLayoutEffect, useRef } from 'react';

const NEAR_END_PX = 100;
const SCROLLING_MS = 300;
/** So long after a change was laid out, pictures and texts that come into view may still change their height. */
const SETTLING_MS = 300;
/** How long a view goes on moving after it was pushed. */
const MOMENTUM_MS = 1_000;
const KEYS_UP = ['ArrowUp', 'PageUp', 'Home'];

/**
 * Keeps the end of a growing text in view while the user is there. Whoever scrolls up is left alone, also in small steps; back
 * near the end they are taken along again. What the user unfolds moves nothing: only `changes` do. Gives the way to the end, for
 * what the user does there.
 */
export function useFollowEnd(viewport: RefObject<HTMLElement | null>, changes: readonly unknown[]): () => void {
  const isAtEnd = useRef(true);
  /** When the latest change was laid out; on a busy machine that may take seconds, and until it is done it is for ever. */
  const drawnAt = useRef(0);
  const scrolledUpAt = useRef(Number.NEGATIVE_INFINITY);

  const frame = useRef(0);
  /** The next frame lays out what has changed, whether or not any height changes with it; by the one after, that is over. */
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
    /** How the last frame ended: what has come since couldn't be followed yet. */
    let { scrollTop, scrollHeight, clientHeight, clientWidth } = element;
    let pushedAt = Number.NEGATIVE_INFINITY;

    function push() {
      pushedAt = performance.now();
    }

    function look() {
      if (!element) return;
      const now = performance.now();
      // A text that gets shorter for a moment moves the view up as well.
      const isUser = now - pushedAt < MOMENTUM_MS || now - drawnAt.current > SETTLING_MS;
      // The end itself moves up when the view gets higher.
      const isMovedUp = element.scrollTop < scrollTop && distanceToEnd(element) >= 1;
      if (isUser && isMovedUp) scrolledUpAt.current = now;
      ({ scrollTop } = element);
      const isNear = scrollHeight - scrollTop - clientHeight < NEAR_END_PX;
      if (isNear || isUser) isAtEnd.current = isNear;
    }

    // Called once a frame, when everything has its place and nothing is painted yet: the text never jumps.
    function follow() {
      if (!element) return;
      const now = performance.now();
      // In another width the text has another height, a while later as well: what is out of view is measured when it comes in.
      if (element.clientHeight !== clientHeight || element.clientWidth !== clientWidth) {
        drawnAt.current = Math.max(drawnAt.current, now);
      }
      const isDue = now - drawnAt.current < SETTLING_MS;
      const isWanted = isAtEnd.current && isDue && now - scrolledUpAt.current > SCROLLING_MS;
      const { scrollTop: before } = element;
      if (isWanted) element.scrollTop = element.scrollHeight;
      // What comes into view by that is measured only now.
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

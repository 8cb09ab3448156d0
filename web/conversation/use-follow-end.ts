import { type RefObject, useCallback, useEffect, useLayoutEffect, useRef } from 'react';

const NEAR_END_PX = 100;
const SCROLLING_MS = 300;
/** In this time a change has been laid out, also on a slow machine. */
const DRAWING_MS = 300;

/**
 * Keeps the end of a growing text in view while the user is there. Whoever scrolls up is left alone, also in small steps; back
 * near the end they are taken along again. What the user unfolds moves nothing: only `changes` do. Gives the way to the end, for
 * what the user does there.
 */
export function useFollowEnd(viewport: RefObject<HTMLElement | null>, changes: readonly unknown[]): () => void {
  const isAtEnd = useRef(true);
  const changedAt = useRef(0);
  const scrolledUpAt = useRef(Number.NEGATIVE_INFINITY);

  useLayoutEffect(() => {
    changedAt.current = performance.now();
  }, changes);

  useEffect(() => {
    const element = viewport.current;
    if (!element) return;
    let { scrollTop, scrollHeight, clientHeight } = element;

    function look() {
      if (!element) return;
      if (element.scrollTop < scrollTop) scrolledUpAt.current = performance.now();
      ({ scrollTop } = element);
      // What has come since the last frame isn't counted: nobody could follow it yet.
      isAtEnd.current = scrollHeight - scrollTop - clientHeight < NEAR_END_PX;
    }

    // Called once a frame, when everything has its place and nothing is painted yet: the text never jumps.
    function follow() {
      if (!element) return;
      const now = performance.now();
      const isSmaller = element.clientHeight !== clientHeight;
      const isDue = isSmaller || now - changedAt.current < DRAWING_MS;
      ({ clientHeight } = element);
      const isWanted = isAtEnd.current && isDue && now - scrolledUpAt.current > SCROLLING_MS;
      if (isWanted) element.scrollTop = element.scrollHeight;
      // A text that gets shorter moves the view too; that isn't the user.
      ({ scrollTop, scrollHeight } = element);
    }

    element.addEventListener('scroll', look, { passive: true });
    const observer = new ResizeObserver(follow);
    observer.observe(element);
    if (element.firstElementChild) observer.observe(element.firstElementChild);
    return () => {
      element.removeEventListener('scroll', look);
      observer.disconnect();
    };
  }, [viewport]);

  return useCallback(() => {
    isAtEnd.current = true;
    scrolledUpAt.current = Number.NEGATIVE_INFINITY;
    viewport.current?.scrollTo({ top: viewport.current.scrollHeight });
  }, [viewport]);
}

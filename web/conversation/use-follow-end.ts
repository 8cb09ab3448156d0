import { type RefObject, useEffect, useLayoutEffect, useRef } from 'react';

const NEAR_END_PX = 100;
const SCROLLING_MS = 300;

/**
 * Keeps the end of a growing text in view while the user is there. Whoever scrolls up is left alone, also in small steps; back
 * near the end they are taken along again.
 */
export function useFollowEnd(viewport: RefObject<HTMLElement | null>, changes: readonly unknown[]): void {
  const isAtEnd = useRef(true);
  const isScrollingUpUntil = useRef(0);

  function follow() {
    const element = viewport.current;
    if (!element || !isAtEnd.current || performance.now() < isScrollingUpUntil.current) return;
    element.scrollTop = element.scrollHeight;
  }

  useEffect(() => {
    const element = viewport.current;
    if (!element) return;
    let { scrollTop } = element;
    function look() {
      if (!element) return;
      if (element.scrollTop < scrollTop) isScrollingUpUntil.current = performance.now() + SCROLLING_MS;
      ({ scrollTop } = element);
      isAtEnd.current = element.scrollHeight - scrollTop - element.clientHeight < NEAR_END_PX;
    }
    element.addEventListener('scroll', look, { passive: true });
    // The field below grows with what is written in it.
    const observer = new ResizeObserver(follow);
    observer.observe(element);
    return () => {
      element.removeEventListener('scroll', look);
      observer.disconnect();
    };
  }, [viewport]);

  // Before the change is painted, so that the text doesn't jump.
  useLayoutEffect(follow, changes);
}

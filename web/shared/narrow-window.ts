import { useSyncExternalStore } from 'react';

/**
 * Up to this width, panes cover the conversation instead of standing beside it. The style sheets use the same number.
 */
export const NARROW_WINDOW = 860;

/** While the page is printed, its width is that of the paper. No pane should close because of that. */
const QUERY = `screen and (max-width: ${NARROW_WINDOW}px)`;

export function isWindowNarrow(): boolean {
  return matchMedia(QUERY).matches;
}

export function useNarrowWindow(): boolean {
  return useSyncExternalStore(subscribe, isWindowNarrow);
}

function subscribe(listener: () => void): () => void {
  const query = matchMedia(QUERY);
  query.addEventListener('change', listener);
  return () => query.removeEventListener('change', listener);
}

import type { KeyboardEvent } from 'react';

/** Moves the focus within a list with the arrow keys, Home and End. It wraps around at the ends. */
export function moveFocus(event: KeyboardEvent, entries: readonly HTMLElement[]): void {
  const index = entries.indexOf(document.activeElement as HTMLElement);
  const next = { ArrowDown: index + 1, ArrowUp: index - 1, Home: 0, End: -1 }[event.key];
  if (next === undefined) return;
  event.preventDefault();
  entries.at(next % entries.length)?.focus();
}

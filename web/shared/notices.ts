import { createStore } from '../runtime/create-store.ts';

const CONFIRMATION_MS = 6_000;

/** What the workbench's notice bar shows. */
export const notice = createStore('');

/** Shows a notice until the user closes it, another one replaces it, or it is reported as over. */
export function notify(text: string, isOver = false): void {
  if (!isOver) notice.set(text);
  else if (notice.get() === text) notice.set('');
}

/** Confirms that something has been done. The notice disappears by itself. */
export function notifyBriefly(text: string): void {
  notify(text);
  setTimeout(() => notify(text, true), CONFIRMATION_MS);
}

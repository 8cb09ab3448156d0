/**
 * Knows whether somebody is in the middle of writing, so that what comes by itself doesn't take their keys, clicks or
 * words.
 */

const FIELDS = [
  'textarea',
  'input:not([type="checkbox"], [type="radio"], [type="range"], [type="file"], [type="button"], [type="submit"])',
  '[contenteditable="true"]',
].join();
/** Somebody who does nothing for this long has paused. */
const PAUSE_MS = 1_000;
/** How long a press counts whose end the page never hears of. */
const LONGEST_PRESS_MS = 10_000;
const COMPOSITION_MS = 20;

/** The field in which the user wrote last or that they went to, until they send its text. */
let latest: HTMLElement | undefined;
/** The field whose text was sent last, until it is written in again. */
let sent: HTMLElement | undefined;
/** All fields in which the user has written. */
const written = new WeakSet<Element>();
let isLatestActWriting = false;
let latestAct = Number.NEGATIVE_INFINITY;
let isPressing = false;
/** The field in which an input method is composing. */
let composing: EventTarget | null = null;

if (typeof document !== 'undefined') {
  const options = { capture: true, passive: true };
  // A right click opens the browser's menu, which may keep the release of the button to itself.
  addEventListener('pointerdown', ({ target, button }) => acted(target, button === 0), options);
  for (const type of ['pointerup', 'pointercancel']) addEventListener(type, () => acted(), options);
  // Pasted, dropped and dictated text comes without a key.
  addEventListener(
    'input',
    ({ target }) => {
      acted(target);
      if (target instanceof Element) written.add(target);
    },
    options,
  );
  addEventListener('keyup', ({ key, target }) => key === 'Tab' && acted(target), options);
  addEventListener('compositionstart', ({ target }) => (composing = target), options);
  addEventListener('compositionend', () => (composing = null), options);
  addEventListener('submit', () => settled(latest), options);
  // Whatever sends a text has used the key by the time it gets here.
  addEventListener('keydown', ({ key, target, defaultPrevented, isComposing }) => {
    const isSending = key === 'Enter' && !isComposing && (defaultPrevented || target instanceof HTMLInputElement);
    if (isSending) settled(fieldOf(target));
    else acted(target);
  });
}

function acted(target?: EventTarget | null, isPressed = false): void {
  latestAct = performance.now();
  isPressing = isPressed;
  if (!target) return;
  const field = fieldOf(target);
  isLatestActWriting = field !== undefined;
  if (!field) return;
  latest = field;
  sent = undefined;
}

function settled(field: HTMLElement | undefined): void {
  acted();
  isLatestActWriting = false;
  latest = undefined;
  sent = field ?? sent;
}

function fieldOf(target: EventTarget | null): HTMLElement | undefined {
  return (target instanceof Element && target.closest<HTMLElement>(FIELDS)) || undefined;
}

function hasText(field: HTMLElement): boolean {
  return ('value' in field ? field.value : field.textContent) !== '';
}

/** Whether the user's latest act was to write, or to go to a field. */
export function isTyping(): boolean {
  return isLatestActWriting;
}

/**
 * Whether the user has begun something that isn't sent or saved yet. They may be thinking, or have clicked elsewhere to
 * look something up. What was typed into a search doesn't count once they have left it.
 */
export function isWriting(): boolean {
  const focused = fieldOf(document.activeElement);
  if (focused && focused !== sent && (focused === latest || hasText(focused))) return true;
  if (latest?.isConnected && hasText(latest) && !latest.closest('.search-field')) return true;
  return document.querySelector('[role="dialog"] form') !== null;
}

/** Whether a form has texts of the user that are gone if the page is. Messages and answers are kept. */
export function hasUnsavedForm(): boolean {
  const fields = document.querySelectorAll<HTMLElement>('[role="dialog"] form:not(.extension-own-answer) *');
  return [...fields].some((field) => written.has(field) && hasText(field));
}

/** Changes a field's text only while no input method is composing in it, which would lose what it has. */
export function afterComposition(change: () => void): void {
  // A field that disappears takes its composition along, and the browser doesn't say that it has ended.
  if (composing instanceof Element && composing.isConnected) setTimeout(() => afterComposition(change), COMPOSITION_MS);
  else change();
}

/** Calls `act` as soon as the user does nothing for a moment. Returns a function that cancels it. */
export function atNextPause(act: () => void): () => void {
  let timer: ReturnType<typeof setTimeout> | undefined;
  const wait = () => {
    const rest = latestAct + (isPressing ? LONGEST_PRESS_MS : PAUSE_MS) - performance.now();
    if (rest > 0) timer = setTimeout(wait, Math.min(rest, PAUSE_MS));
    else act();
  };
  wait();
  return () => clearTimeout(timer);
}

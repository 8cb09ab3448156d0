/**
 * Whether a key belongs to an input method that is composing: its Enter takes a candidate and sends nothing. One
 * browser reports the last key of a composition with the code alone.
 */
export function isInputMethodKey(event: KeyboardEvent): boolean {
  return event.isComposing || event.keyCode === 229;
}

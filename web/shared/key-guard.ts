/**
 * Whether a key belongs to an input method that is composing text. Its Enter accepts a suggestion and must not send
 * anything. One browser marks the last key of a composition only by its key code.
 */
export function isInputMethodKey(event: KeyboardEvent): boolean {
  return event.isComposing || event.keyCode === 229;
}

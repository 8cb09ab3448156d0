/**
 * Words of others, to be shown. In a terminal their control characters would be orders: to fill the clipboard, say, or to
 * rewrite the lines above. A file or a program gets the text as it is.
 */
export function terminalText(text: string, stream: { isTTY?: boolean }): string {
  return stream.isTTY ? text.replace(/[\0-\x08\x0b-\x1f\x7f-\x9f]/g, '') : text;
}

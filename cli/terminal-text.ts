/**
 * Prepares text from outside for display. A terminal would obey its control characters, which can fill the clipboard or
 * rewrite the lines above. Files and programs get the text unchanged.
 */
export function terminalText(text: string, stream: { isTTY?: boolean }): string {
  return stream.isTTY ? text.replace(/[\0-\x08\x0b-\x1f\x7f-\x9f]/g, '') : text;
}

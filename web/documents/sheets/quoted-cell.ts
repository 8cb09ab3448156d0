/** Writes a cell for tab-separated text, so that other programs don't divide it or join it with the next ones. */
export function quotedCell(text: string): string {
  return /[\t\n"]/.test(text) ? `"${text.replaceAll('"', '""')}"` : text;
}

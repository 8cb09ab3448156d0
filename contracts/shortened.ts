/** Returns the beginning of a text that is too long, and marks it as such. No character is cut in half. */
export function shortened(text: string, maximum: number): string {
  return text.length > maximum ? `${text.slice(0, maximum).replace(/[\ud800-\udbff]$/, '')}…` : text;
}

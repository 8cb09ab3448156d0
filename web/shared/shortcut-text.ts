/** Writes a shortcut as the user's system does. The workbench accepts both Ctrl and ⌘. */
export function shortcutText(key: string, { withShift = false } = {}): string {
  if (/Mac|iPhone|iPad/.test(navigator.platform)) return `⌘${withShift ? '⇧' : ''}${key}`;
  return `Ctrl+${withShift ? 'Shift+' : ''}${key}`;
}

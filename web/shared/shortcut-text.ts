/** How the system writes a shortcut that the workbench binds to Ctrl and ⌘ alike. */
export function shortcutText(key: string, { withShift = false } = {}): string {
  if (/Mac|iPhone|iPad/.test(navigator.platform)) return `⌘${withShift ? '⇧' : ''}${key}`;
  return `Ctrl+${withShift ? 'Shift+' : ''}${key}`;
}

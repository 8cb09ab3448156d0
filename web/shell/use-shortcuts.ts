import { useEffect, useEffectEvent } from 'react';
import { isInputMethodKey } from '../shared/key-guard.ts';

export interface Shortcuts {
  readonly openCommands: () => void;
  readonly startConversation: () => void;
  readonly openSettings: () => void;
  /** Only works in the desktop application, because browsers use this key to close the window. */
  readonly toggleFiles: () => void;
  /** Closes or stops whatever is in front. */
  readonly escape: () => void;
}

/**
 * While one of these is open, Escape belongs to it. The floating cards of files aren't included, because the page below
 * them stays usable.
 */
const IN_FRONT = '[role="dialog"]:not([aria-modal="false"]), [role="menu"], [role="listbox"]';

/**
 * The shortcuts that work anywhere in the workbench. Escape is ignored if something in front needs it or has already
 * used it.
 */
export function useShortcuts(shortcuts: Shortcuts): void {
  const press = useEffectEvent((event: KeyboardEvent) => {
    if (isInputMethodKey(event)) return;
    if (event.key === 'Escape') {
      if (event.defaultPrevented || document.querySelector(IN_FRONT)) return;
      // Most browsers handle this key themselves and leave full screen.
      if (document.fullscreenElement) document.exitFullscreen().catch(() => undefined);
      else shortcuts.escape();
      return;
    }
    if (!event.ctrlKey && !event.metaKey) return;
    const { openCommands, startConversation, openSettings, toggleFiles } = shortcuts;
    const key = event.key.toLowerCase();
    const isForFiles = key === 'w' && event.shiftKey && window.orbanquelDesktop;
    const react = isForFiles ? toggleFiles : { k: openCommands, n: startConversation, ',': openSettings }[key];
    if (!react) return;
    event.preventDefault();
    react();
  });

  useEffect(() => {
    const listen = (event: KeyboardEvent) => press(event);
    document.addEventListener('keydown', listen);
    return () => document.removeEventListener('keydown', listen);
  }, []);
}

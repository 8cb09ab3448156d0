import { useEffect, useEffectEvent } from 'react';
import { isInputMethodKey } from '../shared/key-guard.ts';

export interface Shortcuts {
  readonly openCommands: () => void;
  readonly startConversation: () => void;
  readonly openSettings: () => void;
  /** In a browser its key closes the window, whatever the page says. */
  readonly toggleFiles: () => void;
  /** Leaves or ends the one thing that is in front. */
  readonly escape: () => void;
}

/** What an Escape is meant for while it is there; a file's card leaves the page below it in use. */
const IN_FRONT = '[role="dialog"]:not([aria-modal="false"]), [role="menu"], [role="listbox"]';

/** The keys that work anywhere in the workbench. Escape is left to whatever lies over it or has used it already. */
export function useShortcuts(shortcuts: Shortcuts): void {
  const press = useEffectEvent((event: KeyboardEvent) => {
    if (isInputMethodKey(event)) return;
    if (event.key === 'Escape') {
      if (event.defaultPrevented || document.querySelector(IN_FRONT)) return;
      // Most browsers keep this key for themselves then, and leave the full screen with it.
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

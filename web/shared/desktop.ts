import { type ComponentType, type ReactNode, useEffect, useState } from 'react';
import type { DesktopBridge, DesktopUpdates, UpdateState } from '../../contracts/desktop-bridge.ts';

declare global {
  interface Window {
    readonly orbanquelDesktop?: DesktopBridge;
  }
}

/** The views that only the desktop application has something to show in. */
export const desktopAdapter: {
  readonly windowControls: ReactNode;
  readonly softwareUpdate: ReactNode;
  readonly UpdateNotice: ComponentType<{ onOpen: () => void }> | null;
  /** Whether views offer to open the host's folders in the system's file manager. */
  readonly nativeActions: boolean;
} = { windowControls: null, softwareUpdate: null, UpdateNotice: null, nativeActions: true };

export function desktopUpdateBridge(): DesktopUpdates | undefined {
  return window.orbanquelDesktop?.update;
}

export function useDesktopUpdateState(): UpdateState | undefined {
  const [state, setState] = useState<UpdateState>();
  useEffect(() => {
    const updates = desktopUpdateBridge();
    if (!updates) return;
    // A push is newer than the answer to the question asked before it.
    let isAnswerWanted = true;
    const unsubscribe = updates.subscribe((pushed) => {
      isAnswerWanted = false;
      setState(pushed);
    });
    updates.getState().then(
      (answered) => {
        if (isAnswerWanted) setState(answered);
      },
      () => undefined,
    );
    return () => {
      isAnswerWanted = false;
      unsubscribe();
    };
  }, []);
  return state;
}

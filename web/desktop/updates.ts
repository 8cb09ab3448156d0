import { useEffect, useState } from 'react';
import type { DesktopUpdates, UpdateState } from '../../contracts/desktop-bridge.ts';

/** The update service of the desktop application; a browser has none. */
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

import { useEffect, useState } from 'react';
import type { DesktopUpdates, UpdateState } from '../../contracts/desktop-bridge.ts';

/** Returns the desktop application's update service, which browsers don't have. */
export function desktopUpdateBridge(): DesktopUpdates | undefined {
  return window.orbanquelDesktop?.update;
}

export function useDesktopUpdateState(): UpdateState | undefined {
  const [state, setState] = useState<UpdateState>();
  useEffect(() => {
    const updates = desktopUpdateBridge();
    if (!updates) return;
    // A pushed state is newer than the answer to a request made before it.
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

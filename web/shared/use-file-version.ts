import { useEffect, useEffectEvent, useState } from 'react';
import { fileVersion } from '../runtime/file-versions.ts';
import { useHostReturn } from '../runtime/kernel-hooks.ts';
import { browserKernel } from '../runtime/page.ts';

/**
 * Calls `look` whenever something that is open may have changed on the disk: when it comes to the front, when the user
 * returns to the window, when the host is back, and when an agent begins or ends a run. Conversations share the files of
 * their workspace, so any agent counts. `shown` identifies what is in front, if anything is.
 */
export function useFileMoments(shown: string | undefined, look: () => void): void {
  const lookNow = useEffectEvent(look);
  useEffect(() => {
    if (shown === undefined) return;
    lookNow();
    const returned = () => lookNow();
    window.addEventListener('focus', returned);
    // A short run can be over before the page is drawn again.
    const { session } = browserKernel.stores;
    let running = session.get().streamingBySession;
    const unsubscribe = session.subscribe(() => {
      const { streamingBySession } = session.get();
      if (streamingBySession === running) return;
      running = streamingBySession;
      lookNow();
    });
    return () => {
      window.removeEventListener('focus', returned);
      unsubscribe();
    };
  }, [shown]);
  useHostReturn(() => {
    if (shown !== undefined) look();
  });
}

/**
 * Follows the file at an address. Returns its version, which is empty if the file can't be read, or nothing until that
 * is known.
 */
export function useFileVersion(address: string, isShown = true): string | undefined {
  const [known, setKnown] = useState<{ readonly address: string; readonly version: string }>();
  useFileMoments(isShown ? address : undefined, async () => {
    const version = await fileVersion(address);
    setKnown((former) => {
      if (former?.address !== address) return { address, version: version ?? '' };
      return version === undefined || version === former.version ? former : { address, version };
    });
  });
  return known?.address === address ? known.version : undefined;
}

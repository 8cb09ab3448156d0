import { useEffect } from 'react';

/** Presses one button after the other, each by one of its two names, as soon as it is there. */
export function usePresses(names: readonly string[] = []) {
  useEffect(() => {
    const waiting = [...names];
    const timer = setInterval(() => {
      const buttons = [...document.querySelectorAll<HTMLElement>('button:enabled, [role="menuitem"]')];
      const wanted = waiting.slice(0, 2);
      const button = buttons.find(({ ariaLabel, textContent }) =>
        wanted.some((name) => ariaLabel === name || textContent?.startsWith(name)),
      );
      if (!button) return;
      waiting.splice(0, 2);
      button.click();
      if (waiting.length === 0) clearInterval(timer);
    }, 50);
    return () => clearInterval(timer);
  }, [names]);
}

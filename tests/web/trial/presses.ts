import { useEffect } from 'react';

/** Clicks the buttons one after the other, as soon as each appears. A button has two names, and either will do. */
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

import { useEffect, useLayoutEffect, useRef } from 'react';
import { moveFocus } from '../shared/move-focus.ts';

export interface MenuItem {
  readonly label: string;
  readonly isDangerous?: boolean;
  readonly action: () => void;
}

/** The space that a menu needs to the right of the pointer and below it, in pixels. */
const WIDTH = 190;
const HEIGHT = 200;
const EDGE = 8;

/** A menu at the pointer. It closes when the user chooses something, presses Escape or clicks elsewhere. */
export function ContextMenu({
  label,
  x,
  y,
  height = HEIGHT,
  items,
  onClose,
}: {
  label: string;
  x: number;
  y: number;
  /** For menus that are known to be short. */
  height?: number;
  items: readonly MenuItem[];
  onClose: () => void;
}) {
  const menu = useRef<HTMLDivElement>(null);
  const opener = useRef<Element | null>(null);
  const close = useRef(onClose);
  close.current = onClose;

  // Long texts can make the menu wider than expected.
  useLayoutEffect(() => {
    const element = menu.current;
    const beyond = element ? element.getBoundingClientRect().right + EDGE - window.innerWidth : 0;
    if (element && beyond > 0) element.style.translate = `${-beyond}px`;
  }, []);

  useEffect(() => {
    opener.current = document.activeElement;
    menu.current?.querySelector('button')?.focus({ preventScroll: true });
    const end = new AbortController();
    window.addEventListener(
      'pointerdown',
      ({ target }) => {
        if (!(target instanceof Element) || menu.current?.contains(target)) return;
        // The button that opened the menu closes it by itself.
        if (!target.closest('[aria-haspopup="menu"][aria-expanded="true"]')) close.current();
      },
      { capture: true, signal: end.signal },
    );
    // Handle the key before anybody else, so that Escape closes only the menu.
    window.addEventListener(
      'keydown',
      (event) => {
        if (event.key !== 'Escape' && event.key !== 'Tab') return;
        event.preventDefault();
        event.stopPropagation();
        returnFocus(opener.current);
        close.current();
      },
      { capture: true, signal: end.signal },
    );
    return () => end.abort();
  }, []);

  function choose(item: MenuItem) {
    // If the action opens a dialog, the dialog will later return the focus to where it is now.
    returnFocus(opener.current);
    onClose();
    item.action();
  }

  return (
    <div
      ref={menu}
      className="context-menu"
      role="menu"
      aria-label={label}
      tabIndex={-1}
      style={{
        left: Math.max(0, Math.min(x, window.innerWidth - WIDTH)),
        top: Math.max(0, Math.min(y, window.innerHeight - height)),
      }}
      onKeyDown={(event) =>
        moveFocus(event, [...event.currentTarget.querySelectorAll<HTMLElement>('[role="menuitem"]')])
      }
    >
      {items.map((item) => (
        <button
          key={item.label}
          type="button"
          role="menuitem"
          tabIndex={-1}
          className={item.isDangerous ? 'context-menu-dangerous' : undefined}
          onClick={() => choose(item)}
        >
          {item.label}
        </button>
      ))}
    </div>
  );
}

function returnFocus(element: Element | null): void {
  if (element instanceof HTMLElement) element.focus({ preventScroll: true });
}

/*
 * Renders a button and, while open, a list of options beside it; the value itself stays with the
 * caller, who learns of a choice through `onChange`. One state, `placement`, says both whether the
 * list is open and where it goes. Opening measures the trigger and sets it, which renders the list
 * and makes an effect focus an option and listen for reasons to close. Closing sets it back to
 * null, and the effect's cleanup removes those listeners.
 */
import { type CSSProperties, type KeyboardEvent, useEffect, useId, useRef, useState } from 'react';
import { createPortal } from 'react-dom';
import { Icon } from './icon.tsx';
import { moveFocus } from './move-focus.ts';

export interface SelectOption {
  /**
   * Must be unique among the options: it serves as the React key, and the first match counts as
   * chosen.
   */
  readonly value: string;
  readonly label: string;
  /** A second line in smaller type. */
  readonly metadata?: string;
}

const WINDOW_MARGIN = 12;
const GAP = 6;
const WANTED_ROOM = 240;
const MINIMUM_HEIGHT = 160;
const MAXIMUM_HEIGHT = 272;

/**
 * The workbench's select control. With `portal`, the list is placed above the surrounding dialog, so that the dialog's
 * scrolling area doesn't cut it off.
 */
export function ListboxSelect({
  label,
  value,
  options,
  placeholder,
  disabled = false,
  autoFocus = false,
  compact = false,
  portal = false,
  onChange,
}: {
  label: string;
  value: string;
  options: readonly SelectOption[];
  placeholder?: string;
  disabled?: boolean;
  autoFocus?: boolean;
  compact?: boolean;
  portal?: boolean;
  onChange: (value: string) => void;
}) {
  const id = useId();
  const control = useRef<HTMLDivElement>(null);
  const trigger = useRef<HTMLButtonElement>(null);
  const list = useRef<HTMLDivElement>(null);
  const [placement, setPlacement] = useState<Placement | null>(null);
  const isOpen = placement !== null;
  const chosen = options.find((option) => option.value === value);

  function open() {
    if (trigger.current) setPlacement(placementBeside(trigger.current, portal));
  }

  function close() {
    setPlacement(null);
  }

  // The focused option disappears with the list, so after a choice the focus has to go back by
  // hand. `close` alone fits when the user has already moved elsewhere, where pulling the focus
  // back would disturb them.
  function closeToTrigger() {
    close();
    trigger.current?.focus();
  }

  useEffect(() => {
    if (!placement) return;
    const frame = requestAnimationFrame(() => focusChosen(list.current));
    const end = new AbortController();
    const close = () => setPlacement(null);
    // A list placed in the dialog lies outside this scrolling part and would stay put while the
    // trigger moves away, so scrolling closes it. Without a surface there is nothing to listen to.
    const body = placement.surface?.querySelector('.modal-body');
    window.addEventListener('resize', close, { signal: end.signal });
    body?.addEventListener('scroll', close, { signal: end.signal });
    for (const leaving of ['pointerdown', 'focusin']) {
      window.addEventListener(
        leaving,
        ({ target }) => {
          // Both are checked because a list in the dialog isn't inside the control's element. A
          // press on the trigger must not close the list here, or the click that follows would
          // open it again.
          if (target instanceof Node && !control.current?.contains(target) && !list.current?.contains(target)) close();
        },
        { capture: true, signal: end.signal },
      );
    }
    // Handle the key before anybody else, so that Escape closes only the list and not the dialog around it.
    window.addEventListener(
      'keydown',
      (event) => {
        if (event.key !== 'Escape') return;
        event.preventDefault();
        event.stopPropagation();
        close();
        trigger.current?.focus();
      },
      { capture: true, signal: end.signal },
    );
    return () => {
      cancelAnimationFrame(frame);
      end.abort();
    };
  }, [placement]);

  function openByArrow(event: KeyboardEvent) {
    if (isOpen || (event.key !== 'ArrowDown' && event.key !== 'ArrowUp')) return;
    event.preventDefault();
    open();
  }

  const popover = placement && (
    <div
      ref={list}
      id={`${id}-list`}
      className="select-list"
      role="listbox"
      aria-label={label}
      tabIndex={-1}
      style={placement.style}
      onKeyDown={(event) => moveFocus(event, optionsOf(event.currentTarget))}
    >
      {options.map((option, index) => (
        <button
          key={option.value}
          type="button"
          role="option"
          tabIndex={-1}
          className="select-option"
          aria-selected={option === chosen}
          data-initial={option === chosen || (!chosen && index === 0) || undefined}
          onClick={() => {
            onChange(option.value);
            closeToTrigger();
          }}
        >
          <span className="select-texts">
            <span>{option.label}</span>
            {option.metadata && <small>{option.metadata}</small>}
          </span>
          {option === chosen && <span aria-hidden="true">✓</span>}
        </button>
      ))}
    </div>
  );

  return (
    <div ref={control} className={compact ? 'select select-compact' : 'select'}>
      <span id={`${id}-label`} className="field-label">
        {label}
      </span>
      <div className="select-anchor">
        <button
          ref={trigger}
          id={`${id}-trigger`}
          type="button"
          className="select-trigger"
          aria-labelledby={`${id}-label ${id}-trigger`}
          aria-haspopup="listbox"
          aria-expanded={isOpen}
          aria-controls={isOpen ? `${id}-list` : undefined}
          disabled={disabled}
          // biome-ignore lint/a11y/noAutofocus: only dialogs use this, for their main field.
          autoFocus={autoFocus}
          onClick={isOpen ? close : open}
          onKeyDown={openByArrow}
        >
          <span className="select-texts">
            <span className={chosen ? undefined : 'note'}>{chosen?.label ?? placeholder}</span>
            {chosen?.metadata && <small>{chosen.metadata}</small>}
          </span>
          <Icon name="chevron" />
        </button>
        {popover && (placement.surface ? createPortal(popover, placement.surface) : popover)}
      </div>
    </div>
  );
}

interface Placement {
  readonly style: CSSProperties;
  /** The dialog that contains the list. Without one, the list is attached to the control. */
  readonly surface: Element | null;
}

/**
 * Measures in window coordinates. In a window 800 high, a trigger from 600 to 640 has 148 below
 * and 588 above; 148 is less than 240, so the list opens upwards and may be 272 high.
 */
function placementBeside(trigger: HTMLElement, portal: boolean): Placement {
  const box = trigger.getBoundingClientRect();
  const below = window.innerHeight - box.bottom - WINDOW_MARGIN;
  const above = box.top - WINDOW_MARGIN;
  const isUpwards = below < WANTED_ROOM && above > below;
  const maxHeight = Math.min(MAXIMUM_HEIGHT, Math.max(MINIMUM_HEIGHT, isUpwards ? above : below));

  const surface = portal ? trigger.closest('[role="dialog"]') : null;
  if (!surface) {
    const side = `calc(100% + ${GAP}px)`;
    return { surface, style: { left: 0, right: 0, [isUpwards ? 'bottom' : 'top']: side, maxHeight } };
  }
  const around = surface.getBoundingClientRect();
  // These offsets count from the inside of the dialog's border. With the trigger's top at 600, the
  // dialog's bottom at 700 and a border of 1, `bottom` is 700 - 1 - 600 + 6 = 105.
  const side = isUpwards
    ? { bottom: around.bottom - surface.clientTop - box.top + GAP }
    : { top: box.bottom - around.top - surface.clientTop + GAP };
  return {
    surface,
    style: { left: box.left - around.left - surface.clientLeft, width: box.width, ...side, maxHeight },
  };
}

function optionsOf(list: Element): HTMLElement[] {
  return [...list.querySelectorAll<HTMLElement>('[role="option"]')];
}

/** Focuses the selected option, and also shows the two options before it. */
function focusChosen(list: HTMLElement | null): void {
  if (!list) return;
  const options = optionsOf(list);
  // Only the chosen option has this attribute, or the first one if none is chosen. The others need
  // undefined there, because React would write false as the text "false", which counts as true
  // here.
  const index = options.findIndex((option) => option.dataset.initial);
  options[index]?.focus({ preventScroll: true });
  // With index 5 the list scrolls to option 3, and with 0 or 1 to the very first. An empty list
  // gives -1, finds nothing and stays as it is.
  const first = options[Math.max(0, index - 2)];
  if (first) list.scrollTop = first.offsetTop - 5;
}

import { useEffect, useEffectEvent, useId, useLayoutEffect, useRef } from 'react';
import { createPortal } from 'react-dom';
import { useTranslation } from '../i18n/use-translation.ts';
import { Button } from './button.tsx';
import { useIsNew } from './use-is-new.ts';

/** Opens the question from wherever the user is writing, also from a dialog that keeps the focus. */
const KEY = 'F6';
const MARGIN = 12;
const LOOK_MS = 500;

/** Announces a question beside what the user is doing, without taking the focus. */
export function QuestionCard({ title, about, onOpen }: { title: string; about: string; onOpen: () => void }) {
  const { t } = useTranslation();
  const card = useRef<HTMLDivElement>(null);
  const titleId = useId();
  const isNew = useIsNew(title);

  const press = useEffectEvent((event: KeyboardEvent) => {
    if (event.key !== KEY || event.defaultPrevented) return;
    event.preventDefault();
    onOpen();
  });
  useEffect(() => {
    const listen = (event: KeyboardEvent) => press(event);
    addEventListener('keydown', listen);
    return () => removeEventListener('keydown', listen);
  }, []);

  useLayoutEffect(() => {
    const place = () => card.current && moveAside(card.current);
    place();
    const events = ['focusin', 'input', 'resize'] as const;
    for (const event of events) addEventListener(event, place);
    // After a reload, the card is there before the message field and what the user has written in it.
    const timer = setInterval(() => card.current && coversText(card.current) && place(), LOOK_MS);
    return () => {
      for (const event of events) removeEventListener(event, place);
      clearInterval(timer);
    };
  }, []);

  return createPortal(
    // The region is announced, and stays in reach while another dialog is open.
    // biome-ignore lint/a11y/useKeyWithClickEvents: the button in it does the same for the keyboard.
    <div
      ref={card}
      className="question-card"
      data-new={isNew}
      role="alert"
      aria-live="polite"
      // The focus stays where the user is writing until the question has opened, and returns there afterwards.
      onPointerDown={(event) => event.stopPropagation()}
      onMouseDown={(event) => event.preventDefault()}
      onClick={onOpen}
    >
      <div role="dialog" aria-modal="false" aria-labelledby={titleId}>
        <strong id={titleId}>{title}</strong>
        {about && <p>{about}</p>}
        <Button variant="outline" aria-keyshortcuts={KEY}>
          {t('dialog.answer')}
          <kbd>{KEY}</kbd>
        </Button>
      </div>
    </div>,
    document.body,
  );
}

/** Moves the card into the corner where it covers nothing that is being written, and the fewest other controls. */
function moveAside(card: HTMLElement): void {
  const scope = document.activeElement?.closest('[role="dialog"], form') ?? document.body;
  const notices = document.querySelectorAll('.toast, .notice-bar');
  const { width, height } = card.getBoundingClientRect();
  const [right, bottom] = [innerWidth - width - MARGIN, innerHeight - height - MARGIN];
  // Below the header and the tabs, so that both stay in reach.
  const top = Math.min(96, bottom);
  const corners = [
    [right, top],
    [right, bottom],
    [MARGIN, bottom],
    [MARGIN, top],
  ] as const;
  const controls = [...scope.querySelectorAll('input, textarea, select, button'), ...notices]
    .filter((control) => !card.contains(control))
    .map((control) => [control.getBoundingClientRect(), isWritten(control) ? 1_000 : 1] as const);
  const costs = corners.map(([x, y]) =>
    controls.reduce((sum, [box, weight]) => sum + weight * sharedArea(new DOMRect(x, y, width, height), box), 0),
  );
  const [x, y] = corners[costs.indexOf(Math.min(...costs))] ?? corners[0];
  card.style.translate = `${x}px ${y}px`;
}

function coversText(card: HTMLElement): boolean {
  const place = card.getBoundingClientRect();
  const fields = document.querySelectorAll('input, textarea');
  return [...fields].some((field) => isWritten(field) && sharedArea(place, field.getBoundingClientRect()) > 0);
}

function isWritten(control: Element): boolean {
  return control === document.activeElement || (control instanceof HTMLTextAreaElement && control.value !== '');
}

function sharedArea(one: DOMRect, other: DOMRect): number {
  const across = Math.min(one.right, other.right) - Math.max(one.left, other.left);
  const down = Math.min(one.bottom, other.bottom) - Math.max(one.top, other.top);
  return across > 0 && down > 0 ? across * down : 0;
}

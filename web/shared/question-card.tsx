import { useEffect, useEffectEvent, useId, useLayoutEffect, useRef } from 'react';
import { createPortal } from 'react-dom';
import { useTranslation } from '../i18n/use-translation.ts';
import { Button } from './button.tsx';
import { useIsNew } from './use-is-new.ts';

/** Opens the question from wherever the user is writing, also from a dialog that keeps the focus. */
const KEY = 'F6';
const MARGIN = 12;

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
    return () => {
      for (const event of events) removeEventListener(event, place);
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

/** Moves the card into the corner where it covers nothing that is being written in, and the fewest other controls. */
function moveAside(card: HTMLElement): void {
  const field = document.activeElement;
  const scope = field?.closest('[role="dialog"], form') ?? document.body;
  const notices = document.querySelectorAll('.toast, .notice-bar');
  const { width, height } = card.getBoundingClientRect();
  const [right, bottom] = [innerWidth - width - MARGIN, innerHeight - height - MARGIN];
  // Below the header, so that it stays in reach.
  const top = Math.min(56, bottom);
  const corners = [
    [right, top],
    [right, bottom],
    [MARGIN, bottom],
    [MARGIN, top],
  ] as const;
  const controls = [...scope.querySelectorAll('input, textarea, select, button'), ...notices].map(
    (control) => [control.getBoundingClientRect(), control === field ? 1_000 : 1] as const,
  );
  const costs = corners.map(([x, y]) =>
    controls.reduce((sum, [box, weight]) => {
      const across = Math.min(x + width, box.right) - Math.max(x, box.left);
      const down = Math.min(y + height, box.bottom) - Math.max(y, box.top);
      return sum + (across > 0 && down > 0 ? across * down * weight : 0);
    }, 0),
  );
  const [x, y] = corners[costs.indexOf(Math.min(...costs))] ?? corners[0];
  card.style.translate = `${x}px ${y}px`;
}

import { useEffect, useLayoutEffect, useRef, useState } from 'react';
import { flushSync } from 'react-dom';
import { isInputMethodKey } from './key-guard.ts';
import { ModalDialog, type ModalDialogProps } from './modal-dialog.tsx';
import { QuestionCard } from './question-card.tsx';
import { READING_MS } from './use-is-new.ts';
import { atNextPause, isTyping, isWriting } from './writing.ts';

/** These keys would answer a question. */
const ANSWERING_KEYS = ['Enter', 'Escape', ' '];

/**
 * A dialog that opens by itself. It waits until the user does nothing for a moment. If they are in the middle of writing
 * something, it only shows a card beside that, and opens when they go to it. No key or click that was meant for the page
 * can answer it.
 */
export function UnaskedDialog({
  about,
  isReply = false,
  isBusy = isWriting,
  ...dialog
}: Omit<ModalDialogProps, 'open' | 'defaultOpen'> & {
  /** What the card says below the title. */
  about: string;
  /** The user has just done what led to the question, so it opens at once unless they are already typing again. */
  isReply?: boolean;
  /** Whether the user should be left alone. */
  isBusy?: () => boolean;
}) {
  const [stage, setStage] = useState<'coming' | 'aside' | 'opened' | 'open'>(() =>
    isReply && !isTyping() ? 'opened' : 'coming',
  );
  useEffect(() => {
    if (stage === 'coming') return atNextPause(() => setStage(isBusy() ? 'aside' : 'opened'));
    if (stage !== 'opened') return;
    const timer = setTimeout(() => setStage('open'), READING_MS);
    return () => clearTimeout(timer);
  }, [stage]);
  useLeftovers(stage === 'opened', isReply, () => setStage('aside'));

  if (stage === 'coming') return null;
  if (stage === 'aside') return <QuestionCard title={dialog.title} about={about} onOpen={() => setStage('open')} />;
  return (
    <ModalDialog
      {...dialog}
      open
      data-new={stage === 'opened'}
      onPointerDownOutside={(event) => event.preventDefault()}
    />
  );
}

/**
 * Right after the dialog has opened, gives the page what was meant for it. Keys that would answer are dropped. Whoever
 * types or clicks goes on where they were, and the dialog steps aside.
 */
function useLeftovers(isNew: boolean, isReply: boolean, stepAside: () => void): void {
  const wasNew = useRef(false);
  const former = useRef<Element | null>(null);
  // A field with autofocus takes the focus as soon as the dialog appears.
  if (isNew && !wasNew.current) former.current = document.activeElement;
  wasNew.current = isNew;

  useLayoutEffect(() => {
    if (!isNew) return;
    let hasAnswer = false;
    function goOnAt(element: Element | null | undefined) {
      flushSync(stepAside);
      if (element instanceof HTMLElement) element.focus();
    }
    function press(event: KeyboardEvent) {
      if (hasAnswer || event.ctrlKey || event.metaKey || event.altKey) return;
      if (ANSWERING_KEYS.includes(event.key)) {
        event.preventDefault();
        event.stopImmediatePropagation();
      } else if ((event.key.length === 1 || isInputMethodKey(event)) && former.current?.matches('input, textarea')) {
        goOnAt(former.current);
      }
    }
    function click(event: PointerEvent) {
      event.stopImmediatePropagation();
      // A double click shouldn't remove the question to which its first click has led.
      if (isReply) return;
      flushSync(stepAside);
      goOnAt(document.elementFromPoint(event.clientX, event.clientY)?.closest('input, textarea'));
      // What was pressed has gone, so the browser would take the focus away again.
      addEventListener('mousedown', (press) => press.preventDefault(), { capture: true, once: true });
    }
    const write = () => {
      hasAnswer = true;
    };
    addEventListener('keydown', press, true);
    addEventListener('pointerdown', click, true);
    addEventListener('input', write, true);
    return () => {
      removeEventListener('keydown', press, true);
      removeEventListener('pointerdown', click, true);
      removeEventListener('input', write, true);
    };
  }, [isNew]);
}

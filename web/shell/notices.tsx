import { useState } from 'react';
import { failureText } from '../i18n/failure-text.ts';
import { useTranslation } from '../i18n/use-translation.ts';
import { createStore } from '../runtime/create-store.ts';
import { useRuntimeState } from '../runtime/kernel-hooks.ts';
import { useStore } from '../runtime/use-store.ts';
import { IconButton } from '../shared/button.tsx';

const CONFIRMATION_MS = 6_000;

const notice = createStore('');

/** Shows a line to the user until it is closed, replaced, or given as over. */
export function notify(text: string, isOver = false): void {
  if (!isOver) notice.set(text);
  else if (notice.get() === text) notice.set('');
}

/** Says that something was done as it was wished; nobody needs to take that away. */
export function notifyBriefly(text: string): void {
  notify(text);
  setTimeout(() => notify(text, true), CONFIRMATION_MS);
}

/** The workbench's own notice, or else what the host connection has to report. */
export function NoticeBar({ activeSessionId }: { activeSessionId: string | null }) {
  const { t } = useTranslation();
  const own = useStore(notice);
  const { lastError } = useRuntimeState();
  const [dismissed, setDismissed] = useState('');
  const concerns = !lastError?.sessionId || lastError.sessionId === activeSessionId;
  const reported = lastError && concerns && lastError.message !== dismissed ? lastError.message : '';
  const text = own || reported;
  if (!text) return null;
  return (
    <div className="notice-bar" role="status">
      <p>{failureText(text)}</p>
      <IconButton
        icon="close"
        label={t('app.notice.close')}
        onClick={() => (own ? notice.set('') : setDismissed(reported))}
      />
    </div>
  );
}

import { useState } from 'react';
import { failureText } from '../i18n/failure-text.ts';
import { useTranslation } from '../i18n/use-translation.ts';
import { createStore } from '../runtime/create-store.ts';
import { useRuntimeState } from '../runtime/kernel-hooks.ts';
import { useStore } from '../runtime/use-store.ts';
import { IconButton } from '../shared/button.tsx';

const CONFIRMATION_MS = 6_000;

const notice = createStore('');

/** Shows a notice until the user closes it, another one replaces it, or it is reported as over. */
export function notify(text: string, isOver = false): void {
  if (!isOver) notice.set(text);
  else if (notice.get() === text) notice.set('');
}

/** Confirms that something has been done. The notice disappears by itself. */
export function notifyBriefly(text: string): void {
  notify(text);
  setTimeout(() => notify(text, true), CONFIRMATION_MS);
}

/** Shows the workbench's own notice, or else the last error of the connection to the host. */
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

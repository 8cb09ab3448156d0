import { useState } from 'react';
import { failureText } from '../i18n/failure-text.ts';
import { useTranslation } from '../i18n/use-translation.ts';
import { useRuntimeState } from '../runtime/kernel-hooks.ts';
import { useStore } from '../runtime/use-store.ts';
import { IconButton } from '../shared/button.tsx';
import { notices, notify } from '../shared/notices.ts';

/** Shows the workbench's own notice, or else the last error of the connection to the host. */
export function NoticeBar({ activeSessionId }: { activeSessionId: string | null }) {
  const { t } = useTranslation();
  const all = useStore(notices);
  const place = activeSessionId && all[activeSessionId] ? activeSessionId : '';
  const own = all[place];
  const { lastError } = useRuntimeState();
  const [dismissed, setDismissed] = useState('');
  // The same error may come again once its cause has gone.
  if (!lastError && dismissed) setDismissed('');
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
        onClick={() => (own ? notify('', false, place) : setDismissed(reported))}
      />
    </div>
  );
}

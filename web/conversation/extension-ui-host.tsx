import { useEffect, useRef, useState } from 'react';
import { useTranslation } from '../i18n/use-translation.ts';
import { composerDraftStore } from '../runtime/composer-drafts.ts';
import { browserKernel } from '../runtime/page.ts';
import { IconButton } from '../shared/button.tsx';
import { ExtensionDialog, type ExtensionRequest } from './extension-dialog.tsx';

const TOAST_MILLISECONDS = 5_000;

/** Shows the agent's questions and notices. Only questions are answered. */
export function ExtensionUiHost({ pending }: { pending: ExtensionRequest | null | undefined }) {
  const [notice, setNotice] = useState<ExtensionRequest>();
  const handled = useRef('');
  const key = pending ? `${pending.sessionId}:${pending.request.id}` : '';
  const isQuestion = pending && pending.request.method !== 'notify' && pending.request.method !== 'set_editor_text';

  useEffect(() => {
    if (!pending || isQuestion || handled.current === key) return;
    handled.current = key;
    const { sessionId, request } = pending;
    if (request.method === 'notify') setNotice(pending);
    else if (sessionId && typeof request.text === 'string') composerDraftStore.setMessage(sessionId, request.text);
    browserKernel.dispatch({ type: 'extensionUi/resolved', sessionId, requestId: request.id });
  }, [pending, isQuestion, key]);

  return (
    <>
      {notice && <Toast notice={notice} onClose={() => setNotice(undefined)} />}
      {isQuestion && <ExtensionDialog key={key} pending={pending} />}
    </>
  );
}

function Toast({ notice, onClose }: { notice: ExtensionRequest; onClose: () => void }) {
  const { t } = useTranslation();
  const { message, notifyType } = notice.request;

  useEffect(() => {
    const timer = setTimeout(onClose, TOAST_MILLISECONDS);
    return () => clearTimeout(timer);
  }, [notice]);

  return (
    <div className="toast" role="status" data-kind={String(notifyType ?? 'info')}>
      <div>
        <strong>{t(notifyType === 'error' ? 'extension.notificationFailed' : 'extension.notification')}</strong>
        <p>{String(message ?? '')}</p>
      </div>
      <IconButton icon="close" label={t('extension.closeNotification')} onClick={onClose} />
    </div>
  );
}

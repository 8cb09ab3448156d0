/*
 * Asks the host with a HEAD request whether a file can be read, and draws the children only after
 * a successful answer. Until then it shows a note, a prompt while the conversation is awaited, or
 * the error that belongs to the answer's code.
 */
import { type ReactNode, useEffect, useState } from 'react';
import type { CitationResourceErrorCode } from '../../contracts/citation.ts';
import { useTranslation } from '../i18n/use-translation.ts';
import { citationErrorCode } from '../runtime/addresses.ts';
import { Alert } from '../shared/alert.tsx';
import { ConversationNeeded } from '../shared/conversation-starter.tsx';
import { useConversationWait } from '../shared/use-conversation-wait.ts';

/**
 * Shows a cited file once the host can serve it. A frame or an image would otherwise show the host's error, or nothing.
 */
export function SourcePreview({ url, sessionId, children }: { url: string; sessionId: string; children: ReactNode }) {
  const { t } = useTranslation();
  const [attempts, setAttempts] = useState(0);
  const [answer, setAnswer] = useState<CitationResourceErrorCode | 'readable'>();

  useEffect(() => {
    const end = new AbortController();
    setAnswer(undefined);
    fetch(url, { method: 'HEAD', cache: 'no-store', signal: end.signal }).then(
      (response) => setAnswer(response.ok ? 'readable' : citationErrorCode(response)),
      () => {
        // Aborting rejects the fetch too. Without this check, a request cancelled for a new url
        // would report a failure over the new one's state.
        if (!end.signal.aborted) setAnswer('read-failed');
      },
    );
    return () => end.abort();
  }, [url, attempts]);

  // Raising attempts runs the effect again although the url is the same.
  const isWaiting = useConversationWait(sessionId, answer === 'read-failed', () => setAttempts(attempts + 1));
  if (answer === undefined) return <p className="note">{t('workspace.reading')}</p>;
  if (answer === 'readable') return children;
  if (isWaiting) return <ConversationNeeded conversationId={sessionId} text={t('citation.waits')} />;
  return <Alert>{t(`citation.error.${answer}`)}</Alert>;
}

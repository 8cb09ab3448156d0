import { useEffect, useLayoutEffect, useRef, useState } from 'react';
import { useTranslation } from '../i18n/use-translation.ts';
import { answerDraftStore } from '../runtime/answer-drafts.ts';
import { composerDraftStore } from '../runtime/composer-drafts.ts';
import { useConversationState, useExtensionUiState, useSessionState } from '../runtime/kernel-hooks.ts';
import { browserKernel } from '../runtime/page.ts';
import { IconButton } from '../shared/button.tsx';
import { afterComposition, atNextPause } from '../shared/writing.ts';
import { ExtensionDialog, type ExtensionRequest } from './extension-dialog.tsx';

const TOAST_MILLISECONDS = 5_000;

interface Notice {
  readonly kind: string;
  readonly title: string;
  readonly text: string;
  /** The only conversation in which this is true, if it isn't true everywhere. */
  readonly conversationId?: string;
}

/** Shows the agent's questions and notices. Only questions are answered. */
export function ExtensionUiHost({ pending }: { pending: ExtensionRequest | null | undefined }) {
  const { t } = useTranslation();
  const { activeSessionId } = useSessionState();
  const [notice, setNotice] = useState<Notice>();
  const handled = useRef('');
  const key = keyOf(pending);
  const isQuestion = pending && isAsking(pending);
  const { question, leave } = useQuestionInView(pending);

  useEffect(() => {
    if (!pending || isQuestion || handled.current === key) return;
    handled.current = key;
    const { sessionId, request } = pending;
    const { text, notifyType, message } = request;
    if (request.method === 'notify') {
      const title = t(notifyType === 'error' ? 'extension.notificationFailed' : 'extension.notification');
      setNotice({ kind: String(notifyType ?? 'info'), title, text: String(message ?? '') });
    } else if (sessionId && typeof text === 'string') {
      atNextPause(() => afterComposition(() => composerDraftStore.add(sessionId, text, 'last')));
    }
    browserKernel.dispatch({ type: 'extensionUi/resolved', sessionId, requestId: request.id });
  }, [pending, isQuestion, key]);

  useLeftAnswer(leave !== undefined, (conversationId) =>
    setNotice({ kind: 'info', title: t('extension.ended'), text: t('extension.endedText'), conversationId }),
  );
  const isTrueHere = !notice?.conversationId || notice.conversationId === activeSessionId;

  return (
    <>
      {notice && isTrueHere && <Toast notice={notice} onClose={() => setNotice(undefined)} />}
      {question && isAsking(question) && <ExtensionDialog key={keyOf(question)} pending={question} onLeave={leave} />}
    </>
  );
}

function keyOf(pending: ExtensionRequest | null | undefined): string {
  return pending ? `${pending.sessionId}:${pending.request.id}` : '';
}

function isAsking({ request }: ExtensionRequest): boolean {
  return request.method !== 'notify' && request.method !== 'set_editor_text';
}

/**
 * The question to show. If it ends while its user is answering it in front of a form or the settings, it stays until
 * they leave it. Otherwise they would write on in the form, or in a message field that they can't see.
 */
function useQuestionInView(pending: ExtensionRequest | null | undefined) {
  const [question, setQuestion] = useState(pending);
  const [hasEnded, setEnded] = useState(false);
  if (question !== pending && !hasEnded) {
    if (question && isLeft(question) && isInFrontOfOthers()) setEnded(true);
    else setQuestion(pending);
  }
  function leave() {
    setEnded(false);
    setQuestion(pending);
  }
  return { question, leave: hasEnded ? leave : undefined };
}

/** Whether the question has ended without its user, who has begun an answer. */
function isLeft({ sessionId, request }: ExtensionRequest): boolean {
  const draft = sessionId ? answerDraftStore.get(sessionId) : undefined;
  return draft?.requestId === request.id && !browserKernel.stores.extensionUi.has(sessionId ?? null, request);
}

function isInFrontOfOthers(): boolean {
  const isAnswering = document.activeElement?.closest('.extension-dialog');
  const isAboveDialog = document.querySelectorAll('.modal-overlay').length > 1;
  return Boolean(isAnswering && (isAboveDialog || document.querySelector('[inert] .composer')));
}

/**
 * If the question that the user was answering has ended without them, their words go to the message field, and so do
 * they. Somebody else may have answered, the time may be up, or the agent may have stopped, even while the page was
 * closed.
 */
function useLeftAnswer(isWritingOn: boolean, onMoved: (conversationId: string) => void): void {
  const { activeSessionId } = useSessionState();
  const questions = useExtensionUiState();
  const isLoaded = useConversationState(activeSessionId) !== undefined;
  useLayoutEffect(() => {
    const left = activeSessionId && isLoaded && !isWritingOn && answerDraftStore.get(activeSessionId);
    if (!left || browserKernel.stores.extensionUi.has(activeSessionId, { id: left.requestId })) return;
    answerDraftStore.forget(activeSessionId);
    composerDraftStore.hand(activeSessionId, left.text, 'last');
    onMoved(activeSessionId);
  }, [activeSessionId, questions, isLoaded, isWritingOn]);
}

function Toast({ notice, onClose }: { notice: Notice; onClose: () => void }) {
  const { t } = useTranslation();
  useEffect(() => {
    const timer = setTimeout(onClose, TOAST_MILLISECONDS);
    return () => clearTimeout(timer);
  }, [notice]);

  return (
    // An open dialog closes when somebody presses outside of it, and this isn't about the dialog.
    <div className="toast" role="status" data-kind={notice.kind} onPointerDown={(event) => event.stopPropagation()}>
      <div>
        <strong>{notice.title}</strong>
        <p>{notice.text}</p>
      </div>
      <IconButton icon="close" label={t('extension.closeNotification')} onClick={onClose} />
    </div>
  );
}

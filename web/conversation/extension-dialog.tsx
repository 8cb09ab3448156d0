/*
 * Shows an agent's question in a dialog and sends back one answer. Typed text goes into a draft
 * store on each change, and answering removes it and carries it on in the request's prefill. That
 * lets sendAnswer reopen the question with the text after a failure, or hand the text to the
 * composer if the question is over. A ref guards against a second answer from a click, a closing
 * dialog or the timeout.
 */
import { type KeyboardEvent, useEffect, useEffectEvent, useId, useRef, useState } from 'react';
import type { JsonRecord } from '../../contracts/common.ts';
import type { AppError } from '../../contracts/errors.ts';
import { failureText } from '../i18n/failure-text.ts';
import { i18n } from '../i18n/i18n.ts';
import { useTranslation } from '../i18n/use-translation.ts';
import { answerDraftStore } from '../runtime/answer-drafts.ts';
import { composerDraftStore } from '../runtime/composer-drafts.ts';
import { browserKernel } from '../runtime/page.ts';
import { Alert } from '../shared/alert.tsx';
import { Button } from '../shared/button.tsx';
import { isInputMethodKey } from '../shared/key-guard.ts';
import { UnaskedDialog } from '../shared/unasked-dialog.tsx';
import { isWriting } from '../shared/writing.ts';
import { goOnWriting } from './composer.tsx';

export interface ExtensionRequest {
  /** The conversation whose agent asks. Absent if the agent runtime itself does. */
  readonly sessionId: string | null | undefined;
  /**
   * Loosely typed, so its fields are converted or checked before use, and a malformed one falls
   * back instead of throwing.
   */
  readonly request: JsonRecord;
}

type ExtensionAnswer = { value: string } | { confirmed: boolean } | { cancelled: true };

const SEPARATOR = ' — ';
/** The host's error when the run has moved on or somebody else has answered. */
const NO_LONGER_PENDING = 'Extension UI request is no longer pending';
/**
 * A request without a title gets one by its method. Unknown methods use the title for input.
 */
const FALLBACK_TITLES = {
  select: 'extension.select',
  confirm: 'extension.confirm',
  input: 'extension.input',
  editor: 'extension.input',
} as const;

/**
 * A question from the agent. It gets exactly one answer: a choice, a text or a cancellation. What the user writes is
 * kept until they have answered, so that it isn't lost if the question ends without them.
 */
export function ExtensionDialog({
  pending,
  onLeave,
}: {
  pending: ExtensionRequest;
  /** Given once the question has ended without its user. They may finish their text, but can no longer answer. */
  onLeave?: (() => void) | undefined;
}) {
  const { t } = useTranslation();
  const { sessionId, request } = pending;
  const method = String(request.method);
  // The string form is for matching drafts. The answer is sent with the id as it came.
  const requestId = String(request.id);
  // A kept draft wins over the prefill, but only if it belongs to this same request; text for an
  // earlier question must not turn up here.
  const [text, setText] = useState(() => {
    const kept = sessionId ? answerDraftStore.get(sessionId) : undefined;
    return kept?.requestId === requestId ? kept.text : textOf(request.prefill);
  });
  // A ref takes effect immediately, whereas state would still be false for a second event before
  // the next render.
  const isAnswered = useRef(false);
  // The intersection type lets one ref serve both the input and the textarea, of which at most one
  // is drawn.
  const field = useRef<HTMLInputElement & HTMLTextAreaElement>(null);

  const fallback = t(FALLBACK_TITLES[method as keyof typeof FALLBACK_TITLES] ?? 'extension.input');
  const { title, message } = splitExtensionTitle(textOf(request.title), fallback);
  // A separate message takes precedence over one split off from the title.
  const prompt = textOf(request.message) || message;
  const promptId = useId();

  function write(next: string) {
    setText(next);
    if (sessionId) answerDraftStore.set(sessionId, requestId, next);
  }

  function answer(chosen: ExtensionAnswer) {
    // The question is already over, so each way of answering just leaves. The draft isn't
    // forgotten on this path.
    if (onLeave) return onLeave();
    if (isAnswered.current) return;
    isAnswered.current = true;
    // The store may drop the draft now because the next statement puts the same text into the
    // prefill.
    if (sessionId) answerDraftStore.forget(sessionId);
    // If the question comes back, it still contains what the user wrote.
    void sendAnswer({ ...pending, request: { ...request, prefill: text } }, chosen);
  }
  const cancel = () => answer({ cancelled: true });
  // An empty field means cancellation, not an empty answer. Text made of spaces alone isn't empty
  // and is sent as it is.
  const sendText = () => answer(text ? { value: text } : { cancelled: true });

  // A missing timeout becomes NaN, which fails the check for more than 0, so no timer is started.
  const timeout = Number(request.timeout);
  // As an effect event it sees the latest request without being a dependency, so typing doesn't
  // restart the timer. Unlike answer, it leaves the draft in the store.
  const cancelLate = useEffectEvent(() => {
    if (isAnswered.current) return;
    isAnswered.current = true;
    // The agent's own time is up as well, and then nobody waits for this.
    const response = { cancelled: true };
    browserKernel.commands.extensionUi.respond({ sessionId, id: request.id, response }).catch(() => {});
  });
  useEffect(() => {
    if (!(timeout > 0)) return;
    const timer = setTimeout(() => cancelLate(), timeout);
    return () => clearTimeout(timer);
  }, [timeout]);

  function sendOnEnter(event: KeyboardEvent) {
    // Enter may also confirm a word in an input method, and that must not send half a text.
    if (event.key !== 'Enter' || isInputMethodKey(event.nativeEvent)) return;
    event.preventDefault();
    sendText();
  }

  const cancelButton = (
    <Button variant="quiet" onClick={cancel}>
      {t('common.cancel')}
    </Button>
  );

  return (
    <UnaskedDialog
      className="extension-dialog"
      title={title}
      about={prompt}
      // It has come back because the answer couldn't be sent.
      isReply={request.answerError !== undefined}
      isBusy={() => isWriting() || Boolean(sessionId && composerDraftStore.getMessage(sessionId).trim())}
      {...(prompt && { 'aria-describedby': promptId })}
      onOpenAutoFocus={(event) => {
        // Confirm and select set no ref, so the dialog's own choice of focus stands for them.
        if (!field.current) return;
        event.preventDefault();
        field.current.focus();
      }}
      onOpenChange={(isOpen) => {
        // Closing by any means counts as a cancellation. If an answer was given before, the ref
        // makes this do nothing.
        if (!isOpen) cancel();
      }}
      // The dialog first gives the focus back to where it was.
      onCloseAutoFocus={() =>
        setTimeout(() => sessionId && document.activeElement === document.body && goOnWriting(sessionId))
      }
      footer={
        onLeave ? (
          <Button onClick={onLeave}>{t('extension.leave')}</Button>
        ) : method === 'confirm' ? (
          <>
            <Button variant="quiet" onClick={() => answer({ confirmed: false })}>
              {t('common.no')}
            </Button>
            <Button onClick={() => answer({ confirmed: true })}>{t('common.yes')}</Button>
          </>
        ) : method === 'select' ? (
          cancelButton
        ) : (
          <>
            {cancelButton}
            <Button onClick={sendText}>{t('common.submit')}</Button>
          </>
        )
      }
    >
      {prompt && (
        <p id={promptId} className="extension-prompt">
          {prompt}
        </p>
      )}
      {typeof request.answerError === 'string' && (
        <Alert>{failureText(request.answerError) || t('conversation.sendFailed')}</Alert>
      )}
      {onLeave && <Alert>{t('extension.endedHere')}</Alert>}
      {method === 'select' && (
        <>
          {!onLeave && <Options options={request.options} onChoose={(value) => answer({ value })} />}
          <form
            className="extension-own-answer"
            onSubmit={(event) => {
              event.preventDefault();
              // The user's own answer is trimmed, and a blank one is ignored rather than treated
              // as a cancellation as in sendText.
              if (text.trim()) answer({ value: text.trim() });
            }}
          >
            <label>
              <span className="field-label">{t('extension.customAnswer')}</span>
              <input
                className="text-field"
                value={text}
                placeholder={t('extension.customAnswerPlaceholder')}
                onChange={(event) => write(event.target.value)}
                onKeyDown={(event) => {
                  // Here the browser would submit the form on Enter, so the key is stopped only
                  // while an input method is using it.
                  if (event.key === 'Enter' && isInputMethodKey(event.nativeEvent)) event.preventDefault();
                }}
              />
            </label>
            {!onLeave && (
              <Button type="submit" variant="outline" disabled={!text.trim()}>
                {t('common.submit')}
              </Button>
            )}
          </form>
        </>
      )}
      {method === 'input' && (
        <input
          className="text-field"
          ref={field}
          aria-label={title}
          value={text}
          placeholder={textOf(request.placeholder)}
          onChange={(event) => write(event.target.value)}
          onKeyDown={sendOnEnter}
        />
      )}
      {method === 'editor' && (
        <textarea
          className="text-field extension-editor"
          ref={field}
          aria-label={title}
          value={text}
          onChange={(event) => write(event.target.value)}
        />
      )}
    </UnaskedDialog>
  );
}

function Options({ options, onChoose }: { options: unknown; onChoose: (option: string) => void }) {
  // Anything but an array gives no buttons, which leaves the user their own answer or a
  // cancellation.
  const texts = Array.isArray(options) ? options.map(String) : [];
  return (
    <div className="extension-options">
      {texts.map((option) => {
        // Splitting is for display. The choice is reported as the whole option, since the agent
        // knows it in that form.
        const { label, description } = splitOptionLabel(option);
        return (
          <button key={option} type="button" onClick={() => onChoose(option)}>
            <span>
              <strong>{label}</strong>
              {description && <small>{description}</small>}
            </span>
            <span aria-hidden="true">→</span>
          </button>
        );
      })}
    </div>
  );
}

/**
 * Sends the answer. The question disappears at once. If sending fails while the same agent is still waiting, the
 * question comes back with the error.
 */
async function sendAnswer({ sessionId, request }: ExtensionRequest, response: ExtensionAnswer): Promise<void> {
  const { stores, commands, dispatch } = browserKernel;
  // Remembered before the await, so that a failure can be matched to the agent that asked and not
  // to one started since.
  const asker = sessionId ? stores.session.liveSessionId(sessionId) : undefined;
  try {
    await commands.extensionUi.respond({ sessionId, id: request.id, response });
  } catch (cause) {
    const error = cause as AppError;
    // False for requests without a conversation or live session, so their errors are raised and
    // the question doesn't return.
    const isAwaited = sessionId && asker && stores.session.liveSessionId(sessionId) === asker;
    // The prefill holds the text from the field. If it equals the answer, the user typed it; a
    // chosen option normally differs and isn't worth keeping.
    const wrote = 'value' in response && response.value.trim() === textOf(request.prefill).trim();
    if (isAwaited && error.message !== NO_LONGER_PENDING) {
      // Asks the same question again with the same id. The dialog finds no draft, takes the text
      // from the prefill and shows answerError.
      dispatch({ type: 'extensionUi/requested', sessionId, request: { ...request, answerError: error.message } });
    } else {
      const isLate = error.message === NO_LONGER_PENDING;
      dispatch({ type: 'error/raised', error: isLate ? { ...error, message: i18n.t('extension.tooLate') } : error });
      // The question can't take the text any more, so it moves to the composer instead of being
      // lost.
      if (sessionId && wrote) composerDraftStore.hand(sessionId, response.value, 'last');
    }
  }
}

/** Extensions put both into one line, as "title — message". */
export function splitExtensionTitle(title: string, fallback: string): { title: string; message: string } {
  const whole = title.trim();
  // "Delete — a — b" gives the title "Delete" and the message "a — b", as later separators are put
  // back. An empty title uses the fallback.
  const [first = '', ...rest] = whole.split(SEPARATOR);
  return { title: first.trim() || fallback, message: rest.join(SEPARATOR).trim() };
}

export function splitOptionLabel(option: string): { label: string; description: string } {
  // Splits at the first separator like the title, but without trimming. An option without a
  // separator is all label, with an empty description.
  const [label = '', ...rest] = option.split(SEPARATOR);
  return { label, description: rest.join(SEPARATOR) };
}

function textOf(value: unknown): string {
  return typeof value === 'string' ? value : '';
}

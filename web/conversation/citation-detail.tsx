/*
 * Lets the views inside it open a dialog with evidence. A call to `openCitation` remembers the
 * focus and stores a request; an effect then makes sure the conversation runs, loads the details
 * of every id and stores them as an answer. The answer holds the request it belongs to, and the
 * dialog shows it only while that request is the current one. If the conversation can't be started
 * without asking, a waiting answer is stored instead, and the loading goes on once the
 * conversation is live.
 */
import { type ReactNode, useCallback, useEffect, useRef, useState } from 'react';
import type { CitationDetail } from '../../contracts/citation.ts';
import { failureText } from '../i18n/failure-text.ts';
import { useTranslation } from '../i18n/use-translation.ts';
import { useConversationRecord, useHostReturn } from '../runtime/kernel-hooks.ts';
import { browserKernel } from '../runtime/page.ts';
import { Alert } from '../shared/alert.tsx';
import { ConversationNeeded, useConversationStarter } from '../shared/conversation-starter.tsx';
import { ModalDialog } from '../shared/modal-dialog.tsx';
import { CitationOpenerContext } from '../shared/openers.ts';
import { CitationEvidence } from './citation-evidence.tsx';

interface DetailRequest {
  readonly sessionId: string;
  readonly ids: readonly string[];
}

interface DetailAnswer {
  /**
   * Compared by identity, not by content, so asking for the same evidence again makes a new
   * request and loads it afresh.
   */
  readonly request: DetailRequest;
  readonly details: readonly CitationDetail[];
  readonly warnings: readonly DetailWarning[];
  /** The evidence needs a running conversation, and the user decides whether to start it. */
  readonly isWaiting?: boolean;
}

interface DetailWarning {
  readonly id: string;
  readonly cause: unknown;
}

/**
 * Where the focus was when the dialog opened. Messages may be drawn again meanwhile, so the place is remembered as well
 * as the element.
 */
interface Origin {
  readonly element: Element | null;
  readonly message: Element | null;
  readonly citationId: string | null;
}

/** Provides `openCitation` to the views inside, and shows the evidence that they request. */
export function CitationDetailProvider({
  sessionId,
  children,
}: {
  /** The conversation in view. */
  sessionId: string | null | undefined;
  children: ReactNode;
}) {
  const { t } = useTranslation();
  const [request, setRequest] = useState<DetailRequest>();
  const [answer, setAnswer] = useState<DetailAnswer>();
  const origin = useRef<Origin>(undefined);

  // Adjusting state while rendering drops the request as soon as another conversation comes into
  // view. Without it, the dialog would open again when the user returns to the former one.
  const [shownSession, setShownSession] = useState(sessionId);
  if (shownSession !== sessionId) {
    setShownSession(sessionId);
    setRequest(undefined);
  }
  const current = request?.sessionId === sessionId ? request : undefined;
  const loaded = answer?.request === current ? answer : undefined;
  const isLive = Boolean(useConversationRecord(sessionId)?.liveSessionId);
  const { startIfFree } = useConversationStarter();

  const openCitation = useCallback((conversationId: string, evidenceIds: readonly string[]) => {
    const element = document.activeElement;
    origin.current = {
      element,
      message: element?.closest('.conversation-message') ?? null,
      citationId: element?.getAttribute('data-citation-id') ?? element?.getAttribute('data-citation-card') ?? null,
    };
    setRequest({ sessionId: conversationId, ids: [...new Set(evidenceIds)] });
  }, []);

  useEffect(() => {
    // A finished answer ends the work here. A waiting one passes, so that the details load when
    // `isLive` turns true.
    if (!current || (loaded && !loaded.isWaiting)) return;
    const end = new AbortController();
    const { sessionId: conversationId, ids } = current;
    const load = async (): Promise<DetailAnswer> => {
      // Starting is attempted only while there is no answer yet. After a waiting answer the choice
      // is the user's. If the start makes `isLive` true meanwhile, the effect runs again, and this
      // first run is aborted and its result dropped.
      const isRunning = isLive || (!loaded && (await startIfFree(conversationId)));
      if (isRunning) return loadDetails(current, end.signal);
      return { request: current, details: [], warnings: [], isWaiting: true };
    };
    // `loadDetails` turns its own failures into warnings, so this mainly catches a failed start.
    // It then gives each requested id a warning with the same cause.
    load()
      .catch((cause) => ({ request: current, details: [], warnings: ids.map((id) => ({ id, cause })) }))
      .then((next) => {
        if (!end.signal.aborted) setAnswer(next);
      });
    return () => end.abort();
  }, [current, isLive, loaded?.isWaiting]);

  useHostReturn(() => {
    // A waiting answer in place of the failed one runs the effect again. It loads everything anew
    // if the conversation is live, and otherwise asks the user to start it.
    if (loaded?.warnings.length) setAnswer({ request: loaded.request, details: [], warnings: [], isWaiting: true });
  });

  const close = () => setRequest(undefined);
  return (
    <CitationOpenerContext value={openCitation}>
      {children}
      <ModalDialog
        open={current !== undefined}
        onOpenChange={(isOpen) => {
          if (!isOpen) close();
        }}
        title={t('citation.evidence')}
        className="modal-dialog-wide"
        onCloseAutoFocus={(event) => {
          event.preventDefault();
          if (origin.current) elementOf(origin.current)?.focus({ preventScroll: true });
        }}
      >
        {!loaded && (
          <p className="note" role="status">
            {t(isLive ? 'citation.readingVersion' : 'workspaceFlow.activating')}
          </p>
        )}
        {loaded?.isWaiting && (
          <ConversationNeeded conversationId={loaded.request.sessionId} text={t('citation.waits')} />
        )}
        {loaded?.warnings.map(({ id, cause }) => (
          <Alert key={id}>{t('citation.failure', { id, reason: failureText(cause, t('citation.unavailable')) })}</Alert>
        ))}
        {loaded?.details.map((detail) => (
          <CitationEvidence
            key={detail.evidence.evidenceId}
            sessionId={loaded.request.sessionId}
            detail={detail}
            onLeave={close}
          />
        ))}
      </ModalDialog>
    </CitationOpenerContext>
  );
}

/**
 * Requests all ids at once and waits for every result, so one failure doesn't hide the evidence
 * that did load.
 */
async function loadDetails(request: DetailRequest, signal: AbortSignal): Promise<DetailAnswer> {
  const { sessionId, ids } = request;
  const settled = await Promise.allSettled(
    ids.map((id) => browserKernel.commands.citation.detail(sessionId, id, signal)),
  );
  const details: CitationDetail[] = [];
  const warnings: DetailWarning[] = [];
  // Results come in the order of `ids`, whichever finishes first. If the second of three fails,
  // `details` gets the first and third, and the warning takes its id from `ids[1]`.
  settled.forEach((result, index) => {
    if (result.status === 'fulfilled') details.push(result.value);
    else warnings.push({ id: ids[index] ?? '', cause: result.reason });
  });
  return { request, details, warnings };
}

/**
 * Finds where the focus should return. If the element was replaced when its message was drawn
 * again, one with the same citation id is looked up in that message. The id is escaped because it
 * stands inside a selector. Without a message the result is null, and the focus isn't set.
 */
function elementOf({ element, message, citationId }: Origin): HTMLElement | null {
  if (element instanceof HTMLElement && element.isConnected) return element;
  const id = CSS.escape(citationId ?? '');
  return message?.querySelector<HTMLElement>(`[data-citation-id="${id}"], [data-citation-card="${id}"]`) ?? null;
}

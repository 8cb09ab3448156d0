/*
 * Draws the messages of a conversation, those of the user and those of the assistant, with what
 * goes along with their text: attachments, contexts, deliverables, citations and a button to copy.
 * For the assistant it also tells how a run ended and may offer to go on. Both kinds take their
 * text from visibleMessageText and their citations from the projection. Clicks on citations are
 * caught once, on the whole article, because the markers sit in HTML that React didn't create.
 */
import { type MouseEvent, memo } from 'react';
import { messageOutcome, type RunOutcome } from '../../contracts/run-feedback.ts';
import { failureText } from '../i18n/failure-text.ts';
import { useTranslation } from '../i18n/use-translation.ts';
import type { ResourceLinks } from '../markdown/markdown.ts';
import { MarkdownText } from '../markdown/markdown-text.tsx';
import { contextName } from '../runtime/message-contexts.ts';
import { type TranscriptMessage, visibleMessageText, wasInterrupted } from '../runtime/transcript.ts';
import { Button } from '../shared/button.tsx';
import { Icon, type IconName } from '../shared/icon.tsx';
import { useCitationOpener } from '../shared/openers.ts';
import { CitationFooter } from './citation-footer.tsx';
import { type CitationProjection, copyTextWithReferences } from './citation-projection.ts';
import { LeftOutNote } from './left-out-note.tsx';
import { type AttachmentRecords, MessageAttachmentCards } from './message-attachment-cards.tsx';
import { MessageDeliverables } from './message-deliverables.tsx';
import { useCopying } from './use-copying.ts';

interface MessageProps {
  readonly message: TranscriptMessage;
  readonly sessionId: string;
  readonly projection: CitationProjection | undefined;
  readonly resourceLinks: ResourceLinks | undefined;
}

/**
 * The memo compares props by identity. A message, projection or record of attachments that is
 * created anew on each render would draw the message again, even with equal content.
 */
export const UserMessage = memo(function UserMessage({
  message,
  sessionId,
  attachments,
  projection,
  resourceLinks,
}: MessageProps & { attachments: AttachmentRecords }) {
  const { t } = useTranslation();
  const openCitations = useCitationClicks(sessionId);
  const text = visibleMessageText(message);
  const { attachmentIds = [], geoContextIds = [], canvasContextIds = [] } = message;
  return (
    // biome-ignore lint/a11y/useKeyWithClickEvents: the citations inside are buttons.
    <article className="conversation-message user-message" onClick={openCitations}>
      <Speaker name="user" />
      <div className="user-bubble">
        <MessageAttachmentCards sessionId={sessionId} attachmentIds={attachmentIds} attachments={attachments} />
        <ContextChips icon="map" name={t('conversation.mapSelection')} ids={geoContextIds} />
        <ContextChips icon="file" name={t('conversation.canvasSelection')} ids={canvasContextIds} />
        <MarkdownText text={text} numbers={projection?.numbers} links={resourceLinks} />
        <MessageDeliverables projection={projection} sessionId={sessionId} />
        <CitationFooter projection={projection} sessionId={sessionId} />
      </div>
      <CopyMessage text={text} projection={projection} />
    </article>
  );
});

/**
 * Names the speaker for screen readers, which can jump from one heading to the next. Everybody else sees it from the
 * message's position.
 */
function Speaker({ name }: { name: 'user' | 'assistant' }) {
  const { t } = useTranslation();
  return <h2 className="visually-hidden speaker">{t(`conversation.speaker.${name}`)}</h2>;
}

/**
 * A context without a known name is told apart by the last eight characters of its id, after the
 * general name for its kind.
 */
function ContextChips({ icon, name, ids }: { icon: IconName; name: string; ids: readonly string[] }) {
  return ids.map((id) => (
    <span key={id} className="content-chip">
      <Icon name={icon} />
      {contextName(id) ?? `${name} · ${id.slice(-8)}`}
    </span>
  ));
}

/**
 * While the answer streams, its deliverables, citations and copy button are held back, and a
 * cursor stands in until there is some text. The outcome doesn't depend on streaming, only on what
 * messageOutcome returns for the message.
 */
export const AssistantMessage = memo(function AssistantMessage({
  message,
  sessionId,
  projection,
  resourceLinks,
  streaming = false,
  unconfirmedTool = false,
  wasRetried = false,
  onRetry,
}: MessageProps & {
  streaming?: boolean;
  /** An earlier tool call may have taken effect without confirming it. */
  unconfirmedTool?: boolean;
  /** The agent has already tried again by itself, so the user needn't. */
  wasRetried?: boolean;
  /**
   * Gets the message as an argument, so one stable function can serve many messages without
   * defeating the memo. It is bound to this message before it goes to the feedback, and withheld
   * if the agent has already tried again.
   */
  onRetry?: (message: TranscriptMessage) => void;
}) {
  const { t } = useTranslation();
  const openCitations = useCitationClicks(sessionId);
  const text = visibleMessageText(message);
  const outcome = messageOutcome(message);
  return (
    // biome-ignore lint/a11y/useKeyWithClickEvents: the citations inside are buttons.
    <article
      className="conversation-message assistant-message"
      data-streaming={streaming || undefined}
      onClick={openCitations}
    >
      <Speaker name="assistant" />
      {message.leftOut && <LeftOutNote texts={message.leftOut} />}
      {text && <MarkdownText text={text} numbers={projection?.numbers} links={resourceLinks} streaming={streaming} />}
      {!text && streaming && <span className="streaming-cursor" role="img" aria-label={t('conversation.generating')} />}
      {!streaming && <MessageDeliverables projection={projection} sessionId={sessionId} />}
      {outcome && (
        <OutcomeFeedback
          outcome={outcome}
          isInterrupted={wasInterrupted(message)}
          words={message.errorMessage}
          unconfirmedTool={unconfirmedTool}
          wasRetried={wasRetried}
          diagnosticId={`${sessionId.slice(-8)}:${message.timestamp ?? 'history'}`}
          onRetry={wasRetried ? undefined : onRetry && (() => onRetry(message))}
        />
      )}
      {!streaming && <CitationFooter projection={projection} sessionId={sessionId} />}
      {!streaming && text && <CopyMessage text={text} projection={projection} />}
    </article>
  );
});

/**
 * An interruption is dealt with first and has its own wording, whatever the outcome's status is.
 * Otherwise the status gives the title, and a failure adds its reason, the provider's words and a
 * button.
 */
function OutcomeFeedback({
  outcome,
  isInterrupted,
  words,
  unconfirmedTool,
  wasRetried,
  diagnosticId,
  onRetry,
}: {
  outcome: RunOutcome;
  isInterrupted: boolean;
  /** The provider's error message. */
  words: unknown;
  unconfirmedTool: boolean;
  wasRetried: boolean;
  /**
   * Made of the last eight characters of the session's id and the message's time. A session that
   * ends in "12345678" gives "12345678:history" if the message has no timestamp.
   */
  diagnosticId: string;
  onRetry: (() => void) | undefined;
}) {
  const { t } = useTranslation();
  // Stays undefined unless the run failed. The alert role, the explanation, the warning about an
  // unconfirmed tool and the retry button below all depend on it, so another outcome shows just
  // its title and the diagnostic line.
  const reason = outcome.status === 'failed' ? outcome.reason : undefined;
  // The provider's message has details that the kind of failure doesn't, such as an exhausted quota or an image that
  // this model can't read.
  const said = reason && typeof words === 'string' ? failureText(words.trim()) : '';
  if (isInterrupted) {
    return (
      <div className="outcome" data-status="interrupted" role="status">
        <strong>{t('conversation.interrupted')}</strong>
        <p>{t('conversation.interruptedKept')}</p>
        {onRetry && (
          <Button variant="outline" onClick={onRetry}>
            {t('conversation.prepareContinue')}
          </Button>
        )}
      </div>
    );
  }
  // For the reason "provider", the provider's own words replace the general explanation, which
  // appears only if there are none. For other reasons the explanation comes first and the words
  // follow as a note. After "output_limit" the button offers to continue instead of to retry.
  return (
    <div className="outcome" data-status={wasRetried ? 'retried' : outcome.status} role={reason ? 'alert' : 'status'}>
      <strong>{t(`conversation.${outcome.status}`)}</strong>
      {reason && !(said && reason === 'provider') && <p>{t(`conversation.failure.${reason}`)}</p>}
      {said && <p className={reason === 'provider' ? undefined : 'note'}>{said}</p>}
      {reason && unconfirmedTool && <p>{t('conversation.tool.retryUnconfirmed')}</p>}
      <small>{t('conversation.diagnostic', { id: diagnosticId })}</small>
      {reason && onRetry && (
        <Button variant="outline" onClick={onRetry}>
          {t(reason === 'output_limit' ? 'conversation.prepareContinue' : 'conversation.prepareRetry')}
        </Button>
      )}
    </div>
  );
}

/**
 * The text with its references is put together on the click, not on each render, so it reflects
 * the projection that was drawn last.
 */
function CopyMessage({ text, projection }: { text: string; projection: CitationProjection | undefined }) {
  const { t } = useTranslation();
  const { isCopied, copy } = useCopying();
  return (
    <button
      type="button"
      className="copy-message"
      aria-label={t('conversation.copyMessage')}
      onClick={() => copy(copyTextWithReferences(text, projection))}
    >
      <Icon name={isCopied ? 'check' : 'copy'} />
      {t(isCopied ? 'common.copied' : 'common.copy')}
    </button>
  );
}

/** Handles clicks on the citation markers in a message's text, which have no handlers of their own. */
function useCitationClicks(conversationId: string): (event: MouseEvent) => void {
  const openCitation = useCitationOpener();
  return ({ target }) => {
    // A click may land on an element inside the marker, so the search goes upwards from the
    // target. Clicks elsewhere find no marker and do nothing here.
    const marker = target instanceof Element ? target.closest<HTMLElement>('[data-citation-id]') : null;
    const { citationId, citationIds } = marker?.dataset ?? {};
    // A marker can stand for several citations: with the ids "a,b" both are opened together.
    // Without such a list, the single id is passed as a list of one.
    if (citationId) openCitation(conversationId, citationIds?.split(',') ?? [citationId]);
  };
}

import { useTranslation } from '../i18n/use-translation.ts';
import type { QueuedPrompt } from '../runtime/conversation-store.ts';
import type { ConversationView } from '../runtime/conversation-view.ts';
import { browserKernel } from '../runtime/page.ts';
import { Icon } from '../shared/icon.tsx';
import { type AttachmentRecords, MessageAttachmentCards } from './message-attachment-cards.tsx';

/** Messages that the agent has received and will read at its next step. */
export function AgentQueue({ queue }: { queue: ConversationView['piQueue'] }) {
  const { t } = useTranslation();
  const { steering = [], followUp = [] } = queue ?? {};
  const waiting = [
    ...steering.map((text) => ({ text, kind: 'conversation.queuedSteering' as const })),
    ...followUp.map((text) => ({ text, kind: 'conversation.queuedFollowUp' as const })),
  ];
  if (waiting.length === 0) return null;
  return (
    <section className="prompt-queue" aria-label={t('conversation.agentQueue')}>
      <p role="status">
        {t('conversation.agentQueue')} <small>{t('common.itemCount', { count: waiting.length })}</small>
      </p>
      <ol>
        {waiting.map(({ text, kind }, index) => (
          <li key={`${index} ${text}`}>
            <small>{t(kind)}</small>
            <span title={text}>{text}</span>
          </li>
        ))}
      </ol>
    </section>
  );
}

/**
 * Prompts that wait in the page until the agent is free. If one couldn't be sent, the rest wait until the user has
 * dealt with it.
 */
export function QueuedPrompts({
  sessionId,
  queued,
  attachments,
}: {
  sessionId: string;
  queued: readonly QueuedPrompt[];
  attachments: AttachmentRecords;
}) {
  const { t } = useTranslation();
  if (queued.length === 0) return null;
  return (
    <ol className="prompt-queue">
      {queued.map(({ failure, ...prompt }) => (
        <li key={prompt.clientCommandId}>
          {failure === undefined ? (
            <small>{t('conversation.queued')}</small>
          ) : (
            <small role="alert" title={failure}>
              {t('conversation.sendFailed')}
            </small>
          )}
          <span title={prompt.message}>{prompt.message}</span>
          <MessageAttachmentCards
            compact
            sessionId={sessionId}
            attachmentIds={prompt.attachmentIds ?? []}
            attachments={attachments}
          />
          {failure !== undefined && (
            <button
              type="button"
              className="mini-button"
              aria-label={t('common.retry')}
              title={t('common.retry')}
              onClick={() => browserKernel.dispatch({ type: 'conversation/promptQueued', sessionId, ...prompt })}
            >
              <Icon name="refresh" />
            </button>
          )}
          <button
            type="button"
            className="mini-button"
            aria-label={t('conversation.cancelQueued')}
            title={t('conversation.cancelQueued')}
            onClick={() => {
              const { clientCommandId } = prompt;
              browserKernel.dispatch({ type: 'conversation/queueItemRemoved', sessionId, clientCommandId });
            }}
          >
            <Icon name="close" />
          </button>
        </li>
      ))}
    </ol>
  );
}

/*
 * Shows the files waiting in the message field, each with its sign, its name, its state and a
 * button that hands the entry back to the owner of the list. An entry with an error lists the
 * reasons, and one in another state shows its progress or the details of its file. Nothing is
 * removed here, so the entry stays until the owner passes a new list.
 */
import { useTranslation } from '../i18n/use-translation.ts';
import type { PendingAttachment } from '../runtime/composer-drafts.ts';
import { useRuntimeState } from '../runtime/kernel-hooks.ts';
import { formatByteSize } from '../shared/files.ts';
import { Icon } from '../shared/icon.tsx';
import { AttachmentSign, classifyAttachment } from './message-attachment-cards.tsx';

export function PendingAttachmentList({
  sessionId,
  pending,
  onRemove,
}: {
  sessionId: string;
  pending: readonly PendingAttachment[];
  onRemove: (entry: PendingAttachment) => void;
}) {
  const { t } = useTranslation();
  const { isAvailable } = useRuntimeState();
  return pending.map((entry) => {
    const { localId, status, attachment, error = '' } = entry;
    // The attachment's record may not exist yet, so the name in the entry serves until then.
    const name = attachment?.name ?? entry.name;
    // Once the host is back, this reason is no longer true.
    const reasons = isAvailable && error === t('app.error.unreachable') ? [] : error.split('\n');
    // An error may have several lines, and each gets its own element: "a\nb" gives two. The text
    // for an unreachable host is dropped only if it is the whole error.
    return (
      <div key={localId} className="content-chip" data-status={status}>
        <AttachmentSign sessionId={sessionId} record={attachment} />
        <b title={name}>{name}</b>
        {status === 'error' ? (
          <span className="selected-fault">
            <strong>{t('conversation.attachmentExcluded')}</strong>
            {reasons.map((line) => (
              <span key={line}>{line}</span>
            ))}
          </span>
        ) : (
          <PendingState entry={entry} />
        )}
        <button
          type="button"
          className="mini-button"
          aria-label={t('conversation.removeAttachment', { name })}
          onClick={() => onRemove(entry)}
        >
          <Icon name="close" />
        </button>
      </div>
    );
  });
}

/**
 * Drawn for any status but "error". An upload in progress is named before the record is looked at.
 * After that, a record gives its kind and size, and without one the word for being ready takes
 * their place.
 */
function PendingState({ entry: { status, attachment } }: { entry: PendingAttachment }) {
  const { t } = useTranslation();
  if (status === 'uploading') return <small>{t('conversation.uploading')}</small>;
  const about = attachment
    ? [classifyAttachment(attachment).label, formatByteSize(attachment.size)]
    : [t('conversation.ready')];
  return <small>{[t('conversation.attachmentSelected'), ...about].join(' · ')}</small>;
}

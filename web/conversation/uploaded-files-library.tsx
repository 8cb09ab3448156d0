/*
 * Shows a collapsible list of the attachments that are ready, each with buttons to preview it and
 * to add it to the next message. The parent owns the records, the selection and the error, and is
 * told of a reload or a reuse through callbacks; the list itself holds just whether it is open.
 * Previews go through useFileOpener. Origin looks up the name of the source conversation in the
 * session store.
 */
import { useState } from 'react';
import type { AttachmentRecord } from '../../contracts/attachments.ts';
import { useTranslation } from '../i18n/use-translation.ts';
import { browserKernel } from '../runtime/page.ts';
import { useStoreSelector } from '../runtime/use-store.ts';
import { Alert } from '../shared/alert.tsx';
import { Button } from '../shared/button.tsx';
import { formatByteSize } from '../shared/files.ts';
import { Icon } from '../shared/icon.tsx';
import { type AttachmentRecords, classifyAttachment } from './message-attachment-cards.tsx';
import { useFileOpener } from './use-file-opener.tsx';

/** The files that were uploaded to the workspace. Users can open them or attach them to another message. */
export function UploadedFilesLibrary({
  sessionId,
  attachments,
  selectedIds,
  error,
  onReload,
  onReuse,
}: {
  sessionId: string;
  attachments: AttachmentRecords;
  /** The files that are already attached to the next message. */
  selectedIds: ReadonlySet<string>;
  /**
   * Empty if there is nothing to report. Otherwise it appears with a reload button above the list,
   * which still shows the files that are ready.
   */
  error: string;
  onReload: () => void;
  onReuse: (record: AttachmentRecord) => void;
}) {
  const { t } = useTranslation();
  // The card is rendered outside the part that depends on isOpen, so closing the list doesn't
  // unmount it.
  const { open, card } = useFileOpener(sessionId);
  // Follows the details element through onToggle, so that the rows are built only while it is
  // open.
  const [isOpen, setOpen] = useState(false);
  // Uploads in any other state are missing from both the list and the count.
  const ready = Object.values(attachments).filter(({ status }) => status === 'ready');
  return (
    <details className="file-library" onToggle={({ currentTarget }) => setOpen(currentTarget.open)}>
      <summary>
        <Icon name="chevron" />
        {t('conversation.uploadedFiles', { count: ready.length })}
      </summary>
      {isOpen && (
        <div className="file-library-body">
          <p className="note">{t('conversation.uploadedFilesHelp')}</p>
          {error && (
            <div className="file-library-fault">
              <Alert>{error}</Alert>
              <Button variant="outline" onClick={onReload}>
                {t('conversation.reloadAttachments')}
              </Button>
            </div>
          )}
          {ready.length === 0 && <p className="note">{t('conversation.noUploadedFiles')}</p>}
          <ul>
            {ready.map((record) => {
              const { id, name, relativePath, mimeType, size } = record;
              const isSelected = selectedIds.has(id);
              // Also begins the button's aria-label, followed by the file name, so that the equal
              // buttons of different rows can be told apart.
              const use = t(isSelected ? 'conversation.attachmentSelected' : 'conversation.useAttachment');
              return (
                <li key={id}>
                  <button
                    type="button"
                    className="file-library-name"
                    aria-label={t('conversation.previewAttachment', { name })}
                    onClick={() => open({ name, path: relativePath, mimeType })}
                  >
                    <Icon name={classifyAttachment(record).icon} />
                    <b>{name}</b>
                  </button>
                  <Button
                    variant="outline"
                    aria-label={`${use} ${name}`}
                    disabled={isSelected}
                    onClick={() => onReuse(record)}
                  >
                    {use}
                  </Button>
                  <small>
                    {formatByteSize(size)} · {t('conversation.attachmentReadable')}
                  </small>
                  <Origin sessionId={sessionId} record={record} />
                  <code>{relativePath}</code>
                </li>
              );
            })}
          </ul>
        </div>
      )}
      {card}
    </details>
  );
}

/** Names the conversation of the same workspace in which the file was uploaded. */
function Origin({ sessionId, record }: { sessionId: string; record: AttachmentRecord }) {
  const { t } = useTranslation();
  const origin = record.sourceConversationId;
  const name = useStoreSelector(browserKernel.stores.session, ({ workspaces }) => {
    // Searches just the workspace that contains the current conversation. If none does, or the
    // source isn't in it, the name stays undefined and the id is shown instead.
    const siblings = workspaces.find(({ conversations }) =>
      conversations.some((conversation) => conversation.record.id === sessionId),
    )?.conversations;
    return siblings?.find((conversation) => conversation.record.id === origin)?.record.name;
  });
  // Comes after the hooks, because React needs them to run in the same order on each render.
  if (typeof origin !== 'string') return <small>{t('conversation.attachmentOriginUnknown')}</small>;
  return <small title={origin}>{t('conversation.attachmentOrigin', { name: name ?? origin })}</small>;
}

/*
 * Draws the files that belong to a message as small cards, each with a picture or an icon, a name,
 * a kind and a size. The cards look up their records by id, and the sign and the label of a card
 * both rest on the same classification, so they agree about the kind of file.
 */
import type { AttachmentRecord } from '../../contracts/attachments.ts';
import { attachmentFileUrl } from '../runtime/addresses.ts';
import { classifyFile, type FileClassification, formatByteSize, shownFileName } from '../shared/files.ts';
import { Icon } from '../shared/icon.tsx';

export type AttachmentRecords = Readonly<Record<string, AttachmentRecord>>;

export function classifyAttachment({ name, relativePath }: AttachmentRecord): FileClassification {
  return classifyFile({ name, path: relativePath, isDirectory: false });
}

/** Shows the image itself, or an icon for the kind of file. */
export function AttachmentSign({ sessionId, record }: { sessionId: string; record: AttachmentRecord | undefined }) {
  // Without a record there is neither an address nor a name to classify, so the plain file icon
  // stands in.
  if (record?.kind === 'image') {
    return <img className="attachment-thumbnail" src={attachmentFileUrl(sessionId, record)} alt={record.name} />;
  }
  return <Icon name={record ? classifyAttachment(record).icon : 'file'} />;
}

/** The files attached to a message. */
export function MessageAttachmentCards({
  sessionId,
  attachmentIds,
  attachments,
  compact = false,
}: {
  sessionId: string;
  attachmentIds: readonly string[];
  attachments: AttachmentRecords;
  compact?: boolean;
}) {
  // An id without a record yields an empty array, which flatMap drops, so the cards keep the order
  // of the ids.
  const records = attachmentIds.flatMap((id) => attachments[id] ?? []);
  if (records.length === 0) return null;
  return (
    <ul className={compact ? 'attachment-cards attachment-cards-compact' : 'attachment-cards'}>
      {records.map((record) => (
        <li key={record.id} className="content-chip">
          <AttachmentSign sessionId={sessionId} record={record} />
          <b title={shownFileName(record.name)}>{shownFileName(record.name)}</b>
          <small>
            {classifyAttachment(record).label} · {formatByteSize(record.size)}
          </small>
        </li>
      ))}
    </ul>
  );
}

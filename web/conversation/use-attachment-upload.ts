import { useSyncExternalStore } from 'react';
import type { AttachmentRecord } from '../../contracts/attachments.ts';
import { failureText } from '../i18n/failure-text.ts';
import { useTranslation } from '../i18n/use-translation.ts';
import { composerDraftStore, type PendingAttachment } from '../runtime/composer-drafts.ts';
import { browserKernel } from '../runtime/page.ts';
import { clipboardFileName } from '../shared/files.ts';

type UploadSource = AttachmentRecord['source'];

/** The names that browsers give to images that were copied without a file. */
const UNNAMED_PICTURES = ['', 'image.png', 'blob'];

export interface AttachmentUpload {
  readonly pending: readonly PendingAttachment[];
  setPending(change: (pending: readonly PendingAttachment[]) => readonly PendingAttachment[]): void;
  addAttachments(files: readonly File[], source: UploadSource): Promise<void>;
  removeAttachment(entry: PendingAttachment): void;
  /** Attaches a file that is already in the workspace. */
  reuseAttachment(record: AttachmentRecord): void;
}

/** Uploads the files for the next message. If one fails, it shows an error and isn't sent. */
export function useAttachmentUpload(conversationId: string, setError: (error: string) => void): AttachmentUpload {
  const { t } = useTranslation();
  const pending = useSyncExternalStore(composerDraftStore.subscribe, () =>
    composerDraftStore.getPending(conversationId),
  );
  const setPending: AttachmentUpload['setPending'] = (change) => composerDraftStore.setPending(conversationId, change);

  async function upload(localId: string, file: File, source: UploadSource) {
    // The user may have removed it while it was waiting for the others.
    if (!composerDraftStore.getPending(conversationId).some((entry) => entry.localId === localId)) return;
    const settle = (change: Partial<PendingAttachment>) =>
      setPending((all) => all.map((entry) => (entry.localId === localId ? { ...entry, ...change } : entry)));
    try {
      const upload = { sessionId: conversationId, file, source };
      const attachment = await browserKernel.commands.session.uploadAttachment(upload);
      settle({ status: 'ready', attachment });
    } catch (cause) {
      const error = (await isReadable(file))
        ? failureText(cause, t('conversation.uploadFailed'))
        : t('conversation.unreadableFile');
      settle({ status: 'error', error });
    }
  }

  return {
    pending,
    setPending,
    async addAttachments(files, source) {
      const batch = distinctFiles(files).map((file, index) => ({ localId: newId(), file: named(file, source, index) }));
      // All of them, so that the message waits for the last one.
      const entries = batch.map(({ localId, file: { name } }) => ({ localId, name, status: 'uploading' as const }));
      setPending((all) => [...all, ...entries]);
      for (const { localId, file } of batch) await upload(localId, file, source);
      if (batch.length > 0) setError('');
    },
    removeAttachment: ({ localId }) => setPending((all) => all.filter((entry) => entry.localId !== localId)),
    reuseAttachment(attachment) {
      const { id, name } = attachment;
      setPending((all) =>
        all.some((entry) => entry.attachment?.id === id)
          ? all
          : [...all, { localId: id, name, attachment, status: 'ready' }],
      );
    },
  };
}

function newId(): string {
  return `${Date.now().toString(36)}-${Math.random().toString(36).slice(2, 8)}`;
}

/** To the browser, a folder is a file that can't be read, and the request then looks like one without an answer. */
function isReadable(file: File): Promise<boolean> {
  return file
    .slice(0, 1)
    .arrayBuffer()
    .then(
      () => true,
      () => false,
    );
}

function distinctFiles(files: readonly File[]): File[] {
  const identify = ({ name, size, lastModified, type }: File) => JSON.stringify([name, size, lastModified, type]);
  return [...new Map(files.map((file) => [identify(file), file])).values()];
}

export function isUnnamedPicture({ name }: File): boolean {
  return UNNAMED_PICTURES.includes(name);
}

function named(file: File, source: UploadSource, index: number): File {
  if (source !== 'clipboard' || !isUnnamedPicture(file)) return file;
  return new File([file], clipboardFileName(index), { type: file.type || 'image/png' });
}

import { type ReactNode, useState } from 'react';
import { type ExternalSource, FilePreviewCard } from '../files/file-preview-card.tsx';
import type { DocumentOpenRequest } from '../shared/documents.ts';
import { documentFormatOf, isDrawing } from '../shared/documents.ts';
import { useDocumentOpener } from '../shared/openers.ts';

interface OpenedFile {
  readonly name: string;
  readonly path: string;
  readonly mimeType?: string;
  /** The cited version of the file, and the address that serves it. */
  readonly source?: DocumentOpenRequest['source'];
  readonly external?: ExternalSource;
}

/**
 * Opens a file that a message refers to, either on the canvas or in a floating card. There is only one card at a time,
 * and the caller must render it.
 */
export function useFileOpener(conversationId: string): { open: (file: OpenedFile) => void; card: ReactNode } {
  const openDocument = useDocumentOpener();
  const [shown, setShown] = useState<OpenedFile>();
  return {
    open(file) {
      const { name, path, mimeType, source } = file;
      const isShownOnCanvas = documentFormatOf(path, mimeType) || (!source && isDrawing(path));
      if (isShownOnCanvas) openDocument({ sessionId: conversationId, title: name, path, source });
      else setShown(file);
    },
    card: shown && (
      <FilePreviewCard
        item={{ name: shown.name, path: shown.path, isDirectory: false }}
        sessionId={conversationId}
        stackIndex={0}
        initialOffset={0}
        externalSource={shown.external}
        onActivate={() => undefined}
        onClose={() => setShown(undefined)}
      />
    ),
  };
}

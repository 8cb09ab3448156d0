/*
 * Turns drag and paste events into calls of addAttachments, and leaves to the browser whatever
 * brings no files to upload. The drag handlers also keep the flag that marks the drop target.
 */
import { type ClipboardEvent, type DragEvent, useState } from 'react';
import { type AttachmentUpload, isUnnamedPicture } from './use-attachment-upload.ts';

/** Uploads files that the user pastes or drops here. */
export function useFileIntake({ addAttachments }: Pick<AttachmentUpload, 'addAttachments'>) {
  const [isDropTarget, setDropTarget] = useState(false);

  return {
    isDropTarget,
    dropHandlers: {
      onDragOver(event: DragEvent) {
        // Texts and links are for the browser to insert.
        if (!event.dataTransfer.types.includes('Files')) return;
        // Without this the browser refuses the drop, and onDrop doesn't run.
        event.preventDefault();
        setDropTarget(true);
      },
      onDragLeave({ currentTarget, relatedTarget }: DragEvent) {
        // The event also fires when the pointer moves onto a child. The target stays marked then,
        // because the element entered lies inside it.
        if (!(relatedTarget instanceof Node && currentTarget.contains(relatedTarget))) setDropTarget(false);
      },
      onDrop(event: DragEvent) {
        setDropTarget(false);
        const { files } = event.dataTransfer;
        if (files.length === 0) return;
        event.preventDefault();
        void addAttachments([...files], 'drop');
      },
    },
    pasteFiles(event: ClipboardEvent) {
      const { files, items } = event.clipboardData;
      // These count only if the clipboard lists no files.
      const pictures = [...items]
        .filter(({ type }) => type.startsWith('image/'))
        .flatMap((item) => item.getAsFile() ?? []);
      const taken = files.length > 0 ? [...files] : pictures;
      // Spreadsheets add a picture of the copied cells to their text.
      const isText = event.clipboardData.getData('text/plain').trim() !== '' && taken.every(isUnnamedPicture);
      // Text with nothing but unnamed pictures is pasted as text. One named file among them is
      // enough to upload them all.
      if (taken.length === 0 || isText) return;
      event.preventDefault();
      void addAttachments(taken, 'clipboard');
    },
  };
}

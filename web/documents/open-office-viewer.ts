import { openArchive } from './office/office-archive.ts';
import type { OfficeCallbacks, OfficeFormat, OfficeViewerHandle } from './office/office-viewer.ts';

/** Opens a document in the container. The code for each format loads when it is first needed. */
export async function openOfficeViewer(
  format: OfficeFormat,
  container: HTMLElement,
  bytes: Uint8Array<ArrayBuffer>,
  callbacks: OfficeCallbacks,
): Promise<OfficeViewerHandle> {
  const archive = await openArchive(bytes);
  if (format === 'docx') return (await import('./word/docx-viewer.ts')).openDocx(container, bytes, archive, callbacks);
  if (format === 'pptx')
    return (await import('./slides/pptx-viewer.ts')).openPptx(container, bytes, archive, callbacks);
  return (await import('./sheets/xlsx-viewer.ts')).openXlsx(container, bytes, archive, callbacks);
}

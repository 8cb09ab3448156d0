import { type CitationResourceErrorCode, isCitationResourceErrorCode } from '../../../contracts/citation.ts';
import type { DocumentView } from '../../canvas/canvas-view.ts';
import { failureCode, failureText } from '../../i18n/failure-text.ts';
import type { Translation } from '../../i18n/i18n.ts';
import { citationResourceUrl, downloadUrl, rawFileUrl } from '../../runtime/addresses.ts';
import { downloadFile } from '../../shared/download-file.ts';

/** Returns the address of a document: the cited version with its digest, or else the workspace's current file. */
export function documentResourceUrl({ sessionId, source, path }: DocumentView): string {
  if (!source) return rawFileUrl(sessionId, path);
  const query = new URLSearchParams({ sha256: source.content.sha256 });
  return `${citationResourceUrl(sessionId, source.sourceVersionId)}?${query}`;
}

export function downloadOriginal(view: DocumentView): Promise<void> {
  return downloadFile(downloadUrl(documentResourceUrl(view)));
}

/** Why a document can't be read. The code is set if a cited version isn't available. */
export interface ReadingFailure {
  readonly text: string;
  readonly code?: CitationResourceErrorCode;
}

export function readingFailure(cause: unknown, { t }: Translation): ReadingFailure {
  const code = failureCode(cause);
  if (isCitationResourceErrorCode(code)) return { text: t(`citation.error.${code}`), code };
  return { text: failureText(cause, '') || t('workspace.previewLoadFailed') };
}

import { type CitationResourceErrorCode, isCitationResourceErrorCode } from '../../contracts/citation.ts';

/** Addresses of the host that views put into links, images and requests. */

export function citationResourceUrl(conversationId: string, sourceVersionId: string, part = 'content'): string {
  return `${conversationUrl(conversationId)}/citation-resources/${encodeURIComponent(sourceVersionId)}/${encodeURIComponent(part)}`;
}

export function rawFileUrl(conversationId: string, path: string, download = false): string {
  const query = new URLSearchParams({ path });
  if (download) query.set('download', '1');
  return `${conversationUrl(conversationId)}/files/raw?${query}`;
}

/** The address at which the host serves an image from the workspace. */
export function filePreviewUrl(conversationId: string, path: string): string {
  return `${conversationUrl(conversationId)}/files/preview?${new URLSearchParams({ path })}`;
}

export function attachmentFileUrl(conversationId: string, attachment: { readonly id: string }): string {
  return `${conversationUrl(conversationId)}/attachments/${encodeURIComponent(attachment.id)}/file`;
}

/** The same address, answered as a download. */
export function downloadUrl(address: string): string {
  const url = new URL(address, location.origin);
  url.searchParams.set('download', '1');
  return url.pathname + url.search;
}

/** Why a cited file couldn't be loaded. */
export function citationErrorCode(response: Response): CitationResourceErrorCode {
  const code = response.headers.get('X-Citation-Error');
  if (isCitationResourceErrorCode(code)) return code;
  if (response.status === 404) return 'missing';
  return response.status === 403 ? 'forbidden' : 'read-failed';
}

export function conversationUrl(conversationId: string): string {
  return `/api/conversations/${encodeURIComponent(conversationId)}`;
}

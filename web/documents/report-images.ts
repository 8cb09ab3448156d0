import type { CitationEnvelope } from '../../contracts/citation.ts';
import type { DocumentView } from '../canvas/canvas-view.ts';
import { citationResourceUrl, filePreviewUrl } from '../runtime/addresses.ts';
import { joinWorkspacePath } from '../shared/documents.ts';

/**
 * Returns the address of an image in a report. Paths are relative to the report. Cited images are shown in their cited
 * version, and a report from an asset can't show any others.
 */
export function resolveReportImage(
  written: string,
  { path, source, sessionId }: Pick<DocumentView, 'path' | 'source' | 'sessionId'>,
  citations: CitationEnvelope | undefined,
): string | undefined {
  const target = written.trim().replace(/^<(.*)>$/, '$1');
  if (/^(?:[a-z][a-z\d+.-]*:|\/\/)/i.test(target)) return target;

  const [folder = '.'] = /^.*(?=[/\\])/s.exec(path) ?? [];
  const wanted = joinWorkspacePath(target, folder || '/');
  const report = source?.content.kind === 'file' ? source.content : undefined;
  const cited = citations?.sources.find(
    ({ content }) =>
      content.kind === 'file' &&
      content.mimeType.startsWith('image/') &&
      content.scope === (report?.scope ?? 'session') &&
      content.assetId === report?.assetId &&
      joinWorkspacePath(content.path, '') === joinWorkspacePath(wanted, ''),
  );
  if (cited) {
    const query = new URLSearchParams({ sha256: cited.content.sha256 });
    return `${location.origin}${citationResourceUrl(sessionId, cited.sourceVersionId)}?${query}`;
  }
  return report?.scope === 'asset' ? undefined : location.origin + filePreviewUrl(sessionId, wanted);
}

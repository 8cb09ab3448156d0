import type { CitationEnvelope } from '../../../contracts/citation.ts';
import type { DocumentView } from '../../canvas/canvas-view.ts';
import { citationResourceUrl, filePreviewUrl } from '../../runtime/addresses.ts';
import { fileVersion, versionedUrl } from '../../runtime/file-versions.ts';
import { joinWorkspacePath } from '../../shared/documents.ts';

/**
 * Returns the address of an image in a report. Paths are relative to the report. Cited images are shown in their cited
 * version, and a report from an asset can't show any others.
 */
export function resolveReportImage(
  written: string,
  { path, source, sessionId }: Pick<DocumentView, 'path' | 'source' | 'sessionId'>,
  citations: CitationEnvelope | undefined,
): string | undefined {
  const target = written
    .trim()
    .replace(/^<(.*)>$/, '$1')
    .replace(/^file:\/\/\/?(?=\/|[a-z]:)/i, '');
  if (/^(?:[a-z][a-z\d+.-]*:|\/\/)/i.test(target)) return target;

  const [folder = '.'] = /^.*(?=[/\\])/s.exec(path) ?? [];
  const wanted = joinWorkspacePath(pathIn(target), folder || '/');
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

/** Reads an address such as "flow%20map.png?v=2" as the path of a file. */
function pathIn(target: string): string {
  const path = target.replace(/(\.\w+)[?#].*$/, '$1');
  try {
    return decodeURIComponent(path);
  } catch {
    return path;
  }
}

/**
 * Gives each image of the workspace the address of its present version. Returns these versions by the images' own
 * addresses.
 */
export async function followPictures(content: ParentNode): Promise<Map<string, string>> {
  const pictures = [...content.querySelectorAll('img[src*="/files/preview?"]')];
  const written = new Set(pictures.map((picture) => picture.getAttribute('src') ?? ''));
  const present = new Map(
    await Promise.all([...written].map(async (address) => [address, await find(address)] as const)),
  );
  for (const picture of pictures) {
    const found = present.get(picture.getAttribute('src') ?? '');
    if (found) picture.setAttribute('src', versionedUrl(...found));
  }
  return new Map(present.values());
}

/** Returns the address and the version of an image. Some downloaded files have "%20" in their names. */
async function find(address: string): Promise<[address: string, version: string]> {
  const version = (await fileVersion(address)) ?? '';
  const encoded = new URL(address);
  encoded.searchParams.set('path', (encoded.searchParams.get('path') ?? '').replace(/[^/]*$/, encodeURI));
  const encodedVersion = version || encoded.href === address ? '' : await fileVersion(encoded.href);
  return encodedVersion ? [encoded.href, encodedVersion] : [address, version];
}

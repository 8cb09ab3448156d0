/*
 * Draws one button for each source version that a message's projection holds as an artifact. A
 * click turns the source into a request for the file opener, whose card is drawn in the same
 * section. The hooks run before the early return for an empty list, because React needs them in
 * the same order on every render.
 */
import { useTranslation } from '../i18n/use-translation.ts';
import { citationResourceUrl } from '../runtime/addresses.ts';
import { classifyFile, formatByteSize } from '../shared/files.ts';
import { Icon } from '../shared/icon.tsx';
import type { CitationProjection, NumberedCitation } from './citation-projection.ts';
import { useFileOpener } from './use-file-opener.tsx';

/** The files that the agent has delivered with a message, in the versions that it delivered. */
export function MessageDeliverables({
  projection,
  sessionId,
}: {
  projection: CitationProjection | undefined;
  sessionId: string;
}) {
  const { t } = useTranslation();
  const { open, card } = useFileOpener(sessionId);
  const { artifacts = [] } = projection ?? {};
  if (artifacts.length === 0) return null;
  // A version that appears twice gets one button: for the versions a, b, a the map holds a and b
  // in that order, with the last record of a.
  const sources = new Map(artifacts.map(({ source }) => [source.sourceVersionId, source]));

  function openSource({ title, sourceVersionId, content, ...source }: NumberedCitation['source']) {
    // Only content of the kind "file" carries the path, type and hash that are read below.
    if (content.kind !== 'file') return;
    const { path, mimeType, sha256 } = content;
    open({
      name: title,
      path,
      mimeType,
      source: { ...source, title, sourceVersionId, content },
      external: {
        url: `${citationResourceUrl(sessionId, sourceVersionId)}?sha256=${sha256}`,
        kind: mimeType.startsWith('image/') ? 'image' : 'document',
        mimeType,
      },
    });
  }

  return (
    <section className="deliverables">
      <h3>{t('conversation.deliverables')}</h3>
      {[...sources.values()].map((source) => {
        const { title, content } = source;
        // Other content has no path, so its title is classified instead. It has no size either,
        // and the false that results is filtered out of the line of details.
        const path = content.kind === 'file' ? content.path : title;
        const { icon, label, extension } = classifyFile({ name: title, path, isDirectory: false });
        const size = content.kind === 'file' && formatByteSize(content.size);
        return (
          <button key={source.sourceVersionId} type="button" title={title} onClick={() => openSource(source)}>
            <Icon name={icon} />
            <b>{title}</b>
            <small>{[extension.toUpperCase(), label, size].filter(Boolean).join(' · ')}</small>
            <span>
              {t('conversation.openArtifact')}
              <Icon name="chevron" />
            </span>
          </button>
        );
      })}
      {card}
    </section>
  );
}

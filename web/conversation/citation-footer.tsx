/*
 * Lists a message's cited sources in a part that folds out, and opens the evidence of the one that
 * is clicked. The numbers, sources and ids come from the projection, and this component only words
 * them in the user's language. Ids without available evidence are counted in the summary and named
 * below the list.
 */
import { citationContentLabel, citationLocatorText, citationTitle } from '../../contracts/citation-compiler.ts';
import { useTranslation } from '../i18n/use-translation.ts';
import { Icon } from '../shared/icon.tsx';
import { useCitationOpener } from '../shared/openers.ts';
import type { CitationProjection } from './citation-projection.ts';

/** The sources that a message's citation numbers refer to. */
export function CitationFooter({
  projection,
  sessionId,
}: {
  projection: CitationProjection | undefined;
  sessionId: string;
}) {
  const { t, language } = useTranslation();
  const openCitation = useCitationOpener();
  if (!projection) return null;
  const { citations, unavailableIds } = projection;
  // With only unavailable ids the footer still appears, with a count of 0, so that the user learns
  // of them.
  if (citations.length === 0 && unavailableIds.length === 0) return null;
  return (
    <details
      className="citation-footer"
      onToggle={({ currentTarget }) => {
        // Scroll, because the last one would open below the visible area.
        if (currentTarget.open) currentTarget.scrollIntoView({ block: 'nearest' });
      }}
    >
      <summary>
        <Icon name="chevron" />
        {t('citation.evidenceCount', { count: citations.length })}
        {unavailableIds.length > 0 && ` · ${t('citation.unavailableCount', { count: unavailableIds.length })}`}
      </summary>
      <ol>
        {citations.map(({ source, evidence, number }) => {
          // The id is used three times below: as the key, as the request for the dialog, and as
          // `data-citation-card`. The dialog looks for that attribute to give the focus back if
          // the message was drawn again while it was open.
          const { evidenceId, locator, contentKind } = evidence;
          // The tooltip repeats the name and the place in full, for when the row has no room for
          // them.
          const place = citationLocatorText(locator, language);
          const name = citationTitle(source, language);
          return (
            <li key={evidenceId}>
              <button
                type="button"
                className="citation-row"
                data-citation-card={evidenceId}
                title={`${name} · ${place}`}
                onClick={() => openCitation(sessionId, [evidenceId])}
              >
                <span className="citation-number">{number}</span>
                <span>{name}</span>
                <small>
                  {citationContentLabel(contentKind, language)} · {place}
                </small>
              </button>
            </li>
          );
        })}
      </ol>
      {unavailableIds.length > 0 && (
        <p className="note" role="status">
          {t('citation.unavailableIds', { ids: unavailableIds.join(t('common.comma')) })}
        </p>
      )}
    </details>
  );
}

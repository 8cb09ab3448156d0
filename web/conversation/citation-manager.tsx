/*
 * Shows a conversation's evidence in a dialog, one page at a time, with a filter by title and
 * buttons to export the bibliography. An effect loads the page at `offset` whenever the offset,
 * the conversation, its live state or the attempt changes, and aborts the request before it. The
 * host must have the conversation running, so until then the dialog asks for that instead of
 * showing the list. Exporting loads all the evidence on its own and ignores the page and the
 * filter.
 */
import { useEffect, useState } from 'react';
import type { CitationEnvelope } from '../../contracts/citation.ts';
import {
  type BibliographyFormat,
  citationEvidenceIndex,
  citationLocatorText,
  citationTitle,
  exportCitationBibliography,
} from '../../contracts/citation-compiler.ts';
import { failureText } from '../i18n/failure-text.ts';
import { useTranslation } from '../i18n/use-translation.ts';
import { loadAllCitations } from '../runtime/citation-pages.ts';
import { useConversationRecord, useHostReturn } from '../runtime/kernel-hooks.ts';
import { browserKernel } from '../runtime/page.ts';
import { Alert } from '../shared/alert.tsx';
import { Button } from '../shared/button.tsx';
import { ConversationNeeded } from '../shared/conversation-starter.tsx';
import { saveText } from '../shared/download-file.ts';
import { ModalDialog } from '../shared/modal-dialog.tsx';
import { useCitationOpener } from '../shared/openers.ts';

/**
 * The step for going back, from offset 400 to 200 for example. Going forward uses the offset that
 * the host returned, so the two agree only while the host's pages have this length.
 */
const PAGE_SIZE = 200;
/**
 * The file extension for each format. The export buttons are made from these keys, in this order.
 */
const EXPORTS: Record<BibliographyFormat, string> = { bibtex: 'bib', 'csl-json': 'json', ris: 'ris' };

/** Lists a conversation's evidence page by page, and exports its bibliography. */
export function CitationManager({ sessionId, onClose }: { sessionId: string; onClose: () => void }) {
  const { t, language } = useTranslation();
  const openCitation = useCitationOpener();
  const [offset, setOffset] = useState(0);
  const [filter, setFilter] = useState('');
  const [envelope, setEnvelope] = useState<CitationEnvelope>();
  const [error, setError] = useState('');
  const [isExporting, setExporting] = useState(false);

  const [attempt, setAttempt] = useState(0);
  // A new attempt runs the effect below again. It happens only after an error, so a list that has
  // loaded isn't disturbed when the host comes back.
  useHostReturn(() => {
    if (error) setAttempt(attempt + 1);
  });

  const isLive = Boolean(useConversationRecord(sessionId)?.liveSessionId);
  useEffect(() => {
    if (!isLive) return;
    const end = new AbortController();
    // Clearing the old page first shows the loading note instead of evidence that belongs to
    // another offset.
    setEnvelope(undefined);
    setError('');
    browserKernel.commands.citation.list(sessionId, { offset, signal: end.signal }).then(
      (page) => {
        if (!end.signal.aborted) setEnvelope(page);
      },
      (cause) => {
        if (!end.signal.aborted) setError(failureText(cause));
      },
    );
    // Both callbacks check the signal, so a slow answer for a page that the user has left can't
    // replace the newer one.
    return () => end.abort();
  }, [sessionId, offset, isLive, attempt]);

  // Exports all of the conversation's evidence, not just what is shown. The buttons stay disabled
  // meanwhile, so two exports can't overlap.
  async function exportAll(format: BibliographyFormat) {
    setExporting(true);
    try {
      const bibliography = exportCitationBibliography(await loadAllCitations(sessionId), format, language);
      saveText(`citations.${EXPORTS[format]}`, bibliography);
    } catch (cause) {
      // This is the same error that the list uses, so the message takes the place of the list
      // until a page is loaded again.
      setError(failureText(cause));
    }
    // Reached after a failure too, because the error was caught above.
    setExporting(false);
  }

  const entries = envelope ? [...citationEvidenceIndex(envelope).values()] : [];
  // The filter covers the loaded page alone. Case and outer spaces don't matter: ` Water ` finds
  // `Groundwater levels`. An empty filter matches every title.
  const shown = entries.filter(({ source }) =>
    citationTitle(source, language).toLowerCase().includes(filter.trim().toLowerCase()),
  );
  // Undefined on the last page and while a page loads, which disables the button for the next one.
  const next = envelope?.nextOffset;
  return (
    <ModalDialog
      open
      onOpenChange={onClose}
      title={t('citation.manager')}
      className="modal-dialog-wide"
      footer={
        <>
          <Button variant="quiet" disabled={offset === 0} onClick={() => setOffset(Math.max(0, offset - PAGE_SIZE))}>
            {t('citation.previousPage')}
          </Button>
          <Button variant="quiet" disabled={next === undefined} onClick={() => setOffset(next ?? offset)}>
            {t('citation.nextPage')}
          </Button>
        </>
      }
    >
      <div className="citation-toolbar">
        <input
          className="text-field"
          aria-label={t('citation.filterPage')}
          placeholder={t('citation.filterPage')}
          value={filter}
          onChange={(event) => setFilter(event.target.value)}
        />
        {(Object.keys(EXPORTS) as BibliographyFormat[]).map((format) => (
          <Button
            key={format}
            variant="outline"
            disabled={isExporting || !isLive}
            onClick={() => void exportAll(format)}
          >
            {format.toUpperCase()}
          </Button>
        ))}
      </div>
      {!isLive ? (
        <ConversationNeeded conversationId={sessionId} text={t('citation.waits')} />
      ) : error ? (
        <Alert>{error}</Alert>
      ) : !envelope ? (
        <p className="note" role="status">
          {t('common.loading')}
        </p>
      ) : shown.length === 0 ? (
        <p className="note">{t('conversation.noCitations')}</p>
      ) : (
        <ul className="citation-list">
          {shown.map(({ source, evidence }) => (
            <li key={evidence.evidenceId}>
              <span>
                <strong>{citationTitle(source, language)}</strong>
                <small>{citationLocatorText(evidence.locator, language)}</small>
              </span>
              <Button variant="quiet" onClick={() => openCitation(sessionId, [evidence.evidenceId])}>
                {t('citation.view')}
              </Button>
            </li>
          ))}
        </ul>
      )}
    </ModalDialog>
  );
}

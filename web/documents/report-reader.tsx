import { type KeyboardEvent, type MouseEvent, useEffect, useLayoutEffect, useRef, useState } from 'react';
import type { DocumentCanvasTarget } from '../../contracts/canvas-document.ts';
import { shortened } from '../../contracts/shortened.ts';
import type { DocumentPosition } from '../canvas/canvas-view.ts';
import { useTranslation } from '../i18n/use-translation.ts';
import { Button, IconButton } from '../shared/button.tsx';
import { headingIdForTarget } from '../shared/headings.ts';
import { lazyView } from '../shared/lazy-view.tsx';
import { OpenCurrentVersionButton } from '../shared/open-current-version-button.tsx';
import { useCitationOpener } from '../shared/openers.ts';
import { useConversationWait } from '../shared/use-conversation-wait.ts';
import { useFileMoments } from '../shared/use-file-version.ts';
import { documentResourceUrl } from './office/document-resource.ts';
import { ReaderFileButtons, ReaderFrame, type ReaderProps, SourceLabel } from './office/reader-parts.tsx';
import {
  headingsInView,
  holdWhileGrowing,
  measureReport,
  ReportArticle,
  ReportOutline,
  readingPlace,
  scrollToHeading,
} from './reports/report-article.tsx';
import { lacksSources, useReport } from './reports/use-report.ts';
import { useReportActions } from './reports/use-report-actions.ts';
import { CsvTable, rowPlace, rowsInView } from './sheets/csv-table.tsx';

const PdfReader = lazyView(() => import('./pdf/pdf-reader.tsx'), <Reading />);

/**
 * Shows reports, tables and PDF files. A requested place is shown once. After that, the reader returns to where the
 * user left the document.
 */
export function ReportReader({
  view,
  active,
  positions,
  onContext,
}: ReaderProps & {
  positions: Map<string, DocumentPosition>;
  /** Called when the user may have moved, with a function that finds out where they are. */
  onContext: (find?: () => DocumentCanvasTarget | undefined) => void;
}) {
  const { t, language } = useTranslation();
  const { id, navigationId, source } = view;
  const openCitation = useCitationOpener();
  const [refreshes, setRefreshes] = useState(0);
  const [isOutlineOpen, setOutlineOpen] = useState(false);
  const scrollArea = useRef<HTMLDivElement>(null);
  const article = useRef<HTMLElement>(null);
  /** Where the user was in the version that has just been replaced. */
  const formerPlace = useRef<() => void>(undefined);
  const { report, update, loadSources } = useReport(view, refreshes, () => {
    formerPlace.current = scrollArea.current && article.current ? readingPlace(scrollArea.current) : undefined;
  });
  useFileMoments(active ? id : undefined, update);
  const content = report.state === 'ready' ? report.content : undefined;
  const markdown = content?.format === 'markdown' ? content : undefined;
  const failure = report.state === 'failed' ? report.failure : undefined;

  const refresh = () => setRefreshes(refreshes + 1);
  const isWithoutSources = markdown !== undefined && lacksSources(markdown);
  const isWaiting = useConversationWait(view.sessionId, isWithoutSources || failure?.code === 'read-failed', () => {
    if (!isWithoutSources) refresh();
    // If the sources are still missing later, an export will say why.
    else loadSources().catch(() => undefined);
  });

  const [notice, setNotice] = useState('');
  const { busy, run } = useReportActions({ view, article, update, loadSources, setNotice });

  // Messages about the previous document no longer apply.
  useEffect(() => setNotice(''), [id, view.revision, refreshes, language]);

  // Evidence for a whole source doesn't point to a place in it.
  const locator = view.locator?.kind === 'source' ? undefined : view.locator;
  const keepPosition = () => {
    const scrollTop = scrollArea.current?.scrollTop;
    if (active && scrollTop !== undefined) positions.set(id, { scrollTop, navigationId });
  };

  /**
   * Returns the place that the agent has shown as long as it is in view, otherwise what is. If the agent hasn't named a
   * place, that is the beginning.
   */
  function placeInView(): DocumentCanvasTarget | undefined {
    const { canvasTarget } = view;
    const area = scrollArea.current;
    if (content?.format === 'pdf') {
      const shown = (locator?.kind === 'document' && locator.page) || 1;
      const { pdfPage = shown } = positions.get(id) ?? {};
      return pdfPage === shown ? canvasTarget : { kind: 'page', number: pdfPage };
    }
    if (area && content?.format === 'csv' && content.rows.length > 1) {
      const rows = rowsInView(area, content.rows.length - 1);
      const { rowStart = 1, rowEnd = rowStart } = locator?.kind === 'table' ? locator : {};
      return rowStart <= rows.end && rowEnd >= rows.start ? canvasTarget : { kind: 'rows', ...rows };
    }
    if (!area || !markdown) return canvasTarget;
    const { headings } = markdown.rendered;
    const shown = locator ? headingIdForTarget(headings, locator, markdown.text) : headings[0]?.id;
    const inView = headingsInView(area);
    const current = headings.find((heading) => heading.id === inView[0]);
    if (!current || (shown && inView.includes(shown))) return canvasTarget;
    return { kind: 'locator', section: shortened(current.text, 499), nodeId: shortened(current.id, 499) };
  }
  const tellPlace = () => onContext(placeInView);
  useEffect(tellPlace, [view, content]);
  // The canvas keeps what it was told last, and that function holds the whole document.
  useEffect(() => () => onContext(), []);

  useLayoutEffect(() => {
    const goBack = formerPlace.current;
    formerPlace.current = undefined;
    if (!active || !content) return;
    const known = positions.get(id);
    const isPending = locator !== undefined && known?.navigationId !== navigationId;
    if (content.format === 'pdf') {
      if (isPending && !(locator.kind === 'document' && locator.page)) setNotice(t('document.locationUnavailable'));
      return;
    }
    const area = scrollArea.current;
    if (!area) return;
    if (known?.scrollTop && article.current) measureReport(article.current);
    area.scrollTop = known?.scrollTop ?? 0;
    const heading =
      markdown && isPending ? headingIdForTarget(markdown.rendered.headings, locator, markdown.text) : undefined;
    if (heading !== undefined) scrollToHeading(area, heading);
    else goBack?.();
    if (isPending) setNotice(heading === undefined ? follow(area) : '');
    keepPosition();
    if (!article.current) return;
    return holdWhileGrowing(article.current, () => {
      if (heading !== undefined) scrollToHeading(area, heading);
      else if (goBack) goBack();
      else if (known) area.scrollTop = known.scrollTop;
    });
  }, [active, content, navigationId]);

  /** Scrolls to the cited rows of a table, and returns the message to show. */
  function follow(area: HTMLElement): string {
    const row = locator?.kind === 'table' ? locator.rowStart : undefined;
    if (content?.format !== 'csv' || locator?.kind !== 'table' || !row || row >= content.rows.length) {
      return t('document.locationUnavailable');
    }
    area.scrollTop = rowPlace(row) - area.clientHeight / 2;
    return locator.columns?.length
      ? t('document.citedColumns', { names: locator.columns.join(t('common.comma')) })
      : '';
  }

  function press({ target }: MouseEvent) {
    const element = target instanceof Element ? target : null;
    const { citationId, citationIds } = element?.closest<HTMLElement>('[data-citation-id]')?.dataset ?? {};
    if (citationId) openCitation(view.sessionId, citationIds?.split(',') ?? [citationId]);
  }

  return (
    <ReaderFrame
      view={view}
      active={active}
      label={t('document.reader', { title: view.title })}
      notice={notice}
      isWaiting={isWaiting}
      toolbar={
        <>
          <span className="reader-title">
            <SourceLabel view={view} />
            <small title={view.path}>
              <bdi>{source ? `${source.content.sha256.slice(0, 8)} · ${view.path}` : view.path}</bdi>
            </small>
          </span>
          {view.format === 'markdown' && (
            <IconButton
              icon="menu"
              label={t('document.outline')}
              aria-pressed={isOutlineOpen}
              disabled={!markdown?.rendered.headings.length}
              onClick={() => setOutlineOpen(!isOutlineOpen)}
            />
          )}
          <ReaderFileButtons
            failure={failure}
            isBusy={busy !== undefined}
            isDownloading={busy === 'download'}
            onRefresh={refresh}
            onDownload={() => run('download')}
          />
          {failure?.code === 'content-changed' && source && (
            <OpenCurrentVersionButton sessionId={view.sessionId} source={source} />
          )}
          {view.format === 'markdown' && (
            <span className="reader-exports">
              <Button variant="outline" disabled={!markdown || busy !== undefined} onClick={() => run('markdown')}>
                {t('document.exportMarkdown')}
              </Button>
              <Button variant="outline" disabled={!markdown || busy !== undefined} onClick={() => run('export')}>
                {t(busy === 'export' ? 'workspace.generating' : 'workspace.downloadPdf')}
              </Button>
            </span>
          )}
        </>
      }
    >
      {failure && !isWaiting && (
        <p className="alert reader-failure" role="alert">
          {failure.text}
        </p>
      )}
      {report.state === 'loading' && <Reading />}
      {content?.format === 'pdf' && (
        <PdfReader
          key={content.readAt}
          url={documentResourceUrl(view)}
          title={view.title}
          page={locator?.kind === 'document' ? locator.page : undefined}
          navigationId={navigationId}
          position={positions.get(id)}
          onPosition={(position) => {
            const hasMoved = position.pdfPage !== positions.get(id)?.pdfPage;
            positions.set(id, position);
            if (hasMoved) tellPlace();
          }}
        />
      )}
      {content?.format === 'csv' && (
        // biome-ignore lint/a11y/noStaticElementInteractions: its keys select the table.
        <div
          ref={scrollArea}
          className="reader-scroll"
          // biome-ignore lint/a11y/noNoninteractiveTabindex: makes it scrollable with the keyboard.
          tabIndex={0}
          onScroll={keepPosition}
          onScrollEnd={tellPlace}
          onKeyDown={selectTable}
        >
          <CsvTable rows={content.rows} locator={locator} scrollArea={scrollArea} />
        </div>
      )}
      {markdown && (
        <div className="report-body">
          {isOutlineOpen && (
            <ReportOutline
              headings={markdown.rendered.headings}
              onOpen={(heading) => scrollArea.current && scrollToHeading(scrollArea.current, heading)}
              onClose={() => setOutlineOpen(false)}
            />
          )}
          {/* biome-ignore lint/a11y/noNoninteractiveTabindex: makes it scrollable with the keyboard. */}
          <div ref={scrollArea} className="reader-scroll" tabIndex={0} onScroll={keepPosition} onScrollEnd={tellPlace}>
            <ReportArticle ref={article} html={markdown.rendered.html} onPress={press} />
          </div>
        </div>
      )}
    </ReaderFrame>
  );
}

/** Browsers would select the whole page. */
function selectTable(event: KeyboardEvent): void {
  if (event.key !== 'a' || !(event.ctrlKey || event.metaKey)) return;
  event.preventDefault();
  getSelection()?.selectAllChildren(event.currentTarget);
}

function Reading() {
  const { t } = useTranslation();
  return <p className="note reader-waiting">{t('workspace.reading')}</p>;
}

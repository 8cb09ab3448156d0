import { type SubmitEvent, useEffect, useEffectEvent, useRef, useState } from 'react';
import type { DocumentCanvasTarget } from '../../contracts/canvas-document.ts';
import type { DocumentView } from '../canvas/canvas-view.ts';
import { failureText } from '../i18n/failure-text.ts';
import { useTranslation } from '../i18n/use-translation.ts';
import { browserKernel } from '../runtime/page.ts';
import { Button, IconButton } from '../shared/button.tsx';
import { OpenCurrentVersionButton } from '../shared/open-current-version-button.tsx';
import { useConversationWait } from '../shared/use-conversation-wait.ts';
import { downloadOriginal } from './office/document-resource.ts';
import type { OfficePosition, OfficeViewerHandle } from './office/office-viewer.ts';
import { ReaderFileButtons, ReaderFrame, type ReaderProps, SourceLabel } from './office/reader-parts.tsx';
import { useOfficeViewer } from './use-office-viewer.ts';

/** Shorter parts of a quotation could be anywhere. */
const SHORTEST_QUOTE = 8;

/** Shows Word, Excel and PowerPoint files as they look in Office. They can be read but not changed. */
export function OfficeReader({
  view,
  active,
  onContext,
}: ReaderProps & { onContext: (target: DocumentCanvasTarget) => void }) {
  const { t } = useTranslation();
  const { format, source, canvasTarget, navigationId } = view;
  const container = useRef<HTMLDivElement>(null);
  const [refreshes, setRefreshes] = useState(0);
  const { viewer, failure, position, notes } = useOfficeViewer(view, active, refreshes, container);
  const isReady = viewer !== undefined && failure === undefined;
  const refresh = () => setRefreshes(refreshes + 1);
  const isWaiting = useConversationWait(view.sessionId, failure?.code === 'read-failed', refresh);

  const [notice, setNotice] = useState('');
  const [query, setQuery] = useState('');
  const [matches, setMatches] = useState<number>();
  const [hasNotesOpen, setNotesOpen] = useState(false);
  const [isDownloading, setDownloading] = useState(false);

  // Messages about the previous file no longer apply.
  const [shown, setShown] = useState(viewer);
  if (shown !== viewer) {
    setShown(viewer);
    setNotice('');
    setMatches(undefined);
  }

  async function act(work: (open: OfficeViewerHandle) => unknown, otherwise = t('office.error.action')): Promise<void> {
    try {
      if (viewer && (await work(viewer)) === false) setNotice(otherwise);
    } catch (cause) {
      setNotice(failureText(cause, '') || otherwise);
    }
  }

  async function find(open: OfficeViewerHandle, text: string): Promise<void> {
    if (text) return setMatches(await open.findText(text));
    open.clearFind();
    setMatches(undefined);
  }

  function search(event: SubmitEvent) {
    event.preventDefault();
    void act((open) => find(open, query.trim()));
  }

  /** Looks for the quoted words, and only then for the heading. Returns whether the document has any of them. */
  async function lookUp(open: OfficeViewerHandle, target: Locator): Promise<boolean> {
    const show = (text: string, count?: number) => {
      setQuery(text);
      setMatches(count);
      return true;
    };
    for (const words of quotesOf(target)) {
      const count = await (open.findQuote?.(words, target.section ?? '') ?? open.findText(words));
      if (count > 0) return show(words, count);
    }
    for (const heading of headingsOf(target)) {
      if (open.goToSection?.(heading)) return show('');
      const count = await open.findText(heading);
      if (count > 0) return show(heading, count);
    }
    return false;
  }

  const follow = useEffectEvent((open: OfficeViewerHandle, target: DocumentCanvasTarget) => {
    setNotice('');
    if (target.kind === 'search') {
      setQuery(target.query);
      void act(() => find(open, target.query));
      return;
    }
    const place = target.kind === 'locator' && target.page ? ({ kind: 'page', number: target.page } as const) : target;
    const work = () => (place.kind === 'locator' ? lookUp(open, place) : goTo(place, open));
    void act(work, t('document.locationUnavailable'));
  });
  const followed = useRef('');
  const request = JSON.stringify([navigationId, view.revision, canvasTarget]);
  useEffect(() => {
    // The user stays where they are when they come back, or when the file has changed.
    if (!active || !isReady || !canvasTarget || followed.current === request) return;
    followed.current = request;
    follow(viewer, canvasTarget);
  }, [active, isReady, viewer, request]);

  const report = useEffectEvent(onContext);
  const { current, label } = position;
  useEffect(() => {
    if (current < 1) return;
    if (format === 'pptx') report({ kind: 'slide', number: current });
    else if (format === 'docx') report({ kind: 'page', number: current });
    else if (label) report({ kind: 'sheet', name: label });
  }, [format, current, label]);

  async function download() {
    setDownloading(true);
    try {
      await downloadOriginal(view);
    } catch (cause) {
      setNotice(failureText(cause, '') || t('workspace.downloadFailed'));
    } finally {
      setDownloading(false);
    }
  }

  async function openInSystem() {
    try {
      await browserKernel.commands.session.openInSystem(view.sessionId, view.path);
    } catch (cause) {
      setNotice(failureText(cause, '') || t('workspace.loadFailed'));
    }
  }

  async function copy(open: OfficeViewerHandle) {
    const result = await open.copySelection?.();
    if (result) setNotice(t(`office.copy.${result.status}`));
  }

  const isChanged = failure?.code === 'content-changed';
  return (
    <ReaderFrame
      view={view}
      active={active}
      label={t('office.reader', { title: view.title })}
      notice={notice}
      isWaiting={isWaiting}
      toolbar={
        <>
          <span className="reader-title">
            <b title={view.title}>{view.title}</b>
            <SourceLabel view={view} />
            <small>
              <bdi dir="ltr">{!failure && positionText(view, position, t)}</bdi>
            </small>
          </span>
          <ReaderFileButtons
            failure={failure}
            isBusy={isDownloading}
            isDownloading={isDownloading}
            onRefresh={refresh}
            onDownload={download}
          />
          {!source && <IconButton icon="external" label={t('office.openSystem')} onClick={openInSystem} />}
        </>
      }
      tools={
        <div className="view-tools office-tools">
          {/* biome-ignore lint/a11y/useSemanticElements: not all browsers know the search element yet. */}
          <form role="search" onSubmit={search}>
            <input
              className="text-field"
              placeholder={t('office.searchPlaceholder')}
              aria-label={t('office.search')}
              value={query}
              onChange={({ target }) => {
                setQuery(target.value);
                if (!target.value) void act((open) => find(open, ''));
              }}
            />
            <IconButton icon="search" type="submit" label={t('office.search')} disabled={!isReady} />
            <span className="office-matches" aria-live="polite">
              {matches !== undefined && t('office.matches', { count: matches })}
            </span>
            <IconButton
              label={t('office.previousMatch')}
              disabled={!isReady || !matches}
              onClick={() => act((open) => open.findPrev())}
            >
              ↑
            </IconButton>
            <IconButton
              label={t('office.nextMatch')}
              disabled={!isReady || !matches}
              onClick={() => act((open) => open.findNext())}
            >
              ↓
            </IconButton>
          </form>
          <IconButton label={t('office.zoomOut')} disabled={!isReady} onClick={() => act((open) => open.zoomOut())}>
            −
          </IconButton>
          <IconButton label={t('office.zoomIn')} disabled={!isReady} onClick={() => act((open) => open.zoomIn())}>
            ＋
          </IconButton>
          <Button variant="quiet" disabled={!isReady} onClick={() => act((open) => open.fitWidth())}>
            {t('office.fitWidth')}
          </Button>
          <Button variant="quiet" disabled={!isReady} onClick={() => act((open) => open.fitPage())}>
            {t('office.fitPage')}
          </Button>
          {format === 'xlsx' && (
            <Button variant="quiet" disabled={!isReady} onClick={() => act(copy)}>
              {t('office.copySelection')}
            </Button>
          )}
          {format === 'pptx' && (
            <Button
              variant="quiet"
              aria-pressed={hasNotesOpen}
              disabled={!isReady}
              onClick={() => setNotesOpen(!hasNotesOpen)}
            >
              {t('office.notes')}
            </Button>
          )}
        </div>
      }
    >
      {failure && !isWaiting && (
        <div className="office-failure" role="alert">
          <strong>{t('office.loadFailed')}</strong>
          <p>{failure.text}</p>
          <div>
            {!isChanged && (
              <Button variant="outline" onClick={refresh}>
                {t('common.retry')}
              </Button>
            )}
            {!failure.code && (
              <Button variant="outline" disabled={isDownloading} onClick={download}>
                {t(isDownloading ? 'workspace.downloading' : 'workspace.downloadOriginal')}
              </Button>
            )}
            {isChanged && source && <OpenCurrentVersionButton sessionId={view.sessionId} source={source} />}
          </div>
        </div>
      )}
      {!viewer && !failure && <p className="note reader-waiting">{t('office.loading')}</p>}
      <div className="office-body" hidden={failure !== undefined}>
        <div ref={container} className="office-pages" data-format={format} />
        {format === 'pptx' && hasNotesOpen && (
          <aside className="office-notes">
            <h3>{t('office.notesFor', { current: current || 1 })}</h3>
            <p>{notes || t('office.noNotes')}</p>
          </aside>
        )}
      </div>
    </ReaderFrame>
  );
}

type Locator = Extract<DocumentCanvasTarget, { kind: 'locator' }>;

function quotesOf({ quote = '' }: Locator): string[] {
  // Only parts of a quotation may stand together in the document.
  const parts = quote.split(/\n|…+|\.{3,}/).filter((part) => part.trim().length >= SHORTEST_QUOTE);
  return [quote, ...parts].filter((passage) => passage.trim() !== '');
}

function headingsOf({ section = '', nodeId = '', quote = '' }: Locator): string[] {
  // Some name the chapter as well, such as in "4 Crossings > 4.2 Refuges".
  const [last = ''] = section.split(/\s[>›»/]\s/).slice(-1);
  // Some quote nothing but a heading, whose number may not be part of the text.
  return [section, last, nodeId, quote].filter((passage) => passage.trim() !== '');
}

/** Goes to a target. Returns false if documents of this format have no such place. */
async function goTo(
  target: DocumentCanvasTarget,
  { goToPage, goToSlide, goToSheet, scrollToCell }: OfficeViewerHandle,
): Promise<boolean> {
  switch (target.kind) {
    case 'page': {
      // Slides are also cited by page.
      const go = goToPage ?? goToSlide;
      go?.(target.number);
      return go !== undefined;
    }
    case 'slide':
      goToSlide?.(target.number);
      return goToSlide !== undefined;
    case 'sheet':
      await goToSheet?.(target.name);
      return goToSheet !== undefined;
    case 'sheet-cell':
      await goToSheet?.(target.sheet);
      await scrollToCell?.(target.cell);
      return goToSheet !== undefined;
    default:
      return false;
  }
}

function positionText(
  { format }: DocumentView,
  { current, total, label = '' }: OfficePosition,
  t: ReturnType<typeof useTranslation>['t'],
): string {
  if (!total) return t('office.positionPending');
  if (format === 'xlsx') return t('office.sheetPosition', { label, current, total });
  return t(format === 'pptx' ? 'office.slidePosition' : 'office.pagePosition', { current, total });
}

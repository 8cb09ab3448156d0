import { useEffect, useEffectEvent, useRef, useState } from 'react';
import type { DocumentPosition } from '../../canvas/canvas-view.ts';
import { useTranslation } from '../../i18n/use-translation.ts';
import { Button, IconButton } from '../../shared/button.tsx';
import { clampPage, openPdf, type PdfView } from './pdf-view.ts';
import '../../styles/documents.css';

const ZOOM_STEP = 1.2;
const SMALLEST_SCALE = 0.25;
const LARGEST_SCALE = 4;

/** Shows all pages of a PDF file one below the other. It opens at the page and the zoom where the user left it. */
export default function PdfReader({
  url,
  title,
  page,
  navigationId = 0,
  position,
  onPosition,
}: {
  url: string;
  title: string;
  /** Where to open. Without it, the reader stays where it is. */
  page?: number;
  navigationId?: number;
  position?: DocumentPosition;
  onPosition?: (position: DocumentPosition) => void;
}) {
  const { t } = useTranslation();
  const container = useRef<HTMLDivElement>(null);
  const view = useRef<PdfView>(undefined);
  const [{ current, count, scale }, setShown] = useState({ current: 1, count: 0, scale: 1 });
  const [hasFailed, setFailed] = useState(false);
  /** What the user writes into the page field, until they leave it. */
  const [typed, setTyped] = useState<string>();

  const tell = useEffectEvent((place: { scrollTop: number; pdfPage: number; pdfScale: string }) =>
    onPosition?.({ ...place, navigationId }),
  );
  const start = useEffectEvent(() => {
    const known = page === undefined || position?.navigationId === navigationId ? position : undefined;
    return { page: known?.pdfPage ?? page ?? 1, scale: known?.pdfScale ?? 'page-width' };
  });

  useEffect(() => {
    if (!container.current) return;
    setShown({ current: 1, count: 0, scale: 1 });
    setFailed(false);
    const opened = openPdf(container.current, url, {
      start,
      onChange(shown, place) {
        setShown(shown);
        tell(place);
      },
      onFailure: () => setFailed(true),
    });
    view.current = opened;
    return () => {
      view.current = undefined;
      opened.close();
    };
  }, [url]);

  useEffect(() => {
    if (page !== undefined) view.current?.goTo(page);
  }, [page, navigationId]);

  const goTo = (wanted: number) => {
    if (Number.isFinite(wanted)) view.current?.goTo(clampPage(wanted, count));
  };
  const zoomBy = (factor: number) =>
    view.current?.setScale(String(Math.min(LARGEST_SCALE, Math.max(SMALLEST_SCALE, scale * factor))));

  return (
    <section className="pdf-reader" aria-label={title}>
      <div className="view-tools pdf-tools" role="toolbar" aria-label={t('document.pdfControls')}>
        <IconButton
          label={t('document.pdfPrevious')}
          disabled={count === 0 || current === 1}
          onClick={() => goTo(current - 1)}
        >
          ‹
        </IconButton>
        <input
          type="number"
          className="text-field"
          aria-label={t('document.pdfPage')}
          min={1}
          max={count || 1}
          value={typed ?? current}
          disabled={count === 0}
          onChange={({ target }) => {
            setTyped(target.value);
            if (target.value) goTo(Number(target.value));
          }}
          onBlur={() => setTyped(undefined)}
        />
        <span> / {count || '—'}</span>
        <IconButton
          label={t('document.pdfNext')}
          disabled={count === 0 || current === count}
          onClick={() => goTo(current + 1)}
        >
          ›
        </IconButton>
        <i />
        <IconButton
          label={t('document.pdfZoomOut')}
          disabled={count === 0 || scale <= SMALLEST_SCALE}
          onClick={() => zoomBy(1 / ZOOM_STEP)}
        >
          −
        </IconButton>
        <output>{Math.round(scale * 100)}%</output>
        <IconButton
          label={t('document.pdfZoomIn')}
          disabled={count === 0 || scale >= LARGEST_SCALE}
          onClick={() => zoomBy(ZOOM_STEP)}
        >
          +
        </IconButton>
        <Button variant="quiet" disabled={count === 0} onClick={() => view.current?.setScale('page-width')}>
          {t('document.pdfFitWidth')}
        </Button>
      </div>
      {hasFailed && (
        <p className="alert reader-failure" role="alert">
          {t('document.pdfUnavailable')}
        </p>
      )}
      {count === 0 && !hasFailed && <p className="note reader-waiting">{t('workspace.reading')}</p>}
      <div className="pdf-body">
        <div ref={container} className="pdf-pages">
          <div className="pdfViewer" />
        </div>
      </div>
    </section>
  );
}

// This import comes first, because it sets the global variable through which the viewer finds the library.
import { AnnotationMode, GlobalWorkerOptions, getDocument } from 'pdfjs-dist';
import rendererUrl from 'pdfjs-dist/build/pdf.renderer.min.mjs?url';
import workerUrl from 'pdfjs-dist/build/pdf.worker.min.mjs?url';
import { EventBus, LinkTarget, PDFLinkService, PDFViewer } from 'pdfjs-dist/web/pdf_viewer.mjs';
import 'pdfjs-dist/web/pdf_viewer.css';

GlobalWorkerOptions.workerSrc = workerUrl;
// Pages are also painted in a worker, so that long documents scroll while they are being drawn.
GlobalWorkerOptions.rendererSrc = rendererUrl;

export interface PdfView {
  goTo(page: number): void;
  /** Takes "page-width" or a number. */
  setScale(scale: string): void;
  close(): void;
}

interface Listeners {
  /** Called once the pages are known. */
  start(): { readonly page: number; readonly scale: string };
  onChange(
    shown: { readonly current: number; readonly count: number; readonly scale: number },
    place: { readonly scrollTop: number; readonly pdfPage: number; readonly pdfScale: string },
  ): void;
  onFailure(): void;
}

export function clampPage(page: number, count: number): number {
  return Math.max(1, Math.min(count, Math.trunc(page)));
}

/** Shows a file in a scrolling element, which must contain the viewer's own element. */
export function openPdf(container: HTMLDivElement, url: string, { start, onChange, onFailure }: Listeners): PdfView {
  const end = new AbortController();
  const eventBus = new EventBus();
  const linkService = new PDFLinkService({
    eventBus,
    externalLinkTarget: LinkTarget.BLANK,
    externalLinkRel: 'noopener noreferrer',
  });
  const viewer = new PDFViewer({
    container,
    viewer: container.firstElementChild as HTMLDivElement,
    eventBus,
    linkService,
    annotationMode: AnnotationMode.ENABLE,
    removePageBorders: true,
    abortSignal: end.signal,
  } as ConstructorParameters<typeof PDFViewer>[0]);
  linkService.setViewer(viewer);

  /** A hidden tab has no width that a page could be fitted to, so the scale waits until it has one. */
  let pendingScale: string | undefined;

  function report() {
    if (end.signal.aborted || viewer.pagesCount === 0) return;
    const { currentPageNumber: current, pagesCount: count, currentScale: scale } = viewer;
    const pdfScale = pendingScale ?? viewer.currentScaleValue;
    onChange({ current, count, scale }, { scrollTop: container.scrollTop, pdfPage: current, pdfScale });
  }

  eventBus.on('pagesinit', () => {
    const { page, scale } = start();
    pendingScale = container.clientWidth ? undefined : scale;
    viewer.currentScaleValue = pendingScale ? '1' : scale;
    viewer.currentPageNumber = clampPage(page, viewer.pagesCount);
    report();
  });
  eventBus.on('pagechanging', report);
  eventBus.on('scalechanging', report);
  eventBus.on('pagerendered', ({ error }: { error?: unknown }) => {
    if (error && !end.signal.aborted) onFailure();
  });

  const sizes = new ResizeObserver(() => {
    if (viewer.pagesCount === 0 || !container.clientWidth) return;
    if (!pendingScale && viewer.currentScaleValue !== 'page-width') return;
    const page = viewer.currentPageNumber;
    const wasPending = pendingScale !== undefined;
    const scale = pendingScale ?? 'page-width';
    pendingScale = undefined;
    viewer.currentScaleValue = scale;
    if (wasPending) viewer.scrollPageIntoView({ pageNumber: page });
  });
  sizes.observe(container);

  const resources = (folder: string) => new URL(`/pdf/${folder}/`, location.origin).href;
  const task = getDocument({
    url,
    withCredentials: true,
    cMapUrl: resources('cmaps'),
    cMapPacked: true,
    standardFontDataUrl: resources('standard_fonts'),
    wasmUrl: resources('wasm'),
    iccUrl: resources('iccs'),
  });
  task.promise.then(
    (document) => {
      if (end.signal.aborted) return;
      linkService.setDocument(document);
      viewer.setDocument(document);
    },
    (cause) => {
      if (end.signal.aborted) return;
      console.warn('PDF preview failed:', cause);
      onFailure();
    },
  );

  return {
    goTo(page) {
      if (viewer.pagesCount > 0) viewer.currentPageNumber = clampPage(page, viewer.pagesCount);
    },
    setScale(scale) {
      if (viewer.pagesCount > 0) viewer.currentScaleValue = scale;
    },
    close() {
      sizes.disconnect();
      end.abort();
      viewer.setDocument(null as never);
      linkService.setDocument(null);
      void task.destroy();
    },
  };
}

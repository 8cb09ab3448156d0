import type { OfficePosition, OfficeViewerHandle } from './office-viewer.ts';
import { findInBlocks } from './text-search.ts';

/**
 * Shows pages one below the other in an iframe. Whatever a document contains, nothing in it can run, load anything or
 * navigate away.
 */

const POLICY = "default-src 'none'; style-src 'unsafe-inline'; img-src data: blob:; font-src data: blob:";
const STYLE = `
html { color-scheme: light; background: var(--desk); overflow: auto; scrollbar-width: thin; }
body { margin: 0; }
main { width: max-content; min-width: 100%; box-sizing: border-box; padding: 12px; }
.sheet { position: relative; margin: 0 auto 12px; background: #fff; box-shadow: 0 1px 4px rgb(0 0 0 / 0.25); overflow: hidden; }
::highlight(match) { background: #ffe08a; color: #000; }
::highlight(current) { background: #f08c1a; color: #000; }
`;
const MARGIN = 24;
const ZOOM_STEP = 1.2;
const SMALLEST_SCALE = 0.25;
const LARGEST_SCALE = 4;
/** If no more than this is left of a page at the upper edge, the next one counts as the current page. */
const LEFTOVER = 48;

export async function createPaperFrame(container: HTMLElement): Promise<{ document: Document; main: HTMLElement }> {
  const frame = document.createElement('iframe');
  frame.className = 'paper-frame';
  frame.title = container.closest('[aria-label]')?.ariaLabel ?? '';
  frame.setAttribute('sandbox', 'allow-same-origin');
  const desk = getComputedStyle(container).backgroundColor;
  frame.srcdoc =
    `<!doctype html><html style="--desk: ${desk}"><head><meta charset="utf-8">` +
    `<meta http-equiv="Content-Security-Policy" content="${POLICY}"><style>${STYLE}</style></head><body><main></main></body></html>`;
  const loaded = new Promise((resolve) => frame.addEventListener('load', resolve, { once: true }));
  container.append(frame);
  await loaded;
  const main = frame.contentDocument?.querySelector('main');
  if (!main) throw new Error('The document was closed');
  // The page's shortcuts also work after a click into the document.
  main.ownerDocument.addEventListener('keydown', (event) => {
    const { key, code, ctrlKey, metaKey, shiftKey, altKey, repeat } = event;
    const keys = { key, code, ctrlKey, metaKey, shiftKey, altKey, repeat };
    const isFree = frame.dispatchEvent(new KeyboardEvent('keydown', { ...keys, bubbles: true, cancelable: true }));
    if (!isFree) event.preventDefault();
  });
  return { document: main.ownerDocument, main };
}

type Scale = number | 'width' | 'page';

export class PaperView {
  private scale: Scale = 'width';
  private top = 0;
  private matches: readonly Range[] = [];
  private match = 0;
  /** The last pages can't reach the upper edge, so the page that was asked for counts until somebody scrolls. */
  private asked = { index: 0, top: 0 };
  private readonly end = new AbortController();
  private readonly frame: Window & typeof globalThis;
  private readonly scroller: Element;

  constructor(
    private readonly main: HTMLElement,
    private readonly pages: readonly HTMLElement[],
    private readonly options: {
      /** Returns the elements that contain running text, once everything is drawn. */
      readonly blocks: () => Iterable<Element> | Promise<Iterable<Element>>;
      readonly onPosition: (position: OfficePosition) => void;
      /** Called with the pages that come into view, counted from 0. */
      readonly onShow?: (first: number, last: number) => void;
      /** Called when the pages have a new scale. */
      readonly onScale?: () => void;
      /** The largest scale at which pages are fitted to the view. */
      readonly largestFit: number;
    },
  ) {
    const { defaultView, documentElement } = main.ownerDocument;
    if (!defaultView) throw new Error('The document was closed');
    this.frame = defaultView;
    this.scroller = documentElement;
    const { signal } = this.end;
    main.ownerDocument.addEventListener('scroll', () => this.look(), { signal, passive: true });
    defaultView.addEventListener('resize', () => this.resize(), { signal });
    for (const link of main.querySelectorAll('a')) release(link);
    this.resize();
  }

  /** The operations that all paged formats share. */
  handle(): Omit<OfficeViewerHandle, 'format'> {
    return {
      findText: (query) => this.find(query),
      findNext: () => this.step(1),
      findPrev: () => this.step(-1),
      clearFind: () => this.mark([]),
      zoomIn: () => this.zoom(this.factor() * ZOOM_STEP),
      zoomOut: () => this.zoom(this.factor() / ZOOM_STEP),
      fitWidth: () => this.zoom('width'),
      fitPage: () => this.zoom('page'),
      destroy: () => this.end.abort(),
    };
  }

  goTo(page: number): void {
    const index = Math.max(1, Math.min(this.pages.length, page)) - 1;
    const wanted = this.pages[index];
    if (!wanted) return;
    this.scroller.scrollTop += wanted.getBoundingClientRect().top - MARGIN / 2;
    this.asked = { index, top: this.scroller.scrollTop };
    // The scroll event comes later, and the frame may be resized before that.
    this.look();
  }

  private zoom(scale: Scale): void {
    this.scale = typeof scale === 'number' ? Math.min(LARGEST_SCALE, Math.max(SMALLEST_SCALE, scale)) : scale;
    this.resize();
  }

  private factor(): number {
    return Number(this.main.style.zoom) || 1;
  }

  /** Also runs when a hidden tab is shown again, because an iframe without a size loses its scroll position. */
  private resize(): void {
    const { clientWidth: width, clientHeight: height } = this.scroller;
    if (!width) return;
    const current = this.factor();
    const size = (side: 'offsetWidth' | 'offsetHeight') => Math.max(1, ...this.pages.map((page) => page[side]));
    const fitting = (width - MARGIN) / size('offsetWidth');
    const { largestFit } = this.options;
    const factor =
      typeof this.scale === 'number'
        ? this.scale
        : Math.min(fitting, this.scale === 'page' ? (height - MARGIN) / size('offsetHeight') : largestFit);
    this.main.style.zoom = String(factor);
    this.options.onScale?.();
    const isAsked = this.top === this.asked.top;
    this.scroller.scrollTop = (this.top / current) * factor;
    if (isAsked) this.asked.top = this.scroller.scrollTop;
    this.look();
  }

  private look(): void {
    const { clientHeight } = this.scroller;
    if (!clientHeight) return;
    this.top = this.scroller.scrollTop;
    const isBelow = (edge: number) => (page: HTMLElement) => page.getBoundingClientRect().bottom > edge;
    const first = Math.max(0, this.pages.findIndex(isBelow(0)));
    const last = this.pages.findIndex(isBelow(clientHeight));
    this.options.onShow?.(first, last < 0 ? this.pages.length - 1 : last);
    const upper = this.pages.findIndex(isBelow(Math.min(LEFTOVER, clientHeight / 2)));
    const front = this.top === this.asked.top ? this.asked.index : upper;
    this.options.onPosition({ current: (front < 0 ? this.pages.length - 1 : front) + 1, total: this.pages.length });
  }

  private async find(query: string): Promise<number> {
    const ranges = findInBlocks(await this.options.blocks(), query);
    this.show(ranges);
    return ranges.length;
  }

  /** Marks cited words, and scrolls to the first ones below the heading, or else to the first of all. */
  async findQuote(words: string, heading: Range | undefined): Promise<number> {
    const ranges = findInBlocks(await this.options.blocks(), words, true);
    const below = ranges.findIndex((range) => heading?.comparePoint(range.startContainer, range.startOffset) !== -1);
    this.show(ranges, Math.max(0, below));
    return ranges.length;
  }

  /** Marks these stretches of text, and scrolls to one of them. */
  show(ranges: readonly Range[], first = 0): void {
    this.mark(ranges);
    this.step(first);
  }

  private mark(ranges: readonly Range[]): void {
    this.matches = ranges;
    this.match = 0;
    const { CSS, Highlight } = this.frame;
    CSS.highlights.set('match', new Highlight(...ranges));
    CSS.highlights.delete('current');
  }

  private step(by: number): void {
    const { length } = this.matches;
    if (length === 0) return;
    this.match = (this.match + by + length) % length;
    const range = this.matches[this.match];
    if (!range) return;
    const { CSS, Highlight } = this.frame;
    const current = new Highlight(range);
    current.priority = 1;
    CSS.highlights.set('current', current);
    const { top, bottom, left, right } = range.getBoundingClientRect();
    const { clientHeight, clientWidth } = this.scroller;
    if (top < 0 || bottom > clientHeight) this.scroller.scrollTop += (top + bottom) / 2 - clientHeight / 2;
    if (left < 0 || right > clientWidth) this.scroller.scrollLeft += (left + right) / 2 - clientWidth / 2;
    this.look();
  }
}

/** Disables a link unless it points into the document, because it would open another page in the frame. */
export function release(link: Element): void {
  for (const name of ['href', 'xlink:href']) {
    if (!link.getAttribute(name)?.startsWith('#')) link.removeAttribute(name);
  }
}

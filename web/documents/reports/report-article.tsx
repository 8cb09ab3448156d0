import { type MouseEvent, memo, type RefObject, type SyntheticEvent, useEffect, useLayoutEffect, useRef } from 'react';
import { i18n } from '../../i18n/i18n.ts';
import { useTranslation } from '../../i18n/use-translation.ts';
import { finishMarkdown } from '../../markdown/markdown-text.tsx';
import { showHeldPicture } from '../../shared/foreign-pictures.ts';
import { copyFormulasOnce } from './copied-formulas.ts';
import { pictureName } from './report-export.ts';
import type { ReportHeading } from './report-html.ts';

const ABOVE_HEADING = 16;
const INDENT = 10;
const BETWEEN_PARTS_MS = 30;
const HOLD_MS = 5_000;
const UNMEASURED_PART = '.report-part:not(.is-measured)';

/**
 * A report's text. Its citation markers and image placeholders are buttons without handlers, so clicks are handled
 * here.
 */
export function ReportArticle({
  ref,
  html,
  onPress,
}: {
  ref: RefObject<HTMLElement | null>;
  html: string;
  onPress: (event: MouseEvent) => void;
}) {
  function press(event: MouseEvent) {
    if (!showHeldPicture(event.target)) onPress(event);
  }
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions lint/a11y/useKeyWithClickEvents: it contains the buttons.
    <div className="report-page" onClick={press} onErrorCapture={nameMissingPicture}>
      <ReportText ref={ref} html={html} />
    </div>
  );
}

/** Otherwise, a picture that can't be loaded would leave nothing but a gap. */
function nameMissingPicture({ target }: SyntheticEvent): void {
  if (!(target instanceof HTMLImageElement)) return;
  const name = pictureName(target);
  target.dataset.missing = name;
  target.alt = i18n.t('workspace.imageLoadFailed', { name });
}

/** Drawn only once for each text, so that colours and images that are added later stay. */
const ReportText = memo(function ReportText({ ref, html }: { ref: RefObject<HTMLElement | null>; html: string }) {
  useLayoutEffect(() => {
    const article = ref.current;
    if (!article || !html) return;
    finishMarkdown(article);
    // Lay out the rest part by part while the user reads the beginning.
    const rest = [...article.querySelectorAll(UNMEASURED_PART)];
    const timer = setInterval(() => {
      rest.shift()?.classList.add('is-measured');
      if (rest.length === 0) clearInterval(timer);
    }, BETWEEN_PARTS_MS);
    return () => clearInterval(timer);
  }, [ref, html]);
  useEffect(() => (ref.current ? copyFormulasOnce(ref.current) : undefined), [ref]);
  return <article ref={ref} className="markdown report" dangerouslySetInnerHTML={{ __html: html }} />;
});

/** Lays out all parts at once, for positions that are stored as a distance from the top. */
export function measureReport(article: HTMLElement): void {
  for (const part of article.querySelectorAll(UNMEASURED_PART)) part.classList.add('is-measured');
}

export function ReportOutline({
  headings,
  onOpen,
  onClose,
}: {
  headings: readonly ReportHeading[];
  onOpen: (headingId: string) => void;
  onClose: () => void;
}) {
  const { t } = useTranslation();
  const outline = useRef<HTMLElement>(null);
  function open(id: string) {
    onOpen(id);
    // On a narrow canvas, the table of contents covers the text.
    if (outline.current && getComputedStyle(outline.current).position === 'absolute') onClose();
  }
  return (
    <nav ref={outline} className="report-outline" aria-label={t('document.outline')}>
      {headings.map(({ id, text, level }) => (
        <button key={id} type="button" title={text} style={{ paddingLeft: level * INDENT }} onClick={() => open(id)}>
          {text}
        </button>
      ))}
    </nav>
  );
}

/** Returns the ids of the heading under which the user reads, and then of all in view. */
export function headingsInView(area: HTMLElement): string[] {
  const { top, bottom, height } = area.getBoundingClientRect();
  const headings = [...area.querySelectorAll<HTMLElement>('[data-document-heading]')]
    .filter(({ textContent }) => textContent.trim())
    .map((heading) => ({ id: heading.dataset.documentHeading ?? '', top: heading.getBoundingClientRect().top }));
  const current = headings.findLast((heading) => heading.top < top + height / 3) ?? headings[0];
  const inView = headings.filter((heading) => heading.top >= top && heading.top < bottom);
  return current ? [current, ...inView].map(({ id }) => id) : [];
}

export function scrollToHeading(area: HTMLElement, id: string): void {
  const heading = area.querySelector(`[data-document-heading="${CSS.escape(id)}"]`);
  if (!heading) return;
  area.scrollTop += heading.getBoundingClientRect().top - area.getBoundingClientRect().top - ABOVE_HEADING;
}

/**
 * Remembers what is at the top of the visible area. Returns how to get back to it after the report has changed there,
 * above or below, or nothing if the user is at the beginning.
 */
export function readingPlace(area: HTMLElement): (() => void) | undefined {
  if (area.scrollTop === 0) return undefined;
  // The chunks themselves have no place in the layout.
  const chunks = () => [...area.querySelectorAll('.markdown-chunk > :first-child')];
  const topOf = (chunk: Element) => chunk.getBoundingClientRect().top - area.getBoundingClientRect().top;
  const former = chunks().map((chunk) => ({ text: chunk.textContent, top: topOf(chunk) }));
  const first = former.findLastIndex(({ top }) => top <= 0);
  const nearest = former
    .map((chunk, index) => ({ ...chunk, index }))
    .filter(({ text }) => text.trim())
    .sort((one, other) => Math.abs(one.index - first) - Math.abs(other.index - first));
  return () => {
    const now = chunks();
    const texts = now.map(({ textContent }) => textContent);
    for (const { text, top, index } of nearest) {
      // Some texts occur several times. Usually, everything has changed on one side only.
      const places = [index + now.length - former.length, index, texts.indexOf(text)];
      const chunk = now[places.find((place) => texts[place] === text) ?? -1];
      if (!chunk) continue;
      area.scrollTop += topOf(chunk) - top;
      return;
    }
  };
}

/** Images that load late move the text below them. This keeps returning to the same place until the user scrolls. */
export function holdWhileGrowing(article: HTMLElement, bringBack: () => void): () => void {
  const end = new AbortController();
  const sizes = new ResizeObserver(bringBack);
  sizes.observe(article);
  end.signal.addEventListener('abort', () => sizes.disconnect());
  for (const moving of ['wheel', 'pointerdown', 'touchstart', 'keydown']) {
    // This includes the scroll bar and the table of contents.
    window.addEventListener(moving, () => end.abort(), { signal: end.signal, capture: true, passive: true });
  }
  const timer = setTimeout(() => end.abort(), HOLD_MS);
  end.signal.addEventListener('abort', () => clearTimeout(timer));
  return () => end.abort();
}

import { type MouseEvent, memo, type RefObject, useLayoutEffect, useRef } from 'react';
import { useTranslation } from '../i18n/use-translation.ts';
import { finishMarkdown } from '../markdown/markdown-text.tsx';
import { showHeldPicture } from '../shared/foreign-pictures.ts';
import type { ReportHeading } from './report-html.ts';

const ABOVE_HEADING = 16;
const INDENT = 10;
const BETWEEN_PARTS_MS = 30;
const HOLD_MS = 5_000;
const UNMEASURED_PART = '.report-part:not(.is-measured)';

/** A report's text. Its markers and the pictures of other servers are buttons without a will of their own. */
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
    // biome-ignore lint/a11y/noStaticElementInteractions lint/a11y/useKeyWithClickEvents: what can be pressed inside are buttons.
    <div className="report-page" onClick={press}>
      <ReportText ref={ref} html={html} />
    </div>
  );
}

/** Drawn once a text: colours and pictures that came later stay. */
const ReportText = memo(function ReportText({ ref, html }: { ref: RefObject<HTMLElement | null>; html: string }) {
  useLayoutEffect(() => {
    const article = ref.current;
    if (!article || !html) return;
    finishMarkdown(article);
    // The user reads the beginning while the rest gets its true height.
    const rest = [...article.querySelectorAll(UNMEASURED_PART)];
    const timer = setInterval(() => {
      rest.shift()?.classList.add('is-measured');
      if (rest.length === 0) clearInterval(timer);
    }, BETWEEN_PARTS_MS);
    return () => clearInterval(timer);
  }, [ref, html]);
  return <article ref={ref} className="markdown report" dangerouslySetInnerHTML={{ __html: html }} />;
});

/** For places that are kept as a distance from the top. */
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
    // On a narrow canvas it lies over what the user wants to read.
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

export function scrollToHeading(area: HTMLElement, id: string): void {
  const heading = area.querySelector(`[data-document-heading="${CSS.escape(id)}"]`);
  if (!heading) return;
  area.scrollTop += heading.getBoundingClientRect().top - area.getBoundingClientRect().top - ABOVE_HEADING;
}

/** Pictures that arrive move what stands below them. Until the user moves by themselves, they are brought back to their place. */
export function holdWhileGrowing(article: HTMLElement, bringBack: () => void): () => void {
  const end = new AbortController();
  const sizes = new ResizeObserver(bringBack);
  sizes.observe(article);
  end.signal.addEventListener('abort', () => sizes.disconnect());
  for (const moving of ['wheel', 'pointerdown', 'touchstart', 'keydown']) {
    // Also the scroll bar, and the contents beside the text.
    window.addEventListener(moving, () => end.abort(), { signal: end.signal, capture: true, passive: true });
  }
  const timer = setTimeout(() => end.abort(), HOLD_MS);
  end.signal.addEventListener('abort', () => clearTimeout(timer));
  return () => end.abort();
}

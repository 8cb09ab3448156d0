import { type MouseEvent, memo, type Ref, useLayoutEffect, useRef } from 'react';
import { colourCode } from '../conversation/markdown-text.tsx';
import { useTranslation } from '../i18n/use-translation.ts';
import type { ReportHeading } from './report-html.ts';

const ABOVE_HEADING = 16;
const INDENT = 10;

/** A report's text. Its markers and the pictures of other servers are buttons without a will of their own. */
export function ReportArticle({
  ref,
  html,
  onPress,
}: {
  ref: Ref<HTMLElement>;
  html: string;
  onPress: (event: MouseEvent) => void;
}) {
  function press(event: MouseEvent) {
    const held = event.target instanceof Element && event.target.closest<HTMLElement>('[data-picture]');
    if (!held) return onPress(event);
    const picture = new Image();
    picture.className = 'inline-image';
    picture.alt = held.textContent;
    picture.referrerPolicy = 'no-referrer';
    picture.src = held.dataset.picture ?? '';
    held.replaceWith(picture);
  }
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions lint/a11y/useKeyWithClickEvents: what can be pressed inside are buttons.
    <div className="report-page" onClick={press}>
      <ReportText ref={ref} html={html} />
    </div>
  );
}

/** Drawn once a text: colours and pictures that came later stay. */
const ReportText = memo(function ReportText({ ref, html }: { ref: Ref<HTMLElement>; html: string }) {
  const text = useRef<HTMLDivElement>(null);
  useLayoutEffect(() => {
    if (text.current) colourCode(text.current);
  }, [html]);
  return (
    <article ref={ref} className="markdown report">
      <div ref={text} className="markdown-chunk" dangerouslySetInnerHTML={{ __html: html }} />
    </article>
  );
});

export function ReportOutline({
  headings,
  onOpen,
}: {
  headings: readonly ReportHeading[];
  onOpen: (headingId: string) => void;
}) {
  const { t } = useTranslation();
  return (
    <nav className="report-outline" aria-label={t('document.outline')}>
      {headings.map(({ id, text, level }) => (
        <button key={id} type="button" title={text} style={{ paddingLeft: level * INDENT }} onClick={() => onOpen(id)}>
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

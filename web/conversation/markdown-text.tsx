import { memo, useLayoutEffect, useMemo, useRef } from 'react';
import { useTranslation } from '../i18n/use-translation.ts';
import { showHeldPicture } from '../shared/foreign-pictures.ts';
import { highlightCode, highlightedBefore } from '../shared/highlight-code.ts';
import { focusWhileScrolling } from '../shared/scroll-focus.ts';
import { type CitationNumbers, markdownChunks, type ResourceLinks } from './markdown.ts';
import { renderSafeMarkdown } from './safe-markdown.ts';

interface ChunkProps {
  readonly text: string;
  readonly numbers: CitationNumbers | undefined;
  readonly links: ResourceLinks | undefined;
  /** More of the text is still to come. */
  readonly isGrowing: boolean;
}

/**
 * A message's Markdown. It is drawn in chunks, so that a long answer that grows redraws its last paragraph only, and
 * what the user has selected above stays selected.
 */
export function MarkdownText({
  text,
  numbers,
  links,
  streaming = false,
}: {
  text: string;
  numbers?: CitationNumbers;
  links?: ResourceLinks;
  streaming?: boolean;
}) {
  const chunks = useMemo(() => markdownChunks(text, streaming), [text, streaming]);
  return (
    // biome-ignore lint/a11y/noStaticElementInteractions lint/a11y/useKeyWithClickEvents: the pictures' places are buttons.
    <div className="markdown" onClick={({ target }) => showHeldPicture(target)}>
      {chunks.map((chunk, index) => (
        <MarkdownChunk
          // Chunks only grow at the end.
          key={index}
          text={chunk}
          numbers={numbers}
          links={links}
          isGrowing={streaming && index === chunks.length - 1}
        />
      ))}
    </div>
  );
}

const MarkdownChunk = memo(function MarkdownChunk({ text, numbers, links, isGrowing }: ChunkProps) {
  const element = useRef<HTMLDivElement>(null);
  const { language } = useTranslation();
  // The renderer asks for the page's language itself.
  const html = useMemo(() => renderSafeMarkdown(text, numbers, links), [text, numbers, links, language]);

  useLayoutEffect(() => {
    if (element.current) finishMarkdown(element.current, isGrowing);
  }, [html, isGrowing]);

  const className = isGrowing ? 'markdown-chunk markdown-growing' : 'markdown-chunk';
  return <div ref={element} className={className} dangerouslySetInnerHTML={{ __html: html }} />;
}, isSameChunk);

function isSameChunk(before: ChunkProps, after: ChunkProps): boolean {
  return (
    before.text === after.text &&
    before.links === after.links &&
    before.isGrowing === after.isGrowing &&
    areSameNumbers(before.numbers, after.numbers)
  );
}

/** Numbers are made anew with every message that arrives, mostly the same ones. */
function areSameNumbers(before: CitationNumbers | undefined, after: CitationNumbers | undefined): boolean {
  if (before === after) return true;
  if (before?.size !== after?.size) return false;
  return [...(before ?? [])].every(([id, number]) => after?.get(id) === number);
}

/** What markup can't bring along: colours for its code, and the keyboard's way into what is too wide. */
export function finishMarkdown(element: HTMLElement, isGrowing = false): void {
  for (const part of element.querySelectorAll('pre, .table-wrapper')) focusWhileScrolling(part);
  if (isGrowing) return;
  for (const block of element.querySelectorAll('.code-block-wrapper')) {
    const code = block.querySelector('pre code');
    const language = block.querySelector('.code-block-header')?.textContent ?? '';
    const source = code?.textContent;
    if (!code || !source) continue;
    const known = highlightedBefore(source, language);
    if (known) code.innerHTML = known;
    else
      void highlightCode(source, language).then((html) => {
        if (html) code.innerHTML = html;
      });
  }
}

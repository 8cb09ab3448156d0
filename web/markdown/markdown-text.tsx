import { memo, useLayoutEffect, useMemo, useRef } from 'react';
import { citationIdsInText } from '../../contracts/citation-compiler.ts';
import { useTranslation } from '../i18n/use-translation.ts';
import { showHeldPicture } from '../shared/foreign-pictures.ts';
import { highlightCode, highlightedBefore } from '../shared/highlight-code.ts';
import { focusWhileScrolling } from '../shared/scroll-focus.ts';
import { drawMarkdown, type SettledMarkdown } from './growing-markdown.ts';
import { type CitationNumbers, markdownChunks, type ResourceLinks } from './markdown.ts';
import { messageHtml } from './safe-markdown.ts';

const LINES_PER_PART = 10;

interface ChunkProps {
  readonly text: string;
  readonly numbers: CitationNumbers | undefined;
  readonly links: ResourceLinks | undefined;
  /** More of the text is still to come. */
  readonly isGrowing: boolean;
}

/**
 * A message's Markdown text. It is drawn in chunks, so that a growing answer redraws only its last paragraph, and
 * selected text above it stays selected.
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
    // biome-ignore lint/a11y/noStaticElementInteractions lint/a11y/useKeyWithClickEvents: it contains the buttons.
    <div className="markdown" onClick={({ target }) => showHeldPicture(target)}>
      {chunks.map((chunk, index) => (
        <MarkdownChunk
          // Chunks are only ever added at the end.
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
  const drawn = useRef<Pick<ChunkProps, 'numbers' | 'links'> & { language: string; settled: SettledMarkdown }>(
    undefined,
  );

  useLayoutEffect(() => {
    if (!element.current) return;
    const before = drawn.current;
    const isSame =
      before?.links === links &&
      before?.language === language &&
      hasSameNumbers(before.settled.text, before.numbers, numbers);
    // The renderer reads the page's language itself.
    const render = (markdown: string) => messageHtml(markdown, numbers, links);
    const settled = drawMarkdown(element.current, text, isGrowing, render, isSame ? before?.settled : undefined);
    drawn.current = { numbers, links, language, settled };
    finishMarkdown(element.current, isGrowing);
  }, [text, numbers, links, isGrowing, language]);

  return <div ref={element} className={isGrowing ? 'markdown-chunk markdown-growing' : 'markdown-chunk'} />;
}, isSameChunk);

function isSameChunk(before: ChunkProps, after: ChunkProps): boolean {
  return (
    before.text === after.text &&
    before.links === after.links &&
    before.isGrowing === after.isGrowing &&
    hasSameNumbers(before.text, before.numbers, after.numbers)
  );
}

/** Numbers are computed again with every piece of text, but hardly ever change for earlier text. */
function hasSameNumbers(
  text: string,
  before: CitationNumbers | undefined,
  after: CitationNumbers | undefined,
): boolean {
  if (before === after || !text.includes('[[cite:')) return true;
  return citationIdsInText(text).every((id) => before?.get(id) === after?.get(id));
}

/** Adds what the markup can't contain: colours for code, and keyboard access to content that can scroll. */
export function finishMarkdown(element: HTMLElement, isGrowing = false): void {
  for (const part of element.querySelectorAll('pre, .table-wrapper')) focusWhileScrolling(part);
  if (isGrowing) return;
  for (const block of element.querySelectorAll('.code-block-wrapper')) {
    const code = block.querySelector('pre code');
    const language = block.querySelector('.code-block-header')?.textContent ?? '';
    const source = code?.textContent;
    if (!code || !source) continue;
    const known = highlightedBefore(source, language);
    if (known) code.innerHTML = partsOf(known).join('');
    else
      void highlightCode(source, language).then((html) => {
        if (html) void colour(code, html);
      });
  }
}

/** Inserts highlighted code part by part, because thousands of coloured words at once would block the page. */
async function colour(code: Element, html: string): Promise<void> {
  const plain = code.firstChild;
  for (const part of partsOf(html)) {
    // The text may have been drawn again in the meantime.
    if (!(plain instanceof Text) || plain.parentNode !== code) return;
    const coloured = document.createElement('template');
    coloured.innerHTML = part;
    plain.deleteData(0, coloured.content.textContent.length);
    plain.before(coloured.content);
    if (!plain.data) plain.remove();
    await new Promise(requestAnimationFrame);
  }
}

/** Splits code into parts of a few lines, which the browser lays out separately. */
function partsOf(html: string): string[] {
  const lines = html.split(/(?<=\n)/);
  const starts = lines.flatMap((_, index) => (index % LINES_PER_PART === 0 ? index : []));
  return starts.map((start) => `<span class="code-part">${lines.slice(start, start + LINES_PER_PART).join('')}</span>`);
}

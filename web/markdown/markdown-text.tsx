import { memo, useLayoutEffect, useMemo, useRef } from 'react';
import { citationIdsInText } from '../../contracts/citation-compiler.ts';
import { useTranslation } from '../i18n/use-translation.ts';
import { showHeldPicture } from '../shared/foreign-pictures.ts';
import { highlightCode, highlightedBefore } from '../shared/highlight-code.ts';
import { focusWhileScrolling } from '../shared/scroll-focus.ts';
import { drawMarkdown, type SettledMarkdown } from './growing-markdown.ts';
import { type CitationNumbers, markdownChunks, type ResourceLinks } from './markdown.ts';
import { safeMarkdown } from './safe-markdown.ts';

const LINES_PER_PART = 10;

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
    // The renderer asks for the page's language itself.
    const render = (markdown: string) => safeMarkdown(markdown, numbers, links);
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

/** Numbers are made anew with every piece that arrives, and hardly ever other ones for what was there before. */
function hasSameNumbers(
  text: string,
  before: CitationNumbers | undefined,
  after: CitationNumbers | undefined,
): boolean {
  if (before === after || !text.includes('[[cite:')) return true;
  return citationIdsInText(text).every((id) => before?.get(id) === after?.get(id));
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
    if (known) code.innerHTML = partsOf(known).join('');
    else
      void highlightCode(source, language).then((html) => {
        if (html) void colour(code, html);
      });
  }
}

/** Thousands of coloured words at once would hold up the page: a long program gets its colours part by part. */
async function colour(code: Element, html: string): Promise<void> {
  const plain = code.firstChild;
  for (const part of partsOf(html)) {
    // Meanwhile the text may have been drawn anew.
    if (!(plain instanceof Text) || plain.parentNode !== code) return;
    const coloured = document.createElement('template');
    coloured.innerHTML = part;
    plain.deleteData(0, coloured.content.textContent.length);
    plain.before(coloured.content);
    if (!plain.data) plain.remove();
    await new Promise(requestAnimationFrame);
  }
}

/** Blocks of a few lines, each laid out by itself. */
function partsOf(html: string): string[] {
  const lines = html.split(/(?<=\n)/);
  const starts = lines.flatMap((_, index) => (index % LINES_PER_PART === 0 ? index : []));
  return starts.map((start) => `<span class="code-part">${lines.slice(start, start + LINES_PER_PART).join('')}</span>`);
}

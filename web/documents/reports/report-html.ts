import type { CitationEnvelope } from '../../../contracts/citation.ts';
import { compileCitations, languageOfReport } from '../../../contracts/citation-compiler.ts';
import type { DocumentView } from '../../canvas/canvas-view.ts';
import { i18n } from '../../i18n/i18n.ts';
import { markdownChunks, renderMarkdown } from '../../markdown/markdown.ts';
import { safeTemplate } from '../../markdown/safe-markdown.ts';
import { randomUuid } from '../../runtime/identity.ts';
import { isValue, textWithout } from '../../shared/copied-text.ts';
import { escapeHtml } from '../../shared/escape-html.ts';
import { holdForeignPictures } from '../../shared/foreign-pictures.ts';
import { slugHeadings } from '../../shared/headings.ts';
import { followPictures, resolveReportImage } from './report-images.ts';
import { type ReportPiece, replacePieces } from './report-pieces.ts';

/**
 * Turns a report into HTML that is safe to insert into the page: Markdown with numbered citations and references,
 * formulas, diagrams and images. Nothing in the text can run, and nothing is loaded from other servers until the user
 * asks for it.
 */

export interface RenderedReport {
  readonly html: string;
  readonly headings: readonly ReportHeading[];
  /** The versions of the workspace's images in it, by address. */
  readonly pictures: ReadonlyMap<string, string>;
}

export interface ReportHeading {
  readonly text: string;
  readonly level: number;
  /** Also set on the heading element, as `data-document-heading`. */
  readonly id: string;
}

const PART_CHUNKS = 40;
/** Includes markup. */
const LINE_CHARACTERS = 70;
/** Numbers and names up to this length stay on one line, however many columns a table has. */
const SHORT_CELL = 12;

export async function buildReportHtml(
  text: string,
  view: DocumentView,
  citations: CitationEnvelope | undefined,
): Promise<RenderedReport> {
  const compiled = citations && compileCitations(text, citations, 'gbt7714-numeric', languageOfReport(text));
  const token = `REPORT${randomUuid().replaceAll('-', '')}TOKEN`;
  const placeholders: ReportPiece[] = [];
  const prose = replacePieces((compiled?.markdown ?? text).replaceAll('\r\n', '\n'), (piece) => {
    placeholders.push(piece);
    return `${token}${placeholders.length - 1}E`;
  });

  const numbers = compiled?.numbers ?? null;
  const chunks = markdownChunks(prose).map((chunk) =>
    renderMarkdown(chunk, numbers, (target) => resolveReportImage(target, view, citations), i18n.language),
  );
  const template = safeTemplate(partsOf(chunks));
  const { content } = template;
  const marks = marksOf(token);
  const asWritten = (marked: string) => marked.replace(marks, (_, index) => placeholders[index]?.written ?? '');

  const found = [...content.querySelectorAll('h1, h2, h3, h4, h5, h6')];
  const headings = slugHeadings(
    found.map((heading) => ({ text: asWritten(heading.textContent), level: Number(heading.tagName.slice(1)) })),
  );
  for (const [index, heading] of found.entries()) {
    heading.setAttribute('data-document-heading', headings[index]?.id ?? '');
  }
  for (const element of content.querySelectorAll('[alt], [href], [src]')) {
    for (const { name, value } of element.attributes) element.setAttribute(name, asWritten(value));
  }
  for (const cell of content.querySelectorAll('td')) {
    if (cell.classList.contains('is-short')) cell.classList.add('is-number');
    const text = textWithout(cell, '.citation-group');
    if (text.length <= SHORT_CELL) cell.classList.add('is-short');
    cell.classList.toggle('is-value', isValue(asWritten(text)));
  }
  holdForeignPictures(content);
  const [pictures] = await Promise.all([followPictures(content), fillPlaceholders(content, token, placeholders)]);
  return { html: template.innerHTML, headings, pictures };
}

/**
 * Splits a long report into parts that are laid out one by one. Until then, each part reserves space for the estimated
 * number of its lines.
 */
function partsOf(chunks: readonly string[]): string {
  const parts: string[] = [];
  for (let first = 0; first < chunks.length; first += PART_CHUNKS) {
    const part = chunks.slice(first, first + PART_CHUNKS);
    const lines = part.reduce((sum, chunk) => sum + 1.4 + Math.floor(chunk.length / LINE_CHARACTERS), 0);
    const content = part.map((chunk) => `<div class="markdown-chunk">${chunk}</div>`).join('');
    parts.push(`<div class="report-part" style="--lines:${Math.round(lines)}">${content}</div>`);
  }
  return parts.join('');
}

/** Replaces each placeholder by its content. A paragraph that contains nothing else is replaced as a whole. */
async function fillPlaceholders(
  content: DocumentFragment,
  token: string,
  placeholders: readonly ReportPiece[],
): Promise<void> {
  if (placeholders.length === 0) return;
  const formulas = placeholders.some(({ kind }) => kind === 'display' || kind === 'inline')
    ? await import('./formulas.ts')
    : undefined;
  const marks = marksOf(token);
  const texts: Text[] = [];
  const walker = document.createTreeWalker(content, NodeFilter.SHOW_TEXT);
  while (walker.nextNode())
    if (walker.currentNode.nodeValue?.search(marks) !== -1) texts.push(walker.currentNode as Text);

  for (const text of texts) {
    const value = document.createElement('template');
    const pieces = text.data.split(marks);
    for (const [index, piece] of pieces.entries()) {
      // Every second piece is the number of a placeholder.
      if (index % 2 === 0) value.content.append(piece);
      else {
        const element = document.createElement('template');
        element.innerHTML = await htmlOf(placeholders[Number(piece)], token + piece, formulas);
        value.content.append(element.content);
      }
    }
    const { parentElement: parent } = text;
    const isAlone = parent?.tagName === 'P' && parent.childNodes.length === 1 && !pieces.some(isProse);
    (isAlone ? parent : text).replaceWith(value.content);
  }
}

/**
 * Matches placeholders. Each has a token that is new for every report, a number and an end mark, so that none can be
 * mistaken for the beginning of another.
 */
function marksOf(token: string): RegExp {
  return new RegExp(`${token}(\\d+)E`, 'g');
}

function isProse(piece: string, index: number): boolean {
  return index % 2 === 0 && piece.trim() !== '';
}

async function htmlOf(
  placeholder: ReportPiece | undefined,
  name: string,
  formulas: typeof import('./formulas.ts') | undefined,
): Promise<string> {
  if (!placeholder) return '';
  const { kind, content } = placeholder;
  if (kind === 'code') return safeTemplate(renderMarkdown(content)).innerHTML;
  if (kind !== 'diagram') return formulas?.renderFormula(content, kind === 'display') ?? '';
  try {
    const { renderDiagram } = await import('./diagrams.ts');
    const { svg, width } = await renderDiagram(`chart-${name}`, content);
    return `<div class="report-diagram" style="--width:${Math.round(width)}px">${svg}</div>`;
  } catch {
    // If it can't be drawn, show its text.
    return `<div class="code-block-wrapper"><pre><code>${escapeHtml(content)}</code></pre></div>`;
  }
}

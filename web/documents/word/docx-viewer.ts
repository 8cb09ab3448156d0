import { type Options, parseAsync, renderDocument } from 'docx-preview';
import { copyAs, isValue, textWithout } from '../../shared/copied-text.ts';
import type { OfficeArchive } from '../office/office-archive.ts';
import { WORD_FONTS } from '../office/office-fonts.ts';
import type { OfficeCallbacks, OfficeViewerHandle } from '../office/office-viewer.ts';
import { createPaperFrame, PaperView } from '../office/paper-view.ts';
import { fitTexts } from './box-texts.ts';
import { markPageNumbers } from './page-numbers.ts';
import { writeTitles } from './running-titles.ts';
import { padTabs } from './tab-indents.ts';
import { readPageBorders } from './word-borders.ts';
import { emptyBrokenPictures } from './word-damage.ts';
import { WordDrawings } from './word-drawings.ts';
import { insertEmbedded } from './word-embedded.ts';
import { repairFormulas } from './word-formulas.ts';
import { ENDNOTE, FOOTNOTE, type Piece } from './word-model.ts';
import { WordNumbers } from './word-numbers.ts';
import { assemblePages, growColumns } from './word-pages.ts';
import { repairWordPages } from './word-repairs.ts';
import { findSection } from './word-search.ts';
import { layOut } from './word-sections.ts';
import { repairWordXml } from './word-source.ts';
import { applyWordStyles, narrowestText, readContextualSpacing } from './word-styles.ts';

const OPTIONS: Partial<Options> & { keepOrigin: boolean } = {
  inWrapper: false,
  // Draw each stretch of text as a single page, because the pages are assembled afterwards.
  ignoreLastRenderedPageBreak: true,
  // Keep the XML, because it is read again once it has been repaired.
  keepOrigin: true,
  renderComments: true,
  // Required for tab stops.
  experimental: true,
  // These are whole web pages within a document, whose text is inserted before this.
  renderAltChunks: false,
  // Object URLs of pictures would have to be released one by one.
  useBase64URL: true,
};

const RELATIONSHIPS = 'http://schemas.openxmlformats.org/officeDocument/2006/relationships';
const TABULATORS_MS = 500;
const NOTE_MARKS = `.${FOOTNOTE}, .${ENDNOTE}`;

const STYLE = `
main:not([style]) { visibility: hidden; }

.docx { font-family: "Microsoft YaHei", "PingFang SC", "Noto Sans CJK SC", sans-serif; }
.docx ol, .docx ul { margin: 0; }
section.docx > article:has(~ article) { margin-bottom: 0; }
p[class*="docx-num-"] { list-style-type: none !important; }
p[class*="docx-num-"][style*="--hanging"]::before { display: inline-block; min-width: var(--hanging); text-indent: 0; }
p[class*="docx-num-"]:not([style*="--hanging"])::before { margin-inline-end: 6pt; }
section > ol { margin: 6pt 0 0; padding-left: 1.6em; font-size: 9pt; z-index: 1; }
section > article:not(:has(~ article)) > :last-child { margin-bottom: 0 !important; }
article.is-continued > :first-child { margin-top: 0 !important; }
.is-parted { text-align-last: justify; }
.is-rest { text-indent: 0 !important; }
.is-rest::before { content: none !important; }
section > ol > li { display: flow-root list-item; }
section > ol::before { content: ""; display: block; width: 144pt; margin: 0 0 4pt -1.6em; border-top: 0.75pt solid; }
article > ol { margin: 12pt 0 0; list-style: lower-roman; }
.is-floating { position: absolute !important; }
.is-between { display: block !important; clear: both; margin: 0 auto; }
.is-beside { margin: 0 9pt 4pt 0; }
.is-beside[style*="float: right"] { margin: 0 0 4pt 9pt; }
.shape { position: absolute !important; }
section > footer { align-content: end; }
.page-borders { position: absolute; z-index: 0; pointer-events: none; }
.unreadable-picture { display: inline-block; box-sizing: border-box; padding: 0 2pt; border: 0.5pt solid #9aa7b8; background: #f3f4f6; color: #4b5563; font: 7pt/1.4 sans-serif; overflow: hidden; }
.shape-text { display: flex !important; flex-direction: column; box-sizing: border-box; padding: 3.6pt 7.2pt; }
.shape-text > * { flex: none; }
:is(header, footer) p:has(.docx-tab-stop) span { white-space: pre; }
`;

export async function openDocx(
  container: HTMLElement,
  bytes: Uint8Array<ArrayBuffer>,
  archive: OfficeArchive,
  { onPosition }: OfficeCallbacks,
): Promise<OfficeViewerHandle> {
  const parsed = await parse(bytes);
  // Each kind of part has two names, and the library knows only one of them.
  for (const { id, type } of parsed.documentPart.rels ?? []) {
    const known = type.replace(/^.*purl\.oclc\.org.*\//, `${RELATIONSHIPS}/`);
    if (known !== type) await parsed.loadRelationshipPart(parsed.getPathById(parsed.documentPart, id), known);
  }
  const theme = parsed.themePart?.theme?.colorScheme?.colors ?? {};
  // A part that refers to nothing may still have a drawing that says so.
  const drawings = new WordDrawings(archive, theme, parsed.documentPart.rels ?? [], (part, id) =>
    part.rels ? parsed.getPathById(part, id) : null,
  );
  for (const part of parsed.parts) {
    if (!part._documentParser || part === parsed.stylesPart || part === parsed.numberingPart) continue;
    const { documentElement } = part._xmlDocument;
    await insertEmbedded(documentElement, async (relation) => {
      const path = parsed.getPathById(part, relation);
      const bytes = path && (await archive.bytes(path.replace(/^\//, '')));
      return bytes ? { type: typeOf(path, parsed.contentTypes), bytes } : undefined;
    });
    repairWordXml(documentElement);
    repairFormulas(documentElement);
    await drawings.read(part, documentElement);
  }
  const styles = parsed.stylesPart?.styles ?? [];
  if (parsed.stylesPart) readContextualSpacing(styles, parsed.stylesPart._xmlDocument.documentElement);
  const { body } = parsed.documentPart;
  const textWidth = narrowestText(body);
  const { numberingPart } = parsed;
  const numbers =
    numberingPart && new WordNumbers(numberingPart._xmlDocument.documentElement, styles, numberingPart.domNumberings);
  function prepare(text: Piece): void {
    applyWordStyles(text, styles, textWidth);
    numbers?.number(text);
  }
  prepare(body);
  for (const { rootElement, notes } of parsed.parts) {
    for (const note of notes ?? []) prepare(note);
    if (!/^(?:header|footer)$/.test(rootElement?.type)) continue;
    markPageNumbers(rootElement, styles);
    prepare(rootElement);
  }
  readPageBorders(
    parsed.documentPart._xmlDocument.documentElement,
    parsed.settingsPart?._xmlDocument.documentElement,
    body,
  );
  const layout = layOut(body, styles, parsed.settingsPart?.settings?.evenAndOddHeaders ?? false);
  // A slow frame must not delay what follows the drawing: the library would measure tab stops outside of the document.
  const { document, main } = await createPaperFrame(container);
  const nodes = await renderDocument(parsed, OPTIONS);
  const style = document.createElement('style');
  style.textContent = WORD_FONTS + STYLE + (numbers?.rules ?? '');
  document.head.append(style);
  main.append(...nodes);
  repairWordPages(main);
  const unpadTabs = padTabs(main);
  // Lay out the page first, because the browser loads fonts only when there is text that needs them.
  main.getBoundingClientRect();
  await document.fonts.ready;
  if (main.querySelector('.docx-tab-stop')) {
    // The library measures tab stops this long after drawing, and the pages mustn't be cut and scaled before that. This
    // timer starts after the library's own.
    await new Promise((resolve) => setTimeout(resolve, TABULATORS_MS));
    unpadTabs();
  }
  const sections = [...main.querySelectorAll<HTMLElement>(':scope > section')];
  fitTexts(main);
  drawings.placeBesideText(sections);
  const pages = assemblePages(sections, layout);
  writeTitles(pages);
  drawings.place(pages);
  for (const page of pages) page.classList.add('sheet');
  // Otherwise, "0.93" with its first footnote would be copied as 0.931.
  copyAs(main, NOTE_MARKS, (mark) => {
    const cell = mark.closest('td');
    return cell && isValue(textWithout(cell, NOTE_MARKS)) ? '' : `[${mark.textContent}]`;
  });
  const view = new PaperView(main, pages, {
    // Paragraphs in a text box may be inside another paragraph.
    blocks: () => main.querySelectorAll('p:not(p p)'),
    onPosition,
    onScale: () => growColumns(pages),
    largestFit: 1.25,
  });
  return {
    format: 'docx',
    ...view.handle(),
    findQuote: (words, section) => view.findQuote(words, findSection(main, section) ?? findSection(main, words)),
    goToPage: (page) => view.goTo(page),
    goToSection(section) {
      const heading = findSection(main, section);
      if (heading) view.show([heading]);
      return heading !== undefined;
    },
  };
}

async function parse(bytes: Uint8Array<ArrayBuffer>) {
  try {
    return await parseAsync(new Blob([bytes]), OPTIONS);
  } catch (error) {
    const opened = emptyBrokenPictures(bytes);
    if (!opened) throw error;
    return await parseAsync(new Blob([opened]), OPTIONS);
  }
}

interface ContentType {
  readonly partName: string | null;
  readonly extension: string | null;
  readonly contentType: string;
}

/** Returns the media type of a part, which is stated for the part itself or for its kind of file. */
function typeOf(path: string, types: readonly ContentType[]): string {
  const name = path.replace(/^\/?/, '/').toLowerCase();
  const stated =
    types.find(({ partName }) => partName?.toLowerCase() === name) ??
    types.find(({ extension }) => extension && name.endsWith(`.${extension.toLowerCase()}`));
  return stated?.contentType ?? '';
}

import { ENDNOTE, FOOTNOTE, type Style } from './word-model.ts';
import { numberOf } from './word-search.ts';

/**
 * Headers and footers that repeat the heading of their page. A document contains the same stored heading for all pages,
 * so this gets a class that names the style of such headings, and is replaced once the pages are known.
 */

const REFERENCE = /^\s*STYLEREF\s+(?:"([^"]*)"|(\S+))(.*)/i;
/** Some show the whole heading and others only its number. */
const TITLE = /\b(title|number)-of-(\S+)/;
/** Chinese programs write the names of the usual headings in Chinese, and all of them may write a digit alone. */
const USUAL_HEADING = /^(?:标题|heading)?\s*(\d)$/;
/** In pixels. */
const NEAR = 4;
const POINTS_PER_PIXEL = 0.75;

/** Returns the class for the result of a command that refers to a heading, or nothing for other commands. */
export function titleClass(command: string, styles: readonly Style[]): string | undefined {
  const [, quoted, plain = '', settings = ''] = REFERENCE.exec(command) ?? [];
  const wanted = (quoted ?? plain).toLowerCase().replace(USUAL_HEADING, 'heading $1');
  const style = wanted && styles.find(({ name }) => name?.toLowerCase() === wanted);
  if (!style) return undefined;
  // The Word library makes the classes of styles like this.
  const name = style.id.replace(/[ .]+/g, '-').replace(/&+/g, 'and').toLowerCase();
  return `${/\\[nrsw]/i.test(settings) ? 'number' : 'title'}-of-docx_${name}`;
}

export function writeTitles(pages: readonly HTMLElement[]): void {
  const stored = pages.flatMap((page, index) =>
    [...page.querySelectorAll<HTMLElement>(':scope > :is(header, footer) [class*="-of-docx_"]')].map((element) => {
      const [, kind, style = ''] = TITLE.exec(element.className) ?? [];
      const title = titleOn(pages, index, style);
      const text = (title && (kind === 'number' ? numberOf(title) : wordsOf(title)).trim()) ?? element.textContent;
      return { element, text, ...placeOf(element) };
    }),
  );
  for (const { element, text } of stored) element.textContent = text;
  // Measure everything before moving anything, because each move would lay out the whole document again.
  const changes = stored.map(({ element, width }) => element.getBoundingClientRect().width - width);
  for (const [index, { tabulator, share }] of stored.entries()) {
    const space =
      Number.parseFloat(tabulator?.style.wordSpacing ?? '') - (changes[index] ?? 0) * share * POINTS_PER_PIXEL;
    if (tabulator && share > 0) tabulator.style.wordSpacing = `${Math.max(0, space)}pt`;
  }
}

/** The first heading on a page counts, or else the last one before it, or else the next. */
function titleOn(pages: readonly HTMLElement[], index: number, style: string): Element | undefined {
  const titlesOn = (page: HTMLElement) =>
    [...page.querySelectorAll(`article .${CSS.escape(style)}`)].filter(({ textContent }) => textContent.trim());
  const before = pages.slice(0, index).toReversed();
  for (const [place, page] of [...pages.slice(index, index + 1), ...before, ...pages.slice(index + 1)].entries()) {
    const title = titlesOn(page).at(place > 0 && place <= before.length ? -1 : 0);
    if (title) return title;
  }
  return undefined;
}

/** Returns the text of a heading without notes, comments and the text boxes that it holds. */
function wordsOf(title: Element): string {
  const copy = title.cloneNode(true) as Element;
  for (const other of copy.querySelectorAll(`p, .${FOOTNOTE}, .${ENDNOTE}, [class*="-comment-"]`)) other.remove();
  return copy.textContent;
}

/** Returns the tab in front of a text, and how much of a change in the text's width it has to take. */
function placeOf(element: HTMLElement): { width: number; tabulator: HTMLElement | undefined; share: number } {
  const line = element.closest('p');
  const tabulator = [...(line?.querySelectorAll<HTMLElement>('.docx-tab-stop') ?? [])].findLast(
    (tab) => tab.compareDocumentPosition(element) & Node.DOCUMENT_POSITION_FOLLOWING,
  );
  const { width } = element.getBoundingClientRect();
  if (!line || !tabulator) return { width, tabulator, share: 0 };
  const text = element.ownerDocument.createRange();
  text.setStartAfter(tabulator);
  text.setEndAfter(line.lastChild ?? tabulator);
  const [{ left, right }, whole] = [text.getBoundingClientRect(), line.getBoundingClientRect()];
  const isCentred = Math.abs(left + right - whole.left - whole.right) < 2 * NEAR;
  return { width, tabulator, share: isCentred ? 0.5 : right > whole.right - NEAR ? 1 : 0 };
}

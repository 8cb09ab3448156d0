import { FENCED_BLOCK } from '../../contracts/citation-compiler.ts';
import { isCountedOn } from './markdown.ts';
import { safeContent } from './safe-markdown.ts';

/**
 * Draws a growing Markdown text without touching what is already in the page. New rows join their table, items their
 * list, lines their quote and words their paragraph, and the user's selection is kept.
 */

/** The beginning of a text that won't change any more, and where it ends in the page. */
export interface SettledMarkdown {
  readonly text: string;
  /** The head of the table in which the text ends, if any. Without it, the next row would become a paragraph. */
  readonly tableHead: string;
  readonly blocks: number;
  /** How many items, rows or lines the last list, table or quote has. It follows these blocks and may still grow. */
  readonly rows: number;
  /** The last item's number as written, if they are numbered. It decides how the next one is counted. */
  readonly number: number;
  /** The paragraph below them, which is still being written. */
  readonly paragraph?: OpenParagraph | undefined;
}

/** A paragraph up to the end of its last element, as HTML and as a number of nodes in the page. */
interface OpenParagraph {
  readonly html: string;
  readonly nodes: number;
}

const NOTHING: SettledMarkdown = { text: '', tableHead: '', blocks: 0, rows: 0, number: 0 };

/** Lines that neither continue the previous one nor turn it into the head of a table. */
const NEW_LINE = /^(?!\s|[-:|\s]*$)/;

/**
 * Draws the text, and returns the part that is settled. With the result of the previous call as `before`, it continues
 * from there.
 */
export function drawMarkdown(
  element: Element,
  text: string,
  isGrowing: boolean,
  render: (markdown: string) => string,
  before = NOTHING,
): SettledMarkdown {
  let settled = text.startsWith(before.text) ? before : NOTHING;
  const restOfText = () => settled.tableHead + text.slice(settled.text.length);
  const added = isGrowing ? settledPart(restOfText()) : '';
  if (added.length > settled.tableHead.length) {
    const content = safeContent(render(added));
    const newRows = rowsOf(content.lastChild);
    const lines = added.split('\n');
    const headEnd = lines.length - (newRows?.childNodes.length ?? 0);
    const tableHead = newRows?.nodeName === 'TBODY' ? lines.slice(headEnd - 2, headEnd).join('\n') : '';
    place(element, settled, content);
    const open = rowsOf(element.lastChild);
    const blocks = element.childNodes.length - (open ? 1 : 0);
    const rows = open?.childNodes.length ?? 0;
    const number = Number.parseInt(lines.findLast((line) => /^ ?\d+\.\s/.test(line)) ?? '', 10);
    settled = { text: settled.text + added.slice(settled.tableHead.length), tableHead, blocks, rows, number };
  }
  const rest = restOfText();
  const html = render(isGrowing && settled.tableHead ? withWholeRow(rest) : rest);
  if (!continueParagraph(element, settled.paragraph, html)) place(element, settled, safeContent(html));
  return { ...settled, paragraph: openParagraph(element, html) };
}

/** Draws only what follows the HTML that is already in the page. Returns false if that HTML has changed. */
function continueParagraph(element: Element, open: OpenParagraph | undefined, html: string): boolean {
  const paragraph = element.lastElementChild;
  if (!paragraph || !open || !isParagraph(html) || !html.startsWith(open.html)) return false;
  const rest = safeContent(`<p>${html.slice(open.html.length)}`).firstChild;
  become(paragraph, [...(rest?.childNodes ?? [])], open.nodes);
  return true;
}

function openParagraph(element: Element, html: string): OpenParagraph | undefined {
  if (!isParagraph(html)) return undefined;
  const end = html.lastIndexOf('>', html.length - '</p>'.length - 1) + 1;
  const nodes = element.lastElementChild?.childNodes.length ?? 0;
  return { html: html.slice(0, end), nodes: html.startsWith('</p>', end) ? nodes : nodes - 1 };
}

function isParagraph(html: string): boolean {
  return html.startsWith('<p>') && html.indexOf('</p>') === html.length - '</p>'.length;
}

/**
 * Completes a table row that is still being written, so that it appears in the table from its first letter. Otherwise
 * it would be a paragraph below the table until its last bar.
 */
function withWholeRow(text: string): string {
  const lines = text.split('\n');
  const row = lines.pop()?.trimEnd() ?? '';
  if (!row.startsWith('|')) return text;
  if (row === '|') return lines.join('\n');
  const missingBars = (lines[0]?.split('|').length ?? 0) - row.split('|').length;
  return `${text}${'|'.repeat(Math.max(missingBars, row.endsWith('|') ? 0 : 1))}`;
}

/** Returns everything before the last paragraph, item, row or line of a quote. Nothing that follows can change it. */
function settledPart(text: string): string {
  const lines = text.replace(FENCED_BLOCK, (block) => ' '.repeat(block.length)).split('\n');
  // A code block may still begin at this line.
  const opening = lines.findIndex((line) => line.includes('```'));
  const end = lines.findLastIndex((line, index) => NEW_LINE.test(line) && (opening < 0 || index <= opening));
  return text.slice(0, lines.slice(0, Math.max(0, end)).join('\n').length);
}

function rowsOf(block: Node | null | undefined): Element | null {
  if (!(block instanceof Element)) return null;
  return block.matches('ul, ol, blockquote') ? block : block.querySelector(':scope > table > tbody');
}

function place(element: Element, { blocks, rows, number }: SettledMarkdown, content: DocumentFragment): void {
  let start = blocks;
  const open = rows > 0 ? rowsOf(element.childNodes[blocks]) : null;
  if (open) {
    const more = rowsOf(content.firstChild);
    const isSameKind = more?.nodeName === open.nodeName;
    if (isSameKind && more instanceof HTMLOListElement && !isCountedOn(more.start, number)) {
      more.firstElementChild?.setAttribute('value', String(more.start));
    }
    become(open, isSameKind ? [...more.childNodes] : [], rows);
    if (isSameKind) content.firstChild?.remove();
    start += 1;
  }
  become(element, [...content.childNodes], start);
}

/** Gives an element these children after its first `start` ones, and leaves unchanged nodes alone. */
function become(element: Element, wanted: readonly ChildNode[], start = 0): void {
  const present = [...element.childNodes].slice(start);
  for (const surplus of present.splice(wanted.length)) surplus.remove();
  const added = wanted.slice(present.length);
  for (const [index, node] of present.entries()) {
    const next = wanted[index];
    if (!next || node.isEqualNode(next)) continue;
    if (node instanceof Text && next instanceof Text) {
      const same = commonLength(node.data, next.data);
      node.replaceData(same, node.length - same, next.data.slice(same));
    } else if (node instanceof Element && next instanceof Element && isSameTag(node, next)) {
      become(node, [...next.childNodes]);
    } else node.replaceWith(next);
  }
  element.append(...added);
}

function commonLength(one: string, other: string): number {
  let length = 0;
  while (length < one.length && one[length] === other[length]) length += 1;
  return length;
}

function isSameTag(one: Element, other: Element): boolean {
  const tag = (element: Element) => {
    const shell = element.cloneNode() as Element;
    // The page itself adds this attribute to elements that can scroll.
    shell.removeAttribute('tabindex');
    return shell;
  };
  return tag(one).isEqualNode(tag(other));
}

/*
 * Turns the HTML tree of a document, or the body of another Word file, into block elements for a
 * Word file. For HTML, `blocksOf` walks the tree, gathers inline runs in a line and closes that
 * line as a paragraph when a visible block begins. Formatting travels downwards as a list of run
 * properties that text runs copy. Tables call `blocksOf` again for their cells, so the two recurse
 * into each other. Pictures leave a short text in their place.
 */
import { i18n } from '../../i18n/i18n.ts';
import { childOf } from '../office/office-xml.ts';

/** These refer to other parts of their file, or to something else in this one. */
const REFERENCES = 'sectPr, commentRangeStart, commentRangeEnd, bookmarkStart, bookmarkEnd';
const MISSING = 'drawing, pict, object, footnoteReference, endnoteReference, commentReference';
const UNSEEN = 'script, style, head, title, template, noscript, [hidden]';
const PICTURES = 'img, svg, canvas, object, embed, iframe, video, audio';
const BLOCKS =
  'address, article, aside, blockquote, body, center, dd, div, dl, dt, fieldset, figcaption, figure, footer, form, ' +
  'h1, h2, h3, h4, h5, h6, header, hr, li, main, nav, ol, p, pre, section, table, ul';
/** In half points. */
const HEADING_SIZES: Readonly<Record<string, string>> = { H1: '36', H2: '30', H3: '26', H4: '24', H5: '22', H6: '22' };
const LETTERS: Readonly<Record<string, string>> = {
  ...{ B: 'b', STRONG: 'b', TH: 'b', H1: 'b', H2: 'b', H3: 'b', H4: 'b', H5: 'b', H6: 'b' },
  ...{ I: 'i', EM: 'i', CITE: 'i', U: 'u', INS: 'u', S: 'strike', DEL: 'strike' },
};

/** Writes the text of other documents as paragraphs and tables of a Word file. */
export class WordWriter {
  constructor(private readonly place: Element) {}

  /** Returns a paragraph that says that something is missing. */
  note(): Element {
    const look = this.create('pPr', {}, this.create('shd', { val: 'clear', fill: 'F3F4F6' }));
    return this.create('p', {}, look, this.textRun(i18n.t('office.notDrawn'), []));
  }

  /** Takes over the text of another Word file. */
  blocksOfFile(body: Element): Element[] {
    // `querySelectorAll` returns a fixed list, so elements can be removed or replaced during these
    // loops.
    for (const element of body.querySelectorAll(REFERENCES)) element.remove();
    for (const element of body.querySelectorAll(MISSING)) {
      // A `t` and not a paragraph, because the replaced elements sit inside a run.
      element.replaceWith(this.create('t', {}, `[${i18n.t('office.notDrawn')}]`));
    }
    for (const element of body.querySelectorAll('altChunk')) element.replaceWith(this.note());
    for (const number of body.querySelectorAll('numPr')) {
      // Must be looked up before the removal, as a detached `number` no longer has a paragraph
      // around it.
      const paragraph = number.closest('p');
      number.remove();
      childOf(paragraph ?? undefined, 'pPr')?.after(this.textRun('• ', []));
    }
    for (const link of body.querySelectorAll('hyperlink')) link.replaceWith(...link.childNodes);
    // Copied to an array, because `children` is live and would shrink while a caller moves the
    // blocks elsewhere.
    return [...body.children];
  }

  /** `mark` is the bullet or number of an item that begins with this element. */
  blocksOf(parent: Element, letters: readonly Element[] = [], indent = 0, mark: readonly Element[] = []): Element[] {
    const blocks: Element[] = [];
    let line = [...mark];
    // Ends the current paragraph. A line of white space is dropped, but a mark alone counts as
    // text, so an empty list item still shows its bullet.
    const close = () => {
      if (line.some(({ textContent }) => textContent?.trim())) {
        // The unit is a twentieth of a point: 360 are 18 points, and a list within a list gets
        // 720.
        const look = this.create('pPr', {}, this.create('ind', { left: `${indent * 360}` }));
        blocks.push(this.create('p', {}, look, ...line));
      }
      line = [];
      marks = 0;
    };
    const own = [...letters, ...this.lettersOf(parent)];
    if (parent.tagName === 'LI') line.push(this.textRun(`${markOf(parent)} `, own));
    // Counts the leading runs that are only marks. What follows them decides whether the paragraph
    // has begun.
    let marks = line.length;
    for (const node of parent.childNodes) {
      // An inline element with a block somewhere inside is treated as a block too, because a
      // paragraph cannot contain another one.
      const isBlock = node instanceof Element && (node.matches(BLOCKS) || node.querySelector(BLOCKS));
      if (!isBlock) line.push(...this.runsOf(node, own, line.length <= marks));
      else if (!node.matches(UNSEEN)) {
        const isTable = node.tagName === 'TABLE';
        // A mark without text after it moves into the nested block, so an item whose text is in a
        // `p` gives one paragraph "• One" and not a lone bullet above it. A table cannot take the
        // mark, which then becomes a paragraph before the table.
        const isBegun = isTable || line.slice(marks).some(({ textContent }) => textContent?.trim());
        const unused = isBegun ? [] : line.splice(0, marks);
        close();
        const inner = indent + (/^(?:UL|OL|DD|BLOCKQUOTE)$/.test(node.tagName) ? 1 : 0);
        if (isTable) blocks.push(...this.tableOf(node as HTMLTableElement, own));
        else blocks.push(...this.blocksOf(node, own, inner, unused));
      }
    }
    close();
    return blocks;
  }

  private tableOf(table: HTMLTableElement, letters: readonly Element[]): Element[] {
    const lines = ['top', 'left', 'bottom', 'right', 'insideH', 'insideV'].map((side) =>
      this.create(side, { val: 'single' }),
    );
    const write = (columns: number, merge: string, blocks: readonly Element[]) => {
      const look = this.create('tcPr', {}, this.create('gridSpan', { val: `${columns}` }));
      if (merge) look.append(this.create('vMerge', { val: merge }));
      // A Word cell needs block content, so an empty one gets a bare paragraph.
      return this.create('tc', {}, look, ...(blocks.length > 0 ? blocks : [this.create('p')]));
    };
    // The last cell that began in each column, and the row in which it ends.
    const above = new Map<number, { columns: number; end: number }>();
    const rows = [...table.rows].map((row, index) => {
      const cells: Element[] = [];
      let column = 0;
      // The added `undefined` lets the inner loop run once more, for cells from above that lie to
      // the right of the row's last own cell.
      for (const cell of [...row.cells, undefined]) {
        for (let open = above.get(column); open && open.end > index; open = above.get(column)) {
          cells.push(write(open.columns, 'continue', []));
          column += open.columns;
        }
        if (!cell) break;
        const { colSpan: columns, rowSpan } = cell;
        // `end` is the first row no longer covered: rowSpan 2 in row 0 gives 2, so row 1 gets a
        // continuing cell and row 2 does not. A rowSpan of 0 means all remaining rows, and the sum
        // is then an end that no row index reaches.
        above.set(column, { columns, end: index + (rowSpan || table.rows.length) });
        cells.push(write(columns, rowSpan === 1 ? '' : 'restart', this.blocksOf(cell, letters)));
        column += columns;
      }
      return this.create('tr', {}, ...cells);
    });
    const caption = table.caption ? this.blocksOf(table.caption, letters) : [];
    return [
      ...caption,
      this.create('tbl', {}, this.create('tblPr', {}, this.create('tblBorders', {}, ...lines)), ...rows),
    ];
  }

  private runsOf(node: Node, letters: readonly Element[], isFirst: boolean): Element[] {
    if (node.nodeType === Node.TEXT_NODE) {
      const text = node.textContent ?? '';
      if (node.parentElement?.closest('pre')) {
        // Line ends in a `pre` become breaks, except for one at the very end of the text.
        const lines = text.replace(/\r?\n$/, '').split(/\r\n|\r|\n/);
        return lines.flatMap((line, index) => [...(index > 0 ? [this.lineBreak()] : []), this.textRun(line, letters)]);
      }
      const flowing = text.replace(/[ \t\r\n]+/g, ' ');
      return [this.textRun(isFirst ? flowing.trimStart() : flowing, letters)];
    }
    if (!(node instanceof Element) || node.matches(UNSEEN)) return [];
    if (node.tagName === 'BR') return [this.lineBreak()];
    if (node.matches(PICTURES))
      return [this.textRun(`[${node.getAttribute('alt') || i18n.t('office.notDrawn')}]`, letters)];
    const own = [...letters, ...this.lettersOf(node)];
    // Only the first child can still stand at the start of the paragraph, where leading space is
    // cut.
    return [...node.childNodes].flatMap((child, index) => this.runsOf(child, own, isFirst && index === 0));
  }

  private lettersOf({ tagName }: Element): Element[] {
    const [look, size] = [LETTERS[tagName], HEADING_SIZES[tagName]];
    return [
      ...(look ? [this.create(look, look === 'u' ? { val: 'single' } : {})] : []),
      ...(size ? [this.create('sz', { val: size })] : []),
    ];
  }

  private lineBreak(): Element {
    return this.create('r', {}, this.create('br'));
  }

  private textRun(text: string, letters: readonly Element[]): Element {
    // Cloned because an element has only one parent; otherwise the formatting would move from run
    // to run.
    const look = this.create('rPr', {}, ...letters.map((letter) => letter.cloneNode(true)));
    return this.create('r', {}, look, this.create('t', {}, text));
  }

  private create(name: string, attributes: Readonly<Record<string, string>> = {}, ...content: (Node | string)[]) {
    const element = this.place.ownerDocument.createElementNS(this.place.namespaceURI, name);
    for (const [attribute, value] of Object.entries(attributes)) element.setAttribute(attribute, value);
    element.append(...content);
    return element;
  }
}

function markOf(item: Element): string {
  const { parentElement: list } = item;
  if (list?.tagName !== 'OL') return '•';
  // With `start` 3, the child at index 1 gets "4.".
  return `${(list as HTMLOListElement).start + [...list.children].indexOf(item)}.`;
}

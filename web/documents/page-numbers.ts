/**
 * Page numbers in headers and footers. A document only marks where they belong, and contains the same stored number for
 * all pages. The places are marked before the pages are known, and filled in afterwards.
 */

/** A piece of a document as the Word library reads it. */
interface Piece {
  readonly type?: string;
  children?: Piece[];
  text?: string;
  readonly charType?: string;
  fieldRun?: boolean;
}

const MARKS: Readonly<Record<string, string>> = { PAGE: '\uf8f0', NUMPAGES: '\uf8f1', SECTIONPAGES: '\uf8f1' };

export function markPageNumbers(root: Piece): void {
  let instruction: string | undefined;
  let mark: string | undefined;

  function read(run: Piece): void {
    const children: Piece[] = [];
    for (const piece of run.children ?? []) {
      const { type, charType, text = '' } = piece;
      if (type === 'instruction') instruction = (instruction ?? '') + text;
      if (type === 'complexField' && charType !== 'begin' && mark === undefined) {
        mark = MARKS[/^\s*(\w+)/.exec(instruction ?? '')?.[1]?.toUpperCase() ?? ''];
        if (mark) {
          children.push({ type: 'text', text: mark });
          run.fieldRun = false;
        }
      }
      if (type === 'complexField' && charType === 'end') {
        instruction = undefined;
        mark = undefined;
      }
      // Drop the stored number, which belongs to some other page.
      if (mark === undefined || type !== 'text') children.push(piece);
    }
    run.children = children;
  }

  function visit(piece: Piece): void {
    if (piece.type === 'run') read(piece);
    else for (const child of piece.children ?? []) visit(child);
  }
  visit(root);
}

export function writePageNumbers(pages: readonly HTMLElement[]): void {
  for (const [index, page] of pages.entries()) {
    for (const surrounding of page.querySelectorAll(':scope > :is(header, footer)')) {
      const walker = page.ownerDocument.createTreeWalker(surrounding, NodeFilter.SHOW_TEXT);
      while (walker.nextNode()) {
        const text = walker.currentNode as Text;
        text.data = text.data
          .replaceAll(MARKS.PAGE ?? '', `${index + 1}`)
          .replaceAll(MARKS.NUMPAGES ?? '', `${pages.length}`);
      }
    }
  }
}

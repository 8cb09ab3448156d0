import { listNumber } from '../office/list-numbers.ts';
import { titleClass } from './running-titles.ts';
import type { PageNumbering, Style } from './word-model.ts';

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
  className?: string;
  fieldRun?: boolean;
}

const MARKS: Readonly<Record<string, string>> = { PAGE: '\uf8f0', NUMPAGES: '\uf8f1', SECTIONPAGES: '\uf8f2' };

export function markPageNumbers(root: Piece, styles: readonly Style[]): void {
  let instruction = '';
  /** What belongs here instead of the stored number, which is that of some other page. */
  let mark: string | undefined;
  let isWritten = false;
  /** The class of a stored heading. */
  let title: string | undefined;

  /** Writes the mark with the look of this run, unless it already stands in an earlier one. */
  function write(run: Piece): Piece[] {
    if (!mark || isWritten) return [];
    isWritten = true;
    run.fieldRun = false;
    return [{ type: 'text', text: mark }];
  }

  function read(run: Piece): void {
    run.children = run.children?.flatMap((piece) => {
      const { type, charType, text = '' } = piece;
      if (type === 'instruction') instruction += text;
      if (type === 'text' && mark) return write(run);
      if (type === 'text' && title) {
        // The first run stands for all of it.
        if (isWritten) return [];
        isWritten = true;
        run.className = title;
      }
      if (type !== 'complexField') return piece;
      if (charType !== 'begin') {
        mark ??= MARKS[/^\s*(\w+)/.exec(instruction)?.[1]?.toUpperCase() ?? ''];
        title ??= titleClass(instruction, styles);
      }
      if (charType !== 'end') return piece;
      const missing = write(run);
      [instruction, mark, title, isWritten] = ['', undefined, undefined, false];
      return [...missing, piece];
    });
  }

  function visit(piece: Piece): void {
    if (piece.type === 'run') read(piece);
    else for (const child of piece.children ?? []) visit(child);
  }
  visit(root);
}

/** Returns the number of each page, given the sections that it shows. The first of them says how the number looks. */
export function numberPages(pages: readonly (readonly PageNumbering[])[]): string[] {
  let number = 0;
  let former: PageNumbering | undefined;
  return pages.map((sections) => {
    number += 1;
    const numbers = sections.map((section) => {
      // A section that begins further down counts this page as its first one.
      if (section !== former) number = section.start ?? number;
      former = section;
      return listNumber(number, section.format ?? 'decimal');
    });
    return numbers[0] ?? String(number);
  });
}

export function writePageNumbers(pages: readonly HTMLElement[], sections: readonly (readonly PageNumbering[])[]): void {
  const numbers = numberPages(sections);
  for (const [index, page] of pages.entries()) {
    const inSection = sections.filter(([section]) => section === sections[index]?.[0]).length;
    for (const surrounding of page.querySelectorAll(':scope > :is(header, footer)')) {
      const walker = page.ownerDocument.createTreeWalker(surrounding, NodeFilter.SHOW_TEXT);
      while (walker.nextNode()) {
        const text = walker.currentNode as Text;
        text.data = text.data
          .replaceAll(MARKS.PAGE ?? '', numbers[index] ?? '')
          .replaceAll(MARKS.NUMPAGES ?? '', `${pages.length}`)
          .replaceAll(MARKS.SECTIONPAGES ?? '', `${inSection}`);
      }
    }
  }
}

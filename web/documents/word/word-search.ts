import { headingFit } from '../../shared/headings.ts';
import { CONTENTS_LINE } from '../office/text-search.ts';
import { HEADING } from './word-model.ts';

/**
 * Returns the text of the heading that fits best. Documents also have their headings in the table of contents, and some
 * have sections whose headings are ordinary paragraphs. Several chapters may have a section of that name, so some name
 * the chapter as well: "4 Crossings > 4.2 Refuges".
 */
export function findSection(main: HTMLElement, section: string, chapter?: Range): Range | undefined {
  const find = (name: string) => (chapter && findHeading(main, name, chapter)) ?? findHeading(main, name);
  const named = find(section);
  const [, first, rest] = /^(.*?)\s[>›»/]\s(.*)$/.exec(section) ?? [];
  // Headings may have such a sign, too: "B 27 / Mill Lane". They are longer than what follows it.
  if (!first || !rest || (named && named.toString().length > rest.length)) return named;
  return findSection(main, rest, find(first));
}

function findHeading(main: HTMLElement, section: string, chapter?: Range): Range | undefined {
  let best: Element | undefined;
  let bestFit = 0;
  for (const paragraph of main.querySelectorAll('article p')) {
    if (chapter && chapter.comparePoint(paragraph, 0) < 1) continue;
    const { textContent: text } = paragraph;
    const isHeading = paragraph.classList.contains(HEADING);
    const fit = headingFit({ text, number: numberOf(paragraph) }, section);
    const rank = fit && isHeading ? fit + 2 : fit;
    if (rank <= bestFit || (!isHeading && CONTENTS_LINE.test(text))) continue;
    best = paragraph;
    bestFit = rank;
  }
  if (!best) return undefined;
  const range = main.ownerDocument.createRange();
  range.selectNodeContents(best);
  return range;
}

/** Returns the number that the style sheet writes in front of a paragraph. */
export function numberOf(paragraph: Element): string {
  if (!paragraph.className.includes('docx-num-')) return '';
  const [, text = ''] = /^"(.*)"$/.exec(getComputedStyle(paragraph, '::before').content) ?? [];
  // Style sheets escape tabs and other signs.
  return text.replace(/\\[\da-f]+ ?/gi, ' ').replace(/\\/g, '');
}

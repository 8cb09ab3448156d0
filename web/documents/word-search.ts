import { headingFit } from '../shared/headings.ts';
import { HEADING } from './word-model.ts';

/**
 * Returns the text of the heading that fits best. Documents also have their headings in the table of contents, and some
 * have sections whose headings are ordinary paragraphs.
 */
export function findSection(main: HTMLElement, section: string): Range | undefined {
  let best: Element | undefined;
  let bestFit = 0;
  for (const paragraph of main.querySelectorAll('article p')) {
    const fit = headingFit({ text: paragraph.textContent, number: numberOf(paragraph) }, section);
    const rank = fit && paragraph.classList.contains(HEADING) ? fit + 2 : fit;
    if (rank <= bestFit) continue;
    best = paragraph;
    bestFit = rank;
  }
  if (!best) return undefined;
  const range = main.ownerDocument.createRange();
  range.selectNodeContents(best);
  return range;
}

/** Returns the number that the style sheet writes in front of a paragraph. */
function numberOf(paragraph: Element): string {
  if (!paragraph.className.includes('docx-num-')) return '';
  const [, text = ''] = /^"(.*)"$/.exec(getComputedStyle(paragraph, '::before').content) ?? [];
  // Style sheets escape tabs and other signs.
  return text.replace(/\\[\da-f]+ ?/gi, ' ').replace(/\\/g, '');
}

import { listNumber } from '../office/list-numbers.ts';
import { childOf } from '../office/office-xml.ts';
import { SLIDE_NUMBER } from './slide-letters.ts';
import type { SlidePart } from './slide-part.ts';

/**
 * The numbers of lists. The slide library knows few of the ways to write them, so it gets each way as if it were a mark,
 * and the mark is replaced by the number when the text is known.
 */

const COUNTED = '\uf8f2';

export function markNumbers(slide: SlidePart): void {
  for (const field of slide.all('fld')) {
    const text = childOf(field, 't');
    // Programs that copy, move or delete slides leave the stored numbers as they were.
    if (field.getAttribute('type') === 'slidenum' && text) text.textContent = SLIDE_NUMBER;
  }
  for (const counted of slide.all('buAutoNum')) {
    const mark = slide.element('<a:buChar/>');
    const [scheme, start] = [counted.getAttribute('type') ?? 'arabicPeriod', counted.getAttribute('startAt') ?? '1'];
    mark.setAttribute('char', `${COUNTED}${scheme} ${start}`);
    counted.replaceWith(mark);
  }
}

export function numberScheme(mark: string): { readonly scheme: string; readonly start: number } | undefined {
  if (!mark.startsWith(COUNTED)) return undefined;
  const [scheme = '', start] = mark.slice(1).split(' ');
  return { scheme, start: Number(start) || 1 };
}

export function markOf(scheme: string, number: number): string {
  const written = writtenIn(scheme, number);
  if (scheme.endsWith('ParenBoth')) return `(${written})`;
  if (scheme.endsWith('ParenR')) return `${written})`;
  return scheme.endsWith('Period') ? `${written}.` : written;
}

const FORMS: Readonly<Record<string, string>> = {
  alphaLc: 'lowerLetter',
  alphaUc: 'upperLetter',
  romanLc: 'lowerRoman',
  romanUc: 'upperRoman',
};

function writtenIn(scheme: string, number: number): string {
  if (scheme.startsWith('ea1')) return listNumber(number, 'chineseCounting');
  if (scheme.startsWith('circleNum') && number <= 20) {
    return String.fromCodePoint((scheme.includes('Black') ? (number > 10 ? 0x24e0 : 0x2775) : 0x245f) + number);
  }
  return listNumber(number, FORMS[scheme.slice(0, 7)] ?? 'decimal');
}

/*
 * Carries the numbering of lists past the slide library and writes the numbers out. markNumbers()
 * puts a sign, the scheme and the start into the bullet character; numberScheme() reads them back
 * from such a mark, and markOf() writes a number in that scheme with its brackets or full stop.
 */
import type { SlidePart } from './slide-part.ts';

/**
 * The numbers of lists. The slide library knows few of the ways to write them, so it gets each way as if it were a mark,
 * and the mark is replaced by the number when the text is known.
 */

const COUNTED = '\uf8f2';
const DIGITS = '〇一二三四五六七八九';

export function markNumbers(slide: SlidePart): void {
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
  // A start that is missing, 0 or not a number becomes 1.
  return { scheme, start: Number(start) || 1 };
}

export function markOf(scheme: string, number: number): string {
  const written = writtenIn(scheme, number);
  if (scheme.endsWith('ParenBoth')) return `(${written})`;
  if (scheme.endsWith('ParenR')) return `${written})`;
  return scheme.endsWith('Period') ? `${written}.` : written;
}

function writtenIn(scheme: string, number: number): string {
  if (scheme.startsWith('alphaLc')) return lettersOf(number).toLowerCase();
  if (scheme.startsWith('alphaUc')) return lettersOf(number);
  if (scheme.startsWith('romanLc')) return romanOf(number).toLowerCase();
  if (scheme.startsWith('romanUc')) return romanOf(number);
  if (scheme.startsWith('ea1')) return chineseOf(number);
  if (scheme.startsWith('circleNum') && number <= 20) {
    // Each base is the code point before the first sign: 0x245f + 1 is ①, 0x2775 + 1 is ❶ and
    // 0x24e0 + 11 is ⓫.
    return String.fromCodePoint((scheme.includes('Black') ? (number > 10 ? 0x24e0 : 0x2775) : 0x245f) + number);
  }
  return String(number);
}

function lettersOf(number: number): string {
  // Letters are repeated after Z: 27 is AA, 28 is BB and 53 is AAA.
  return String.fromCharCode(65 + ((number - 1) % 26)).repeat(Math.ceil(number / 26));
}

function romanOf(number: number): string {
  const signs = { M: 1000, CM: 900, D: 500, CD: 400, C: 100, XC: 90, L: 50, XL: 40, X: 10, IX: 9, V: 5, IV: 4, I: 1 };
  let rest = number;
  return Object.entries(signs).reduce((written, [sign, value]) => {
    const times = Math.floor(rest / value);
    rest -= times * value;
    return written + sign.repeat(times);
  }, '');
}

function chineseOf(number: number): string {
  // 15 is 十五 and 20 is 二十, without a sign for one ten or for no ones. From 100 on it goes digit by
  // digit: 105 is 一〇五.
  const [tens, ones] = [Math.floor(number / 10), number % 10];
  if (tens > 9) return [...String(number)].map((digit) => DIGITS[Number(digit)]).join('');
  return `${tens > 1 ? DIGITS[tens] : ''}${tens > 0 ? '十' : ''}${ones > 0 ? DIGITS[ones] : ''}`;
}

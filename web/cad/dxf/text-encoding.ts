/**
 * Decodes the texts of drawings. Files before version AC1021 name their code page, but programs spell it in many ways,
 * leave it out, or write UTF-8 all the same. The drawing engine decides in the same way, in `code_pages.py`.
 */

/** By what the name contains. An expression's group completes the encoding. */
const ENCODINGS: readonly (readonly [name: RegExp, encoding: string])[] = [
  [/936|GB/i, 'gbk'],
  [/950|BIG/i, 'big5'],
  [/949|5601|KR/i, 'euc-kr'],
  [/932|JIS/i, 'shift_jis'],
  [/8859\D*([1-9])/, 'iso-8859-'],
  [/(125[0-8]|874)/, 'windows-'],
  [/866/, 'ibm866'],
  [/MAC/i, 'macintosh'],
];
const DOS = /437|8[56]\d/;
/** The upper half of the Western code page of DOS, which browsers don't know. */
const DOS_LETTERS =
  'ÇüéâäàåçêëèïîìÄÅÉæÆôöòûùÿÖÜø£Ø×ƒáíóúñÑªº¿®¬½¼¡«»░▒▓│┤ÁÂÀ©╣║╗╝¢¥┐└┴┬├─┼ãÃ╚╔╩╦╠═╬¤ðÐÊËÈıÍÎÏ┘┌█▄¦Ì▀ÓßÔÒõÕµþÞÚÛÙýÝ¯´\u00ad±‗¾¶§÷¸°¨·¹³²■\u00a0';
const WESTERN = 'windows-1252';
const WESTERN_LETTERS = new TextDecoder(WESTERN).decode(Uint8Array.from({ length: 128 }, (_, index) => 128 + index));
const OTHER_LETTERS = /[^\0-\x7f]/g;
/** Letters of any code page can be written as numbers, such as "\M+5BDE2". */
const NUMBERED = /\\(?:U\+([0-9A-F]{4})|M\+([1235])([0-9A-F]{2})([0-9A-F]{2}))/gi;
const NUMBERED_PAGES: Record<string, string> = { 1: 'shift_jis', 2: 'big5', 3: 'euc-kr', 5: 'gbk' };

/** Returns nothing if the name says nothing that browsers know. */
export function namedEncoding(codePage: string): string | undefined {
  const [name, encoding = ''] = ENCODINGS.find(([pattern]) => pattern.test(codePage)) ?? [];
  return name && encoding + (name.exec(codePage)?.[1] ?? '');
}

/** Decodes a whole file of an early version. */
export function decodeEarly(bytes: Uint8Array, codePage: string): string {
  const named = namedEncoding(codePage);
  try {
    const text = new TextDecoder('utf-8', { fatal: true }).decode(bytes);
    // The Chinese letter for roads is also a dot in UTF-8. It may be the only one, as in "K1路".
    if (named !== 'gbk' || /[^\0-\x7f·]/.test(text) || text.length === bytes.length) return text;
  } catch {
    // The code page counts.
  }
  if (named) return new TextDecoder(named).decode(bytes);
  const western = new TextDecoder(WESTERN).decode(bytes);
  if (DOS.test(codePage)) {
    return western.replace(OTHER_LETTERS, (letter) => DOS_LETTERS[WESTERN_LETTERS.indexOf(letter)] ?? letter);
  }
  const guess = guessedEncoding(western);
  return guess === WESTERN ? western : new TextDecoder(guess).decode(bytes);
}

function guessedEncoding(western: string): string {
  const words = western.match(/[^\0-\x7f]+/g) ?? [];
  if (words.some(({ length }) => length === 1) && words.every(({ length }) => length < 3)) return WESTERN;
  const letters = [...new Set(western.match(/[^\0-\x7f][^\0-\x3f]/g))];
  const share = (pattern: RegExp) => letters.filter((letter) => pattern.test(letter)).length / letters.length;
  // Only traditional Chinese often has a plain second byte.
  if (share(/[\0-\x7f]$/) > 1 / 8) return 'big5';
  // Simplified Chinese goes on where Korean ends.
  return letters.length >= 10 && share(/^[\xc9-\xff]/) < 1 / 20 ? 'euc-kr' : 'gbk';
}

export function withLetters(text: string): string {
  return text.replace(NUMBERED, (all, unicode, page, ...digits) => {
    if (page) {
      const bytes = digits.slice(0, 2).map((digit) => Number.parseInt(digit, 16));
      return new TextDecoder(NUMBERED_PAGES[page]).decode(Uint8Array.from(bytes));
    }
    const code = Number.parseInt(unicode, 16);
    // A line end would begin another record.
    return code < 32 ? all : String.fromCharCode(code);
  });
}

import { attributeOf, tagsOf } from './xml-text.ts';

/**
 * Date and time formats that files refer to only by number. The library lacks the Chinese ones, and its number 14 is
 * American.
 */
const KNOWN_FORMATS: Readonly<Record<string, string>> = {
  14: 'yyyy/m/d',
  22: 'yyyy/m/d h:mm',
  27: 'yyyy"年"m"月"',
  28: 'm"月"d"日"',
  29: 'm"月"d"日"',
  31: 'yyyy"年"m"月"d"日"',
  32: 'h"时"mm"分"',
  33: 'h"时"mm"分"ss"秒"',
  36: 'yyyy"年"m"月"',
  50: 'yyyy"年"m"月"',
  51: 'm"月"d"日"',
  52: 'yyyy"年"m"月"',
  53: 'm"月"d"日"',
  54: 'm"月"d"日"',
  57: 'yyyy"年"m"月"',
  58: 'm"月"d"日"',
};

/** Returns how numbers are written, by the index of a cell's format in the workbook. */
export function numberFormatsOf(styles: string): (string | number)[] {
  const written = new Map(
    tagsOf(styles, 'numFmt').map((tag) => [attributeOf(tag, 'numFmtId'), attributeOf(tag, 'formatCode') ?? '']),
  );
  const [formats = ''] = /<(?:\w+:)?cellXfs[\s>][\s\S]*?<\/(?:\w+:)?cellXfs>/.exec(styles) ?? [];
  return tagsOf(formats, 'xf').map((tag) => {
    const id = attributeOf(tag, 'numFmtId') ?? '0';
    const format = written.get(id) ?? KNOWN_FORMATS[id];
    return format === undefined ? Number(id) : understood(format);
  });
}

/**
 * Converts a format for the library, which needs quotes around symbols and Chinese words that Excel accepts without
 * them.
 */
export function understood(format: string): string {
  // These formats show tens of thousands by inserting a literal point, which the library would put in the wrong place.
  if (/[0#][!\\]\.[0#]/.test(format)) return 'General';
  return format
    .replace(/G\/通用格式/g, 'General')
    .replace(/"[^"]*"|\\.|[_*].|!(.)|\[\$-[^\]]*\]|\[[^\]]*\]|上午\/下午|[^\0-\x7f]+/g, (piece, escaped?: string) => {
      if (escaped) return `\\${escaped}`;
      if (piece.startsWith('[$-')) return '';
      return /^[^\0-\x7f]/.test(piece) && piece !== '上午/下午' ? `"${piece}"` : piece;
    });
}

import {
  type FormatOptions,
  format,
  formatColor,
  getFormatFromId,
  isDateFormat,
  isTextFormat,
  isValidFormat,
} from 'numfmt';
import { attributeOf, tagsOf } from './xml-text.ts';

/** How the cells of one format are written. */
export interface CellFormat {
  /** The format as Excel writes it. */
  readonly code: string;
  write(value: number | string): string;
  isRed(value: number): boolean;
}

/** Date and time formats that files refer to only by number, as Excel writes them on a Chinese computer. */
export const KNOWN_FORMATS: Readonly<Record<string, string>> = {
  14: 'yyyy/m/d',
  22: 'yyyy/m/d h:mm',
  27: 'yyyy"年"m"月"',
  28: 'm"月"d"日"',
  29: 'm"月"d"日"',
  30: 'm-d-yy',
  31: 'yyyy"年"m"月"d"日"',
  32: 'h"时"mm"分"',
  33: 'h"时"mm"分"ss"秒"',
  34: '上午/下午h"时"mm"分"',
  35: '上午/下午h"时"mm"分"ss"秒"',
  36: 'yyyy"年"m"月"',
  47: 'mm:ss.0',
  50: 'yyyy"年"m"月"',
  51: 'm"月"d"日"',
  52: 'yyyy"年"m"月"',
  53: 'm"月"d"日"',
  54: 'm"月"d"日"',
  55: '上午/下午h"时"mm"分"',
  56: '上午/下午h"时"mm"分"ss"秒"',
  57: 'yyyy"年"m"月"',
  58: 'm"月"d"日"',
};

/** Dates before 1900 and after 9999 are written as numbers, as Excel has none. */
const OPTIONS: Partial<FormatOptions> = { dateSpanLarge: false };
/** How many days later than usual some workbooks begin to count. */
const LATE_DAYS = 1_462;
const CHINESE = '[$-804]';
/** Formats that mean the long date and the time of the computer, whatever else they say. */
const SYSTEM_FORMATS: Readonly<Record<string, string>> = { F800: 'yyyy"年"m"月"d"日"', F400: 'h:mm:ss' };
/** Stands before short weekdays, to find the word "week" in front of them. */
const WEEKDAY = '\u0001';

/** Returns how cells are written, by the index of their format in the workbook. */
export function cellFormatsOf(styles: string, hasLateDates: boolean): CellFormat[] {
  const written = new Map(
    tagsOf(styles, 'numFmt').map((tag) => [attributeOf(tag, 'numFmtId'), attributeOf(tag, 'formatCode')]),
  );
  const known = new Map<string, CellFormat>();
  const [formats = ''] = /<(?:\w+:)?cellXfs[\s>][\s\S]*?<\/(?:\w+:)?cellXfs>/.exec(styles) ?? [];
  return tagsOf(formats, 'xf').map((tag) => {
    const id = attributeOf(tag, 'numFmtId') ?? '0';
    const found =
      known.get(id) ?? cellFormat(written.get(id) ?? KNOWN_FORMATS[id] ?? getFormatFromId(Number(id)), hasLateDates);
    known.set(id, found);
    return found;
  });
}

/** Understands a format of Excel. What isn't one is written like a cell without a format. */
export function cellFormat(code: string, hasLateDates = false): CellFormat {
  const understood = understand(code || 'General');
  const usual = isValidFormat(understood) ? understood : 'General';
  const isText = isTextFormat(usual);
  // Without a format, whole numbers have all their digits. They are often ids.
  const whole = usual.replace(/"[^"]*"|\\.|General|@/gi, (piece) =>
    /^general$/i.test(piece) || (isText && piece === '@') ? '0' : piece,
  );
  const isDate = isDateFormat(usual);
  const isDuration = isDate && /\[(?:h+|m+|s+)\]/i.test(usual);
  const isLate = hasLateDates && isDate && !isDuration;
  const changesText = formatted(usual, 'x').trim() !== 'x';
  const hasWeekday = usual.includes(WEEKDAY);
  const hasRed = /\[(?:red|color *3)\]/i.test(usual);

  function write(value: number | string): string {
    if (typeof value === 'string') return changesText ? formatted(usual, value) : value;
    // Where days count from 1900, Excel shows no time below zero, and its number would be taken for hours.
    if (value < 0 && (isLate || isDuration || (isDate && value > -1))) {
      // Formats such as "h:mm;;" hide it.
      return formatted(usual, value) && `-${write(-value)}`;
    }
    const text = formatted(Number.isSafeInteger(value) ? whole : usual, isLate ? value + LATE_DAYS : value);
    return hasWeekday ? text.replaceAll(`${WEEKDAY}周`, '') : text;
  }
  return {
    code: code || 'General',
    write,
    isRed: (value) => hasRed && /^(?:red|#ff0000)$/i.test(String(formatColor(usual, value))),
  };
}

function formatted(code: string, value: number | string): string {
  try {
    return format(code, value, OPTIONS);
  } catch {
    // Some formats are valid, but not for every value.
    return String(value);
  }
}

/** Converts a format of the Chinese Excel, and others that the library takes for something else. */
function understand(written: string): string {
  const code = written.replace(
    /^\[\$-(F[84]00)\][^;]*/i,
    (piece, id: string) => SYSTEM_FORMATS[id.toUpperCase()] ?? piece,
  );
  let isChinese = false;
  const general = code.replace(
    /"[^"]*"|\\.|[_*].|!(.)|G\/通用格式|\[[^\]]*\]|上午\/下午|a{3,}/gi,
    (piece, escaped?: string) => {
      if (escaped) return `\\${escaped}`;
      if (piece === 'G/通用格式') return 'General';
      if (/^\[[^\0-\x7f]/.test(piece)) return piece === '[红色]' ? '[Red]' : '';
      if (!/^(?:上|aaa)/i.test(piece)) return piece;
      isChinese = true;
      if (piece === '上午/下午') return 'AM/PM';
      return piece.length === 3 ? `"${WEEKDAY}"aaa` : piece;
    },
  );
  if (isChinese) return CHINESE + general;
  // In numbers, the language would replace the decimal point by a comma.
  return isDateFormat(general)
    ? general
    : general.replace(/\[\$([^\]-]*)-[^\]]*\]/g, (_, sign) => sign && `[$${sign}]`);
}

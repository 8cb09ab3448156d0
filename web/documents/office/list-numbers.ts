/** Writes numbers in the forms that Office files name for lists and pages. */

const ROMAN = { m: 1000, cm: 900, d: 500, cd: 400, c: 100, xc: 90, l: 50, xl: 40, x: 10, ix: 9, v: 5, iv: 4, i: 1 };
const STEMS = [...'甲乙丙丁戊己庚辛壬癸'];
const BRANCHES = [...'子丑寅卯辰巳午未申酉戌亥'];
const WORDS = ['One', 'Two', 'Three', 'Four', 'Five', 'Six', 'Seven', 'Eight', 'Nine', 'Ten', 'Eleven', 'Twelve'];
const PLACES = [
  ...['First', 'Second', 'Third', 'Fourth', 'Fifth', 'Sixth', 'Seventh', 'Eighth', 'Ninth', 'Tenth'],
  ...['Eleventh', 'Twelfth'],
];

/** A damaged file may count from any number, and some forms would then be endless. */
const LARGEST = 9_999;

const FORMS: Readonly<Record<string, (number: number) => string | undefined>> = {
  none: () => '',
  decimalZero: (number) => String(number).padStart(2, '0'),
  lowerRoman: roman,
  upperRoman: (number) => roman(number).toUpperCase(),
  lowerLetter: letter,
  upperLetter: (number) => letter(number).toUpperCase(),
  ordinal: (number) =>
    number + (/(?:^|[^1])[123]$/.test(`${number}`) ? (['st', 'nd', 'rd'][(number % 10) - 1] ?? '') : 'th'),
  cardinalText: (number) => WORDS[number - 1],
  ordinalText: (number) => PLACES[number - 1],
  numberInDash: (number) => `- ${number} -`,
  decimalFullWidth: (number) => inSigns(number, '０１２３４５６７８９'),
  decimalFullWidth2: (number) => inSigns(number, '０１２３４５６７８９'),
  decimalEnclosedCircle: (number) => inRow(0x2460, number),
  decimalEnclosedCircleChinese: (number) => inRow(0x2460, number),
  decimalEnclosedParen: (number) => inRow(0x2474, number),
  decimalEnclosedFullstop: (number) => inRow(0x2488, number),
  ideographEnclosedCircle: (number) => (number > 10 ? undefined : inRow(0x3280, number)),
  ideographTraditional: (number) => STEMS[number - 1],
  ideographZodiac: (number) => BRANCHES[number - 1],
  ideographDigital: (number) => inSigns(number, '〇一二三四五六七八九'),
  taiwaneseDigital: (number) => inSigns(number, '○一二三四五六七八九'),
  chineseCounting: chinese,
  chineseCountingThousand: chinese,
  japaneseCounting: chinese,
  taiwaneseCounting: chinese,
  taiwaneseCountingThousand: chinese,
  chineseLegalSimplified: (number) => chinese(number, '零壹贰叁肆伍陆柒捌玖', ['', '拾', '佰', '仟']),
  ideographLegalTraditional: (number) => chinese(number, '零壹貳參肆伍陸柒捌玖', ['', '拾', '佰', '仟']),
};

/**
 * Returns a number in a form such as "upperRoman" or "001". Where there is none for it, or hardly anybody uses the form,
 * it becomes a plain number.
 */
export function listNumber(number: number, form: string): string {
  if (/^0+1$/.test(form)) return String(number).padStart(form.length, '0');
  return (number <= LARGEST ? FORMS[form]?.(number) : undefined) ?? String(number);
}

function roman(number: number): string {
  const [sign, value] = Object.entries(ROMAN).find(([, value]) => value <= number) ?? [];
  return sign && value ? sign + roman(number - value) : '';
}

/** After z come aa, bb and so on. */
function letter(number: number): string {
  return number > 0 ? String.fromCharCode(97 + ((number - 1) % 26)).repeat(Math.ceil(number / 26)) : '';
}

function inSigns(number: number, signs: string): string {
  return String(number).replace(/\d/g, (digit) => signs[Number(digit)] ?? '');
}

/** Returns one of the twenty signs from this one on. */
function inRow(first: number, number: number): string | undefined {
  return number > 0 && number <= 20 ? String.fromCharCode(first + number - 1) : undefined;
}

function chinese(number: number, digits = '零一二三四五六七八九', units = ['', '十', '百', '千']): string {
  const written = [...String(number)]
    .map((digit, place, { length }) =>
      digit === '0' ? '零' : (digits[Number(digit)] ?? '') + units[length - 1 - place],
    )
    .join('')
    .replace(/零+/g, '零');
  if (written === '零') return written;
  return written.replace(/零$/, '').replace(/^一十/, '十');
}

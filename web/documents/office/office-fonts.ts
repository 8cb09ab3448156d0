/** Replaces fonts and symbols that Office files use but other computers don't have. */

/** Fonts that are common in Chinese offices, with replacements for computers that don't have them. */
const FONTS: readonly (readonly [names: string, files: string])[] = [
  ['宋体,SimSun,新宋体,NSimSun', 'SimSun,STSongti-SC-Regular,STSong,NotoSerifCJKsc-Regular,Noto Serif CJK SC'],
  ['仿宋,FangSong,仿宋_GB2312,FangSong_GB2312', 'FangSong,STFangsong,NotoSerifCJKsc-Regular,Noto Serif CJK SC'],
  ['楷体,KaiTi,楷体_GB2312,KaiTi_GB2312', 'KaiTi,STKaiti,NotoSerifCJKsc-Regular,Noto Serif CJK SC'],
  ['Consolas,Courier New', 'Consolas,Menlo-Regular,CourierNewPSMT,LiberationMono,DejaVuSansMono'],
  ['黑体,SimHei', 'SimHei,STHeitiSC-Medium,PingFangSC-Regular,NotoSansCJKsc-Regular,Noto Sans CJK SC'],
];

export const WORD_FONTS = FONTS.flatMap(([names, files]) => {
  const sources = files.split(',').map((file) => `local("${file}")`);
  return names.split(',').map((name) => `@font-face { font-family: "${name}"; src: ${sources.join()}; }`);
}).join('\n');

/** Fallbacks for a cell's own font, which many computers don't have. */
export const SHEET_FONTS = '"DengXian", "Microsoft YaHei", "PingFang SC", "Noto Sans CJK SC", sans-serif';

/** Symbol fonts have their characters where other fonts have none. */
const WINGDINGS = new Map(
  Object.entries({
    l: '●',
    m: '❍',
    n: '■',
    o: '□',
    p: '❐',
    q: '❑',
    s: '⬧',
    t: '⧫',
    u: '◆',
    v: '❖',
    w: '⬥',
    '¡': '○',
    '§': '▪',
    '¨': '◻',
    '²': '✦',
    Ø: '➢',
    ß: '←',
    à: '→',
    è: '➔',
    ð: '⇨',
    û: '✗',
    ü: '✓',
    ý: '☒',
    þ: '☑',
  }),
);
const SYMBOLS = new Map([
  ...Object.entries({
    '·': '•',
    '°': '°',
    '±': '±',
    '´': '×',
    '¸': '÷',
    '£': '≤',
    '³': '≥',
    '¹': '≠',
    '»': '≈',
    '¥': '∞',
    '¢': '′',
    '²': '″',
    '®': '→',
    '¬': '←',
    '«': '↔',
    Ü: '⇐',
    Þ: '⇒',
    Û: '⇔',
    '¶': '∂',
    Ð: '∠',
    Ñ: '∇',
    Ö: '√',
    å: '∑',
    ò: '∫',
    '§': '▪',
    Ø: '➢',
  }),
  ...Array.from('αβχδεφγηιϕκλμνοπθρστυϖωξψζ', (letter, index) => [String.fromCharCode(97 + index), letter] as const),
  ...Array.from('ΑΒΧΔΕΦΓΗΙϑΚΛΜΝΟΠΘΡΣΤΥςΩΞΨΖ', (letter, index) => [String.fromCharCode(65 + index), letter] as const),
]);
export const PRIVATE_SIGN = /[\uf020-\uf0ff]/g;

/** Fonts that have symbols in place of letters. */
export const SYMBOL_FONTS = /^(?:wingdings|webdings|symbol$|(?:itc )?zapf ?dingbats|monotype sorts)/i;

/** Replaces the characters of a symbol font by ones that every font has. */
export function readable(text: string, font: string): string {
  const signs = /wingdings/i.test(font) ? WINGDINGS : SYMBOLS;
  return text.replace(PRIVATE_SIGN, (sign) => signs.get(String.fromCharCode(sign.charCodeAt(0) - 0xf000)) ?? sign);
}

/** What the Word library leaves to programs that have Word's own rules and fonts. */

interface Piece {
  readonly type?: string;
  children?: readonly Piece[];
  /** Of the section that ends with this paragraph. */
  readonly sectionProps?: Section;
  styleName?: string;
  tabs?: readonly Tabulator[];
}

interface Tabulator {
  /** In points, as in "216.00pt". */
  readonly position: string;
  readonly style: string;
}

interface Style {
  readonly id: string;
  readonly target: string;
  readonly isDefault?: boolean;
  readonly basedOn?: string;
  readonly paragraphProps?: { readonly tabs?: readonly Tabulator[] };
}

interface Section {
  readonly pageSize?: { readonly width: string };
  readonly pageMargins?: { readonly left: string; readonly right: string };
}

/** How wide the text of the narrowest section is, in points. */
export function narrowestText(body: Piece & { readonly props?: Section }): number {
  const points = (length = '') => Number.parseFloat(length) || 0;
  const sections = [body.props, ...(body.children ?? []).map(({ sectionProps }) => sectionProps)];
  const widths = sections.flatMap((section) =>
    section?.pageSize
      ? points(section.pageSize.width) - points(section.pageMargins?.left) - points(section.pageMargins?.right)
      : [],
  );
  return Math.min(...widths);
}

/**
 * Paragraphs without a style have the usual one, of which the library forgets the letters, and tabulators come from styles
 * too. What stands at the right edge must not be pushed into the next line.
 */
export function applyWordStyles(root: Piece, styles: readonly Style[], textWidth: number): void {
  const byId = new Map(styles.map((style) => [style.id, style]));
  const usual = styles.find(({ target, isDefault }) => isDefault && target === 'p')?.id;

  function tabsOf(id = '', depth = 0): readonly Tabulator[] | undefined {
    const style = byId.get(id);
    if (!style || depth > styles.length) return undefined;
    return style.paragraphProps?.tabs ?? tabsOf(style.basedOn, depth + 1);
  }
  function within(tab: Tabulator): Tabulator {
    const isOutside = tab.style === 'right' && Number.parseFloat(tab.position) >= textWidth;
    return isOutside ? { ...tab, position: `${textWidth - 1}pt` } : tab;
  }
  function visit(piece: Piece): void {
    if (piece.type === 'paragraph') {
      piece.styleName ??= usual;
      piece.tabs = (piece.tabs ?? tabsOf(piece.styleName))?.map(within);
      passEmptyMiddle(piece);
    }
    for (const child of piece.children ?? []) visit(child);
  }
  visit(root);
}

/** Two tabulators with nothing between them lead to the right edge; the library loses its way at the empty middle. */
function passEmptyMiddle(paragraph: Piece): void {
  if (paragraph.tabs?.[0]?.style !== 'center') return;
  const runs = (piece: Piece): Piece[] => (piece.type === 'run' ? [piece] : (piece.children ?? []).flatMap(runs));
  const pieces = runs(paragraph).flatMap((run) => (run.children ?? []).map((piece) => ({ run, piece })));
  const middle = pieces.find(({ piece }, index) => piece.type === 'tab' && pieces[index + 1]?.piece.type === 'tab');
  if (!middle) return;
  middle.run.children = middle.run.children?.filter((piece) => piece !== middle.piece);
  paragraph.tabs = paragraph.tabs.slice(1);
}

/** Fonts of Chinese offices, and what stands for them where they aren't installed. */
const FONTS: readonly (readonly [names: string, files: string])[] = [
  ['宋体,SimSun,新宋体,NSimSun', 'SimSun,STSongti-SC-Regular,STSong,NotoSerifCJKsc-Regular,Noto Serif CJK SC'],
  ['仿宋,FangSong,仿宋_GB2312,FangSong_GB2312', 'FangSong,STFangsong,NotoSerifCJKsc-Regular,Noto Serif CJK SC'],
  ['楷体,KaiTi,楷体_GB2312,KaiTi_GB2312', 'KaiTi,STKaiti,NotoSerifCJKsc-Regular,Noto Serif CJK SC'],
  ['黑体,SimHei', 'SimHei,STHeitiSC-Medium,PingFangSC-Regular,NotoSansCJKsc-Regular,Noto Sans CJK SC'],
];

export const WORD_FONTS = FONTS.flatMap(([names, files]) => {
  const sources = files.split(',').map((file) => `local("${file}")`);
  return names.split(',').map((name) => `@font-face { font-family: "${name}"; src: ${sources.join()}; }`);
}).join('\n');

/** Symbol fonts keep their signs where other fonts have none. */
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
const PRIVATE_SIGN = /[\uf020-\uf0ff]/g;

function readable(text: string, font: string): string {
  const signs = /wingdings/i.test(font) ? WINGDINGS : SYMBOLS;
  return text.replace(PRIVATE_SIGN, (sign) => signs.get(String.fromCharCode(sign.charCodeAt(0) - 0xf000)) ?? sign);
}

/** A single line of Word is as high as its font wants it, not as its letters. */
const CHINESE_LINE = 1.3;
const LATIN_LINE = 1.17;
const LINES = /line-height:\s*(\d+\.\d+)(?=\s*[;}])/g;

/** Signs and lines of everything that was drawn. */
export function repairWordPages(main: HTMLElement): void {
  const text = main.textContent;
  const isChinese = (text.match(/[\u4e00-\u9fff]/g)?.length ?? 0) > text.length / 10;
  const factor = isChinese ? CHINESE_LINE : LATIN_LINE;
  for (const style of main.querySelectorAll('style')) {
    style.textContent = style.textContent
      .replace(LINES, (_, lines) => `line-height: ${Number(lines) * factor}`)
      .replace(/\{[^}]*[\uf020-\uf0ff][^}]*\}/g, (rule) => readable(rule, rule));
  }
  for (const element of main.querySelectorAll<HTMLElement>('[style*="line-height"]')) {
    const { lineHeight } = element.style;
    if (/^[\d.]+$/.test(lineHeight)) element.style.lineHeight = String(Number(lineHeight) * factor);
  }
  const walker = main.ownerDocument.createTreeWalker(main, NodeFilter.SHOW_TEXT);
  while (walker.nextNode()) {
    const { currentNode: node } = walker;
    const { parentElement: parent } = node;
    if (!parent || parent.tagName === 'STYLE' || node.nodeValue?.search(PRIVATE_SIGN) === -1) continue;
    node.nodeValue = readable(node.nodeValue ?? '', getComputedStyle(parent).fontFamily);
  }
}

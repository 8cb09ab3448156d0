import { i18n } from '../i18n/i18n.ts';
import {
  type Body,
  ENDNOTE,
  FOOTNOTE,
  HEADER_ROW,
  KEPT_WITH_NEXT,
  type Piece,
  paragraphSetting,
  type Style,
  type Tabulator,
} from './word-model.ts';

/** What the Word library leaves to programs that have Word's own rules and fonts. */

/** How wide the text of the narrowest section is, in points. */
export function narrowestText(body: Body): number {
  const points = (length = '') => Number.parseFloat(length) || 0;
  const sections = [body.props, ...body.children.map(({ sectionProps }) => sectionProps)];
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

  function within(tab: Tabulator): Tabulator {
    const isOutside = tab.style === 'right' && Number.parseFloat(tab.position) >= textWidth;
    return isOutside ? { ...tab, position: `${textWidth - 1}pt` } : tab;
  }
  function visit(piece: Piece): void {
    if (piece.type === 'paragraph') {
      piece.styleName ??= usual;
      piece.tabs = (piece.tabs ?? paragraphSetting(byId, piece.styleName, 'tabs'))?.map(within);
      passEmptyMiddle(piece);
      if (piece.keepNext ?? paragraphSetting(byId, piece.styleName, 'keepNext')) mark(piece, KEPT_WITH_NEXT);
    }
    if (piece.type === 'table') markCells(piece);
    for (const [type, name] of NOTES) {
      if (!piece.children?.some((child) => child.type === type)) continue;
      mark(piece, name);
      // The library would draw the note twice.
      piece.verticalAlign = undefined;
    }
    for (const [index, child] of (piece.children ?? []).entries()) {
      const next = piece.children?.[index + 1];
      const isAlike =
        child.type === 'paragraph' &&
        next?.type === 'paragraph' &&
        (next.styleName ?? usual) === (child.styleName ?? usual);
      if (isAlike && paragraphSetting(byId, child.styleName ?? usual, 'hasContextualSpacing')) {
        child.cssStyle = { ...child.cssStyle, 'margin-bottom': '0' };
        next.cssStyle = { ...next.cssStyle, 'margin-top': '0' };
      }
      visit(child);
    }
  }
  visit(root);
}

/** The library passes over this setting of lists. */
export function readContextualSpacing(styles: readonly Style[], source: Element): void {
  for (const setting of source.getElementsByTagNameNS('*', 'contextualSpacing')) {
    const element = setting.closest('style');
    const attributeIn = (owner: Element | null, name: string) =>
      [...(owner?.attributes ?? [])].find(({ localName }) => localName === name)?.value;
    const style = styles.find(({ id }) => id === attributeIn(element, 'styleId'));
    const hasContextualSpacing = !/^(?:0|false|off)$/.test(attributeIn(setting, 'val') ?? '');
    if (style) style.paragraphProps = { ...style.paragraphProps, hasContextualSpacing };
  }
}

interface Numbering {
  readonly numberings: readonly {
    readonly id: string;
    readonly overrides: readonly { readonly level: number; readonly start?: number }[];
  }[];
  /** What the library draws numbers by. */
  readonly domNumberings: { readonly id: string; readonly level: number; start: number }[];
}

/** Lists that go on from another one, or begin with another number than 1. */
export function startLists({ numberings, domNumberings }: Numbering): void {
  for (const { id, overrides } of numberings) {
    for (const { level, start } of overrides) {
      const list = domNumberings.find((candidate) => candidate.id === id && candidate.level === level);
      if (list && start !== undefined) list.start = start;
    }
  }
}

const NOTES = [
  ['footnoteReference', FOOTNOTE],
  ['endnoteReference', ENDNOTE],
] as const;

function mark(piece: Piece, name: string): void {
  piece.className = `${piece.className ?? ''} ${name}`.trim();
}

/** The style of a table depends on where a cell stands. Not all programs write that with each of them. */
function markCells({ className, children: rows = [] }: Piece): void {
  const isHeader = (row: Piece) => row.isHeader !== undefined && row.isHeader !== false;
  for (const row of rows) if (isHeader(row)) mark(row, HEADER_ROW);
  if (className === undefined) return;
  const look = new Set(className.split(' '));
  const headerEnd = rows.findIndex((row) => !isHeader(row));
  function nameOf(line: 'row' | 'col', index: number, end: number): string {
    // All rows that stand on each page look like the first one.
    const firsts = look.has(`first-${line}`) ? Math.max(1, line === 'row' ? headerEnd : 1) : 0;
    if (index < firsts) return `first-${line}`;
    if (look.has(`last-${line}`) && end === 0) return `last-${line}`;
    if (look.has(line === 'row' ? 'no-hband' : 'no-vband')) return '';
    return (index - firsts) % 2 === 0 ? `odd-${line}` : `even-${line}`;
  }
  for (const [index, row] of rows.entries()) {
    const cells = row.children ?? [];
    const written = row.className?.includes(HEADER_ROW) ? [HEADER_ROW] : [];
    row.className = [nameOf('row', index, rows.length - 1 - index), ...written].join(' ');
    let column = 0;
    for (const [place, cell] of cells.entries()) {
      cell.className = nameOf('col', column, cells.length - 1 - place);
      column += cell.span ?? 1;
    }
  }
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
  ['Consolas,Courier New', 'Consolas,Menlo-Regular,CourierNewPSMT,LiberationMono,DejaVuSansMono'],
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
/** Lines of at least a height, to which the library adds that of the letters. */
const AT_LEAST = /calc\(100% \+ ([\d.]+p[tx])\)/g;

/** Signs and lines of everything that was drawn. */
export function repairWordPages(main: HTMLElement): void {
  const text = main.textContent;
  const isChinese = (text.match(/[\u4e00-\u9fff]/g)?.length ?? 0) > text.length / 10;
  const factor = isChinese ? CHINESE_LINE : LATIN_LINE;
  for (const style of main.querySelectorAll('style')) {
    style.textContent = style.textContent
      .replace(LINES, (_, lines) => `line-height: ${Number(lines) * factor}`)
      .replace(AT_LEAST, 'max(1.17em, $1)')
      .replace(/(null|[\d.]+pt) (\w+) null/g, (_, width, line) => `${width.replace('null', '0.5pt')} ${line} black`)
      .replace(/\{[^}]*[\uf020-\uf0ff][^}]*\}/g, (rule) => readable(rule, rule));
  }
  for (const element of main.querySelectorAll<HTMLElement>('[style*="line-height"]')) {
    const { lineHeight } = element.style;
    element.style.lineHeight = lineHeight.replace(AT_LEAST, 'max(1.17em, $1)');
    if (/^[\d.]+$/.test(lineHeight)) element.style.lineHeight = String(Number(lineHeight) * factor);
  }
  // The library measures them by one sign and then writes a narrower one.
  for (const tabulator of main.querySelectorAll('.docx-tab-stop')) tabulator.textContent = '\u00a0';
  for (const formula of main.querySelectorAll('p > span > math')) formula.setAttribute('display', 'block');
  // Elements for a single sign don't hold several side by side.
  for (const sign of main.querySelectorAll('math :is(mn, mo, ms):has(> *)')) {
    const row = main.ownerDocument.createElementNS(sign.namespaceURI, 'mrow');
    row.append(...sign.childNodes);
    sign.replaceWith(row);
  }
  nameUnreadablePictures(main);
  giveLettersToParagraphs(main);
  const walker = main.ownerDocument.createTreeWalker(main, NodeFilter.SHOW_TEXT);
  while (walker.nextNode()) {
    const { currentNode: node } = walker;
    const { parentElement: parent } = node;
    if (!parent || parent.tagName === 'STYLE' || node.nodeValue?.search(PRIVATE_SIGN) === -1) continue;
    node.nodeValue = readable(node.nodeValue ?? '', getComputedStyle(parent).fontFamily);
  }
}

const UNREADABLE = /^data:image\/(?:x-)?(?:emf|wmf|tiff?|pict|pcx)/i;

/** Office's own kinds of pictures are shown by no browser. */
function nameUnreadablePictures(main: HTMLElement): void {
  for (const picture of main.querySelectorAll('img')) {
    if (!UNREADABLE.test(picture.src)) continue;
    const note = main.ownerDocument.createElement('div');
    note.className = 'unreadable-picture';
    note.title = i18n.t('office.notDrawn');
    note.textContent = note.title;
    const { width, height } = picture.style;
    Object.assign(note.style, { width, height });
    picture.replaceWith(note);
  }
}

/**
 * The library gives letters to the texts in a paragraph only, so that its number and its lines were those of other letters. A number
 * takes the room by which the first line stands out.
 */
function giveLettersToParagraphs(main: HTMLElement): void {
  const paragraphs = [...main.querySelectorAll('p')];
  for (const paragraph of paragraphs)
    if (!paragraph.querySelector('span')) paragraph.append(document.createElement('span'));
  const looks = paragraphs.map((paragraph) => {
    const { fontSize, fontFamily } = getComputedStyle(paragraph.querySelector('span') ?? paragraph);
    return { fontSize, fontFamily, hanging: -Number.parseFloat(getComputedStyle(paragraph).textIndent) };
  });
  for (const [index, { style }] of paragraphs.entries()) {
    const { hanging = 0, ...letters } = looks[index] ?? {};
    Object.assign(style, letters);
    if (hanging > 0) style.setProperty('--hanging', `${hanging}px`);
  }
}

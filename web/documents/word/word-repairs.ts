import { i18n } from '../../i18n/i18n.ts';
import { metafileToSvg } from '../office/metafile.ts';
import { PRIVATE_SIGN, readable } from '../office/office-fonts.ts';
import { joinMarks } from './word-formulas.ts';

/** Corrects the lines, fonts and symbols of what the Word library has drawn. */

/** In Word, the height of a single line depends on the font and not just on the size of its letters. */
const CHINESE_LINE = 1.3;
const LATIN_LINE = 1.17;
const LINES = /line-height:\s*(\d+\.\d+)(?=\s*[;}])/g;
/** Matches minimum line heights, to which the library adds the height of the letters. */
const AT_LEAST = /calc\(100% \+ ([\d.]+p[tx])\)/g;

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
  // The library measures tabs by one character and then writes a narrower one.
  for (const tabulator of main.querySelectorAll('.docx-tab-stop')) tabulator.textContent = '\u00a0';
  for (const formula of main.querySelectorAll('p > span > math')) formula.setAttribute('display', 'block');
  // These elements can't contain several symbols side by side.
  for (const sign of main.querySelectorAll('math :is(mn, mo, ms):has(> *)')) {
    const row = main.ownerDocument.createElementNS(sign.namespaceURI, 'mrow');
    row.append(...sign.childNodes);
    sign.replaceWith(row);
  }
  joinMarks(main);
  nameUnreadablePictures(main);
  lightenText(main);
  giveLettersToParagraphs(main);
  const walker = main.ownerDocument.createTreeWalker(main, NodeFilter.SHOW_TEXT);
  while (walker.nextNode()) {
    const { currentNode: node } = walker;
    const { parentElement: parent } = node;
    if (!parent || parent.tagName === 'STYLE' || node.nodeValue?.search(PRIVATE_SIGN) === -1) continue;
    node.nodeValue = readable(node.nodeValue ?? '', getComputedStyle(parent).fontFamily);
  }
}

const BLACK = 'rgb(0, 0, 0)';
/** Up to this brightness, of 255, a ground counts as dark. */
const DARK = 62;

/** Text without a colour of its own is white on a dark ground, such as the head of a table. */
function lightenText(main: HTMLElement): void {
  const texts = [...main.querySelectorAll<HTMLElement>('td, p')]
    .filter((ground) => brightnessOf(ground) <= DARK)
    .flatMap((ground) =>
      [ground, ...ground.querySelectorAll<HTMLElement>('p, span')].filter((text) => {
        let own: Element | null = text;
        while (own && brightnessOf(own) === Number.POSITIVE_INFINITY) own = own.parentElement;
        return own === ground && getComputedStyle(text).color === BLACK;
      }),
    );
  for (const { style } of texts) style.color = 'white';
}

/** Returns the brightness of an element's own ground. What lies below a transparent one may be of any brightness. */
function brightnessOf(element: Element): number {
  const parts = getComputedStyle(element).backgroundColor.match(/[\d.]+/g) ?? [];
  const [red = 0, green = 0, blue = 0, cover = 1] = parts.map(Number);
  return cover > 0 ? red * 0.3 + green * 0.59 + blue * 0.11 : Number.POSITIVE_INFINITY;
}

const UNREADABLE = /^data:image\/(?:x-)?(?:emf|wmf|tiff?|pict|pcx)/i;
/** How WMF and EMF pictures begin. Some programs don't state their type. */
const METAFILE = /^(?:183Gm|AQAAA)/;

/** Browsers can't show Office's own picture formats or pictures without data, so say that something is missing. */
function nameUnreadablePictures(main: HTMLElement): void {
  for (const picture of main.querySelectorAll('img')) {
    const [type = picture.src] = /^data:[^,]*,/.exec(picture.src) ?? [];
    const content = picture.src.slice(type.length);
    if (content && !UNREADABLE.test(type) && !METAFILE.test(content)) continue;
    const svg = metafileToSvg(Uint8Array.from(atob(content), (sign) => sign.charCodeAt(0)));
    if (svg) {
      picture.src = `data:image/svg+xml,${encodeURIComponent(svg)}`;
      continue;
    }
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
 * Gives each paragraph the font of its text. The library sets the font only on the text itself, so that the paragraph's
 * number and line height would use a different one. A number fills the space by which the first line is outdented, and
 * looks like text of the paragraph's style.
 */
function giveLettersToParagraphs(main: HTMLElement): void {
  const paragraphs = [...main.querySelectorAll('p')];
  const samples = new Map<Element, Element>();
  for (const paragraph of paragraphs) {
    const isNumbered = paragraph.className.includes('docx-num-');
    if (!isNumbered && paragraph.querySelector('span')) continue;
    const sample = document.createElement('span');
    paragraph.append(sample);
    if (isNumbered) samples.set(paragraph, sample);
  }
  const looks = paragraphs.map((paragraph) => {
    const { fontSize, fontFamily } = getComputedStyle(paragraph.querySelector('span') ?? paragraph);
    const sample = samples.get(paragraph);
    const { color, fontWeight, fontStyle } = getComputedStyle(sample ?? paragraph);
    const hanging = -Number.parseFloat(getComputedStyle(paragraph).textIndent);
    return { letters: { fontSize, fontFamily, ...(sample && { color, fontWeight, fontStyle }) }, hanging };
  });
  for (const sample of samples.values()) if (sample.previousElementSibling) sample.remove();
  for (const [index, { style }] of paragraphs.entries()) {
    const { hanging = 0, letters } = looks[index] ?? {};
    Object.assign(style, letters);
    if (hanging > 0) style.setProperty('--hanging', `${hanging}px`);
  }
}

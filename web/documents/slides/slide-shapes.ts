import { PRIVATE_SIGN, readable, SYMBOL_FONTS } from '../office/office-fonts.ts';
import { childOf } from '../office/office-xml.ts';
import { mendOutline } from './slide-outlines.ts';
import { MAIN, PRESENTATION, type SlidePart } from './slide-part.ts';
import { CAPITALS, INVISIBLE, symbols } from './slide-text.ts';

/** The width of lines that should be as thin as possible. */
const HAIRLINE = '6350';
/** In thousandths of a percent of the text's size. */
const SMALL_MARK = 60_000;

/** Removes what the selection list of its slide hides, such as another variant that lies on the one to be seen. */
export function removeHidden(slide: SlidePart): void {
  for (const names of slide.all('cNvPr')) {
    const shape = names.parentElement?.parentElement;
    // Slides take the places of their texts from their layout, even if the layout hides its own.
    const isPattern = !slide.path.includes('/slides/') && shape?.querySelector('ph');
    if (/^(?:1|true)$/.test(names.getAttribute('hidden') ?? '') && !isPattern) shape?.remove();
  }
}

/** Rewrites properties of shapes that the slide library ignores. */
export function mendShapes(slide: SlidePart): void {
  // Animations and the places where lines may be attached are often longer than all that is drawn.
  for (const name of ['timing', 'cxnLst']) for (const unseen of slide.all(name)) unseen.remove();
  for (const line of slide.all('ln')) if (line.getAttribute('w') === '0') line.setAttribute('w', HAIRLINE);
  for (const mark of slide.all('buChar')) {
    const [sign = ''] = mark.getAttribute('char') ?? '';
    const size = childOf(mark.parentElement ?? undefined, 'buSzPct');
    // LibreOffice marks lists with a large dot made small, which would lie on the line like a full stop.
    const isSmallDot = sign === '●' && Number(size?.getAttribute('val') ?? 100_000) < SMALL_MARK;
    if (isSmallDot) size?.remove();
    mark.setAttribute('char', isSmallDot ? '•' : sign);
  }
  for (const link of slide.all('hlinkClick')) {
    // Links have their own colour, whatever that of their text is, unless the link says otherwise.
    if (link.getElementsByTagNameNS('*', 'hlinkClr').length > 0) continue;
    childOf(link.parentElement ?? undefined, 'solidFill')?.remove();
  }
  for (const effect of slide.all('effectRef')) {
    // In the file, 0 means no effect, but the library counts the theme's effects from 0.
    const index = Number(effect.getAttribute('idx'));
    if (index > 0) effect.setAttribute('idx', String(index - 1));
    else effect.remove();
  }
  for (const text of slide.all('txBody')) sizeEmptyLines(slide, text);
  for (const run of slide.all('r')) readSymbols(run);
  for (const picture of slide.all('buBlip')) picture.replaceWith(slide.element('<a:buChar char="•"/>'));
  for (const look of [...slide.all('rPr'), ...slide.all('defRPr'), ...slide.all('endParaRPr')]) {
    // Letters can't have a gradient, so they get the colour that it begins with instead of none.
    const gradient = childOf(look, 'gradFill');
    const color = gradient?.getElementsByTagNameNS(MAIN, 'gs')[0]?.firstElementChild;
    if (color) {
      const plain = slide.element('<a:solidFill/>');
      plain.append(color);
      gradient.replaceWith(plain);
    }
    if (!look.hasAttribute('cap')) continue;
    childOf(look, 'cs')?.remove();
    if (look.getAttribute('cap') === 'all') look.append(slide.element(`<a:cs typeface="${CAPITALS}"/>`));
  }
  for (const geometry of slide.all('custGeom')) mendOutline(slide, geometry);
  for (const overlay of slide.all('fillOverlay')) {
    // The library draws a picture that fills a shape, but not the colours that are laid over it.
    const ground = childOf(overlay.closest('spPr') ?? undefined, 'blipFill');
    if (ground && overlay.firstElementChild) ground.replaceWith(overlay.firstElementChild);
  }
  for (const shape of slide.all('sp')) {
    if (/^(?:1|true)$/.test(shape.getAttribute('useBgFill') ?? '')) fillWithBackground(slide, shape);
    const text = childOf(shape, 'txBody');
    if (text) {
      colorText(slide, shape, text);
      centerText(slide, text);
      if (childOf(text, 'bodyPr')?.getAttribute('wrap') === 'none') breakLines(text);
    }
    if (!text?.textContent?.trim() && hasArrow(shape)) asConnector(shape);
  }
}

/** Gives a colour to the pieces of text that have none. */
export function colorRuns(slide: SlidePart, text: Element, color: Element, isBold = false): void {
  for (const run of text.querySelectorAll('r, fld')) {
    let look = childOf(run, 'rPr');
    if (!look) {
      look = slide.document.createElementNS(MAIN, 'a:rPr');
      run.prepend(look);
    }
    if (isBold && !look.hasAttribute('b')) look.setAttribute('b', '1');
    const isColored = [...look.children].some(({ localName }) => /Fill$|^hlinkClick$/.test(localName));
    if (isColored) continue;
    const fill = slide.document.createElementNS(MAIN, 'a:solidFill');
    fill.append(color.cloneNode(true));
    look.prepend(fill);
  }
}

/** The style of a shape determines the colour of its text, which is white on most coloured shapes. */
function colorText(slide: SlidePart, shape: Element, text: Element): void {
  const color = childOf(childOf(shape, 'style'), 'fontRef')?.firstElementChild;
  const hasOwnStyle = (childOf(text, 'lstStyle')?.getElementsByTagNameNS(MAIN, 'solidFill').length ?? 0) > 0;
  if (color && isReadable(shape) && !hasOwnStyle) colorRuns(slide, text, color);
}

/**
 * Whether the text has another colour than its shape. Diagrams may use white text on shapes that they have made white.
 */
export function isReadable(shape: Element): boolean {
  const [ground] = childOf(childOf(shape, 'spPr'), 'solidFill')?.children ?? [];
  const color = childOf(childOf(shape, 'style'), 'fontRef')?.firstElementChild;
  return !color || ground?.getAttribute('val') !== color.getAttribute('val');
}

/** Some programs centre the text as a whole instead of its paragraphs. */
function centerText(slide: SlidePart, text: Element): void {
  if (!/^(?:1|true)$/.test(childOf(text, 'bodyPr')?.getAttribute('anchorCtr') ?? '')) return;
  for (const paragraph of text.getElementsByTagNameNS(MAIN, 'p')) {
    let look = childOf(paragraph, 'pPr');
    if (!look) {
      look = slide.document.createElementNS(MAIN, 'a:pPr');
      paragraph.prepend(look);
    }
    if (!look.hasAttribute('algn')) look.setAttribute('algn', 'ctr');
  }
}

/** Lets a shape without a fill of its own look like a hole in what lies below it, down to the background. */
function fillWithBackground(slide: SlidePart, shape: Element): void {
  const [background] = slide.all('bg');
  const look = childOf(shape, 'spPr');
  if ([...(look?.children ?? [])].some(({ localName }) => /Fill$/.test(localName))) return;
  const color = childOf(background, 'bgRef')?.firstElementChild;
  const plain = slide.element('<a:solidFill/>');
  if (color) plain.append(color.cloneNode(true));
  const fill = childOf(background, 'bgPr')?.firstElementChild?.cloneNode(true) ?? (color && plain);
  if (fill) look?.append(fill);
}

/** Some signs belong to a font of symbols that only some computers have. */
function readSymbols(run: Element): void {
  const [look, text] = [childOf(run, 'rPr'), childOf(run, 't')];
  const latin = childOf(look, 'latin');
  const font = latin?.getAttribute('typeface') ?? '';
  if (!text?.textContent) return;
  if (SYMBOL_FONTS.test(font)) {
    const plain = symbols(text.textContent, font);
    if (plain.search(PRIVATE_SIGN) >= 0) return;
    text.textContent = plain;
    latin?.remove();
  } else if (text.textContent.search(PRIVATE_SIGN) >= 0) {
    text.textContent = readable(text.textContent, childOf(look, 'sym')?.getAttribute('typeface') ?? 'Wingdings');
  }
}

/** The library gives lines without text the height of the first line. */
function sizeEmptyLines(slide: SlidePart, text: Element): void {
  if (!text.textContent?.trim()) return;
  for (const end of text.getElementsByTagNameNS(MAIN, 'endParaRPr')) {
    const paragraph = end.parentElement;
    const size = end.getAttribute('sz');
    if ((!size && !text.closest('tc')) || paragraph?.querySelector('r, fld')) continue;
    const run = slide.element(`<a:r><a:rPr/><a:t>${INVISIBLE}</a:t></a:r>`);
    if (size) childOf(run, 'rPr')?.setAttribute('sz', size);
    end.before(run);
  }
}

/** Turns each line into a paragraph, because the library joins the lines of text that isn't wrapped. */
function breakLines(text: Element): void {
  for (const end of [...text.getElementsByTagNameNS(MAIN, 'br')]) {
    const paragraph = end.parentElement;
    if (!paragraph) continue;
    const line = paragraph.cloneNode(false) as Element;
    const look = childOf(paragraph, 'pPr')?.cloneNode(true);
    if (look) line.append(look);
    while (end.nextSibling) line.append(end.nextSibling);
    end.remove();
    paragraph.after(line);
  }
}

function hasArrow(shape: Element): boolean {
  const line = childOf(childOf(shape, 'spPr'), 'ln');
  return ['headEnd', 'tailEnd'].some((name) => (childOf(line, name)?.getAttribute('type') ?? 'none') !== 'none');
}

/** Turns a shape into a connector, because the library draws arrowheads only on those. */
function asConnector(shape: Element): void {
  const { ownerDocument: document } = shape;
  const create = (name: string, children: readonly (Element | undefined)[]) => {
    const element = document.createElementNS(PRESENTATION, `p:${name}`);
    element.append(...children.filter((child) => child !== undefined));
    return element;
  };
  const names = childOf(shape, 'nvSpPr');
  shape.replaceWith(
    create('cxnSp', [
      create('nvCxnSpPr', [childOf(names, 'cNvPr'), create('cNvCxnSpPr', []), childOf(names, 'nvPr')]),
      childOf(shape, 'spPr'),
      childOf(shape, 'style'),
    ]),
  );
}

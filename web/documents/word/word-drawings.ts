/*
 * Passes each drawing through three stages that share one list and its indexes. Reading swaps a
 * drawing element for a symbol whose font name holds the index, lets the library parse the part,
 * and then fills the parsed symbols with pieces built from the stored shapes. The index goes on in
 * a class name, by which the rendered elements find their drawing again. Drawings beside text must
 * be placed before the pages are assembled and floating ones afterwards, because both steps
 * measure the layout in the browser.
 */
import { i18n } from '../../i18n/i18n.ts';
import { escapeHtml } from '../../shared/escape-html.ts';
import { drawChart } from '../charts/chart-drawing.ts';
import { overlaysOf } from '../charts/chart-overlays.ts';
import { readChart } from '../charts/chart-reader.ts';
import type { OfficeArchive } from '../office/office-archive.ts';
import { parseXml, relationsOf } from '../office/office-xml.ts';
import {
  type Drawing,
  EMU_PER_POINT,
  type Position,
  readDrawing,
  readShapes,
  type Shape,
  type ThemeColors,
} from './word-drawing-reader.ts';
import type { Piece } from './word-model.ts';
import { AROUND, asPicture, type Box, drawShape } from './word-shapes.ts';
import { readVml } from './word-vml-reader.ts';

/**
 * The drawings of a Word file. The library only draws pictures in a line of text. All others are replaced by symbols
 * while it reads the file, and the symbols by what is drawn here. Once the pages are known, the drawings are moved to
 * their places.
 */

interface Relation {
  readonly id: string;
  readonly target: string;
  readonly type: string;
}

/** A part of the file as the library has read it. */
interface Part {
  /**
   * Also serves as the prefix that keeps the relationship ids of one part apart from those of
   * another.
   */
  readonly path?: string;
  readonly rels?: Relation[] | null;
  /**
   * Needed for text boxes, whose paragraphs are parsed by the library but inserted by this class.
   */
  readonly _documentParser: { parseBodyElements(element: Element): Piece[] };
  parseXml(root: Element): void;
  readonly body?: Piece;
  readonly rootElement?: Piece;
  readonly notes?: readonly Piece[];
}

/**
 * Starts both the font names of the symbols and the class names of the drawings. The pattern in
 * numberIn spells it out again, so the two must change together.
 */
const SIGN = 'drawing-';
/**
 * Has no anchor, so an element whose number isn't known is skipped by the placing methods.
 */
const EMPTY: Drawing = { width: 0, height: 0, shapes: [] };

export class WordDrawings {
  /**
   * The index of a drawing is its only identity, so entries may be added at the end but not
   * removed or reordered.
   */
  private readonly drawings: Drawing[] = [];
  private readonly accents: readonly string[];

  constructor(
    private readonly archive: OfficeArchive,
    private readonly theme: ThemeColors,
    private readonly textRelations: Relation[],
    private readonly pathOf: (part: Part, relation: string) => string | null,
  ) {
    // A colour that the theme lacks is dropped and the later ones move up: without accent2,
    // accent3 becomes the second colour.
    this.accents = [1, 2, 3, 4, 5, 6].flatMap((number) =>
      theme[`accent${number}`] ? [`#${theme[`accent${number}`]}`] : [],
    );
  }

  /** Lets the library read a part without its drawings, and then inserts them. */
  async read(part: Part, root: Element): Promise<void> {
    // Must come before the loop, so that drawings are read with the picture ids already rewritten.
    // The check looks at the part as it is before it is parsed.
    if (!part.rootElement && !part.body) this.lendRelations(part, root);
    // The list of elements is live and the loop replaces some of them, so it works on a copy.
    // Elements inside a drawing that has just been taken out are still visited.
    for (const element of [...root.getElementsByTagName('*')]) {
      const { localName: name } = element;
      if (!/^(?:drawing|pict|object)$/.test(name) || element.parentElement?.localName !== 'r') continue;
      const found = name === 'drawing' ? readDrawing(element, this.theme) : readVml(element);
      if (!found) {
        // A picture in a line of text stays there, but the library would move it.
        for (const offset of [...element.getElementsByTagNameNS('*', 'off')]) offset.remove();
        continue;
      }
      // One element can hold several drawings, and each gets its own symbol. If there are none,
      // the element simply disappears.
      const signs: Element[] = [];
      for (const drawing of found) {
        // Shapes are loaded at the same time but keep their order, which decides what is painted
        // on top.
        const shapes = await Promise.all(drawing.shapes.map((shape) => this.complete(part, shape)));
        const sign = element.ownerDocument.createElementNS(element.namespaceURI, 'sym');
        // The new length minus one is the index of the drawing just added, so the first symbol has
        // the font "drawing-0".
        sign.setAttribute('font', `${SIGN}${this.drawings.push({ ...drawing, shapes: shapes.flat() }) - 1}`);
        signs.push(sign);
      }
      // The symbols must be in the run before they are moved, since putBeforeText finds the
      // paragraph through their parent.
      element.replaceWith(...signs);
      if (found.some(({ anchor }) => anchor?.wrap === 'beside')) putBeforeText(signs);
    }
    // The pieces exist only after this call, and the symbols must already be in the XML when it is
    // made.
    part.parseXml(root);
    for (const piece of [part.body, part.rootElement, ...(part.notes ?? [])]) if (piece) this.fill(part, piece);
  }

  /**
   * Moves drawings with text around them to their places in the line. Browsers can only put the text on one side, so it
   * flows along the wider one. Call this before the pages are assembled.
   */
  placeBesideText(sections: readonly HTMLElement[]): void {
    const startIn = (paragraph: Element, element: Element) =>
      (element.getBoundingClientRect().left - paragraph.getBoundingClientRect().left) * PIXEL;
    // Everything is measured before any style changes, because moving one drawing would shift the
    // text and the others.
    const places = sections.flatMap((section) =>
      [...section.querySelectorAll<HTMLElement>('article > p .is-beside')].flatMap((element) => {
        const { anchor, width } = this.drawings[numberIn(element.className)] ?? EMPTY;
        const paragraph = element.closest('p');
        // Drawings in text with several columns keep the side that sideOf guessed for them.
        if (!anchor || !paragraph || Number(paragraph.parentElement?.style.columnCount) > 1) return [];
        const { across } = areasOf(section, element);
        // The start counts from the edge of the page and is converted to count from the paragraph:
        // 100 points on the page are 28 in a paragraph that begins at 72.
        const left = startOf(anchor.horizontal, across, width) + startIn(paragraph, section);
        const right = paragraph.getBoundingClientRect().width * PIXEL - left - width;
        return [{ paragraph, element, left, right }];
      }),
    );
    // The drawing floats to the nearer side, with the remaining distance as its margin. In a
    // paragraph of 450 points, a drawing 100 wide at 250 has 100 left on its right, so it floats
    // right with a margin of 100.
    for (const { element, left, right } of places) {
      const margin =
        left > right ? { float: 'right', marginRight: `${right}pt` } : { float: 'left', marginLeft: `${left}pt` };
      Object.assign(element.style, margin);
    }
    // Other drawings beside the same text may have pushed them away.
    const pushed = places.filter(({ paragraph, element, left }) => Math.abs(startIn(paragraph, element) - left) > 1);
    // Only the margin is dropped. The drawing still floats on the side chosen above.
    for (const { element } of pushed) element.style.margin = '';
  }

  /** Moves drawings that aren't in a line of text to their places on the pages. */
  place(pages: readonly HTMLElement[]): void {
    // Positions are worked out before anything is moved, since they depend on the paragraph, cell
    // or header around the element, which can't be found from it once it is a child of the page.
    const places = pages.flatMap((page) =>
      [...page.querySelectorAll<HTMLElement>('.is-floating')].flatMap((element) => {
        const { anchor, ...size } = this.drawings[numberIn(element.className)] ?? EMPTY;
        if (!anchor) return [];
        const areas = areasOf(page, element);
        const left = startOf(anchor.horizontal, areas.across, size.width);
        const top = startOf(anchor.vertical, areas.down, size.height);
        // What belongs to a header or footer goes behind the text, whatever its anchor says.
        const isBehind = anchor.isBehind || element.closest('header, footer') !== null;
        return [{ page, element, left, top, zIndex: isBehind ? '0' : '2' }];
      }),
    );
    for (const { page, element, left, top, zIndex } of places) {
      Object.assign(element.style, { left: `${left}pt`, top: `${top}pt`, zIndex });
      page.append(element);
    }
  }

  /** The library looks for the pictures of notes among those of the main text, so add them there. */
  private lendRelations({ path = '', rels }: Part, root: Element): void {
    // The path goes before the attributes of the pictures here and before the ids below, so both
    // still match, and an id such as "rId1" can't be confused with that of the main text.
    for (const picture of root.getElementsByTagNameNS('*', 'blip')) {
      for (const attribute of picture.attributes) attribute.value = path + attribute.value;
    }
    this.textRelations.push(...(rels ?? []).map((relation) => ({ ...relation, id: path + relation.id })));
  }

  /**
   * Works down the tree and also enters the pieces it has just inserted. That is how symbols
   * within text boxes are filled and the pictures of shapes are cropped.
   */
  private fill(part: Part, piece: Piece): void {
    if (piece.srcRect?.some(Boolean)) placeCropped(piece);
    piece.children = piece.children?.map((child) => {
      // Without a matching font the number is -1, which finds no drawing, and the child stays as
      // it is.
      const drawing = this.drawings[numberIn(child.font)];
      const filled = drawing ? this.pieceOf(part, drawing, numberIn(child.font)) : child;
      this.fill(part, filled);
      return filled;
    });
  }

  /** Loads the content of a shape if it is stored in another part of the file. */
  private async complete(part: Part, shape: Shape): Promise<readonly Shape[]> {
    // One shape can become several, such as a chart and what lies on it. Whatever can't be read
    // ends as a grey box of the same size with a note in it.
    const { width, height, chart, diagram } = shape;
    if (!chart && !diagram && !shape.missing) return [shape];
    const xml = await this.xmlOf(part, chart ?? diagram ?? '');
    if (diagram) {
      // The data of a diagram names another relationship, which leads to its shapes as they were
      // last drawn. If that yields none, the box with the note is used.
      const relation = xml.getElementsByTagNameNS('*', 'dataModelExt')[0]?.getAttribute('relId');
      const drawn = readShapes((await this.xmlOf(part, relation ?? '')).documentElement, shape, this.theme);
      if (drawn.length > 0) return this.withPictures(part, relation ?? '', drawn);
    }
    const read = chart && readChart(xml, this.accents);
    if (read) {
      // Shapes are measured in points but charts are drawn in pixels, so 75 points become 100
      // pixels.
      const drawn = { ...shape, svg: drawChart(read, width / PIXEL, height / PIXEL, this.accents) };
      return [drawn, ...(await this.overlaysOn(part, shape))];
    }
    return [{ ...shape, look: MISSING, align: 'center', missing: true }];
  }

  private async overlaysOn(part: Part, chart: Shape): Promise<Shape[]> {
    const path = this.pathOf(part, chart.chart ?? '')?.replace(/^\//, '') ?? '';
    // Overlays are computed in EMU relative to the chart. Their boxes are turned back into points
    // and moved by the chart's own position.
    const size = { width: chart.width * EMU_PER_POINT, height: chart.height * EMU_PER_POINT };
    return (await overlaysOf(this.archive, path, size)).flatMap(({ shape, own }) => {
      const points = (length: number) => length / EMU_PER_POINT;
      const place = { left: chart.left + points(own.left), top: chart.top + points(own.top) };
      return readShapes(shape, { ...place, width: points(own.width), height: points(own.height) }, this.theme);
    });
  }

  /** The library looks for the pictures of a diagram among those of the text around it, so add them there. */
  private async withPictures(part: Part, relation: string, shapes: readonly Shape[]): Promise<Shape[]> {
    // The path is put before the ids and the pictures of the shapes alike, so that they still
    // match. Archive paths have no leading slash, but the targets added here do.
    const path = this.pathOf(part, relation)?.replace(/^\//, '') ?? '';
    for (const [id, target, type] of await relationsOf(this.archive, path, 'image')) {
      (part.rels ?? this.textRelations).push({ id: path + id, target: `/${target}`, type });
    }
    return shapes.map((shape) => (shape.picture ? { ...shape, picture: path + shape.picture } : shape));
  }

  private async xmlOf(part: Part, relation: string): Promise<Document> {
    const path = this.pathOf(part, relation)?.replace(/^\//, '');
    // An unknown relationship or an empty text gives an empty document, so callers find no
    // elements in it and need no check of their own.
    return parseXml((path && (await this.archive.text(path))) || '<none/>');
  }

  private pieceOf(part: Part, { width, height, shapes, anchor }: Drawing, number: number): Piece {
    // In a part with a root element, or outside the text, an anchored drawing floats freely and no
    // text makes way for it.
    const isAside = anchor && (part.rootElement || isOutsideText(anchor.horizontal, width));
    const wrap = !anchor || isAside ? 'none' : anchor.wrap;
    // A first guess, made before anything can be measured. placeBesideText corrects it for
    // paragraphs directly in an article, while drawings in tables keep it.
    const float = wrap === 'beside' && anchor ? sideOf(anchor.horizontal) : '';
    // The placing methods look for "is-floating" and "is-beside" only. Drawings with the other two
    // classes stay where the library puts them.
    const name = anchor ? { none: 'is-floating', beside: 'is-beside', between: 'is-between' }[wrap] : 'in-line';
    return {
      type: 'drawing',
      className: `${SIGN}${number} ${name}`,
      cssStyle: { width: `${width}pt`, height: `${height}pt`, float },
      children: shapes.flatMap((shape) => this.piecesOf(part, shape)),
    };
  }

  private piecesOf(part: Part, shape: Shape): Piece[] {
    // The order of the calls to add below is the order of painting: chart, outline, picture,
    // banner and text on top.
    const { look, picture, crop, opacity = '', mirror = '', text, banner, svg, width, height } = shape;
    const pieces: Piece[] = [];
    // Uses the rotation declared after it, so it can't be called before that line.
    const add = (
      style: Readonly<Record<string, string>>,
      children: readonly Piece[] = [],
      around = 0,
      className = 'shape',
    ) =>
      pieces.push({
        type: 'drawing',
        className,
        cssStyle: { ...placeOf(shape, around), transform, ...style },
        children,
      });
    const transform = look?.rotation ? `rotate(${look.rotation}deg)` : '';
    if (svg) add({ background: asPicture(svg, width / PIXEL, height / PIXEL) });
    // The box is enlarged on all sides and the outline drawn to match. A banner has no outline,
    // because its fill colours the letters.
    if (look && !banner && (look.fill || look.line)) add({ background: drawShape(look, shape) }, [], AROUND);
    if (picture) {
      const cssStyle = { width: '100%', height: '100%', opacity };
      // The picture is a relationship id that the library resolves. The crop is passed on and
      // applied when fill reaches this piece.
      add({ transform: `${transform} ${mirror}` }, [{ type: 'image', src: picture, srcRect: crop, cssStyle }]);
    }
    if (banner) add({ background: drawBanner(banner, look?.fill, shape) });
    const paragraphs = shape.missing ? [paragraphOf(i18n.t('office.notDrawn'))] : text ? paragraphsIn(part, text) : [];
    if (paragraphs.length > 0) {
      const color = shape.textColor ?? '';
      add({ color, justifyContent: shape.align ?? 'start' }, paragraphs, 0, 'shape shape-text');
    }
    return pieces;
  }
}

/** The library enlarges a cropped picture around its middle, which isn't the middle of what is left of it. */
function placeCropped(picture: Piece): void {
  // With 0.2 cut off at the left, 0.8 of the width remains. The picture is scaled by 1.25 and
  // moved by -12.5%, so that the remaining part fills the whole box.
  const [left = 0, top = 0, right = 0, bottom = 0] = picture.srcRect ?? [];
  const [width, height] = [1 - left - right, 1 - top - bottom];
  // Cleared so that the library doesn't crop the picture a second time. If nothing would be left
  // of it, the picture is shown whole, which also avoids a division by zero.
  picture.srcRect = undefined;
  if (width <= 0 || height <= 0) return;
  const percent = (share: number) => `${(100 * share).toFixed(2)}%`;
  const place = [(right - left) / 2 / width, (bottom - top) / 2 / height].map(percent);
  // CSS lists the sides as top, right, bottom, left, unlike the crop, which begins at the left.
  picture.cssStyle = {
    ...picture.cssStyle,
    'clip-path': `inset(${[top, right, bottom, left].map(percent).join(' ')})`,
    transform: `translate(${place.join()}) scale(${1 / width}, ${1 / height})`,
  };
}

/** Text flows around a drawing from the top of its paragraph, wherever in the paragraph the drawing is. */
function putBeforeText(signs: readonly Element[]): void {
  const run = signs[0]?.parentElement;
  // The symbols contain no text themselves, so this finds the first real text. Without any, the
  // new run goes before the old one.
  const text = [...(run?.closest('p')?.children ?? [])].find(
    ({ localName, textContent }) => localName !== 'pPr' && textContent,
  );
  // A shallow copy gives the symbols a run of their own and leaves the text of the old run in its
  // place.
  const own = run?.cloneNode(false) as Element | undefined;
  own?.append(...signs);
  (text ?? run)?.before(own ?? '');
}

/** In points. */
const PIXEL = 0.75;
const MISSING: Shape['look'] = { outline: 'rect', fill: '#f3f4f6', line: '#9aa7b8', lineWidth: 0.5 };

/**
 * Reads fonts and class names alike: "drawing-12 is-beside" gives 12. Anything else gives -1,
 * which is no index.
 */
function numberIn(text = ''): number {
  return Number(/drawing-(\d+)/.exec(text)?.[1] ?? -1);
}

/**
 * With 5 around it, a box at 10 that is 100 wide starts at 5 and is 110 wide.
 */
function placeOf({ left, top, width, height }: Box, around: number): Record<string, string> {
  const place = { left: left - around, top: top - around, width: width + 2 * around, height: height + 2 * around };
  return Object.fromEntries(Object.entries(place).map(([name, value]) => [name, `${value}pt`]));
}

/** Reads the paragraphs of the document itself, or of a diagram, which stores them as slides do. */
function paragraphsIn(part: Part, text: Element): readonly Piece[] {
  if (text.localName === 'txbxContent') return part._documentParser.parseBodyElements(text);
  return [...text.getElementsByTagNameNS('*', 'p')].map((paragraph) => {
    // Sizes are stored in hundredths of a point, so 1200 means 12. The first one found applies to
    // the whole paragraph.
    const size = Number(paragraph.getElementsByTagNameNS('*', 'rPr')[0]?.getAttribute('sz') ?? 1200) / 100;
    const runs = [...paragraph.getElementsByTagNameNS('*', 't')].map(({ textContent }) => textContent);
    return paragraphOf(runs.join(''), size);
  });
}

function paragraphOf(text: string, size = 10): Piece {
  const run = { type: 'run', cssStyle: { 'font-size': `${size}pt` }, children: [{ type: 'text', text }] };
  return {
    type: 'paragraph',
    cssStyle: { 'text-align': 'center', 'line-height': 'normal', 'margin-bottom': '0' },
    children: [run],
  };
}

function drawBanner(text: string, color = 'silver', { width, height }: Box): string {
  // The letters are stretched or squeezed to the exact width. Their baseline lies at 0.8 of the
  // height, which leaves room for descenders.
  const letters = `textLength="${width}" lengthAdjust="spacingAndGlyphs" font-size="${height}" fill="${escapeHtml(color)}"`;
  return asPicture(`<text y="${height * 0.8}" ${letters}>${escapeHtml(text)}</text>`, width, height);
}

/** Text flows along the wider side of a drawing. */
function sideOf({ align, offset }: Position): string {
  return align === 'right' || align === 'outside' || (!align && offset > HALF_A_TEXT) ? 'right' : 'left';
}

/**
 * In points. There is no layout to measure yet when the pieces are built, so fixed widths are used
 * for the text.
 */
const HALF_A_TEXT = 200;
const WHOLE_TEXT = 430;

/** Nothing has to make way for a drawing in the margin. */
function isOutsideText({ from, align, offset }: Position, width: number): boolean {
  // An offset of -120 with a width of 100 ends at -20, left of the text. Offsets from the page
  // edge say nothing about the text and don't count.
  return !align && from !== 'page' && (offset >= WHOLE_TEXT || offset + width <= 0);
}

/**
 * In points from the left or top edge of the page.
 */
interface Area {
  readonly start: number;
  readonly size: number;
}

interface Areas {
  readonly page: Area;
  readonly margin: Area;
  readonly before: Area;
  readonly after: Area;
  readonly text: Area;
}

/** Returns the areas of a page, in points, by which drawings are positioned. */
function areasOf(page: HTMLElement, drawing: HTMLElement): { across: Areas; down: Areas } {
  const sheet = page.getBoundingClientRect();
  const padding = getComputedStyle(page);
  // The paragraph gives the vertical position, whereas the cell, article, header or footer around
  // it gives the horizontal one.
  const text = (drawing.closest('p') ?? drawing).getBoundingClientRect();
  const column = (drawing.closest('td, article, header, footer') ?? page).getBoundingClientRect();
  function areas(size: number, first: string, last: string, start: number, room: number): Areas {
    // Computed paddings are in pixels: on a sheet 816 wide with 96 on both sides, the margin area
    // starts at 72 points and is 468 wide.
    const [before, after] = [first, last].map((side) => Number.parseFloat(side) * PIXEL) as [number, number];
    return {
      page: { start: 0, size: size * PIXEL },
      margin: { start: before, size: size * PIXEL - before - after },
      before: { start: 0, size: before },
      after: { start: size * PIXEL - after, size: after },
      text: { start: start * PIXEL, size: room * PIXEL },
    };
  }
  const { paddingLeft, paddingRight, paddingTop, paddingBottom } = padding;
  return {
    across: areas(sheet.width, paddingLeft, paddingRight, column.left - sheet.left, column.width),
    down: areas(sheet.height, paddingTop, paddingBottom, text.top - sheet.top, text.height),
  };
}

/**
 * A name that isn't listed here, such as that of a column or paragraph, falls back to the text
 * area in startOf.
 */
const AREAS: Readonly<Record<string, keyof Areas>> = {
  page: 'page',
  margin: 'margin',
  ...{ leftMargin: 'before', topMargin: 'before', insideMargin: 'before' },
  ...{ rightMargin: 'after', bottomMargin: 'after', outsideMargin: 'after' },
  ...{ 'left-margin-area': 'before', 'top-margin-area': 'before' },
  ...{ 'right-margin-area': 'after', 'bottom-margin-area': 'after' },
};

/**
 * In an area from 72 that is 468 wide, a drawing of 100 starts at 256 when centred and at 440 when
 * aligned right. Otherwise the offset counts, so 10 gives 82.
 */
function startOf({ from, align, offset }: Position, areas: Areas, size: number): number {
  const area = areas[AREAS[from] ?? 'text'];
  if (align === 'center') return area.start + (area.size - size) / 2;
  if (/^(?:right|bottom|outside)$/.test(align)) return area.start + area.size - size;
  return area.start + offset;
}

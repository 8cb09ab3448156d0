/*
 * Walks once through the records of a metafile and turns them into SVG elements, collected in the
 * order of painting. Some records only change state, such as the settings, the table of objects or
 * the current position, and drawing records use that state as it is when they come, so the order
 * of records matters. Coordinates stay in the drawing's units until they are written, when they
 * pass through the world transformation and then from window to view. Lines without a fill wait to
 * be joined and are written before the next other element. An exception while reading gives up the
 * whole picture.
 */
import { escapeHtml } from '../../shared/escape-html.ts';

/**
 * Office stores the picture of an embedded object as the Windows commands that drew it, which browsers can't show.
 * Those of tables, formulas and plain drawings are drawn again as SVG.
 */

type Point = readonly [x: number, y: number];
interface Box {
  readonly left: number;
  readonly top: number;
  readonly right: number;
  readonly bottom: number;
}
interface Pen {
  readonly kind: 'pen';
  readonly color: string;
  readonly width: number;
}
interface Brush {
  readonly kind: 'brush';
  readonly color: string;
}
/**
 * The size is in the drawing's units, the angle in degrees as SVG turns, and look holds finished
 * attributes for the text element.
 */
interface Font {
  readonly kind: 'font';
  readonly size: number;
  readonly angle: number;
  readonly look: string;
}
/**
 * Saving copies this one level deep, so a change has to put a new object in place of the world,
 * window, view or clip and never alter the old one.
 */
interface Settings {
  pen: Pen;
  brush: Brush;
  font: Font;
  textColor: string;
  ground: string;
  align: number;
  /** The transformation from the drawing's units to those of the picture. */
  world: readonly number[];
  /** The origin of the drawing, and its size to the right and downwards. */
  window: Box;
  /**
   * Its right and bottom are a size as well, which scale divides by that of the window.
   */
  view: Box;
  /** Otherwise the drawing uses the picture's units, whatever sizes it states. */
  isScaled: boolean;
  /**
   * Already in the picture's units, so later changes to the transformation don't move it.
   */
  clip: Box | undefined;
}

const HEADER = 1;
const SIGNATURE = 0x464d4520;
const STOCK = 0x80000000;
/**
 * By the number of the built-in object: 0 to 5 are brushes, and 6 to 8 are pens.
 */
const STOCK_COLORS = ['#fff', '#c0c0c0', '#808080', '#404040', '#000', 'none', '#fff', '#000', 'none'];
const GLYPH_NUMBERS = 0x10;
const FILL_WITH_BRUSH = 0xf00021;
const WHITE_OUT = 0xff0062;
const BLACK_OUT = 0x42;
/** A picture of more records would keep the page from answering. */
const MOST_RECORDS = 1_000_000;

/** Returns nothing if this isn't such a picture, or if nothing in it can be drawn. */
export function metafileToSvg(bytes: Uint8Array): string | undefined {
  // DataView throws when a read goes past the end of a record, so damaged or cut files end up
  // here.
  try {
    return new Metafile(bytes).draw();
  } catch {
    // The caller shows that a picture is missing.
    return undefined;
  }
}

class Metafile {
  /** The record that is being drawn. Nothing beyond it is read, so that a small file can't produce a large picture. */
  private bytes: Uint8Array;
  /**
   * Covers the same bytes as the field above. Both have to change together, or colors and numbers
   * would come from different records.
   */
  private data: DataView;
  private readonly parts: string[] = [];
  /**
   * By the id that the file gives them. A new object under a used id replaces the old one.
   */
  private readonly objects = new Map<number, Pen | Brush | Font>();
  private readonly saved: Settings[] = [];
  /** The ids of clip paths, by the area that they leave visible. */
  private readonly clips = new Map<string, string>();
  /** Lines of the same look that follow each other. */
  private lines: { readonly look: string; readonly clip: Box | undefined; readonly paths: string[] } | undefined;
  /**
   * In the drawing's units, so it is transformed only when a line starts from it.
   */
  private position: Point = [0, 0];
  /** Set while a path is being recorded. */
  private path: string | undefined;
  private settings: Settings = {
    pen: { kind: 'pen', color: '#000', width: 1 },
    brush: { kind: 'brush', color: '#fff' },
    font: { kind: 'font', size: 12, angle: 0, look: '' },
    textColor: '#000',
    ground: '#fff',
    align: 0,
    world: [1, 0, 0, 1, 0, 0],
    window: { left: 0, top: 0, right: 1, bottom: 1 },
    view: { left: 0, top: 0, right: 1, bottom: 1 },
    isScaled: false,
    clip: undefined,
  };

  constructor(private readonly file: Uint8Array) {
    this.bytes = file;
    this.data = viewOf(file);
  }

  draw(): string | undefined {
    if (this.number(0) !== HEADER || this.data.getUint32(40, true) !== SIGNATURE) return undefined;
    const frame = this.box(24);
    // The frame is in hundredths of a millimetre, and the header gives a reference device in
    // pixels and millimetres. With 100 pixels on 100 millimetres the factor is 0.01, and a frame
    // 10000 wide becomes 100 pixels.
    const [scaleX, scaleY] = [this.number(72) / this.number(80) / 100, this.number(76) / this.number(84) / 100];
    const area = [
      frame.left * scaleX,
      frame.top * scaleY,
      (frame.right - frame.left) * scaleX,
      (frame.bottom - frame.top) * scaleY,
    ];
    // Keeps the view of the whole file, because the field is narrowed to one record in each round.
    const file = this.data;
    for (let at = 0, count = 0; at + 8 <= file.byteLength; count += 1) {
      // Letters come last, and a chart without them would say something else.
      if (count === MOST_RECORDS) return undefined;
      const size = file.getUint32(at + 4, true);
      // A record can't be smaller than its own type and size, and a size of 0 would repeat this
      // place until the limit. What was drawn before is kept.
      if (size < 8) break;
      this.bytes = this.file.subarray(at, at + size);
      this.data = viewOf(this.bytes);
      this.play(file.getUint32(at, true));
      at += size;
    }
    // Lines may still be waiting, and a picture of lines alone would otherwise look empty.
    this.finishLines();
    if (this.parts.length === 0) return undefined;
    const [, , width = 1, height = 1] = area;
    return `<svg xmlns="http://www.w3.org/2000/svg" viewBox="${area.map(short).join(' ')}" width="${short(width)}" height="${short(height)}" preserveAspectRatio="none">${this.parts.join('')}</svg>`;
  }

  /**
   * Offsets count from the start of the record, whose type and size take the first 8 bytes. Throws
   * if the four bytes don't all lie within the record.
   */
  private number(offset: number): number {
    return this.data.getInt32(offset, true);
  }

  private box(offset: number): Box {
    const [left = 0, top = 0, right = 0, bottom = 0] = [0, 4, 8, 12].map((more) => this.number(offset + more));
    return { left, top, right, bottom };
  }

  /**
   * The bytes stand in the order red, green, blue, so the little-endian number 0x0000ff gives
   * #ff0000.
   */
  private color(offset: number): string {
    const [red = 0, green = 0, blue = 0] = this.bytes.subarray(offset, offset + 3);
    return `#${[red, green, blue].map((part) => part.toString(16).padStart(2, '0')).join('')}`;
  }

  /**
   * With a window of 200 by 100 on a view of 100 by 50, the point 20, 10 becomes 10, 5.
   */
  private placed([x, y]: Point): Point {
    const { world, window, view } = this.settings;
    const [a = 1, b = 0, c = 0, d = 1, e = 0, f = 0] = world;
    const [across, down] = this.scale;
    return [across * (a * x + c * y + e - window.left) + view.left, down * (b * x + d * y + f - window.top) + view.top];
  }

  private get scale(): Point {
    const { window, view, isScaled } = this.settings;
    return isScaled ? [view.right / window.right, view.bottom / window.bottom] : [1, 1];
  }

  /** How much lengths grow in the picture. */
  private get growth(): number {
    // Measured along the vertical axis, so a rotation leaves it at 1 and a purely horizontal
    // stretch doesn't count.
    const [, , c = 0, d = 1] = this.settings.world;
    return Math.abs(Math.hypot(c, d) * this.scale[1]);
  }

  /**
   * Record types without a case here, such as the header, have no effect.
   */
  private play(type: number): void {
    const { settings } = this;
    const setSize = (name: 'window' | 'view') => {
      // A size of 0 becomes 1, because scale divides by that of the window.
      settings[name] = { ...settings[name], right: this.number(8) || 1, bottom: this.number(12) || 1 };
    };
    const setStart = (name: 'window' | 'view') => {
      settings[name] = { ...settings[name], left: this.number(8), top: this.number(12) };
    };
    switch (type) {
      case 17:
        settings.isScaled = this.number(8) > 1;
        break;
      case 9:
        setSize('window');
        break;
      case 10:
        setStart('window');
        break;
      case 11:
        setSize('view');
        break;
      case 12:
        setStart('view');
        break;
      case 22:
        settings.align = this.number(8);
        break;
      case 24:
        settings.textColor = this.color(8);
        break;
      case 25:
        settings.ground = this.color(8);
        break;
      case 27:
        this.position = [this.number(8), this.number(12)];
        if (this.path !== undefined) this.path += this.step('M', [this.position]);
        break;
      case 30:
        this.narrow(this.box(8));
        break;
      case 33:
        this.saved.push({ ...settings });
        break;
      case 34: {
        const back = this.number(8);
        // Negative numbers count back from the latest state: -2 restores the last but one and
        // drops the one after it. If nothing was saved, the current settings stay.
        this.settings = this.saved.splice(back < 0 ? back : back - 1)[0] ?? settings;
        break;
      }
      case 35:
      case 36:
        // The mode follows the six numbers of the matrix. Type 35 has none and replaces the
        // transformation.
        this.turnWorld(type === 36 ? this.number(32) : 4);
        break;
      case 37:
        // Read without a sign, since the ids of built-in objects have the highest bit set and
        // would otherwise be negative.
        this.select(this.data.getUint32(8, true));
        break;
      case 38:
        this.create({ kind: 'pen', color: this.number(12) === 5 ? 'none' : this.color(24), width: this.number(16) });
        break;
      case 39:
        this.create({ kind: 'brush', color: this.number(12) === 1 ? 'none' : this.color(16) });
        break;
      case 42:
        this.ellipse(this.box(8));
        break;
      case 43:
      case 44:
        this.shape(this.rectangle(this.box(8)), true);
        break;
      case 54: {
        // Kept before the position moves on, as the line starts there.
        const from = this.position;
        this.position = [this.number(8), this.number(12)];
        if (this.path !== undefined) this.path += this.step('L', [this.position]);
        else this.shape(this.step('M', [from]) + this.step('L', [this.position]), false);
        break;
      }
      case 59:
        // From here on lines and polygons are added to this text instead of being drawn, until one
        // of the types 62 to 64 paints it.
        this.path = '';
        break;
      case 61:
        this.path += 'Z';
        break;
      case 62:
      case 63:
      case 64: {
        const path = this.path ?? '';
        this.path = undefined;
        // 62 only fills, 64 only draws the outline, and 63 does both.
        this.shape(path, type !== 64, type !== 62);
        break;
      }
      case 75:
        // Regions usually cover the whole picture, and the next rectangle limits it again.
        settings.clip = undefined;
        break;
      case 76:
      case 81:
        this.copy(type === 76);
        break;
      case 82:
        this.createFont();
        break;
      case 84:
        this.text();
        break;
      case 95:
        this.create({
          kind: 'pen',
          color: (this.number(28) & 15) === 5 ? 'none' : this.color(40),
          width: this.number(32),
        });
        break;
    }
    // Types 85 to 89 are 2 to 6 with 16-bit coordinates, so 86 becomes 3, a polygon.
    if ((type >= 2 && type <= 6) || (type >= 85 && type <= 89)) this.polygon(type >= 85 ? type - 83 : type, type >= 85);
    // The remainder is 8 for 8 and 91, the closed polygons, and 7 for 7 and 90, the open lines.
    if (type === 7 || type === 8 || type === 90 || type === 91) this.polygons(type % 83 === 8, type >= 90);
  }

  private create(object: Pen | Brush | Font): void {
    this.objects.set(this.number(8), object);
  }

  /**
   * A height of -20 gives a size of 20, while 23.4 for the line would give the same. The file's
   * angle is in tenths of a degree counterclockwise and SVG turns clockwise, hence the changed
   * sign.
   */
  private createFont(): void {
    const height = this.number(12);
    // The name has a fixed field of 32 UTF-16 units and ends at the first zero.
    const name = new TextDecoder('utf-16le').decode(this.bytes.subarray(40, 104)).split('\0')[0] ?? '';
    const [italic, underlined] = this.bytes.subarray(32, 34);
    const look = `font-family="${escapeHtml(name)}, sans-serif" font-weight="${this.number(28) || 400}"${italic ? ' font-style="italic"' : ''}${underlined ? ' text-decoration="underline"' : ''}`;
    // A negative height is that of the letters, and a positive one that of the line.
    this.create({
      kind: 'font',
      size: height < 0 ? -height : (height || 12) / 1.17,
      angle: -this.number(20) / 10,
      look,
    });
  }

  /**
   * Built-in ids lead to STOCK_COLORS, others to the table of created objects. An id found in
   * neither leaves the settings as they are.
   */
  private select(id: number): void {
    const { settings } = this;
    const stock = id >= STOCK ? id - STOCK : -1;
    const color = STOCK_COLORS[stock];
    if (color) {
      if (stock < 6) settings.brush = { kind: 'brush', color };
      else settings.pen = { kind: 'pen', color, width: 1 };
    }
    const object = this.objects.get(id);
    if (object?.kind === 'pen') settings.pen = object;
    if (object?.kind === 'brush') settings.brush = object;
    if (object?.kind === 'font') settings.font = object;
  }

  /**
   * The inner function gives the transformation that applies its first argument and then its
   * second. If the record doubles and the world shifts by 10, x = 3 becomes 16 in mode 2 and 26 in
   * mode 3.
   */
  private turnWorld(mode: number): void {
    const own = [0, 4, 8, 12, 16, 20].map((more) => this.data.getFloat32(8 + more, true));
    const { world } = this.settings;
    // Resets the transformation, applies another one before or after it, or replaces it.
    const times = (
      [a = 1, b = 0, c = 0, d = 1, e = 0, f = 0]: readonly number[],
      [g = 1, h = 0, i = 0, j = 1, k = 0, l = 0]: readonly number[],
    ) => [a * g + b * i, a * h + b * j, c * g + d * i, c * h + d * j, e * g + f * i + k, e * h + f * j + l];
    this.settings.world =
      mode === 1 ? [1, 0, 0, 1, 0, 0] : mode === 2 ? times(own, world) : mode === 3 ? times(world, own) : own;
  }

  /**
   * Leaves what the old and the new area have in common: 0 to 50 and then 30 to 80 give 30 to 50.
   * The new object also ends a run of joined lines, which addLine compares by identity.
   */
  private narrow({ left, top, right, bottom }: Box): void {
    const [[x = 0, y = 0], [toX = 0, toY = 0]] = [this.placed([left, top]), this.placed([right, bottom])];
    const { clip } = this.settings;
    this.settings.clip = {
      left: Math.max(x, clip?.left ?? x),
      top: Math.max(y, clip?.top ?? y),
      right: Math.min(toX, clip?.right ?? toX),
      bottom: Math.min(toY, clip?.bottom ?? toY),
    };
  }

  private add(element: string): void {
    // Waiting lines were drawn earlier and have to lie beneath this element.
    this.finishLines();
    this.write(element, this.settings.clip);
  }

  /** Charts of many points have as many short lines, which browsers draw much faster as a single one. */
  private addLine(path: string, look: string): void {
    const { clip } = this.settings;
    if (this.lines?.look !== look || this.lines.clip !== clip) {
      this.finishLines();
      this.lines = { look, clip, paths: [] };
    }
    this.lines.paths.push(path);
  }

  private finishLines(): void {
    const { lines } = this;
    this.lines = undefined;
    // Uses the clip from when the lines were collected, since the current one may have changed.
    if (lines) this.write(`<path d="${lines.paths.join('')}" ${lines.look}/>`, lines.clip);
  }

  private write(element: string, clip: Box | undefined): void {
    if (!clip) {
      this.parts.push(element);
      return;
    }
    const shape = `M${short(clip.left)} ${short(clip.top)}H${short(clip.right)}V${short(clip.bottom)}H${short(clip.left)}Z`;
    // Areas that were seen before share one definition. The number of a new id is the size of the
    // map, so the id has to be made before the area is entered.
    const id = this.clips.get(shape) ?? `clip${this.clips.size}`;
    if (!this.clips.has(shape)) this.parts.push(`<clipPath id="${id}"><path d="${shape}"/></clipPath>`);
    this.clips.set(shape, id);
    this.parts.push(`<g clip-path="url(#${id})">${element}</g>`);
  }

  /**
   * One letter serves all the points, because SVG repeats a command for further coordinates: L
   * takes one point at a time, and C takes three.
   */
  private step(letter: string, points: readonly Point[]): string {
    return letter + points.map((point) => this.placed(point).map(short).join(' ')).join(' ');
  }

  /**
   * Each corner is transformed on its own, so a turned or slanted rectangle keeps its form.
   */
  private rectangle({ left, top, right, bottom }: Box): string {
    return `${this.step('M', [[left, top]])}${this.step('L', [
      [right, top],
      [right, bottom],
      [left, bottom],
    ])}Z`;
  }

  private shape(path: string, isFilled: boolean, isDrawn = true): void {
    const { pen, brush } = this.settings;
    const fill = isFilled ? brush.color : 'none';
    const stroke = isDrawn ? pen.color : 'none';
    if (!path || (fill === 'none' && stroke === 'none')) return;
    // Pens of width 0 and lines in a much reduced picture would be invisible without the minimum
    // of 1.
    const width = short(Math.max(1, pen.width * this.growth));
    const look = `fill="${fill}" fill-rule="evenodd" stroke="${stroke}" stroke-width="${width}"`;
    // Only unfilled paths may be joined. With the even-odd rule, filled ones would cut holes into
    // each other where they overlap.
    if (fill === 'none') this.addLine(path, look);
    else this.add(`<path d="${path}" ${look}/>`);
  }

  /**
   * Drawn as two half arcs between the leftmost and rightmost points, since an SVG arc that ends
   * where it starts is left out.
   */
  private ellipse({ left, top, right, bottom }: Box): void {
    const [start, end] = [this.placed([left, (top + bottom) / 2]), this.placed([right, (top + bottom) / 2])];
    const radii = `${short(Math.abs(end[0] - start[0]) / 2)} ${short((Math.abs(bottom - top) / 2) * this.growth)}`;
    const arc = (to: Point) => `A${radii} 0 0 1 ${to.map(short).join(' ')}`;
    this.shape(`M${start.map(short).join(' ')}${arc(end)}${arc(start)}Z`, true);
  }

  private points(offset: number, count: number, isShort: boolean): Point[] {
    const size = isShort ? 2 : 4;
    const value = (at: number) => (isShort ? this.data.getInt16(at, true) : this.data.getInt32(at, true));
    // The record's length limits the array, however large the stated count is. The limit is higher
    // than the number of points that fit, so a false count makes the read throw.
    return Array.from({ length: Math.min(count, this.bytes.length / size) }, (_, index) => {
      const at = offset + index * size * 2;
      return [value(at), value(at + size)];
    });
  }

  /** Kinds 2 and 5 are curves, 3 is a polygon, and 4 and 6 are lines. From 5 on, they begin at the current position. */
  private polygon(kind: number, isShort: boolean): void {
    const points = this.points(28, this.number(24), isShort);
    const goesOn = kind >= 5;
    // A shape with its own start takes it out of the list, which then holds just the points that
    // follow.
    const start = goesOn ? this.position : points.shift();
    if (!start || points.length === 0) return;
    const steps = this.step(kind === 2 || kind === 5 ? 'C' : 'L', points) + (kind === 3 ? 'Z' : '');
    if (goesOn) this.position = points.at(-1) ?? start;
    // A shape that goes on from the current position needs no new start within a path, except at
    // its very beginning.
    if (this.path !== undefined) this.path += (goesOn && this.path ? '' : this.step('M', [start])) + steps;
    else this.shape(this.step('M', [start]) + steps, kind === 3);
  }

  private polygons(isClosed: boolean, isShort: boolean): void {
    const counts = Array.from({ length: this.number(24) }, (_, index) => this.number(32 + index * 4));
    // The coordinates of all the polygons follow the list of counts without gaps, so each one
    // begins where the one before ends.
    let offset = 32 + counts.length * 4;
    const paths = counts.map((count) => {
      const [start, ...points] = this.points(offset, count, isShort);
      offset += count * (isShort ? 4 : 8);
      return start && points.length > 0 ? this.step('M', [start]) + this.step('L', points) + (isClosed ? 'Z' : '') : '';
    });
    // As a single path, an inner polygon becomes a hole in the outer one.
    if (this.path !== undefined) this.path += paths.join('');
    else this.shape(paths.join(''), isClosed);
  }

  /** Draws a bitmap, or an area filled with the brush. */
  private copy(isBlock: boolean): void {
    const [left, top] = [this.number(24), this.number(28)];
    const [width, height] = isBlock ? [this.number(32), this.number(36)] : [this.number(72), this.number(76)];
    // Where the bitmap's description and its pixels lie, counted from the start of the record, and
    // how long each is.
    const [info = 0, infoSize = 0, bits = 0, size = 0] = [0, 4, 8, 12].map((more) =>
      this.number((isBlock ? 84 : 48) + more),
    );
    const path = this.rectangle({ left, top, right: left + width, bottom: top + height });
    // Without pixels the record paints a plain area. Operations other than these three draw
    // nothing.
    if (size === 0) {
      const way = this.number(isBlock ? 40 : 68);
      const fills: Readonly<Record<number, string>> = {
        [FILL_WITH_BRUSH]: this.settings.brush.color,
        [WHITE_OUT]: '#fff',
        [BLACK_OUT]: '#000',
      };
      const fill = fills[way];
      if (fill && fill !== 'none') this.add(`<path d="${path}" fill="${fill}"/>`);
      return;
    }
    const [description, pixels] = [this.bytes.subarray(info, info + infoSize), this.bytes.subarray(bits, bits + size)];
    // The record lacks the 14 bytes that begin a BMP file, so they are put in front. With a
    // description of 40 bytes the pixels start at 54.
    const file = new Uint8Array(14 + description.length + pixels.length);
    const header = new DataView(file.buffer);
    header.setUint16(0, 0x4d42, true);
    header.setUint32(2, file.length, true);
    header.setUint32(10, 14 + description.length, true);
    file.set(description, 14);
    file.set(pixels, 14 + description.length);
    // A negative size or scale swaps the corners, but an SVG image needs its upper left corner and
    // a positive size.
    const [[x, y], [toX, toY]] = [this.placed([left, top]), this.placed([left + width, top + height])];
    const place = `x="${short(Math.min(x, toX))}" y="${short(Math.min(y, toY))}" width="${short(Math.abs(toX - x))}" height="${short(Math.abs(toY - y))}"`;
    // Converts byte by byte, because a large bitmap spread as arguments could overflow the stack.
    const content = btoa(Array.from(file, (byte) => String.fromCharCode(byte)).join(''));
    this.add(`<image ${place} preserveAspectRatio="none" href="data:image/bmp;base64,${content}"/>`);
  }

  private text(): void {
    const { font, align, textColor, ground } = this.settings;
    const [count, start, options] = [this.number(44), this.number(48), this.number(52)];
    // The background comes first so that it lies behind the letters, and it is painted even if
    // there are none.
    if (options & 2) this.add(`<path d="${this.rectangle(this.box(56))}" fill="${ground}"/>`);
    // Numbers of glyphs have a meaning only within their font and can't be written as letters.
    if (count === 0 || options & GLYPH_NUMBERS) return;
    const words = new TextDecoder('utf-16le').decode(this.bytes.subarray(start, start + count * 2));
    const [x, y] = this.placed(align & 1 ? this.position : [this.number(36), this.number(40)]);
    // The shift below is a share of this size: letters of size 20 placed by their top at 40 get
    // their baseline at 58.6.
    const size = font.size * this.growth;
    // Texts are positioned by their top, their bottom or their baseline.
    const drop = (align & 24) === 24 ? 0 : align & 8 ? -0.22 : 0.93;
    // Centred text sets both bits of 6, including the one for the right edge, so it has to be
    // tested first.
    const anchor = (align & 6) === 6 ? 'middle' : align & 2 ? 'end' : 'start';
    // Turns around the stated point and not the shifted baseline, so that the shift turns with the
    // text.
    const turn = font.angle ? ` transform="rotate(${font.angle} ${short(x)} ${short(y)})"` : '';
    this.add(
      `<text x="${short(x)}" y="${short(y + drop * size)}" font-size="${short(size)}" text-anchor="${anchor}" fill="${textColor}" ${font.look}${turn} xml:space="preserve">${escapeHtml(words)}</text>`,
    );
  }
}

/**
 * A part made by subarray shares the buffer of the whole file. Without the offset, each record
 * would be read from the file's start.
 */
function viewOf({ buffer, byteOffset, length }: Uint8Array): DataView {
  return new DataView(buffer, byteOffset, length);
}

/**
 * Two decimals keep the SVG small, and equal areas get the same text as a key for their clip path.
 */
function short(value: number): number {
  return Math.round(value * 100) / 100;
}

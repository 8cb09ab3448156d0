import type { DrawingText } from './drawing-model.ts';
import { filledArea } from './dxf/areas.ts';
import { arc, bulgedPath, curveThrough, ellipse, type Path, spline, sweepEnd } from './dxf/curves.ts';
import { dashedPath } from './dxf/dashes.ts';
import { formattedText, plainText } from './dxf/drawing-text.ts';
import { type DxfBlock, type DxfRecord, type DxfTables, opacityOf } from './dxf/dxf-document.ts';
import { patternLines, readHatch } from './dxf/hatch.ts';
import { readMultileader } from './dxf/multileader.ts';
import { indexedColor } from './entity-colors.ts';
import type { Ink, PieceCollector, Point } from './piece-collector.ts';

/** x' = a·x + c·y + e and y' = b·x + d·y + f. */
type Matrix = readonly [a: number, b: number, c: number, d: number, e: number, f: number];

/** What an entity inherits from the insertion that contains it. */
interface Surroundings {
  readonly matrix: Matrix;
  readonly entity: number;
  readonly layer: string;
  /** The layers of all insertions around it. */
  readonly within: readonly number[];
  readonly color: number;
  readonly isWhiteSeven: boolean;
  readonly lineType: string;
  readonly opacity: number;
  readonly depth: number;
}

const IDENTITY: Matrix = [1, 0, 0, 1, 0, 0];
const MIRROR: Matrix = [-1, 0, 0, 1, 0, 0];
/** These are stored in the drawing's own coordinates and are never mirrored. */
const IN_WORLD = new Set([
  'LINE',
  'POINT',
  'ELLIPSE',
  'SPLINE',
  '3DFACE',
  'MTEXT',
  'DIMENSION',
  'ARC_DIMENSION',
  'LARGE_RADIAL_DIMENSION',
  'ACAD_TABLE',
  'MLINE',
  'LEADER',
  'RAY',
  'XLINE',
  'MULTILEADER',
  'WIPEOUT',
  'IMAGE',
]);
/** These draw nothing themselves. They set up views and lights, or are templates for attributes. */
const WITHOUT_FORM = new Set(['ATTDEF', 'VIEWPORT', 'LIGHT', 'SEQEND']);
/** What drawing programs call the content of another file that appears in the drawing. */
const EXTERNAL_REFERENCE = 'XREF';
const DEEPEST_BLOCK = 16;
const DEGREE = Math.PI / 180;
const ENDLESS = 1e6;
/** Texts are read from below or from the right, up to this angle. */
const READABLE = 90.1 * DEGREE;
const OPPOSITE = { left: 'right', center: 'center', right: 'left' } as const;
const HANGING = { alphabetic: 'top', bottom: 'top', middle: 'middle', top: 'bottom' } as const;
/** Holds the points that dimensions are attached to. Drawing programs never print them. */
const HELPER_LAYER = 'DEFPOINTS';
/** Instead of a transparency: take that of the insertion. */
const BY_BLOCK = 0x1000000;
/** Multileaders store the kind of their colour in its highest byte. */
const RGB_COLOR = 0xc2;
const INDEXED_COLOR = 0xc3;

/** Draws an entity of the model. Everything in an inserted block belongs to the insertion. */
export function drawEntity(pieces: PieceCollector, tables: DxfTables, record: DxfRecord): void {
  const entity = pieces.addEntity(record.handle, record.layer);
  const look = { color: indexedColor(7), isWhiteSeven: false, lineType: 'CONTINUOUS', opacity: 1 };
  const alone = { matrix: IDENTITY, entity, layer: '0', within: [], ...look, depth: 0 };
  new EntityDrawer(pieces, tables, alone, record).draw();
}

/** Draws a single entity, which may be part of an inserted block. */
class EntityDrawer {
  private readonly pieces: PieceCollector;
  private readonly tables: DxfTables;
  private readonly around: Surroundings;
  private readonly record: DxfRecord;
  private readonly matrix: Matrix;
  private readonly layerName: string;
  private readonly color: number;
  /** Whether its colour comes from a layer that is stored both as colour 7 and as true white. */
  private readonly isWhiteSeven: boolean;
  private readonly ink: Ink;
  private readonly opacity: number;
  private readonly areaInk: Ink;
  private readonly lineType: string;

  constructor(pieces: PieceCollector, tables: DxfTables, around: Surroundings, record: DxfRecord) {
    this.pieces = pieces;
    this.tables = tables;
    this.around = around;
    this.record = record;
    const isMirrored = record.number(230, 1) < 0 && !IN_WORLD.has(record.type);
    this.matrix = isMirrored ? multiply(around.matrix, MIRROR) : around.matrix;
    // Parts of a block on layer "0" take the layer of the insertion.
    this.layerName = record.layer === '0' && around.depth > 0 ? around.layer : record.layer;
    const layer = tables.layers.get(this.layerName.toUpperCase());
    const index = record.number(62, 256);
    if (record.has(420)) this.color = record.number(420) & 0xffffff;
    else if (index === 0) this.color = around.color;
    else this.color = index === 256 ? (layer?.color ?? indexedColor(7)) : indexedColor(Math.abs(index));
    const isWhiteSeven = index === 0 ? around.isWhiteSeven : index === 256 && (layer?.isWhiteSeven ?? false);
    this.isWhiteSeven = isWhiteSeven && !record.has(420);
    const { entity, within } = around;
    const number = pieces.layerNumber(this.layerName);
    const lists = pieces.listsOf(number, within);
    this.ink = { entity, type: record.type, order: pieces.nextOrder(), color: this.color, lists };
    const transparency = record.number(440);
    this.opacity = transparency === BY_BLOCK ? around.opacity : (opacityOf(transparency) ?? layer?.opacity ?? 1);
    this.areaInk = this.opacity === 1 ? this.ink : { ...this.ink, lists: pieces.listsOf(number, within, this.opacity) };
    const lineType = record.text(6, 'BYLAYER').toUpperCase();
    if (lineType === 'BYBLOCK') this.lineType = around.lineType;
    else this.lineType = lineType === 'BYLAYER' ? (layer?.lineType ?? 'CONTINUOUS').toUpperCase() : lineType;
  }

  private static readonly drawers: Readonly<Record<string, (entity: EntityDrawer) => void>> = {
    LINE: (entity) => entity.stroke([...entity.record.point(), ...entity.record.point(11)]),
    CIRCLE: (entity) => entity.stroke(arc(...entity.record.point(), entity.record.number(40), 0, 2 * Math.PI)),
    ARC: (entity) => entity.drawArc(),
    ELLIPSE: (entity) => entity.drawEllipse(),
    SPLINE: (entity) => entity.drawSpline(),
    LWPOLYLINE: (entity) => entity.drawLightPolyline(),
    POLYLINE: (entity) => entity.drawPolyline(),
    POINT: (entity) => entity.drawPoint(),
    SOLID: (entity) => entity.drawSolid(),
    TRACE: (entity) => entity.drawSolid(),
    '3DFACE': (entity) => entity.stroke([10, 11, 12, 13, 10].flatMap((code) => entity.record.point(code))),
    HATCH: (entity) => entity.drawHatch(),
    LEADER: (entity) => entity.drawLeader(),
    DIMENSION: (entity) => entity.drawBlock(),
    ARC_DIMENSION: (entity) => entity.drawBlock(),
    LARGE_RADIAL_DIMENSION: (entity) => entity.drawBlock(),
    ACAD_TABLE: (entity) => entity.drawTable(),
    INSERT: (entity) => entity.drawBlock(),
    MLINE: (entity) => entity.drawParallels(),
    TEXT: (entity) => entity.drawText(),
    ATTRIB: (entity) => entity.drawText(),
    MTEXT: (entity) => entity.drawParagraph(),
    MULTILEADER: (entity) => entity.drawMultileader(),
    WIPEOUT: (entity) => entity.drawWipeout(),
    IMAGE: (entity) => entity.drawImage(),
    RAY: (entity) => entity.drawEndlessLine(0),
    XLINE: (entity) => entity.drawEndlessLine(-ENDLESS),
  };

  draw(): void {
    const { type } = this.record;
    if (this.record.number(60) === 1) return;
    if (Object.hasOwn(EntityDrawer.drawers, type)) EntityDrawer.drawers[type]?.(this);
    else if (!WITHOUT_FORM.has(type)) this.pieces.addMissing(this.around.entity, type);
  }

  private drawArc(): void {
    const from = this.record.number(50) * DEGREE;
    const to = sweepEnd(from, this.record.number(51) * DEGREE);
    this.stroke(arc(...this.record.point(), this.record.number(40), from, to));
  }

  private drawEllipse(): void {
    const { record } = this;
    const from = record.number(41);
    const to = sweepEnd(from, record.number(42, 2 * Math.PI));
    const ratio = record.number(40, 1) * (record.number(230, 1) < 0 ? -1 : 1);
    this.stroke(ellipse(...record.point(), record.point(11), ratio, from, to));
  }

  private drawSpline(): void {
    const { record } = this;
    const pairs = (code: number) => interleave(record.numbers(code), record.numbers(code + 10));
    const controls = pairs(10);
    const isSteered = controls.length >= 4;
    this.stroke(
      isSteered
        ? spline(controls, record.numbers(40), record.number(71, 3), record.numbers(41))
        : curveThrough(pairs(11)),
    );
  }

  private drawLightPolyline(): void {
    const points: number[] = [];
    const bulges: number[] = [];
    const widths: [number, number][] = [];
    const { codes, values } = this.record;
    const constant = this.record.number(43);
    codes.forEach((code, index) => {
      const value = Number(values[index]);
      const last = points.length / 2 - 1;
      if (code === 10) {
        points.push(value, 0);
        widths.push([constant, constant]);
      } else if (code === 20) points[points.length - 1] = value;
      else if (code === 42) bulges[last] = value;
      else if (code === 40 || code === 41) (widths[last] ?? [])[code - 40] = value;
    });
    this.drawBand(points, bulges, (this.record.number(70) & 1) !== 0, widths);
  }

  private drawPolyline(): void {
    const { children } = this.record;
    const flags = this.record.number(70);
    // Meshes can't be shown. Splines also list control points, which aren't part of the line.
    if ((flags & 0x50) !== 0) {
      this.pieces.addMissing(this.around.entity, 'MESH');
      return;
    }
    const vertices = children.filter((vertex) => (vertex.number(70) & 16) === 0);
    const points = vertices.flatMap((vertex) => vertex.point());
    const bulges = vertices.map((vertex) => vertex.number(42));
    const [from, to] = [this.record.number(40), this.record.number(41)];
    const widths = vertices.map((vertex): Point => [vertex.number(40, from), vertex.number(41, to)]);
    this.drawBand(points, bulges, (flags & 1) !== 0, widths);
  }

  /** Draws a polyline with a width in drawing units, as used for road markings. */
  private drawBand(
    points: readonly number[],
    bulges: readonly number[],
    isClosed: boolean,
    widths: readonly Point[],
  ): void {
    const [width = 0] = widths[0] ?? [];
    const segments = isClosed ? widths : widths.slice(0, -1);
    if (segments.some(([from, to]) => from !== width || to !== width)) {
      for (const [index, ends] of segments.entries()) {
        const next = (index + 1) % widths.length;
        const corners = [...points.slice(2 * index, 2 * index + 2), ...points.slice(2 * next, 2 * next + 2)];
        this.drawTapered(bulgedPath(corners, [bulges[index] ?? 0], false), ends);
      }
      return;
    }
    const path = bulgedPath(points, bulges, isClosed);
    if (width <= 0) {
      this.stroke(path);
      return;
    }
    for (const piece of this.dashed(path)) {
      for (let index = 0; index + 3 < piece.length; index += 2) {
        const [x1 = 0, y1 = 0, x2 = 0, y2 = 0] = piece.slice(index, index + 4);
        const length = Math.hypot(x2 - x1, y2 - y1);
        if (length === 0) continue;
        const [nx, ny] = [(-(y2 - y1) / length) * (width / 2), ((x2 - x1) / length) * (width / 2)];
        this.triangle(x1 + nx, y1 + ny, x1 - nx, y1 - ny, x2 + nx, y2 + ny);
        this.triangle(x1 - nx, y1 - ny, x2 + nx, y2 + ny, x2 - nx, y2 - ny);
        if (index + 5 < piece.length) this.joint(x1, y1, x2, y2, piece[index + 4] ?? x2, piece[index + 5] ?? y2, width);
      }
    }
  }

  /** Draws a line whose width changes from one end to the other, as used for arrows. */
  private drawTapered(path: Path, [from, to]: Point): void {
    if (from <= 0 && to <= 0) {
      this.stroke(path);
      return;
    }
    const lengths: number[] = [0];
    for (let at = 2; at < path.length; at += 2) {
      const step = Math.hypot((path[at] ?? 0) - (path[at - 2] ?? 0), (path[at + 1] ?? 0) - (path[at - 1] ?? 0));
      lengths.push((lengths.at(-1) ?? 0) + step);
    }
    const total = lengths.at(-1) || 1;
    const halfAt = (index: number) => (from + ((to - from) * (lengths[index] ?? 0)) / total) / 2;
    const sides = lengths.map((_, index): readonly [Point, Point] => {
      const [before, after] = [2 * Math.max(0, index - 1), 2 * Math.min(lengths.length - 1, index + 1)];
      const [dx, dy] = [(path[after] ?? 0) - (path[before] ?? 0), (path[after + 1] ?? 0) - (path[before + 1] ?? 0)];
      const half = halfAt(index) / (Math.hypot(dx, dy) || 1);
      const [x = 0, y = 0] = path.slice(2 * index, 2 * index + 2);
      return [
        [x - dy * half, y + dx * half],
        [x + dy * half, y - dx * half],
      ];
    });
    for (const [index, [left, right]] of sides.slice(0, -1).entries()) {
      const [nextLeft, nextRight] = sides[index + 1] ?? [left, right];
      this.triangle(...left, ...right, ...nextLeft);
      this.triangle(...right, ...nextLeft, ...nextRight);
    }
  }

  /** Fills the notch on the outer side of the corner between two wide lines. */
  private joint(x1: number, y1: number, x2: number, y2: number, x3: number, y3: number, width: number): void {
    const first = Math.hypot(x2 - x1, y2 - y1) || 1;
    const second = Math.hypot(x3 - x2, y3 - y2) || 1;
    const turn = (x2 - x1) * (y3 - y2) - (y2 - y1) * (x3 - x2);
    const side = (turn > 0 ? -1 : 1) * (width / 2);
    const corner = (fromX: number, fromY: number, toX: number, toY: number, length: number): [number, number] => [
      x2 - ((toY - fromY) / length) * side,
      y2 + ((toX - fromX) / length) * side,
    ];
    this.triangle(x2, y2, ...corner(x1, y1, x2, y2, first), ...corner(x2, y2, x3, y3, second));
  }

  private drawSolid(): void {
    const { record } = this;
    const [first, second, third] = [record.point(10), record.point(11), record.point(12)];
    const fourth = record.has(13) ? record.point(13) : third;
    this.triangle(...first, ...second, ...third);
    this.triangle(...second, ...third, ...fourth);
  }

  private drawHatch(): void {
    const { loops, isSolid, pattern } = readHatch(this.record);
    // Some programs store colour 7 as true white, too, even for layer 0. It stands for black.
    const isBlack = this.isWhiteSeven && this.tables.layers.get('0')?.isWhiteSeven;
    const own = isBlack ? indexedColor(7) : this.color;
    // Areas with a gradient are shown in the colour between its ends. Their own colour appears nowhere in them.
    const [from = own, to = from] = this.record.number(450) === 1 ? this.record.numbers(421) : [];
    const color = (from & to) + (((from ^ to) & 0xfefefe) >> 1);
    if (isSolid && color === 0xffffff && this.opacity > 0) {
      // Words on it can be read, and its outline keeps it from vanishing on the sheet.
      this.fill(loops, { ...this.areaInk, color: undefined });
      for (const loop of loops) this.strokeSolid(loop);
    } else if (isSolid) this.fill(loops, { ...this.areaInk, color });
    for (const family of pattern) {
      for (const { line, phase, dashes } of patternLines(loops, family)) {
        for (const piece of dashedPath(line, dashes, phase)) this.strokeSolid(piece);
      }
    }
  }

  private fill(loops: readonly Path[], ink = this.areaInk): void {
    for (const triangle of filledArea(loops)) this.triangle(...triangle, ink);
  }

  private drawLeader(): void {
    const path = interleave(this.record.numbers(10), this.record.numbers(20));
    this.stroke(path);
    if (this.record.number(71, 1) !== 0) this.arrow(path, this.arrowSize());
  }

  /** The size comes from the entity, or else from its style, or else from the drawing. */
  private arrowSize(): number {
    const { record, tables } = this;
    const style = tables.dimensionStyles.get(record.text(3).toUpperCase());
    const own = (wanted: number) => {
      const at = record.codes.findIndex((code, index) => code === 1070 && Number(record.values[index]) === wanted);
      return record.codes[at + 1] === 1040 && at >= 0 ? Number(record.values[at + 1]) : undefined;
    };
    const header = (name: string, missing: number) => Number(tables.header.get(name) ?? missing);
    const size = own(41) ?? style?.arrow ?? header('$DIMASZ', 2.5);
    return size * (own(40) ?? style?.scale ?? (header('$DIMSCALE', 1) || 1));
  }

  /** Draws an arrowhead with its tip at the beginning of the path. */
  private arrow([x = 0, y = 0, toX = 0, toY = 0]: readonly number[], wanted: number): void {
    const length = Math.hypot(toX - x, toY - y);
    if (length === 0) return;
    const size = Math.min(length, wanted);
    const [dx, dy] = [((toX - x) / length) * size, ((toY - y) / length) * size];
    this.triangle(x, y, x + dx - dy / 6, y + dy + dx / 6, x + dx + dy / 6, y + dy - dx / 6);
  }

  private drawMultileader(): void {
    const { lines, arrowSize, text, block } = readMultileader(this.record);
    for (const line of lines) {
      this.stroke(line);
      this.arrow(line, arrowSize);
    }
    if (text) {
      const kind = text.color >>> 24;
      const index = text.color & 0xff;
      const color =
        kind === RGB_COLOR ? text.color & 0xffffff : kind === INDEXED_COLOR ? indexedColor(index) : this.color;
      this.text(text.place, {
        ...this.formatted(text.content, text.height, color),
        rotation: text.rotation,
        align: text.align,
        baseline: 'top',
        width: text.width,
        spacing: 1,
      });
    }
    if (!block) return;
    const { scale, rotation, place } = block;
    const [cos, sin] = [Math.cos(rotation), Math.sin(rotation)];
    const turned: Matrix = [cos * scale[0], sin * scale[0], -sin * scale[1], cos * scale[1], ...place];
    this.drawParts(this.tables.blocks.get(this.tables.blockNames.get(block.record) ?? ''), turned);
  }

  /** Covers everything below it with the colour of the sheet. */
  private drawWipeout(): void {
    this.fill([this.pictureFrame()], { ...this.ink, color: undefined });
  }

  /** Shows where the picture is. The picture itself is in another file. */
  private drawImage(): void {
    const frame = this.pictureFrame();
    this.stroke([...frame, ...frame.slice(0, 2)]);
    this.pieces.addMissing(this.around.entity, this.record.type);
  }

  private pictureFrame(): Path {
    const { record } = this;
    const [x, y] = record.point();
    const [[ux, uy], [vx, vy]] = [record.point(11), record.point(12)];
    const edge = interleave(record.numbers(14), record.numbers(24));
    const [left = 0, bottom = 0, right = 0, top = 0] = edge;
    const corners = edge.length === 4 ? [left, bottom, right, bottom, right, top, left, top] : edge;
    const height = record.number(23, 1);
    const path: Path = [];
    for (let at = 0; at < corners.length; at += 2) {
      const [across, up] = [(corners[at] ?? 0) + 0.5, height - (corners[at + 1] ?? 0) - 0.5];
      path.push(x + ux * across + vx * up, y + uy * across + vy * up);
    }
    return path;
  }

  private drawEndlessLine(from: number): void {
    const [[x, y], [dx, dy]] = [this.record.point(), this.record.point(11)];
    const end = (distance: number) => this.place(x + dx * distance, y + dy * distance);
    this.pieces.addEndlessLine(this.ink, ...end(from), ...end(ENDLESS));
  }

  private drawBlock(): void {
    const { record, around } = this;
    const block = this.tables.blocks.get(record.text(2).toUpperCase());
    const isInsertion = record.type === 'INSERT';
    if (!block) this.pieces.addMissing(around.entity, record.type);
    else if (block.isExternal && block.entities.length === 0) this.pieces.addMissing(around.entity, EXTERNAL_REFERENCE);
    const [columns, rows] = isInsertion ? [record.number(70, 1), record.number(71, 1)] : [1, 1];
    for (let column = 0; column < Math.max(1, columns); column += 1) {
      for (let row = 0; row < Math.max(1, rows); row += 1) {
        const place = isInsertion
          ? insertionMatrix(record, column * record.number(44), row * record.number(45))
          : IDENTITY;
        this.drawParts(block, place);
      }
    }
    for (const attribute of record.children) {
      const isHidden = (attribute.number(70) & 1) !== 0;
      if (!isHidden) new EntityDrawer(this.pieces, this.tables, this.inside(around.matrix), attribute).draw();
    }
  }

  /** Tables keep what they look like in a block. */
  private drawTable(): void {
    const { record } = this;
    const [[x, y], [dx, dy]] = [record.point(), record.point(11)];
    const length = Math.hypot(dx, dy);
    const [cos, sin] = length > 0 ? [dx / length, dy / length] : [1, 0];
    const block = this.tables.blocks.get(record.text(2).toUpperCase());
    if (block) this.drawParts(block, [cos, sin, -sin, cos, x, y]);
    else this.pieces.addMissing(this.around.entity, record.type);
  }

  /** Draws several lines side by side, as used for roads. Each corner lists how far every line is away from it. */
  private drawParallels(): void {
    const { codes, values } = this.record;
    const lines: Path[] = [];
    let [corner, across]: [Path, Path] = [[], []];
    let line = 0;
    let isFirst = false;
    codes.forEach((code, index) => {
      const value = Number(values[index]);
      if (code === 11) [corner, line] = [[value], 0];
      else if (code === 21) corner.push(value);
      else if (code === 13) across = [value];
      else if (code === 23) across.push(value);
      else if (code === 74) isFirst = true;
      else if (code === 41 && isFirst) {
        const [[x = 0, y = 0], [dx = 0, dy = 0]] = [corner, across];
        lines[line] = [...(lines[line] ?? []), x + dx * value, y + dy * value];
        line += 1;
        isFirst = false;
      }
    });
    const isClosed = (this.record.number(71) & 2) !== 0;
    for (const path of lines) this.stroke(isClosed ? [...path, ...path.slice(0, 2)] : path);
  }

  private drawParts(block: DxfBlock | undefined, place: Matrix): void {
    if (!block || this.around.depth >= DEEPEST_BLOCK) return;
    const [x, y] = block.base;
    const inner = this.inside(multiply(this.matrix, multiply(place, [1, 0, 0, 1, -x, -y])));
    for (const part of block.entities) new EntityDrawer(this.pieces, this.tables, inner, part).draw();
  }

  /** Returns what the parts of this insertion inherit. */
  private inside(matrix: Matrix): Surroundings {
    const { entity, depth, within } = this.around;
    const { layer } = this.ink.lists;
    return {
      matrix,
      entity,
      layer: this.layerName,
      within: within.includes(layer) ? within : [...within, layer],
      color: this.color,
      isWhiteSeven: this.isWhiteSeven,
      lineType: this.lineType,
      opacity: this.opacity,
      depth: depth + 1,
    };
  }

  private drawText(): void {
    const { record } = this;
    const [horizontal, vertical] = [record.number(72), record.number(record.type === 'ATTRIB' ? 74 : 73)];
    // "Aligned" and "fit" texts fill the space between their two points.
    const isFitted = horizontal === 3 || horizontal === 5;
    const isAligned = (horizontal !== 0 || vertical !== 0) && !isFitted && record.has(11);
    const [[x, y], [endX, endY]] = [record.point(), record.point(11)];
    this.text(isAligned ? [endX, endY] : [x, y], {
      height: record.number(40),
      rotation: isFitted ? Math.atan2(endY - y, endX - x) : record.number(50) * DEGREE,
      stretch: record.number(41, 1),
      lines: [plainText(record.text(1))],
      align: horizontal === 2 ? 'right' : horizontal === 1 || horizontal === 4 ? 'center' : 'left',
      baseline:
        horizontal === 4 || vertical === 2
          ? 'middle'
          : vertical === 3
            ? 'top'
            : vertical === 1
              ? 'bottom'
              : 'alphabetic',
      width: isFitted ? Math.hypot(endX - x, endY - y) : 0,
      fit: isFitted ? (horizontal === 3 ? 'size' : 'width') : undefined,
      spacing: 1,
    });
  }

  private drawParagraph(): void {
    const { record } = this;
    const content =
      record.codes.map((code, index) => (code === 3 ? record.values[index] : '')).join('') + record.text(1);
    const place = record.number(71, 1) - 1;
    const [dx, dy] = record.point(11);
    this.text(record.point(), {
      ...this.formatted(content, record.number(40)),
      rotation: record.has(11) ? Math.atan2(dy, dx) : record.number(50) * DEGREE,
      align: (['left', 'center', 'right'] as const)[place % 3] ?? 'left',
      baseline: (['top', 'middle', 'bottom'] as const)[Math.floor(place / 3)] ?? 'top',
      width: record.number(41),
      spacing: record.number(44, 1),
    });
  }

  private formatted(content: string, usualHeight: number, usualColor = this.color) {
    const { lines, height, stretch = 1, colorIndex = 256 } = formattedText(content);
    const isOwn = colorIndex > 0 && colorIndex < 256;
    return {
      lines,
      stretch: stretch > 0 ? stretch : 1,
      height: height && height.value > 0 ? height.value * (height.isShare ? usualHeight : 1) : usualHeight,
      color: isOwn ? indexedColor(colorIndex) : usualColor,
    };
  }

  private text(
    [x, y]: readonly [number, number],
    text: Omit<DrawingText, 'x' | 'y' | 'color' | 'layer' | 'within' | 'entity' | 'box'> & { color?: number },
  ): void {
    const [a, b, c, d] = this.matrix;
    const along = Math.hypot(a, b);
    const [placedX, placedY] = this.place(x, y);
    const [dx, dy] = [Math.cos(text.rotation), Math.sin(text.rotation)];
    const rotation = Math.atan2(b * dx + d * dy, a * dx + c * dy);
    const isMirrored = a * d - b * c < 0;
    const { entity, lists } = this.ink;
    this.pieces.addText({
      color: this.color,
      ...text,
      ...(isMirrored ? legible(rotation, text) : { rotation }),
      x: placedX,
      y: placedY,
      height: text.height * Math.hypot(c, d),
      width: text.width * along,
      stretch: text.stretch * (along / (Math.hypot(c, d) || 1)),
      layer: lists.layer,
      within: lists.within,
      entity,
    });
  }

  /** Draws a path with the entity's line type. */
  private stroke(path: readonly number[]): void {
    for (const piece of this.dashed(path)) this.strokeSolid(piece);
  }

  private dashed(path: readonly number[]): Path[] {
    const dashes = this.tables.lineTypes.get(this.lineType) ?? [];
    const scale = this.record.number(48, 1) * Number(this.tables.header.get('$LTSCALE') ?? 1);
    return dashedPath(
      path,
      dashes.map((length) => length * scale),
      0,
    );
  }

  private strokeSolid(path: readonly number[]): void {
    let [fromX, fromY] = this.place(path[0] ?? 0, path[1] ?? 0);
    if (path.length === 2) this.pieces.addDot(this.ink, fromX, fromY);
    for (let index = 2; index < path.length; index += 2) {
      const [x, y] = this.place(path[index] ?? 0, path[index + 1] ?? 0);
      this.pieces.addLine(this.ink, fromX, fromY, x, y);
      [fromX, fromY] = [x, y];
    }
  }

  private triangle(x1: number, y1: number, x2: number, y2: number, x3: number, y3: number, ink = this.areaInk): void {
    this.pieces.addTriangle(ink, this.place(x1, y1), this.place(x2, y2), this.place(x3, y3));
  }

  private drawPoint(): void {
    if (this.layerName.toUpperCase() === HELPER_LAYER) return;
    this.pieces.addDot(this.ink, ...this.place(...this.record.point()));
  }

  private place(x: number, y: number): [number, number] {
    const [a, b, c, d, e, f] = this.matrix;
    return [a * x + c * y + e, b * x + d * y + f];
  }
}

/**
 * Keeps a text in its place but legible where that place is mirrored, as in many blocks of road signs: it runs the other
 * way or hangs the other way round, whichever can be read from below or from the right.
 */
function legible(
  rotation: number,
  { align, baseline }: Pick<DrawingText, 'align' | 'baseline'>,
): Pick<DrawingText, 'rotation' | 'align' | 'baseline'> {
  const isTurned = rotation <= READABLE - Math.PI || rotation > READABLE;
  if (!isTurned) return { rotation, align, baseline: HANGING[baseline] };
  return { rotation: rotation + Math.PI, align: OPPOSITE[align], baseline };
}

function insertionMatrix(record: DxfRecord, dx: number, dy: number): Matrix {
  const [x, y] = record.point();
  const angle = record.number(50) * DEGREE;
  const [cos, sin] = [Math.cos(angle), Math.sin(angle)];
  const [scaleX, scaleY] = [record.number(41, 1), record.number(42, 1)];
  const turned: Matrix = [cos, sin, -sin, cos, x + dx * cos - dy * sin, y + dx * sin + dy * cos];
  return multiply(turned, [scaleX, 0, 0, scaleY, 0, 0]);
}

/** Returns the matrix that applies the second one first. */
function multiply([a, b, c, d, e, f]: Matrix, [a2, b2, c2, d2, e2, f2]: Matrix): Matrix {
  return [a * a2 + c * b2, b * a2 + d * b2, a * c2 + c * d2, b * c2 + d * d2, a * e2 + c * f2 + e, b * e2 + d * f2 + f];
}

function interleave(first: readonly number[], second: readonly number[]): Path {
  return first.flatMap((value, index) => [value, second[index] ?? 0]);
}

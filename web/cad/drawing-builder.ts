import earcut from 'earcut';
import type { Box, DrawingLayer, DrawingModel, DrawingText } from './drawing-model.ts';
import { arc, bulgedPath, curveThrough, ellipse, type Path, spline, sweepEnd } from './dxf/curves.ts';
import { formattedLines, plainText } from './dxf/drawing-text.ts';
import { type DxfRecord, type DxfTables, readDxf } from './dxf/dxf-document.ts';
import { patternLines, readHatch } from './dxf/hatch.ts';
import { indexedColor } from './entity-colors.ts';
import { PieceList } from './piece-list.ts';

/** Turns a DXF file into what the screen shows. Everything that a block brings belongs to the block's insertion. */

/** x' = a·x + c·y + e and y' = b·x + d·y + f. */
type Matrix = readonly [a: number, b: number, c: number, d: number, e: number, f: number];

/** What an entity takes from the insertion that it lies in. */
interface Surroundings {
  readonly matrix: Matrix;
  readonly entity: number;
  readonly layer: string;
  readonly color: number;
  readonly lineType: string;
  readonly depth: number;
}

const IDENTITY: Matrix = [1, 0, 0, 1, 0, 0];
const MIRROR: Matrix = [-1, 0, 0, 1, 0, 0];
/** These are written in the drawing's own coordinates and never mirrored. */
const IN_WORLD = new Set([
  'LINE',
  'POINT',
  'ELLIPSE',
  'SPLINE',
  '3DFACE',
  'MTEXT',
  'DIMENSION',
  'LEADER',
  'RAY',
  'XLINE',
]);
const DEEPEST_BLOCK = 16;
const MAXIMUM_PIECES = 12_000_000;
/** A line with more dashes than this is grey from afar and slow from near. */
const MAXIMUM_DASHES = 2_000;
const DEGREE = Math.PI / 180;

export function buildDrawing(bytes: Uint8Array): DrawingModel {
  const builder = new Builder();
  const tables = readDxf(bytes, indexedColor, (record, found) => builder.addEntity(record, found));
  return builder.finish(tables);
}

class Builder {
  private origin: [number, number] | undefined;
  private readonly handles: string[] = [];
  private readonly entityLayers: number[] = [];
  private readonly boxes: number[] = [];
  private readonly layerNumbers = new Map<string, number>();
  private readonly lines: PieceList[] = [];
  private readonly triangles: PieceList[] = [];
  private readonly dots: PieceList[] = [];
  private readonly texts: DrawingText[] = [];
  private pieces = 0;

  addEntity(record: DxfRecord, tables: DxfTables): void {
    // In the order of the file, which is the one that the drawing's author knows.
    if (this.handles.length === 0) for (const name of tables.layers.keys()) this.layerNumber(name);
    // What lies on a sheet isn't part of the model.
    if (record.number(67) === 1) return;
    const entity = this.handles.length;
    this.handles.push(record.handle);
    this.entityLayers.push(this.layerNumber(record.layer));
    this.boxes.push(
      Number.POSITIVE_INFINITY,
      Number.POSITIVE_INFINITY,
      Number.NEGATIVE_INFINITY,
      Number.NEGATIVE_INFINITY,
    );
    const surroundings = { matrix: IDENTITY, entity, layer: '0', color: 0xffffff, lineType: 'CONTINUOUS', depth: 0 };
    new EntityDrawer(this, tables, surroundings, record).draw();
  }

  layerNumber(name: string): number {
    const known = this.layerNumbers.get(name);
    if (known !== undefined) return known;
    const number = this.layerNumbers.size;
    this.layerNumbers.set(name, number);
    this.lines.push(new PieceList(2));
    this.triangles.push(new PieceList(3));
    this.dots.push(new PieceList(1));
    return number;
  }

  addLine(entity: number, layer: number, color: number, x1: number, y1: number, x2: number, y2: number): void {
    const origin = this.begin(x1 + y1 + x2 + y2, x1, y1);
    if (!origin) return;
    const [originX, originY] = origin;
    this.extend(entity, x1 - originX, y1 - originY);
    this.extend(entity, x2 - originX, y2 - originY);
    this.lines[layer]?.add(entity, color, x1 - originX, y1 - originY, x2 - originX, y2 - originY);
  }

  addTriangle(
    entity: number,
    layer: number,
    color: number,
    [x1, y1]: readonly [number, number],
    [x2, y2]: readonly [number, number],
    [x3, y3]: readonly [number, number],
  ): void {
    const origin = this.begin(x1 + y1 + x2 + y2 + x3 + y3, x1, y1);
    if (!origin) return;
    const [originX, originY] = origin;
    this.extend(entity, x1 - originX, y1 - originY);
    this.extend(entity, x2 - originX, y2 - originY);
    this.extend(entity, x3 - originX, y3 - originY);
    const triangles = this.triangles[layer];
    triangles?.add(entity, color, x1 - originX, y1 - originY, x2 - originX, y2 - originY, x3 - originX, y3 - originY);
  }

  addDot(entity: number, layer: number, color: number, x: number, y: number): void {
    const origin = this.begin(x + y, x, y);
    if (!origin) return;
    const [originX, originY] = origin;
    this.extend(entity, x - originX, y - originY);
    this.dots[layer]?.add(entity, color, x - originX, y - originY);
  }

  /** Counts a piece and gives what its coordinates are relative to; nothing for one that has no place. */
  private begin(sum: number, x: number, y: number): readonly [number, number] | undefined {
    if (!Number.isFinite(sum)) return undefined;
    this.pieces += 1;
    if (this.pieces > MAXIMUM_PIECES) throw new Error('The drawing has more lines than can be shown.');
    return this.originOf([x, y]);
  }

  addText(text: DrawingText): void {
    if (![text.x, text.y, text.height].every(Number.isFinite) || text.height <= 0) return;
    const [originX, originY] = this.originOf([text.x, text.y]);
    const placed = { ...text, x: text.x - originX, y: text.y - originY };
    this.texts.push(placed);
    for (const [x, y] of textCorners(placed)) this.extend(text.entity, x, y);
  }

  /** The first place that anything is drawn at. */
  private originOf([x = 0, y = 0]: readonly number[]): [number, number] {
    this.origin ??= [x, y];
    return this.origin;
  }

  private extend(entity: number, x: number, y: number): void {
    const first = entity * 4;
    const { boxes } = this;
    boxes[first] = Math.min(boxes[first] ?? x, x);
    boxes[first + 1] = Math.min(boxes[first + 1] ?? y, y);
    boxes[first + 2] = Math.max(boxes[first + 2] ?? x, x);
    boxes[first + 3] = Math.max(boxes[first + 3] ?? y, y);
  }

  finish({ layers }: DxfTables): DrawingModel {
    for (const name of layers.keys()) this.layerNumber(name);
    const described = [...this.layerNumbers.keys()].map((name): DrawingLayer => {
      const { color = 0xffffff, isOn = true, isFrozen = false, isLocked = false } = layers.get(name) ?? {};
      return { name, color, isOn, isFrozen, isLocked };
    });
    return {
      origin: this.origin ?? [0, 0],
      bounds: this.bounds(),
      layers: described,
      handles: this.handles,
      entityLayers: Uint32Array.from(this.entityLayers),
      boxes: Float32Array.from(this.boxes),
      lines: this.lines.map((list) => list.finish()),
      triangles: this.triangles.map((list) => list.finish()),
      dots: this.dots.map((list) => list.finish()),
      texts: this.texts,
    };
  }

  private bounds(): Box | undefined {
    let [left, bottom, right, top] = [Infinity, Infinity, -Infinity, -Infinity];
    for (let index = 0; index < this.boxes.length; index += 4) {
      left = Math.min(left, this.boxes[index] ?? left);
      bottom = Math.min(bottom, this.boxes[index + 1] ?? bottom);
      right = Math.max(right, this.boxes[index + 2] ?? right);
      top = Math.max(top, this.boxes[index + 3] ?? top);
    }
    return left <= right ? { left, bottom, right, top } : undefined;
  }
}

/** Draws one entity in its surroundings. */
class EntityDrawer {
  private readonly builder: Builder;
  private readonly tables: DxfTables;
  private readonly around: Surroundings;
  private readonly record: DxfRecord;
  private readonly matrix: Matrix;
  private readonly layerName: string;
  private readonly layer: number;
  private readonly color: number;
  private readonly lineType: string;

  constructor(builder: Builder, tables: DxfTables, around: Surroundings, record: DxfRecord) {
    this.builder = builder;
    this.tables = tables;
    this.around = around;
    this.record = record;
    const isMirrored = record.number(230, 1) < 0 && !IN_WORLD.has(record.type);
    this.matrix = isMirrored ? multiply(around.matrix, MIRROR) : around.matrix;
    // On layer "0" a block's parts take the layer of the insertion.
    this.layerName = record.layer === '0' && around.depth > 0 ? around.layer : record.layer;
    this.layer = builder.layerNumber(this.layerName);
    const layer = tables.layers.get(this.layerName);
    const index = record.number(62, 256);
    if (record.has(420)) this.color = record.number(420) & 0xffffff;
    else if (index === 0) this.color = around.color;
    else this.color = index === 256 ? (layer?.color ?? 0xffffff) : indexedColor(Math.abs(index));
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
    INSERT: (entity) => entity.drawBlock(),
    TEXT: (entity) => entity.drawText(),
    ATTRIB: (entity) => entity.drawText(),
    MTEXT: (entity) => entity.drawParagraph(),
  };

  draw(): void {
    const isHidden = this.record.number(60) === 1;
    if (!isHidden && Object.hasOwn(EntityDrawer.drawers, this.record.type))
      EntityDrawer.drawers[this.record.type]?.(this);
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
    const widths: number[] = [];
    const { codes, values } = this.record;
    codes.forEach((code, index) => {
      const value = Number(values[index]);
      const last = points.length / 2 - 1;
      if (code === 10) points.push(value, 0);
      else if (code === 20) points[points.length - 1] = value;
      else if (code === 42) bulges[last] = value;
      else if (code === 40) widths[last] = value;
    });
    const width = this.record.number(43, widths.find((found) => found > 0) ?? 0);
    this.drawBand(points, bulges, (this.record.number(70) & 1) !== 0, width);
  }

  private drawPolyline(): void {
    const { children } = this.record;
    const flags = this.record.number(70);
    // Meshes are faces of a body; splines also list the points that only steer them.
    if ((flags & 0x50) !== 0) return;
    const vertices = children.filter((vertex) => (vertex.number(70) & 16) === 0);
    const points = vertices.flatMap((vertex) => vertex.point());
    const bulges = vertices.map((vertex) => vertex.number(42));
    this.drawBand(points, bulges, (flags & 1) !== 0, this.record.number(40));
  }

  /** A polyline, as wide as it is on the ground: road markings are drawn so. */
  private drawBand(points: readonly number[], bulges: readonly number[], isClosed: boolean, width: number): void {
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

  /** Fills the notch that two wide lines leave on the outer side of their corner. */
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
    if (isSolid) this.fill(loops);
    for (const family of pattern) {
      for (const { line, phase, dashes } of patternLines(loops, family)) {
        for (const piece of cut(line, dashes, phase)) this.strokeSolid(piece);
      }
    }
  }

  /** Areas within areas are filled and left out by turns. */
  private fill(loops: readonly Path[]): void {
    const areas = loops
      .map((loop) => ({ loop, size: Math.abs(areaOf(loop)), holes: [] as Path[] }))
      .sort((first, second) => second.size - first.size);
    const outer: typeof areas = [];
    for (const area of areas) {
      const [x = 0, y = 0] = area.loop;
      const around = areas.filter((other) => other.size > area.size && contains(other.loop, x, y));
      if (around.length % 2 === 0) outer.push(area);
      else around.at(-1)?.holes.push(area.loop);
    }
    for (const { loop, holes } of outer) {
      const points = [loop, ...holes].flat();
      let start = 0;
      const starts = holes.map((_, index) => (start += (index === 0 ? loop : (holes[index - 1] ?? [])).length / 2));
      const corners = earcut(points, starts);
      const at = (corner = 0): [number, number] => [points[corner * 2] ?? 0, points[corner * 2 + 1] ?? 0];
      for (let index = 0; index < corners.length; index += 3) {
        this.triangle(...at(corners[index]), ...at(corners[index + 1]), ...at(corners[index + 2]));
      }
    }
  }

  private drawLeader(): void {
    const path = interleave(this.record.numbers(10), this.record.numbers(20));
    this.stroke(path);
    const [x = 0, y = 0, toX = 0, toY = 0] = path;
    const length = Math.hypot(toX - x, toY - y);
    if (this.record.number(71, 1) === 0 || length === 0) return;
    const header = (name: string, missing: number) => Number(this.tables.header.get(name) ?? missing);
    const size = Math.min(length, header('$DIMASZ', 2.5) * (header('$DIMSCALE', 1) || 1));
    const [dx, dy] = [((toX - x) / length) * size, ((toY - y) / length) * size];
    this.triangle(x, y, x + dx - dy / 6, y + dy + dx / 6, x + dx + dy / 6, y + dy - dx / 6);
  }

  private drawBlock(): void {
    const { record, around } = this;
    const block = this.tables.blocks.get(record.text(2).toUpperCase());
    if (!block || around.depth >= DEEPEST_BLOCK) return;
    const isInsertion = record.type === 'INSERT';
    const [columns, rows] = isInsertion ? [record.number(70, 1), record.number(71, 1)] : [1, 1];
    for (let column = 0; column < Math.max(1, columns); column += 1) {
      for (let row = 0; row < Math.max(1, rows); row += 1) {
        const place = isInsertion
          ? insertionMatrix(record, block.base, column * record.number(44), row * record.number(45))
          : IDENTITY;
        const inner: Surroundings = {
          matrix: multiply(this.matrix, place),
          entity: around.entity,
          layer: this.layerName,
          color: this.color,
          lineType: this.lineType,
          depth: around.depth + 1,
        };
        for (const part of block.entities) new EntityDrawer(this.builder, this.tables, inner, part).draw();
      }
    }
    for (const attribute of record.children) {
      const isHidden = (attribute.number(70) & 1) !== 0;
      if (!isHidden)
        new EntityDrawer(this.builder, this.tables, { ...around, layer: this.layerName }, attribute).draw();
    }
  }

  private drawText(): void {
    const { record } = this;
    const [horizontal, vertical] = [record.number(72), record.number(record.type === 'ATTRIB' ? 74 : 73)];
    // "Aligned" and "fit" texts fill the way between their two points.
    const isFitted = horizontal === 3 || horizontal === 5;
    const isAligned = (horizontal !== 0 || vertical !== 0) && !isFitted && record.has(11);
    this.text(isAligned ? record.point(11) : record.point(), {
      rotation: record.number(50) * DEGREE,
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
      width: 0,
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
      rotation: record.has(11) ? Math.atan2(dy, dx) : record.number(50) * DEGREE,
      stretch: 1,
      lines: formattedLines(content),
      align: (['left', 'center', 'right'] as const)[place % 3] ?? 'left',
      baseline: (['top', 'middle', 'bottom'] as const)[Math.floor(place / 3)] ?? 'top',
      width: record.number(41),
      spacing: record.number(44, 1),
    });
  }

  private text(
    [x, y]: readonly [number, number],
    text: Pick<DrawingText, 'rotation' | 'stretch' | 'lines' | 'align' | 'baseline' | 'width' | 'spacing'>,
  ): void {
    const [a, b, c, d] = this.matrix;
    const along = Math.hypot(a, b);
    const [placedX, placedY] = this.place(x, y);
    const [dx, dy] = [Math.cos(text.rotation), Math.sin(text.rotation)];
    this.builder.addText({
      ...text,
      x: placedX,
      y: placedY,
      height: this.record.number(40) * Math.hypot(c, d),
      width: text.width * along,
      stretch: text.stretch * (along / (Math.hypot(c, d) || 1)),
      rotation: Math.atan2(b * dx + d * dy, a * dx + c * dy),
      color: this.color,
      layer: this.layer,
      entity: this.around.entity,
    });
  }

  /** A line in the entity's line type. */
  private stroke(path: readonly number[]): void {
    for (const piece of this.dashed(path)) this.strokeSolid(piece);
  }

  private dashed(path: readonly number[]): Path[] {
    const dashes = this.tables.lineTypes.get(this.lineType) ?? [];
    const scale = this.record.number(48, 1) * Number(this.tables.header.get('$LTSCALE') ?? 1);
    return cut(
      path,
      dashes.map((length) => length * scale),
      0,
    );
  }

  private strokeSolid(path: readonly number[]): void {
    const { entity } = this.around;
    let [fromX, fromY] = this.place(path[0] ?? 0, path[1] ?? 0);
    for (let index = 2; index < path.length; index += 2) {
      const [x, y] = this.place(path[index] ?? 0, path[index + 1] ?? 0);
      this.builder.addLine(entity, this.layer, this.color, fromX, fromY, x, y);
      [fromX, fromY] = [x, y];
    }
  }

  private triangle(x1: number, y1: number, x2: number, y2: number, x3: number, y3: number): void {
    const { builder, around, layer, color } = this;
    builder.addTriangle(around.entity, layer, color, this.place(x1, y1), this.place(x2, y2), this.place(x3, y3));
  }

  private drawPoint(): void {
    this.builder.addDot(this.around.entity, this.layer, this.color, ...this.place(...this.record.point()));
  }

  private place(x: number, y: number): [number, number] {
    const [a, b, c, d, e, f] = this.matrix;
    return [a * x + c * y + e, b * x + d * y + f];
  }
}

function insertionMatrix(record: DxfRecord, [baseX, baseY]: readonly [number, number], dx: number, dy: number): Matrix {
  const [x, y] = record.point();
  const angle = record.number(50) * DEGREE;
  const [cos, sin] = [Math.cos(angle), Math.sin(angle)];
  const [scaleX, scaleY] = [record.number(41, 1), record.number(42, 1)];
  const turned: Matrix = [cos, sin, -sin, cos, x + dx * cos - dy * sin, y + dx * sin + dy * cos];
  return multiply(turned, [scaleX, 0, 0, scaleY, -baseX * scaleX, -baseY * scaleY]);
}

/** First the second, then the first. */
function multiply([a, b, c, d, e, f]: Matrix, [a2, b2, c2, d2, e2, f2]: Matrix): Matrix {
  return [a * a2 + c * b2, b * a2 + d * b2, a * c2 + c * d2, b * c2 + d * d2, a * e2 + c * f2 + e, b * e2 + d * f2 + f];
}

/** The parts of a path that a dash pattern shows, beginning so far into the pattern. */
function cut(path: readonly number[], dashes: readonly number[], phase: number): Path[] {
  const period = dashes.reduce((sum, dash) => sum + Math.abs(dash), 0);
  let total = 0;
  for (let index = 2; index < path.length; index += 2) {
    total += Math.hypot((path[index] ?? 0) - (path[index - 2] ?? 0), (path[index + 1] ?? 0) - (path[index - 1] ?? 0));
  }
  if (dashes.length < 2 || period <= 0 || (total / period) * dashes.length > MAXIMUM_DASHES) return [[...path]];

  const pieces: Path[] = [];
  let number = 0;
  let left = ((phase % period) + period) % period;
  while (left >= Math.abs(dashes[number] ?? 0)) {
    left -= Math.abs(dashes[number] ?? 0);
    number = (number + 1) % dashes.length;
  }
  left = Math.abs(dashes[number] ?? 0) - left;
  let [x = 0, y = 0] = path;
  let piece: Path | undefined = (dashes[number] ?? 0) >= 0 ? [x, y] : undefined;
  for (let index = 2; index < path.length; index += 2) {
    const [toX = 0, toY = 0] = path.slice(index, index + 2);
    let length = Math.hypot(toX - x, toY - y);
    while (length > left) {
      [x, y] = [x + ((toX - x) * left) / length, y + ((toY - y) * left) / length];
      length -= left;
      if (piece) pieces.push([...piece, x, y]);
      number = (number + 1) % dashes.length;
      const dash = dashes[number] ?? 0;
      // A dot is a dash too short to measure.
      left = Math.abs(dash) || period / 200;
      piece = dash >= 0 ? [x, y] : undefined;
    }
    left -= length;
    [x, y] = [toX, toY];
    piece?.push(x, y);
  }
  if (piece && piece.length >= 4) pieces.push(piece);
  return pieces;
}

function interleave(first: readonly number[], second: readonly number[]): Path {
  return first.flatMap((value, index) => [value, second[index] ?? 0]);
}

function areaOf(loop: Path): number {
  let area = 0;
  for (let index = 0; index < loop.length; index += 2) {
    const next = (index + 2) % loop.length;
    area += (loop[index] ?? 0) * (loop[next + 1] ?? 0) - (loop[next] ?? 0) * (loop[index + 1] ?? 0);
  }
  return area / 2;
}

function contains(loop: Path, x: number, y: number): boolean {
  let isInside = false;
  for (let index = 0; index < loop.length; index += 2) {
    const next = (index + 2) % loop.length;
    const [x1 = 0, y1 = 0, x2 = 0, y2 = 0] = [loop[index], loop[index + 1], loop[next], loop[next + 1]];
    if (y1 > y !== y2 > y && x < x1 + ((y - y1) / (y2 - y1)) * (x2 - x1)) isInside = !isInside;
  }
  return isInside;
}

/** Roughly where a text ends: enough to find it with the pointer and to fit the drawing. */
function textCorners({
  x,
  y,
  height,
  rotation,
  stretch,
  lines,
  align,
  baseline,
  width,
}: DrawingText): [number, number][] {
  // Chinese characters are as wide as they are high, others about half of that.
  const widthOf = (line: string) => [...line].reduce((sum, character) => sum + (character > '\u2e7f' ? 1.4 : 0.8), 0);
  const longest = Math.max(...lines.map(widthOf)) * height * stretch;
  const across = width > 0 ? Math.min(width, longest) : longest;
  const high = height * (1 + 1.7 * (Math.max(lines.length, width > 0 ? Math.ceil(longest / width) : 1) - 1));
  const left = align === 'left' ? 0 : align === 'center' ? -across / 2 : -across;
  const bottom = baseline === 'top' ? -high : baseline === 'middle' ? -high / 2 : 0;
  const [cos, sin] = [Math.cos(rotation), Math.sin(rotation)];
  const corner = (dx: number, dy: number): [number, number] => [x + dx * cos - dy * sin, y + dx * sin + dy * cos];
  return [
    corner(left, bottom),
    corner(left + across, bottom),
    corner(left, bottom + high),
    corner(left + across, bottom + high),
  ];
}

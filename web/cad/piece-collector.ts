import type { DrawingLayer, DrawingModel, DrawingText, Box as FixedBox, Place } from './drawing-model.ts';
import type { DxfTables } from './dxf/dxf-document.ts';
import { PieceList } from './piece-list.ts';
import { withGrounds } from './white-texts.ts';

type Box = { -readonly [Side in keyof FixedBox]: number };

export type Point = readonly [number, number];

const MAXIMUM_PIECES = 12_000_000;
/** In metres. What lies farther away than this can't be a place. */
const FARTHEST = 1e8;

/** Everything drawn on one layer within the same insertions, with the same opacity. */
interface Lists extends Place {
  readonly dots: PieceList;
  readonly lines: PieceList;
  readonly triangles: PieceList;
  box: Box | undefined;
}

/** The entity that a piece belongs to, and how and where it is drawn. No colour means the colour of the sheet. */
export interface Ink {
  readonly entity: number;
  readonly type: string;
  readonly order: number;
  readonly color: number | undefined;
  readonly lists: Lists;
}

/** Collects the points, lines, triangles and texts of a drawing in drawing order, and builds the model from them. */
export class PieceCollector {
  private origin: [number, number] | undefined;
  private readonly handles: string[] = [];
  private readonly entityLayers: number[] = [];
  /** How many records were drawn before each entity. */
  private readonly depths: number[] = [];
  /** By the name in capitals. */
  private readonly layerNumbers = new Map<string, number>();
  private readonly layerNames: string[] = [];
  private readonly lists = new Map<string, Lists>();
  private readonly texts: DrawingText[] = [];
  /** The entities with missing parts, by the type of the part. One entity may lack several. */
  private readonly missing = new Map<string, Set<number>>();
  private pieces = 0;
  private depth = 0;
  private farthest = FARTHEST;

  /** Sets how many units of the drawing are a metre. Without this, they are metres. */
  setScale(unitsPerMetre: number): void {
    this.farthest = FARTHEST * unitsPerMetre;
  }

  /** Counts an entity of the drawing and returns its number. */
  addEntity(handle: string, layer: string): number {
    this.handles.push(handle);
    this.depths.push(this.depth);
    return this.entityLayers.push(this.layerNumber(layer)) - 1;
  }

  layerNumber(name: string): number {
    const key = name.toUpperCase();
    const known = this.layerNumbers.get(key);
    if (known !== undefined) return known;
    const number = this.layerNames.push(name) - 1;
    this.layerNumbers.set(key, number);
    return number;
  }

  listsOf(layer: number, within: readonly number[], opacity = 1): Lists {
    const key = [opacity, layer, ...within].join();
    const known = this.lists.get(key);
    if (known) return known;
    const place = { layer, within, opacity };
    const made = {
      ...place,
      dots: new PieceList(place, 1),
      lines: new PieceList(place, 2),
      triangles: new PieceList(place, 3),
      box: undefined,
    };
    this.lists.set(key, made);
    return made;
  }

  /** Whatever is drawn next lies above everything before it. */
  nextOrder(): number {
    this.depth += 1;
    return this.depth;
  }

  addLine(ink: Ink, x1: number, y1: number, x2: number, y2: number): void {
    const origin = this.begin(ink, reach(x1, y1, x2, y2), x1, y1);
    if (!origin) return;
    const { lists, entity, order, color } = ink;
    const [x, y] = origin;
    extend(lists, x1 - x, y1 - y);
    extend(lists, x2 - x, y2 - y);
    lists.lines.add(entity, order, color, x1 - x, y1 - y, x2 - x, y2 - y);
  }

  /** Adds a line without ends. It doesn't count when the drawing is fitted to the view. */
  addEndlessLine(ink: Ink, x1: number, y1: number, x2: number, y2: number): void {
    const [x, y] = this.begin(ink, reach(x1, y1, x2, y2), x1, y1) ?? [];
    if (x === undefined || y === undefined) return;
    const { lists, entity, order, color } = ink;
    lists.lines.add(entity, order, color, x1 - x, y1 - y, x2 - x, y2 - y);
  }

  addTriangle(ink: Ink, [x1, y1]: Point, [x2, y2]: Point, [x3, y3]: Point): void {
    const origin = this.begin(ink, reach(x1, y1, x2, y2, x3, y3), x1, y1);
    if (!origin) return;
    const { lists, entity, order, color } = ink;
    const [x, y] = origin;
    extend(lists, x1 - x, y1 - y);
    extend(lists, x2 - x, y2 - y);
    extend(lists, x3 - x, y3 - y);
    lists.triangles.add(entity, order, color, x1 - x, y1 - y, x2 - x, y2 - y, x3 - x, y3 - y);
  }

  addDot(ink: Ink, x1: number, y1: number): void {
    const origin = this.begin(ink, reach(x1, y1), x1, y1);
    if (!origin) return;
    const { lists, entity, order, color } = ink;
    const [x, y] = origin;
    extend(lists, x1 - x, y1 - y);
    lists.dots.add(entity, order, color, x1 - x, y1 - y);
  }

  /**
   * Counts a piece and returns the origin that its coordinates are relative to. Returns nothing if it lies where nothing
   * can be.
   */
  private begin(
    { entity, type }: Pick<Ink, 'entity' | 'type'>,
    farthest: number,
    x: number,
    y: number,
  ): readonly [number, number] | undefined {
    if (!(farthest <= this.farthest)) {
      this.addMissing(entity, type);
      return undefined;
    }
    this.pieces += 1;
    if (this.pieces > MAXIMUM_PIECES) throw new Error('The drawing has more lines than can be shown.');
    this.origin ??= [x, y];
    return this.origin;
  }

  addText(text: Omit<DrawingText, 'box'>): void {
    const origin = this.begin(
      { entity: text.entity, type: 'TEXT' },
      reach(text.x, text.y, text.height),
      text.x,
      text.y,
    );
    if (!origin || text.height <= 0) return;
    const placed = { ...text, x: text.x - origin[0], y: text.y - origin[1] };
    const corners = textCorners(placed);
    const lists = this.listsOf(text.layer, text.within);
    for (const [x, y] of corners) extend(lists, x, y);
    const [across, up] = [corners.map(([x]) => x), corners.map(([, y]) => y)];
    const box = {
      left: Math.min(...across),
      right: Math.max(...across),
      bottom: Math.min(...up),
      top: Math.max(...up),
    };
    this.texts.push({ ...placed, box });
  }

  /** Records that part of an entity can't be shown. */
  addMissing(entity: number, type: string): void {
    const entities = this.missing.get(type) ?? new Set();
    this.missing.set(type, entities.add(entity));
  }

  /** Returns how many records farther up or down each entity lies than in the file, or nothing if all lie as there. */
  private shifts(sortHandles: ReadonlyMap<number, number>): Int32Array | undefined {
    if (sortHandles.size === 0) return undefined;
    const handles = this.handles.map((handle) => Number.parseInt(handle, 16));
    // The others are parts of blocks and paper sheets.
    if (!handles.some((handle) => sortHandles.has(handle))) return undefined;
    const places = handles.map((handle) => (sortHandles.get(handle) ?? handle) || Infinity);
    const upwards = [...places.keys()].sort((first, second) => (places[first] ?? 0) - (places[second] ?? 0));
    const shifts = new Int32Array(places.length);
    let depth = 0;
    for (const entity of upwards) {
      const former = this.depths[entity] ?? 0;
      shifts[entity] = depth - former;
      depth += (this.depths[entity + 1] ?? this.depth) - former;
    }
    return shifts;
  }

  finish({ layers, sortHandles }: DxfTables): DrawingModel {
    for (const { name } of layers.values()) this.layerNumber(name);
    const described = this.layerNames.map((name): DrawingLayer => {
      const layer = layers.get(name.toUpperCase());
      const { color = 0xffffff, isOn = true, isFrozen = false, isLocked = false } = layer ?? {};
      return { name, color, isOn, isFrozen, isLocked };
    });
    const shifts = this.shifts(sortHandles);
    const chunks = [...this.lists.values()].flatMap(({ triangles, lines, dots }) =>
      [triangles, lines, dots].flatMap((list) => list.finish(shifts)),
    );
    return {
      origin: this.origin ?? [0, 0],
      extents: [...this.lists.values()].flatMap(({ layer, within, box }) => (box ? { layer, within, box } : [])),
      missing: [...this.missing].map(([type, { size: count }]) => ({ type, count })),
      layers: described,
      handles: this.handles,
      entityLayers: Uint32Array.from(this.entityLayers),
      chunks,
      texts: withGrounds(this.texts, chunks),
      depth: this.depth,
    };
  }
}

/** Returns the largest of the coordinates, or no number if one of them is none. */
function reach(x1: number, y1: number, x2 = 0, y2 = 0, x3 = 0, y3 = 0): number {
  return Math.max(Math.abs(x1), Math.abs(y1), Math.abs(x2), Math.abs(y2), Math.abs(x3), Math.abs(y3));
}

function extend(lists: Lists, x: number, y: number): void {
  lists.box ??= { left: x, right: x, bottom: y, top: y };
  const { box } = lists;
  if (x < box.left) box.left = x;
  if (x > box.right) box.right = x;
  if (y < box.bottom) box.bottom = y;
  if (y > box.top) box.top = y;
}

/** Returns roughly the box of a text, which is enough to find it with the pointer and to fit the drawing. */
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
}: Omit<DrawingText, 'box'>): [number, number][] {
  // Chinese characters are about twice as wide as others.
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

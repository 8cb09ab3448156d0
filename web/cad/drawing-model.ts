/**
 * A drawing as it is shown: short lines, triangles, dots and texts, each with its layer and the entity it belongs to. All
 * coordinates are relative to `origin`, because drawings lie far from zero and the graphics card counts coarsely.
 */
export interface DrawingModel {
  readonly origin: readonly [number, number];
  /** Empty for a drawing that shows nothing. */
  readonly bounds: Box | undefined;
  readonly layers: DrawingLayer[];
  /** By the entity's number. */
  readonly handles: readonly string[];
  readonly entityLayers: Uint32Array;
  /** Four values an entity: left, bottom, right, top. */
  readonly boxes: Float32Array;
  /** By the layer's number: two points a line, three a triangle, one a dot. */
  readonly lines: readonly Pieces[];
  readonly triangles: readonly Pieces[];
  readonly dots: readonly Pieces[];
  readonly texts: readonly DrawingText[];
}

export interface Pieces {
  readonly points: Float32Array;
  /** Red, green, blue and 255 for every point. */
  readonly colors: Uint8Array;
  /** The entity of every piece; entities come in growing order. */
  readonly owners: Uint32Array;
}

export interface Box {
  readonly left: number;
  readonly bottom: number;
  readonly right: number;
  readonly top: number;
}

export interface DrawingLayer {
  readonly name: string;
  readonly color: number;
  isOn: boolean;
  isFrozen: boolean;
  readonly isLocked: boolean;
}

export interface DrawingText {
  readonly x: number;
  readonly y: number;
  /** Of a capital letter. */
  readonly height: number;
  readonly rotation: number;
  /** Width beside the font's own. */
  readonly stretch: number;
  readonly lines: readonly string[];
  readonly align: 'left' | 'center' | 'right';
  readonly baseline: 'alphabetic' | 'top' | 'middle' | 'bottom';
  /** Where longer lines are broken; 0 for never. */
  readonly width: number;
  /** Between two baselines, beside the usual. */
  readonly spacing: number;
  readonly color: number;
  readonly layer: number;
  readonly entity: number;
}

export function isVisible({ isOn, isFrozen }: Pick<DrawingLayer, 'isOn' | 'isFrozen'>): boolean {
  return isOn && !isFrozen;
}

export function cssColor(color: number): string {
  return `#${color.toString(16).padStart(6, '0').toUpperCase()}`;
}

/** The entities that show something at the point, nearest first, then the one drawn last. */
export function entitiesAt(model: DrawingModel, x: number, y: number, tolerance: number): number[] {
  const found = new Map<number, number>();
  const around = { left: x - tolerance, right: x + tolerance, bottom: y - tolerance, top: y + tolerance };
  const isNear = entityFilter(model, around);
  const keep = (entity: number, distance: number) => {
    if (distance <= tolerance) found.set(entity, Math.min(distance, found.get(entity) ?? distance));
  };
  for (const [layer, { points, owners }] of model.lines.entries()) {
    if (!isShown(model, layer)) continue;
    forPieces(owners, isNear, (piece, entity) => {
      const [x1 = 0, y1 = 0, x2 = 0, y2 = 0] = points.subarray(piece * 4, piece * 4 + 4);
      keep(entity, distanceToLine(x, y, x1, y1, x2, y2));
    });
  }
  for (const [layer, { points, owners }] of model.triangles.entries()) {
    if (!isShown(model, layer)) continue;
    // A filled area lies under the lines on it.
    forPieces(owners, isNear, (piece, entity) => {
      if (isInTriangle(x, y, points.subarray(piece * 6, piece * 6 + 6))) keep(entity, tolerance);
    });
  }
  for (const [layer, { points, owners }] of model.dots.entries()) {
    if (!isShown(model, layer)) continue;
    forPieces(owners, isNear, (piece, entity) => {
      keep(entity, Math.hypot(x - (points[piece * 2] ?? 0), y - (points[piece * 2 + 1] ?? 0)));
    });
  }
  for (const { entity, layer } of model.texts) if (isShown(model, layer) && isNear(entity)) keep(entity, tolerance / 2);
  return [...found].sort(([first, near], [second, far]) => near - far || second - first).map(([entity]) => entity);
}

/** The entities that lie in the box or cross its edge. */
export function entitiesIn(model: DrawingModel, box: Box): number[] {
  const found = new Set<number>();
  const isNear = entityFilter(model, box);
  const [left, bottom, right, top] = [box.left, box.bottom, box.right, box.top];
  for (const [layer, { points, owners }] of model.lines.entries()) {
    if (!isShown(model, layer)) continue;
    forPieces(owners, isNear, (piece, entity) => {
      if (found.has(entity)) return;
      const [x1 = 0, y1 = 0, x2 = 0, y2 = 0] = points.subarray(piece * 4, piece * 4 + 4);
      if (crossesBox(x1, y1, x2, y2, left, bottom, right, top)) found.add(entity);
    });
  }
  for (const kind of [model.triangles, model.dots]) {
    const size = kind === model.dots ? 2 : 6;
    for (const [layer, { points, owners }] of kind.entries()) {
      if (!isShown(model, layer)) continue;
      forPieces(owners, isNear, (piece, entity) => {
        const corners = points.subarray(piece * size, (piece + 1) * size);
        for (let index = 0; index < size && !found.has(entity); index += 2) {
          const next = (index + 2) % size;
          const [x1 = 0, y1 = 0, x2 = 0, y2 = 0] = [
            corners[index],
            corners[index + 1],
            corners[next],
            corners[next + 1],
          ];
          if (crossesBox(x1, y1, x2, y2, left, bottom, right, top)) found.add(entity);
        }
        if (size === 6 && isInTriangle(left, bottom, corners)) found.add(entity);
      });
    }
  }
  for (const { entity, layer } of model.texts) if (isShown(model, layer) && isNear(entity)) found.add(entity);
  return [...found].sort((first, second) => first - second);
}

function isShown({ layers }: DrawingModel, layer: number): boolean {
  const found = layers[layer];
  return found !== undefined && isVisible(found);
}

/** Whether an entity's box touches the other one: most entities are ruled out without a look at their lines. */
function entityFilter({ boxes }: DrawingModel, { left, bottom, right, top }: Box): (entity: number) => boolean {
  return (entity) => {
    const first = entity * 4;
    return (
      (boxes[first] ?? 0) <= right &&
      (boxes[first + 2] ?? 0) >= left &&
      (boxes[first + 1] ?? 0) <= top &&
      (boxes[first + 3] ?? 0) >= bottom
    );
  };
}

function forPieces(
  owners: Uint32Array,
  isNear: (entity: number) => boolean,
  visit: (piece: number, entity: number) => void,
): void {
  let entity = -1;
  let isWanted = false;
  for (let piece = 0; piece < owners.length; piece += 1) {
    const owner = owners[piece] ?? 0;
    if (owner !== entity) {
      entity = owner;
      isWanted = isNear(owner);
    }
    if (isWanted) visit(piece, owner);
  }
}

function distanceToLine(x: number, y: number, x1: number, y1: number, x2: number, y2: number): number {
  const length = (x2 - x1) ** 2 + (y2 - y1) ** 2;
  const along = length === 0 ? 0 : ((x - x1) * (x2 - x1) + (y - y1) * (y2 - y1)) / length;
  const share = Math.min(1, Math.max(0, along));
  return Math.hypot(x - x1 - share * (x2 - x1), y - y1 - share * (y2 - y1));
}

function isInTriangle(x: number, y: number, corners: Float32Array): boolean {
  const [x1 = 0, y1 = 0, x2 = 0, y2 = 0, x3 = 0, y3 = 0] = corners;
  const first = (x - x2) * (y1 - y2) - (x1 - x2) * (y - y2);
  const second = (x - x3) * (y2 - y3) - (x2 - x3) * (y - y3);
  const third = (x - x1) * (y3 - y1) - (x3 - x1) * (y - y1);
  const signs = [first, second, third];
  return !(signs.some((sign) => sign < 0) && signs.some((sign) => sign > 0));
}

/** Clips the line against the four edges; what is left of it lies in the box. */
function crossesBox(
  x1: number,
  y1: number,
  x2: number,
  y2: number,
  left: number,
  bottom: number,
  right: number,
  top: number,
): boolean {
  let from = 0;
  let to = 1;
  const [dx, dy] = [x2 - x1, y2 - y1];
  for (const [slope, room] of [
    [-dx, x1 - left],
    [dx, right - x1],
    [-dy, y1 - bottom],
    [dy, top - y1],
  ] as const) {
    if (slope === 0) {
      if (room < 0) return false;
    } else if (slope < 0) from = Math.max(from, room / slope);
    else to = Math.min(to, room / slope);
  }
  return from <= to;
}

/**
 * A drawing in the form in which it is shown: short lines, triangles, dots and texts, each with its layer and entity.
 * Coordinates are relative to `origin`, because drawings usually lie far from zero.
 */
export interface DrawingModel {
  readonly origin: readonly [number, number];
  /** The box around everything in each place, without endless lines. */
  readonly extents: readonly (Place & { readonly box: Box })[];
  /** How many entities of each type can't be shown. */
  readonly missing: readonly { readonly type: string; readonly count: number }[];
  readonly layers: DrawingLayer[];
  /** By the entity's number. */
  readonly handles: readonly string[];
  readonly entityLayers: Uint32Array;
  readonly chunks: readonly Chunk[];
  readonly texts: readonly DrawingText[];
  /** How many records were drawn, each above the one before. */
  readonly depth: number;
}

/** The layers that must be visible for something to be shown. */
export interface Place {
  readonly layer: number;
  /** The layers of the insertions around it. If one of these is frozen, everything in the insertion is hidden. */
  readonly within: readonly number[];
}

/** Pieces of one kind that lie close together, so that they can be skipped as a whole when they are out of view. */
export interface Chunk extends Place {
  /** Corners of each piece: one for a dot, two for a line, three for a triangle. */
  readonly corners: 1 | 2 | 3;
  /** How much its areas hide of what lies below them: everything at 1, and nothing at 0. Lines and dots hide everything. */
  readonly opacity: number;
  readonly box: Box;
  readonly points: Float64Array;
  /** Red, green, blue and 255 for each piece. All 0 means the colour of the sheet. */
  readonly colors: Uint32Array;
  /** The entity of each piece. */
  readonly owners: Uint32Array;
  /** The drawing order of each piece. Later ones lie above earlier ones. */
  readonly orders: Uint32Array;
  /**
   * Coarsest first. The first `count` pieces look like all of them as long as details smaller than `cell` can't be
   * seen.
   */
  readonly details: readonly { readonly cell: number; readonly count: number }[];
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

export interface DrawingText extends Place {
  readonly x: number;
  readonly y: number;
  /** The height of a capital letter. */
  readonly height: number;
  readonly rotation: number;
  /** The letters' width relative to the font's own. */
  readonly stretch: number;
  readonly lines: readonly string[];
  readonly align: 'left' | 'center' | 'right';
  readonly baseline: 'alphabetic' | 'top' | 'middle' | 'bottom';
  /** The width at which lines are wrapped or which the text must fill, or 0 for neither. */
  readonly width: number;
  /** How the text is made to fill its width: by stretching the letters, or by scaling them as a whole. */
  readonly fit?: 'width' | 'size' | undefined;
  /** The distance between two baselines, relative to the usual one. */
  readonly spacing: number;
  readonly color: number;
  readonly entity: number;
  readonly box: Box;
  /** What lies below a white text. */
  readonly grounds?: readonly Ground[];
}

/** A point and the areas there, the highest first. */
export interface Ground {
  readonly x: number;
  readonly y: number;
  readonly areas: (Place & { readonly order: number; readonly isDark: boolean })[];
}

export function isVisible({ isOn, isFrozen }: Pick<DrawingLayer, 'isOn' | 'isFrozen'>): boolean {
  return isOn && !isFrozen;
}

export function isShown({ layers }: Pick<DrawingModel, 'layers'>, { layer, within }: Place): boolean {
  const own = layers[layer];
  return own !== undefined && isVisible(own) && within.every((around) => layers[around]?.isFrozen !== true);
}

/** The box around everything visible, or around the whole drawing if every layer is hidden. */
export function boundsOf(model: Pick<DrawingModel, 'layers' | 'extents'>): Box | undefined {
  const shown = model.extents.filter((place) => isShown(model, place));
  const boxes = (shown.length > 0 ? shown : model.extents).map(({ box }) => box);
  return boxes.reduce<Box | undefined>((all, box) => (all ? around(all, box) : box), undefined);
}

function around(first: Box, second: Box): Box {
  return {
    left: Math.min(first.left, second.left),
    bottom: Math.min(first.bottom, second.bottom),
    right: Math.max(first.right, second.right),
    top: Math.max(first.top, second.top),
  };
}

export function cssColor(color: number): string {
  return `#${color.toString(16).padStart(6, '0').toUpperCase()}`;
}

export function touches(first: Box, second: Box): boolean {
  return (
    first.left <= second.right && first.right >= second.left && first.bottom <= second.top && first.top >= second.bottom
  );
}

/** Returns the entities at a point, the nearest first and, at equal distance, the one above the others. */
export function entitiesAt(model: DrawingModel, x: number, y: number, tolerance: number): number[] {
  const found = new Map<number, { distance: number; order: number }>();
  const around = { left: x - tolerance, right: x + tolerance, bottom: y - tolerance, top: y + tolerance };
  const keep = (entity: number, distance: number, order: number) => {
    const known = found.get(entity) ?? { distance: tolerance, order: 0 };
    if (distance < known.distance) found.set(entity, { distance, order });
    else if (distance === known.distance) found.set(entity, { distance, order: Math.max(order, known.order) });
  };
  for (const { corners, points, owners, orders, opacity } of chunksIn(model, around)) {
    for (const [piece, entity] of owners.entries()) {
      const at = piece * corners * 2;
      // Nobody means an area that can't be seen.
      const order = opacity > 0 ? (orders[piece] ?? 0) : 0;
      const [x1 = 0, y1 = 0] = [points[at], points[at + 1]];
      if (corners === 1) keep(entity, Math.hypot(x - x1, y - y1), order);
      else if (corners === 2) {
        keep(entity, distanceToLine(x, y, x1, y1, points[at + 2] ?? 0, points[at + 3] ?? 0), order);
        // Lines win over the filled area that they lie on.
      } else if (isInTriangle(x, y, points, at)) keep(entity, tolerance, order);
    }
  }
  for (const text of model.texts) {
    if (touches(text.box, around) && isShown(model, text)) keep(text.entity, tolerance / 2, text.entity);
  }
  return [...found]
    .sort(([, first], [, second]) => first.distance - second.distance || second.order - first.order)
    .map(([entity]) => entity);
}

/** Returns the entities that lie in the box or cross its edge. */
export function entitiesIn(model: DrawingModel, box: Box): number[] {
  const found = new Set<number>();
  const { left, right, bottom, top } = box;
  for (const { corners, points, owners } of chunksIn(model, box)) {
    for (const [piece, entity] of owners.entries()) {
      if (found.has(entity)) continue;
      const first = piece * corners * 2;
      const end = first + corners * 2;
      for (let at = first; at < end; at += 2) {
        const next = at + 2 < end ? at + 2 : first;
        const [x1 = 0, y1 = 0, x2 = 0, y2 = 0] = [points[at], points[at + 1], points[next], points[next + 1]];
        if (crossesBox(x1, y1, x2, y2, left, bottom, right, top)) found.add(entity);
      }
      if (corners === 3 && isInTriangle(left, bottom, points, first)) found.add(entity);
    }
  }
  for (const text of model.texts) if (touches(text.box, box) && isShown(model, text)) found.add(text.entity);
  return [...found].sort((first, second) => first - second);
}

function chunksIn(model: DrawingModel, box: Box): Chunk[] {
  return model.chunks.filter((chunk) => touches(chunk.box, box) && isShown(model, chunk));
}

function distanceToLine(x: number, y: number, x1: number, y1: number, x2: number, y2: number): number {
  const length = (x2 - x1) ** 2 + (y2 - y1) ** 2;
  const along = length === 0 ? 0 : ((x - x1) * (x2 - x1) + (y - y1) * (y2 - y1)) / length;
  const share = Math.min(1, Math.max(0, along));
  return Math.hypot(x - x1 - share * (x2 - x1), y - y1 - share * (y2 - y1));
}

export function isInTriangle(x: number, y: number, points: Float64Array, at: number): boolean {
  const [x1 = 0, y1 = 0, x2 = 0, y2 = 0] = [points[at], points[at + 1], points[at + 2], points[at + 3]];
  const [x3 = 0, y3 = 0] = [points[at + 4], points[at + 5]];
  const first = (x - x2) * (y1 - y2) - (x1 - x2) * (y - y2);
  const second = (x - x3) * (y2 - y3) - (x2 - x3) * (y - y3);
  const third = (x - x1) * (y3 - y1) - (x3 - x1) * (y - y1);
  const isLeft = first < 0 || second < 0 || third < 0;
  return !(isLeft && (first > 0 || second > 0 || third > 0));
}

/** Clips the line at the four edges. If anything is left, the line crosses the box. */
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

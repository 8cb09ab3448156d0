/**
 * A drawing as it is shown: short lines, triangles, dots and texts, each with its layer and the entity it belongs to. All
 * places are relative to `origin`, because drawings lie far from zero.
 */
export interface DrawingModel {
  readonly origin: readonly [number, number];
  /** How far the things in each place reach. Endless lines count for nothing. */
  readonly extents: readonly (Place & { readonly box: Box })[];
  /** How many entities of which types the screen can't show. */
  readonly missing: readonly { readonly type: string; readonly count: number }[];
  readonly layers: DrawingLayer[];
  /** By the entity's number. */
  readonly handles: readonly string[];
  readonly entityLayers: Uint32Array;
  readonly chunks: readonly Chunk[];
  readonly texts: readonly DrawingText[];
  /** How many records were drawn, one above the other. */
  readonly depth: number;
}

/** Which layers must be seen for a thing to be seen. */
export interface Place {
  readonly layer: number;
  /** Layers of the insertions that it lies in: frozen ones hide everything that they bring. */
  readonly within: readonly number[];
}

/** Pieces of one kind that lie near each other: what is out of view is left out by the chunk. */
export interface Chunk extends Place {
  /** Of a piece: one for a dot, two for a line, three for a triangle. */
  readonly corners: 1 | 2 | 3;
  readonly box: Box;
  readonly points: Float64Array;
  /** Red, green, blue and 255 for every piece; all 0 for the colour of the sheet. */
  readonly colors: Uint32Array;
  /** The entity of every piece. */
  readonly owners: Uint32Array;
  /** When every piece was drawn: later ones lie above earlier ones. */
  readonly orders: Uint32Array;
  /** Coarsest first: so many pieces, counted from the first, show all that can be told apart in cells of that size. */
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
  /** Of a capital letter. */
  readonly height: number;
  readonly rotation: number;
  /** Width beside the font's own. */
  readonly stretch: number;
  readonly lines: readonly string[];
  readonly align: 'left' | 'center' | 'right';
  readonly baseline: 'alphabetic' | 'top' | 'middle' | 'bottom';
  /** Where longer lines are broken, or what the text fills; 0 for neither. */
  readonly width: number;
  /** Whether the text is made as long as its width, by its letters' width alone or by their height as well. */
  readonly fit?: 'width' | 'size' | undefined;
  /** Between two baselines, beside the usual. */
  readonly spacing: number;
  readonly color: number;
  readonly entity: number;
  readonly box: Box;
}

export function isVisible({ isOn, isFrozen }: Pick<DrawingLayer, 'isOn' | 'isFrozen'>): boolean {
  return isOn && !isFrozen;
}

export function isShown({ layers }: Pick<DrawingModel, 'layers'>, { layer, within }: Place): boolean {
  const own = layers[layer];
  return own !== undefined && isVisible(own) && within.every((around) => layers[around]?.isFrozen !== true);
}

/** Around everything that can be seen, or around all of it when every layer is hidden. */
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

/** The entities that show something at the point, nearest first, then the one drawn last. */
export function entitiesAt(model: DrawingModel, x: number, y: number, tolerance: number): number[] {
  const found = new Map<number, number>();
  const around = { left: x - tolerance, right: x + tolerance, bottom: y - tolerance, top: y + tolerance };
  const keep = (entity: number, distance: number) => {
    if (distance <= tolerance) found.set(entity, Math.min(distance, found.get(entity) ?? distance));
  };
  for (const { corners, points, owners } of chunksIn(model, around)) {
    for (const [piece, entity] of owners.entries()) {
      const at = piece * corners * 2;
      const [x1 = 0, y1 = 0] = [points[at], points[at + 1]];
      if (corners === 1) keep(entity, Math.hypot(x - x1, y - y1));
      else if (corners === 2) keep(entity, distanceToLine(x, y, x1, y1, points[at + 2] ?? 0, points[at + 3] ?? 0));
      // A filled area lies under the lines on it.
      else if (isInTriangle(x, y, points, at)) keep(entity, tolerance);
    }
  }
  for (const text of model.texts) {
    if (touches(text.box, around) && isShown(model, text)) keep(text.entity, tolerance / 2);
  }
  return [...found].sort(([first, near], [second, far]) => near - far || second - first).map(([entity]) => entity);
}

/** The entities that lie in the box or cross its edge. */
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

function isInTriangle(x: number, y: number, points: Float64Array, at: number): boolean {
  const [x1 = 0, y1 = 0, x2 = 0, y2 = 0] = [points[at], points[at + 1], points[at + 2], points[at + 3]];
  const [x3 = 0, y3 = 0] = [points[at + 4], points[at + 5]];
  const first = (x - x2) * (y1 - y2) - (x1 - x2) * (y - y2);
  const second = (x - x3) * (y2 - y3) - (x2 - x3) * (y - y3);
  const third = (x - x1) * (y3 - y1) - (x3 - x1) * (y - y1);
  const isLeft = first < 0 || second < 0 || third < 0;
  return !(isLeft && (first > 0 || second > 0 || third > 0));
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

import {
  type Chunk,
  type DrawingModel,
  type DrawingText,
  type Ground,
  isInTriangle,
  isShown,
} from './drawing-model.ts';

/**
 * White texts are shown in white if the areas below their middle are dark. Elsewhere, they would vanish. The areas are
 * found while the drawing is read, because that takes a while, and any of their layers may be hidden later.
 */

export function isWhite(model: DrawingModel, { grounds }: DrawingText): boolean {
  return grounds?.every(({ areas }) => areas.find((area) => isShown(model, area))?.isDark) ?? false;
}

export function withGrounds(texts: readonly DrawingText[], chunks: readonly Chunk[]): DrawingText[] {
  const complete = texts.map((text) => (text.color === 0xffffff ? { ...text, grounds: groundsOf(text) } : text));
  // From left to right, so that only those between the ends of an area are compared with it.
  const grounds = complete.flatMap((text) => text.grounds ?? []).sort((first, second) => first.x - second.x);
  const [across, up] = [Float64Array.from(grounds, ({ x }) => x), Float64Array.from(grounds, ({ y }) => y)];
  const areas = grounds.length === 0 ? [] : chunks.filter(({ corners, opacity }) => corners === 3 && opacity > 0.5);
  for (const { points, colors, orders, opacity, layer, within } of areas) {
    for (const [piece, order] of orders.entries()) {
      const at = 6 * piece;
      const [x1 = 0, y1 = 0, x2 = 0, y2 = 0, x3 = 0, y3 = 0] = points.subarray(at, at + 6);
      const [bottom, top] = [Math.min(y1, y2, y3), Math.max(y1, y2, y3)];
      const end = countBelow(across, Math.max(x1, x2, x3));
      for (let index = countBelow(across, Math.min(x1, x2, x3)); index < end; index += 1) {
        const [x = 0, y = 0] = [across[index], up[index]];
        if (y < bottom || y > top || !isInTriangle(x, y, points, at)) continue;
        grounds[index]?.areas.push({ layer, within, order, isDark: isDark(colors[piece] ?? 0, opacity) });
      }
    }
  }
  for (const ground of grounds) ground.areas.sort((first, second) => second.order - first.order);
  return complete;
}

/** Two opposite corners of the letter in the middle lie beside a line that runs along or across the text. */
function groundsOf({ box, height, rotation }: DrawingText): Ground[] {
  const [x, y] = [(box.left + box.right) / 2, (box.bottom + box.top) / 2];
  const [dx, dy] = [0.4 * height * Math.cos(rotation), 0.4 * height * Math.sin(rotation)];
  return [1, -1].map((side) => ({ x: x + side * (dx - dy), y: y + side * (dx + dy), areas: [] }));
}

/** Returns how many of the sorted values are smaller than the limit. */
function countBelow(values: Float64Array, limit: number): number {
  let [low, high] = [0, values.length];
  while (low < high) {
    const middle = (low + high) >> 1;
    if ((values[middle] ?? 0) < limit) low = middle + 1;
    else high = middle;
  }
  return low;
}

function isDark(color: number, opacity: number): boolean {
  const brightness = 0.2126 * (color & 0xff) + 0.7152 * ((color >> 8) & 0xff) + 0.0722 * ((color >> 16) & 0xff);
  // White shapes are shown in black, but those without a colour look like the sheet.
  return color !== 0 && (opacity * (255 - brightness) > 127 || brightness > 254.5);
}

import type { Path } from './curves.ts';

/** A line with more dashes than this looks grey from afar and is slow from nearby. */
const MAXIMUM_DASHES = 2_000;

/**
 * Returns the visible parts of a path with a dash pattern. `phase` is where in the pattern the path begins. A dot is a
 * single point.
 */
export function dashedPath(path: readonly number[], dashes: readonly number[], phase: number): Path[] {
  const period = dashes.reduce((sum, dash) => sum + Math.abs(dash), 0);
  let total = 0;
  for (let index = 2; index < path.length; index += 2) {
    total += Math.hypot((path[index] ?? 0) - (path[index - 2] ?? 0), (path[index + 1] ?? 0) - (path[index - 1] ?? 0));
  }
  if (dashes.length < 2 || period <= 0 || (total / period) * dashes.length > MAXIMUM_DASHES) return [[...path]];

  const pieces: Path[] = [];
  let number = 0;
  let left = ((phase % period) + period) % period;
  while (left > 0 && left >= Math.abs(dashes[number] ?? 0)) {
    left -= Math.abs(dashes[number] ?? 0);
    number = (number + 1) % dashes.length;
  }
  left = Math.abs(dashes[number] ?? 0) - left;
  let [x = 0, y = 0] = path;
  let piece: Path | undefined;
  const begin = () => {
    const dash = dashes[number] ?? 0;
    if (dash === 0) pieces.push([x, y]);
    piece = dash > 0 ? [x, y] : undefined;
  };
  begin();
  for (let index = 2; index < path.length; index += 2) {
    const [toX = 0, toY = 0] = path.slice(index, index + 2);
    let length = Math.hypot(toX - x, toY - y);
    while (length > left) {
      [x, y] = [x + ((toX - x) * left) / length, y + ((toY - y) * left) / length];
      length -= left;
      if (piece) pieces.push([...piece, x, y]);
      number = (number + 1) % dashes.length;
      left = Math.abs(dashes[number] ?? 0);
      begin();
    }
    left -= length;
    [x, y] = [toX, toY];
    piece?.push(x, y);
  }
  if (piece && piece.length >= 4) pieces.push(piece);
  return pieces;
}

/** Turns curves into short straight lines, as flat lists of coordinates: x, y, x, y, … */

export type Path = number[];

/** Steps in a full circle. Its corners become visible only when it fills the screen several times over. */
const STEPS = 96;
const LEAST_STEPS = 4;

/** An arc between two angles in radians, counter-clockwise if they grow. */
export function arc(cx: number, cy: number, radius: number, from: number, to: number): Path {
  return ellipse(cx, cy, [radius, 0], 1, from, to);
}

/** An ellipse, given by its longer half-axis and the length of the shorter one relative to it. */
export function ellipse(
  cx: number,
  cy: number,
  [ax, ay]: readonly [number, number],
  ratio: number,
  from: number,
  to: number,
): Path {
  const steps = Math.max(LEAST_STEPS, Math.ceil((Math.abs(to - from) / (2 * Math.PI)) * STEPS));
  const path: Path = [];
  for (let step = 0; step <= steps; step += 1) {
    const angle = from + ((to - from) * step) / steps;
    const along = Math.cos(angle);
    const across = Math.sin(angle) * ratio;
    path.push(cx + along * ax - across * ay, cy + along * ay + across * ax);
  }
  return path;
}

/** Returns the end of the sweep that starts at `from`. It is always in the positive direction and never empty. */
export function sweepEnd(from: number, to: number): number {
  const turn = 2 * Math.PI;
  const end = from + ((((to - from) % turn) + turn) % turn);
  return end - from < 1e-9 ? from + turn : end;
}

/** A polyline whose segments may be arcs. A bulge is the tangent of a quarter of the arc's angle. */
export function bulgedPath(points: readonly number[], bulges: readonly number[], isClosed: boolean): Path {
  const count = points.length / 2;
  const path: Path = [];
  const at = (index: number) => points[index] ?? 0;
  for (let index = 0; index < count; index += 1) {
    const x = at(2 * index);
    const y = at(2 * index + 1);
    path.push(x, y);
    const isLast = index === count - 1;
    const bulge = bulges[index] ?? 0;
    if (bulge === 0 || (isLast && !isClosed)) continue;
    const next = isLast ? 0 : index + 1;
    path.push(...bulgeBetween(x, y, at(2 * next), at(2 * next + 1), bulge));
  }
  if (isClosed && count > 1) path.push(at(0), at(1));
  return path;
}

/** Returns the inner points of the arc between two points. */
function bulgeBetween(x1: number, y1: number, x2: number, y2: number, bulge: number): Path {
  const angle = 4 * Math.atan(bulge);
  const chord = Math.hypot(x2 - x1, y2 - y1);
  if (chord === 0) return [];
  // The centre lies on the chord's perpendicular bisector.
  const distance = (chord / 2) * ((1 - bulge * bulge) / (2 * bulge));
  const cx = (x1 + x2) / 2 - ((y2 - y1) / chord) * distance;
  const cy = (y1 + y2) / 2 + ((x2 - x1) / chord) * distance;
  const start = Math.atan2(y1 - cy, x1 - cx);
  return arc(cx, cy, Math.hypot(x1 - cx, y1 - cy), start, start + angle).slice(2, -2);
}

/** A rational B-spline, given by its control points. */
export function spline(
  controls: readonly number[],
  knots: readonly number[],
  degree: number,
  weights: readonly number[],
): Path {
  const count = controls.length / 2;
  if (count < 2 || degree < 1 || knots.length < count + degree + 1) return [...controls];
  const first = knots[degree] ?? 0;
  const last = knots[count] ?? 0;
  const steps = Math.min(2_000, Math.max(16, (count - degree) * 12));
  const path: Path = [];
  for (let step = 0; step <= steps; step += 1) {
    const at = first + ((last - first) * step) / steps;
    path.push(...splinePoint(controls, knots, degree, weights, at));
  }
  return path;
}

/** De Boor's algorithm, in homogeneous coordinates. */
function splinePoint(
  controls: readonly number[],
  knots: readonly number[],
  degree: number,
  weights: readonly number[],
  at: number,
): [number, number] {
  const count = controls.length / 2;
  const knot = (index: number) => knots[index] ?? 0;
  let span = degree;
  while (span < count - 1 && at >= knot(span + 1)) span += 1;
  const points = Array.from({ length: degree + 1 }, (_, offset) => {
    const index = span - degree + offset;
    const weight = weights[index] ?? 1;
    return [(controls[2 * index] ?? 0) * weight, (controls[2 * index + 1] ?? 0) * weight, weight];
  });
  for (let level = 1; level <= degree; level += 1) {
    for (let offset = degree; offset >= level; offset -= 1) {
      const index = span - degree + offset;
      const width = knot(index + degree - level + 1) - knot(index);
      const share = width === 0 ? 0 : (at - knot(index)) / width;
      const lower = points[offset - 1] as number[];
      points[offset] = (points[offset] as number[]).map(
        (value, axis) => (1 - share) * (lower[axis] ?? 0) + share * value,
      );
    }
  }
  const [x = 0, y = 0, weight = 1] = points[degree] ?? [];
  return [x / weight, y / weight];
}

/** A smooth curve through all the points, for splines that are stored without control points. */
export function curveThrough(points: readonly number[]): Path {
  const count = points.length / 2;
  if (count < 3) return [...points];
  const at = (index: number, axis: 0 | 1) => points[2 * Math.min(count - 1, Math.max(0, index)) + axis] ?? 0;
  const path: Path = [];
  const steps = 12;
  for (let index = 0; index < count - 1; index += 1) {
    for (let step = 0; step < steps; step += 1) {
      const t = step / steps;
      for (const axis of [0, 1] as const) {
        const [before, from, to, after] = [-1, 0, 1, 2].map((offset) => at(index + offset, axis)) as Four;
        const bend = 2 * before - 5 * from + 4 * to - after;
        path.push(0.5 * (2 * from + (to - before) * t + bend * t * t + (3 * from - before - 3 * to + after) * t ** 3));
      }
    }
  }
  path.push(at(count - 1, 0), at(count - 1, 1));
  return path;
}

type Four = [number, number, number, number];

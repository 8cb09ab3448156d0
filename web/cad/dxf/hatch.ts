import { arc, bulgedPath, ellipse, type Path, spline, sweepEnd } from './curves.ts';
import type { DxfRecord } from './dxf-document.ts';

/** A filled area: its edges, and either a solid fill or the lines of a pattern. */
interface Hatch {
  loops: Path[];
  isSolid: boolean;
  pattern: PatternLine[];
}

interface PatternLine {
  angle: number;
  base: [number, number];
  /** The distance from one line of the pattern to the next. */
  offset: [number, number];
  dashes: number[];
}

/** With more lines than this, the area just looks grey. */
const MAXIMUM_LINES = 4_000;

/**
 * Reads the members of a hatch in order. It is the only entity in which the meaning of a member depends on its
 * position.
 */
class Members {
  private readonly record: DxfRecord;
  private position = 0;

  constructor(record: DxfRecord) {
    this.record = record;
  }

  /** Moves past the next member with this code and returns its number. */
  take(code: number): number {
    const found = this.record.codes.indexOf(code, this.position);
    if (found < 0) return 0;
    this.position = found + 1;
    return Number(this.record.values[found]);
  }

  /** Returns the number of the very next member if it has this code. */
  takeNext(code: number, missing = 0): number {
    return this.record.codes[this.position] === code ? this.take(code) : missing;
  }

  takePoint(code: number): [number, number] {
    return [this.take(code), this.take(code + 10)];
  }
}

export function readHatch(record: DxfRecord): Hatch {
  const members = new Members(record);
  const isSolid = members.take(70) === 1;
  const loops = Array.from({ length: members.take(91) }, () => readLoop(members));
  members.take(75);
  const count = isSolid ? 0 : members.take(78);
  const pattern = Array.from({ length: count }, () => ({
    angle: (members.take(53) * Math.PI) / 180,
    base: [members.take(43), members.take(44)] as [number, number],
    offset: [members.take(45), members.take(46)] as [number, number],
    dashes: Array.from({ length: members.take(79) }, () => members.take(49)),
  }));
  return { loops: loops.filter((loop) => loop.length >= 6), isSolid, pattern };
}

function readLoop(members: Members): Path {
  const isPolyline = (members.take(92) & 2) !== 0;
  if (isPolyline) {
    const hasBulges = members.take(72) === 1;
    members.take(73);
    const points: number[] = [];
    const bulges: number[] = [];
    for (let count = members.take(93); count > 0; count -= 1) {
      points.push(...members.takePoint(10));
      bulges.push(hasBulges ? members.takeNext(42) : 0);
    }
    return bulgedPath(points, bulges, true);
  }
  const path: Path = [];
  for (let count = members.take(93); count > 0; count -= 1) path.push(...readEdge(members));
  return path;
}

function readEdge(members: Members): Path {
  const kind = members.take(72);
  if (kind === 1) return [...members.takePoint(10), ...members.takePoint(11)];
  if (kind === 2) {
    const [x, y] = members.takePoint(10);
    const radius = members.take(40);
    const [from, to] = sweep(members.take(50), members.take(51), members.take(73));
    return arc(x, y, radius, from, to);
  }
  if (kind === 3) {
    const [x, y] = members.takePoint(10);
    const axis = members.takePoint(11);
    const ratio = members.take(40);
    const [from, to] = sweep(members.take(50), members.take(51), members.take(73));
    return ellipse(x, y, axis, ratio, from, to);
  }
  const degree = members.take(94);
  const isRational = members.take(73) === 1;
  members.take(74);
  const [knots, controls] = [members.take(95), members.take(96)];
  const knotValues = Array.from({ length: knots }, () => members.take(40));
  const weights: number[] = [];
  const points = Array.from({ length: controls }, () => {
    const point = members.takePoint(10);
    if (isRational) weights.push(members.takeNext(42, 1));
    return point;
  }).flat();
  return spline(points, knotValues, degree, weights);
}

/** Clockwise edges are stored with negated angles. An end clearly below the start lies beyond 360°. */
function sweep(start: number, end: number, isCounterClockwise: number): [number, number] {
  const from = (start * Math.PI) / 180;
  const stored = (end * Math.PI) / 180;
  const to = from - stored > 1e-9 ? sweepEnd(from, stored) : stored;
  return isCounterClockwise ? [from, to] : [-from, -to];
}

/** Returns the pattern's lines within the edges, each given by its two ends, with their dashes. */
export function patternLines(
  loops: readonly Path[],
  { angle, base, offset, dashes }: PatternLine,
): { line: [number, number, number, number]; phase: number; dashes: number[] }[] {
  const [dx, dy] = [Math.cos(angle), Math.sin(angle)];
  const step = offset[1] * dx - offset[0] * dy;
  if (Math.abs(step) < 1e-9) return [];
  const across = (x: number, y: number) => (y - base[1]) * dx - (x - base[0]) * dy;
  const along = (x: number, y: number) => (x - base[0]) * dx + (y - base[1]) * dy;
  let low = Number.POSITIVE_INFINITY;
  let high = Number.NEGATIVE_INFINITY;
  for (const loop of loops) {
    for (let index = 0; index < loop.length; index += 2) {
      const distance = across(loop[index] ?? 0, loop[index + 1] ?? 0) / step;
      low = Math.min(low, distance);
      high = Math.max(high, distance);
    }
  }
  const [first, last] = [Math.ceil(low), Math.floor(high)];
  if (!(last - first < MAXIMUM_LINES)) return [];

  const drift = offset[0] * dx + offset[1] * dy;
  const found: { line: [number, number, number, number]; phase: number; dashes: number[] }[] = [];
  for (let number = first; number <= last; number += 1) {
    const height = number * step;
    const crossings: number[] = [];
    for (const loop of loops) {
      for (let index = 0; index < loop.length; index += 2) {
        const next = (index + 2) % loop.length;
        const [x1 = 0, y1 = 0, x2 = 0, y2 = 0] = [loop[index], loop[index + 1], loop[next], loop[next + 1]];
        const [from, to] = [across(x1, y1) - height, across(x2, y2) - height];
        if (from > 0 === to > 0) continue;
        const share = from / (from - to);
        crossings.push(along(x1 + share * (x2 - x1), y1 + share * (y2 - y1)));
      }
    }
    crossings.sort((one, other) => one - other);
    for (let index = 0; index + 1 < crossings.length; index += 2) {
      const [start = 0, end = 0] = [crossings[index], crossings[index + 1]];
      const at = (distance: number): [number, number] => [
        base[0] + distance * dx - height * dy,
        base[1] + distance * dy + height * dx,
      ];
      found.push({ line: [...at(start), ...at(end)], phase: start - number * drift, dashes });
    }
  }
  return found;
}
